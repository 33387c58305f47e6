// CDbProfileDocument: what a profile's file says, read whole before anything is changed.

#pragma once

#include <cstdint>
#include <string>

#include "os/document/os_cosxmldocument.h"

struct DbLookup2;

// Elements are null where there is none. One object for many files is faster: it keeps its memory.
class CDbProfileDocument {
public:
    // An old INI file is read as what it becomes. False, with a line in the log, for what is no
    // profile.
    bool Read(const std::string& a_path, size_t a_most = SIZE_MAX);
    bool ReadHeader(const std::string& a_path); // for lists: nothing else is there then
    const std::string& Converted() const { return m_converted; } // the text instead of the INI file

    const OsXmlAtom* Header() const; // only where it comes first
    const OsXmlAtom* Values() const { return Find("database"); }
    const OsXmlAtom* Sorting() const { return Find("sorter"); }

    const OsXmlDocument& Xml() const { return m_document; }
    std::string_view Name(const OsXmlAtom& a_atom) const { return m_document.Name(a_atom); }
    std::string_view Text(const OsXmlAtom& a_atom) const { return m_document.Data(a_atom); }
    // The capability whose values stand in an element; null for what is none.
    const DbLookup2* SettingOf(const OsXmlAtom& a_element) const;

private:
    bool Open(const std::string& a_path, size_t a_most);
    bool Parse(std::string_view a_text);
    const OsXmlAtom* Find(std::string_view a_name) const;

    std::string m_text;
    OsXmlDocument m_document;
    std::string m_converted;
};
