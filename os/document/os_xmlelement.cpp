// Finds elements by searching for their tags, and writes elements.

#include "os/document/os_xmlelement.h"

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/document/os_cosxmldocument.h"

OsXmlElementIterator::OsXmlElementIterator(std::string_view a_xml, std::string_view a_name)
    : m_rest(a_xml), m_start("<" + std::string(a_name) + ">"),
      m_end("</" + std::string(a_name) + ">")
{
}

bool OsXmlElementIterator::Next()
{
    const size_t start = m_rest.find(m_start);
    if (start == std::string_view::npos) {
        return false;
    }
    m_rest.remove_prefix(start + m_start.size());
    const size_t end = OsXmlFindEndTag<char>(m_rest, m_end);
    if (end == std::string_view::npos) {
        m_rest = {};
        m_isCut = true;
        return false;
    }
    m_written = m_rest.substr(0, end);
    m_content = OsXmlRemoveCdataMarkers(m_written, &m_joined);
    m_rest.remove_prefix(end + m_end.size());
    return true;
}

std::string OsXmlReadElement(std::string_view a_xml, std::string_view a_name)
{
    OsXmlElementIterator elements(a_xml, a_name);
    return elements.Next() ? std::string(elements.Content()) : std::string();
}

// Inserts a space into each "]]>". Splitting the text there into two CDATA sections wouldn't work,
// because some programs read only one section of an element.
std::string OsXmlWrapInCdata(std::string_view a_text)
{
    std::string parted(a_text);
    for (size_t at = 0; (at = parted.find(g_osCdataClose, at)) != std::string::npos;) {
        parted.insert(at + 2, 1, ' ');
    }
    return std::string(g_osCdataOpen).append(parted).append(g_osCdataClose);
}

std::string OsXmlCreateElement(std::string_view a_name, std::string_view a_value,
                               bool a_wrapInCdata)
{
    const bool isWrapped = a_wrapInCdata || a_value.find_first_of("<>&") != a_value.npos;
    std::string text = "<";
    text.append(a_name).append(">");
    isWrapped ? text.append(OsXmlWrapInCdata(a_value)) : text.append(a_value);
    return text.append("</").append(a_name).append(">");
}

OsXmlReply::OsXmlReply(std::string_view a_reply) : status(OsXmlReadElement(a_reply, "status"))
{
    constexpr std::string_view envelopeEnd = "'>";
    const size_t start = a_reply.find(envelopeEnd);
    const size_t end = a_reply.rfind("</task>");
    if (start != std::string_view::npos && end != std::string_view::npos && start < end) {
        body = a_reply.substr(start + envelopeEnd.size(), end - start - envelopeEnd.size());
    }
    if (status.empty() && body.find("<report") != body.npos &&
        body.find("<reportstatus") == body.npos) {
        status = "success";
    }
}

void* OsXmlGetObjectFromCallbackXml(const char* a_callbackXml, std::string_view a_callbackName)
{
    if (a_callbackXml == nullptr) {
        OS_LOG_SEVERE("a_pvArg is null...");
        return nullptr;
    }
    const std::string name = OsXmlReadElement(a_callbackXml, "callbackname");
    if (name != a_callbackName) {
        OS_LOG_ERROR("Unknown callbackname <%s>...", name.c_str());
        return nullptr;
    }
    const uintptr_t address =
        COsString::StrToFastHexIntPtr(OsXmlReadElement(a_callbackXml, "userargumentptr").c_str());
    if (address == 0) {
        OS_LOG_SEVERE("userargumentptr is null...");
    }
    return reinterpret_cast<void*>(address);
}
