// OsXmlNode: an element of a loaded XML document, with functions that find its children.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_cosxmldocument.h"

// An element of an XML document. The object is valid as long as the document isn't changed or
// deleted. If an element doesn't exist, the functions return an empty OsXmlNode. It has no name, no
// content and no children, so calls can be chained without checks:
//     call["datafile"]["filename"].Text()
//     for (OsXmlNode one = call.GetFirstChild(); one; one = one.Next()) { ... }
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
    // Returns everything between the tags of the element. CDATA markers are removed, unless the
    // element has child elements.
    std::string_view Content() const
    {
        return *this ? m_document->Data(*m_element) : std::string_view();
    }
    std::string Text() const { return std::string(Content()); }

    // Returns the first child.
    OsXmlNode GetFirstChild() const { return *this ? MakeNode(m_element->FirstChild()) : *this; }
    // Returns the next sibling.
    OsXmlNode Next() const { return *this ? MakeNode(m_element->NextSibling()) : *this; }
    OsXmlNode operator[](std::string_view a_name) const // the first child with this name
    {
        OsXmlNode child = GetFirstChild();
        while (child && child.Name() != a_name) {
            child = child.Next();
        }
        return child;
    }
    OsXmlNode GetLastChild(std::string_view a_name) const // the last child with this name
    {
        OsXmlNode last;
        for (OsXmlNode child = GetFirstChild(); child; child = child.Next()) {
            last = child.Name() == a_name ? child : last;
        }
        return last;
    }

private:
    OsXmlNode MakeNode(const OsXmlAtom* a_element) const { return {*m_document, a_element}; }

    const OsXmlDocument* m_document = nullptr;
    const OsXmlAtom* m_element = nullptr;
};
