// Functions that help to write handler functions, which COsXml calls for the elements of a
// document.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "os/document/os_cosxml.h"

// These functions return the name, the content or an attribute of the element at the cursor,
// regardless of its length. The result is empty if the element or attribute doesn't exist.
std::string OsXmlCurrentName(const COsXml& a_xml);
std::string OsXmlCurrentContent(const COsXml& a_xml);
std::optional<std::string> OsXmlCurrentAttribute(const COsXml& a_xml, const char* a_name);

// Calls member functions of a_object for the elements of a_documentXml. a_handlerTemplate is a
// template that names these functions, such as "<scan enter='this.EnterScan'/>", see
// COsXml::DispatchLoad. a_className is the name of the object's class.
EOSSTS OsXmlCallHandlers(void* a_object, std::string_view a_className,
                         const std::string& a_handlerTemplate, const std::string& a_documentXml);
template <class T>
EOSSTS OsXmlCallHandlers(T* a_object, const std::string& a_handlerTemplate,
                         const std::string& a_documentXml)
{
    return OsXmlCallHandlers(a_object, OsGetClassName<T>(), a_handlerTemplate, a_documentXml);
}
