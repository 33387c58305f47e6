// An element of a loaded document, read by name.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_cosxmldocument.h"

// Holds as long as its document. One that isn't there has no name, no content and no elements:
//     call["datafile"]["filename"].Text()
//     for (OsXmlNode one = call.First(); one; one = one.Next()) { ... }
class OsXmlNode {
public:
    OsXmlNode() = default;
    explicit OsXmlNode(const OsXmlDocument& a_document) : OsXmlNode(a_document, a_document.Root())
    {
    }
    OsXmlNode(const OsXmlDocument& a_document, const OsXmlAtom* a_element)
        : m_document(&a_document), m_element(a_element)
    {
    }
    explicit operator bool() const { return m_element != nullptr; }

    std::string_view Name() const
    {
        return *this ? m_document->Name(*m_element) : std::string_view();
    }
    // What stands between its tags, without a CDATA wrapper.
    std::string_view Content() const
    {
        return *this ? m_document->Data(*m_element) : std::string_view();
    }
    std::string Text() const { return std::string(Content()); }

    OsXmlNode First() const { return *this ? At(m_element->FirstChild()) : *this; }
    OsXmlNode Next() const { return *this ? At(m_element->Sibling()) : *this; }
    OsXmlNode operator[](std::string_view a_name) const // of several the first
    {
        OsXmlNode child = First();
        while (child && child.Name() != a_name) {
            child = child.Next();
        }
        return child;
    }
    OsXmlNode Last(std::string_view a_name) const // of several the last
    {
        OsXmlNode last;
        for (OsXmlNode child = First(); child; child = child.Next()) {
            last = child.Name() == a_name ? child : last;
        }
        return last;
    }

private:
    OsXmlNode At(const OsXmlAtom* a_element) const { return {*m_document, a_element}; }

    const OsXmlDocument* m_document = nullptr;
    const OsXmlAtom* m_element = nullptr;
};
