// The functions of COsJson that convert a document to XML, and write it to the log.

#include <cstdio>

#include "os/base/text/os_cosstring.h"
#include "os/document/os_cosjsonimpl.h"

// The letters for the types of values in the names of XML elements, in the order of EPROPERTYTYPE.
static constexpr std::string_view s_letters = "zaosbnu";

static std::string ElementName(const OsJsonProperty& a_property)
{
    const char letter = s_letters[a_property.type];
    if (a_property.name.empty()) {
        const bool isGroup = a_property.type == OS_JSON_ARRAY || a_property.type == OS_JSON_OBJECT;
        return std::string(1, isGroup ? letter : s_letters[OS_JSON_UNDEFINED]);
    }
    return std::string(1, letter) + ':' + std::string(a_property.Name());
}

static void AppendXml(const OsJsonProperty* a_chain, std::string* a_xml)
{
    for (; a_chain != nullptr; a_chain = a_chain->next) {
        const std::string name = ElementName(*a_chain);
        a_xml->append("<").append(name) += '>';
        if (a_chain->child != nullptr) {
            AppendXml(a_chain->child, a_xml);
        } else {
            a_xml->append(a_chain->Value());
        }
        a_xml->append("</").append(name) += '>';
    }
}

bool COsJsonImpl::GetXml(char** a_xml)
{
    if (a_xml == nullptr || m_tree.Root() == nullptr) {
        OS_LOG_ERROR("json>>> GetXml: null argument...");
        return false;
    }
    std::string xml;
    AppendXml(m_tree.Root(), &xml);
    *a_xml = COsString::StrDup(xml.c_str(), OS_SOURCE, __LINE__);
    return *a_xml != nullptr;
}

// Returns a value as one line: newlines become '$', and other control characters are removed.
static std::string OneLine(std::string_view a_value)
{
    static constexpr size_t longest = 65536;
    std::string line;
    for (const char each : a_value.substr(0, longest)) {
        if (each == '\n') {
            line += '$';
        } else if (static_cast<unsigned char>(each) >= ' ') {
            line += each;
        }
    }
    return line;
}

static void DumpChain(const OsJsonProperty* a_chain, int a_level, bool a_print)
{
    static constexpr int indent = 4;
    for (int index = 0; a_chain != nullptr; a_chain = a_chain->next, ++index) {
        std::string name(a_chain->Name());
        if (a_chain->name.empty()) {
            name = a_level == 0 ? "root" : std::to_string(index);
        }
        const std::string value = OneLine(a_chain->Value());
        OS_LOG_ERROR("%*s%s: %s", a_level * indent, "", name.c_str(), value.c_str());
        if (a_print) {
            std::printf("%*s%s: %s\r\n", a_level * indent, "", name.c_str(), value.c_str());
        }
        DumpChain(a_chain->child, a_level + 1, a_print);
    }
}

bool COsJsonImpl::Dump(bool a_print)
{
    DumpChain(m_tree.Root(), 0, a_print);
    return true;
}
