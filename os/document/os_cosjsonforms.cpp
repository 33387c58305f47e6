// The functions of COsJson that convert a document to XML, and write it to the log.

#include <cstdio>

#include "os/base/text/os_cosstring.h"
#include "os/document/os_cosjsonimpl.h"

// The letter for each type of value, in the order of EPROPERTYTYPE. The name of the XML element for
// a value begins with this letter. For example, a string with the name "title" becomes <s:title>.
static constexpr std::string_view s_letters = "zaosbnu";

static std::string GetXmlElementName(const OsJsonProperty& a_property)
{
    const char letter = s_letters[a_property.type];
    if (a_property.name.empty()) {
        const bool isGroup = a_property.type == OS_JSON_ARRAY || a_property.type == OS_JSON_OBJECT;
        return std::string(1, isGroup ? letter : s_letters[OS_JSON_UNDEFINED]);
    }
    return std::string(1, letter) + ':' + std::string(a_property.Name());
}

static void AppendSiblingsAsXml(const OsJsonProperty* a_firstSibling, std::string* a_xml)
{
    for (; a_firstSibling != nullptr; a_firstSibling = a_firstSibling->next) {
        const std::string name = GetXmlElementName(*a_firstSibling);
        a_xml->append("<").append(name) += '>';
        if (a_firstSibling->child != nullptr) {
            AppendSiblingsAsXml(a_firstSibling->child, a_xml);
        } else {
            a_xml->append(a_firstSibling->Value());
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
    AppendSiblingsAsXml(m_tree.Root(), &xml);
    *a_xml = COsString::StrDup(xml.c_str(), OS_SOURCE, __LINE__);
    return *a_xml != nullptr;
}

// Returns a value as one line: newlines become '$', and other control characters are removed.
static std::string ToOneLine(std::string_view a_value)
{
    static constexpr size_t maxLength = 65536;
    std::string line;
    for (const char each : a_value.substr(0, maxLength)) {
        if (each == '\n') {
            line += '$';
        } else if (static_cast<unsigned char>(each) >= ' ') {
            line += each;
        }
    }
    return line;
}

static void LogSiblings(const OsJsonProperty* a_firstSibling, int a_indentLevel, bool a_alsoPrint)
{
    static constexpr int indent = 4;
    for (int index = 0; a_firstSibling != nullptr; a_firstSibling = a_firstSibling->next, ++index) {
        std::string name(a_firstSibling->Name());
        if (a_firstSibling->name.empty()) {
            name = a_indentLevel == 0 ? "root" : std::to_string(index);
        }
        const std::string value = ToOneLine(a_firstSibling->Value());
        OS_LOG_ERROR("%*s%s: %s", a_indentLevel * indent, "", name.c_str(), value.c_str());
        if (a_alsoPrint) {
            std::printf("%*s%s: %s\r\n", a_indentLevel * indent, "", name.c_str(), value.c_str());
        }
        LogSiblings(a_firstSibling->child, a_indentLevel + 1, a_alsoPrint);
    }
}

bool COsJsonImpl::Dump(bool a_print)
{
    LogSiblings(m_tree.Root(), 0, a_print);
    return true;
}
