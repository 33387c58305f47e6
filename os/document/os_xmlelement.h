// Functions that read and write single elements of an XML text without parsing the complete text.

#pragma once

#include <string>
#include <string_view>

// Returns the content of the first element with this name. CDATA markers are removed, unless the
// content contains elements. Returns an empty string if there is no such element. Start tags with
// attributes aren't found.
std::string OsXmlReadElement(std::string_view a_xml, std::string_view a_name);

// Returns a_text in a CDATA section. Each "]]>" in the text, which would otherwise end the section,
// becomes "]] >".
std::string OsXmlWrapInCdata(std::string_view a_text);

// Returns an element with this name and value. The value is put in a CDATA section if a_wrapInCdata
// is true, or if it contains <, > or &.
std::string OsXmlCreateElement(std::string_view a_name, std::string_view a_value,
                               bool a_wrapInCdata = false);

// Returns all elements with the same name, one after the other:
//     OsXmlElementIterator devices(list, "device");
//     while (devices.Next()) { Use(devices.Content()); }
class OsXmlElementIterator {
public:
    OsXmlElementIterator(std::string_view a_xml, std::string_view a_name);
    // Not copyable, because m_content may point into the object.
    OsXmlElementIterator(const OsXmlElementIterator&) = delete;
    OsXmlElementIterator& operator=(const OsXmlElementIterator&) = delete;
    bool Next();
    // Returns the content of the current element. CDATA markers are removed, unless the content
    // contains elements.
    std::string_view Content() const { return m_content; }
    // Returns the content of the current element as it is written, with any CDATA markers.
    std::string_view GetRawContent() const { return m_written; }
    // Returns true if Next has found a start tag without an end tag.
    bool HasMissingEndTag() const { return m_isCut; }

private:
    std::string_view m_rest;
    std::string m_start;
    std::string m_end;
    std::string_view m_written;
    std::string_view m_content;
    std::string m_joined;
    bool m_isCut = false;
};

// The reply of a device library or an imaging component. If it contains a report but no status, the
// status is "success". `body` is the content of the <task> element, and points into the text that
// was passed to the constructor.
struct OsXmlReply {
    explicit OsXmlReply(std::string_view a_reply);
    bool IsSuccess() const { return status == "success"; }

    std::string status;
    std::string_view body;
};

// Returns the object whose address is in a_callbackXml, the text that a callback has received from
// a device library. Returns null if the text doesn't contain the callback name a_callbackName.
void* OsXmlGetObjectFromCallbackXml(const char* a_callbackXml, std::string_view a_callbackName);
