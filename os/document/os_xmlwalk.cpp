// Reads elements of any length, and calls handlers for the elements of a document.

#include "os/document/os_xmlwalk.h"

// Calls a_get with larger and larger buffers until the text fits. Returns std::nullopt if there is
// no text.
template <class Get>
static std::optional<std::string> ReadText(Get a_get)
{
    std::string text(256, '\0');
    EOSSTS status = a_get(text.data(), static_cast<int>(text.size()));
    while (status == OS_STS_NOROOM) {
        text.resize(2 * text.size());
        status = a_get(text.data(), static_cast<int>(text.size()));
    }
    return status == OS_STS_SUCCESS ? std::optional<std::string>(text.c_str()) : std::nullopt;
}

std::string OsXmlName(const COsXml& a_xml)
{
    return ReadText([&](char* a_buffer, int a_size) { return a_xml.NodeGetName(a_buffer, a_size); })
        .value_or("");
}

std::string OsXmlContent(const COsXml& a_xml)
{
    return ReadText([&](char* a_buffer, int a_size) {
               return a_xml.NodeGetContent(a_buffer, a_size, false);
           })
        .value_or("");
}

std::optional<std::string> OsXmlAttribute(const COsXml& a_xml, const char* a_name)
{
    return ReadText([&](char* a_buffer, int a_size) {
        return a_xml.NodeGetProperty(a_name, a_buffer, a_size);
    });
}

EOSSTS OsXmlWalk(void* a_object, std::string_view a_class, const std::string& a_handlers,
                 const std::string& a_document)
{
    COsXml xml;
    if (xml.DispatchAddObject("this", std::string(a_class).c_str(), a_object) != OS_STS_SUCCESS ||
        xml.DispatchLoad(a_handlers.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("ParseLoad failed...");
        return OS_STS_FAILED;
    }
    if (xml.DocumentLoad(a_document.data(), a_document.size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("DocumentLoad failed...");
        return OS_STS_FAILED;
    }
    return xml.Dispatch(nullptr);
}
