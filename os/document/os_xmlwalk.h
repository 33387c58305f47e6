// What handlers of a document share: reading elements of any length, and one walk of a document
// through its handlers.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "os/document/os_cosxml.h"

// Of the element under the cursor, whatever its length; empty when there is none.
std::string OsXmlName(const COsXml& a_xml);
std::string OsXmlContent(const COsXml& a_xml);
std::optional<std::string> OsXmlAttribute(const COsXml& a_xml, const char* a_name);

// Walks a document through the handlers that a template names as "this.Handler".
EOSSTS OsXmlWalk(void* a_object, std::string_view a_class, const std::string& a_handlers,
                 const std::string& a_document);
template <class T>
EOSSTS OsXmlWalk(T* a_object, const std::string& a_handlers, const std::string& a_document)
{
    return OsXmlWalk(a_object, OsClassName<T>(), a_handlers, a_document);
}
