// Reads elements of any length, and writes the parts that resources have in common.

#define OS_SOURCE "drv_dbcentry"

#include "drv/drv_dbctext.h"

#include <algorithm>
#include <cstdio>

// Offers a larger buffer until the text fits; none when there is no text.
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

std::string DbcName(const COsXml& a_xml)
{
    return ReadText([&](char* a_buffer, int a_size) { return a_xml.NodeGetName(a_buffer, a_size); })
        .value_or("");
}

std::string DbcContent(const COsXml& a_xml)
{
    return ReadText([&](char* a_buffer, int a_size) {
               return a_xml.NodeGetContent(a_buffer, a_size, false);
           })
        .value_or("");
}

std::optional<std::string> DbcProperty(const COsXml& a_xml, const char* a_name)
{
    return ReadText([&](char* a_buffer, int a_size) {
        return a_xml.NodeGetProperty(a_name, a_buffer, a_size);
    });
}

EOSSTS DbcDispatch(void* a_object, std::string_view a_class, const std::string& a_handlers,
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

std::string DbcHex(int a_value, int a_digits)
{
    char text[16];
    snprintf(text, sizeof(text), "%0*x", a_digits, static_cast<unsigned>(a_value));
    return text;
}

std::string DbcElement(std::string_view a_name, std::string_view a_text)
{
    std::string element;
    element.append("<").append(a_name).append(">").append(a_text);
    return element.append("</").append(a_name).append(">");
}

void DbcRecords::Finish(std::string_view a_root)
{
    constexpr int digits = 6;
    const std::string name(a_root);
    // Readers make room for one more than the header says.
    const std::string counts = "' records='" + DbcHex(std::max(records, 1) - 1, digits) +
                               "' enums='" + DbcHex(std::max(enums, 1) - 1, digits) + "'>";
    const std::string start = "<" + name + " bytes='";
    const std::string end = "</" + name + ">";
    const size_t bytes = start.size() + digits + counts.size() + text.size() + end.size();
    text = start + DbcHex(static_cast<int>(bytes), digits) + counts + text + end;
}
