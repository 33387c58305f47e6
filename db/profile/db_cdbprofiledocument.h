// CDbProfileDocument: the content of a profile's file, read completely before any setting is
// changed.

#pragma once

#include <cstdint>
#include <string>

#include "os/document/os_cosxmldocument.h"

struct DbLookup2;

// Reads the file of a profile and provides its elements. The functions return null for an element
// that the file doesn't contain. To read many files quickly, use the same object for all of them.
class CDbProfileDocument {
public:
    // Reads at most a_maxBytes bytes of the file. An INI file of an earlier driver is converted to
    // XML. Returns false and logs an error if the file isn't a valid profile.
    bool Read(const std::string& a_path, size_t a_maxBytes = SIZE_MAX);
    // Reads the header of a profile's file. This is faster than Read, because the values are
    // skipped if possible. Returns false if the file has no header.
    bool ReadHeader(const std::string& a_path);
    // Returns the XML text that Read or ReadHeader has created from an INI file, or an empty string
    // if the file wasn't an INI file.
    const std::string& GetXmlConvertedFromIni() const { return m_convertedXml; }

    // Returns the header, or null if the header isn't the first element.
    const OsXmlAtom* Header() const;
    const OsXmlAtom* FindValues() const { return Find("database"); }
    const OsXmlAtom* FindSortingRules() const { return Find("sorter"); }

    const OsXmlDocument& Xml() const { return m_document; }
    std::string_view Name(const OsXmlAtom& a_atom) const { return m_document.Name(a_atom); }
    std::string_view Text(const OsXmlAtom& a_atom) const { return m_document.Data(a_atom); }
    // Returns the setting whose values a_element contains. Returns null if the element isn't a
    // setting or the setting is unknown.
    const DbLookup2* FindSetting(const OsXmlAtom& a_element) const;

private:
    bool Open(const std::string& a_path, size_t a_maxBytes);
    bool Parse(std::string_view a_xml);
    const OsXmlAtom* Find(std::string_view a_name) const;

    std::string m_content;
    OsXmlDocument m_document;
    std::string m_convertedXml;
};
