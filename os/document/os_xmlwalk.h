// Functions that help to write handler functions, which COsXml calls for the elements of a
// document.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "os/document/os_cosxml.h"

// Returns the name of the element at the cursor, or an empty string if there is no element.
std::string OsXmlCurrentName(const COsXml& a_xml);
// Returns everything between the tags of the element at the cursor, however long it is. If the
// content is a CDATA section, its markers are removed. Returns an empty string if there is no
// element.
std::string OsXmlCurrentContent(const COsXml& a_xml);
// Returns the value of an attribute of the element at the cursor, or std::nullopt if the element
// doesn't have this attribute.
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
