// Functions that help to write handlers for COsXml.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "os/document/os_cosxml.h"

// These functions return the name, the content or an attribute of the element at the cursor,
// regardless of its length. The result is empty if the element or attribute doesn't exist.
std::string OsXmlName(const COsXml& a_xml);
std::string OsXmlContent(const COsXml& a_xml);
std::optional<std::string> OsXmlAttribute(const COsXml& a_xml, const char* a_name);

// Calls member functions of a_object for the elements of a_document. a_handlers is a template that
// names these functions, such as "<scan enter='this.EnterScan'/>", see COsXml::DispatchLoad.
// a_class is the name of the object's class.
EOSSTS OsXmlWalk(void* a_object, std::string_view a_class, const std::string& a_handlers,
                 const std::string& a_document);
template <class T>
EOSSTS OsXmlWalk(T* a_object, const std::string& a_handlers, const std::string& a_document)
{
    return OsXmlWalk(a_object, OsClassName<T>(), a_handlers, a_document);
}
