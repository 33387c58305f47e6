// Reads elements of any length, and calls handler functions for the elements of a document.

#include "os/document/os_xmlwalk.h"

// Calls a_read with larger and larger buffers until the text fits. Returns std::nullopt if there is
// no text.
template <class Get>
static std::optional<std::string> ReadWithGrowingBuffer(Get a_read)
{
    std::string text(256, '\0');
    EOSSTS status = a_read(text.data(), static_cast<int>(text.size()));
    while (status == OS_STS_NOROOM) {
        text.resize(2 * text.size());
        status = a_read(text.data(), static_cast<int>(text.size()));
    }
    return status == OS_STS_SUCCESS ? std::optional<std::string>(text.c_str()) : std::nullopt;
}

std::string OsXmlCurrentName(const COsXml& a_xml)
{
    return ReadWithGrowingBuffer(
               [&](char* a_buffer, int a_size) { return a_xml.NodeGetName(a_buffer, a_size); })
        .value_or("");
}

std::string OsXmlCurrentContent(const COsXml& a_xml)
{
    return ReadWithGrowingBuffer([&](char* a_buffer, int a_size) {
               return a_xml.NodeGetContent(a_buffer, a_size, false);
           })
        .value_or("");
}

std::optional<std::string> OsXmlCurrentAttribute(const COsXml& a_xml, const char* a_name)
{
    return ReadWithGrowingBuffer([&](char* a_buffer, int a_size) {
        return a_xml.NodeGetProperty(a_name, a_buffer, a_size);
    });
}

EOSSTS OsXmlCallHandlers(void* a_object, std::string_view a_className,
                         const std::string& a_handlerTemplate, const std::string& a_documentXml)
{
    COsXml xml;
    if (xml.DispatchAddObject("this", std::string(a_className).c_str(), a_object) !=
            OS_STS_SUCCESS ||
        xml.DispatchLoad(a_handlerTemplate.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("ParseLoad failed...");
        return OS_STS_FAILED;
    }
    if (xml.DocumentLoad(a_documentXml.data(), a_documentXml.size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("DocumentLoad failed...");
        return OS_STS_FAILED;
    }
    return xml.Dispatch(nullptr);
}
