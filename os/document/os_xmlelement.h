// One thing out of an XML text, without parsing it: for the replies, callbacks and lists of other
// components.

#pragma once

#include <string>
#include <string_view>

// The content of the first element of that name, without a CDATA wrapper; empty when there is none.
std::string OsXmlElement(std::string_view a_xml, std::string_view a_name);

// A text in a CDATA section. It can't end its own: "]]>" gets a blank.
std::string OsXmlWrapped(std::string_view a_text);

// An element. What comes from outside may hold anything: a value that would end it is wrapped.
std::string OsXmlMake(std::string_view a_name, std::string_view a_value, bool a_isWrapped = false);

// Hands out the elements of a name in turn:
//     for (OsXmlElements devices(list, "device"); devices.Next();) { use(devices.Content()); }
class OsXmlElements {
public:
    OsXmlElements(std::string_view a_xml, std::string_view a_name);
    OsXmlElements(const OsXmlElements&) = delete; // a content may lie in it
    OsXmlElements& operator=(const OsXmlElements&) = delete;
    bool Next();
    std::string_view Content() const { return m_content; } // without a CDATA wrapper
    std::string_view Written() const { return m_written; } // the same where it stands in the text
    bool IsCut() const { return m_isCut; }                 // the last one has no end

private:
    std::string_view m_rest;
    std::string m_start;
    std::string m_end;
    std::string_view m_written;
    std::string_view m_content;
    std::string m_joined;
    bool m_isCut = false;
};

// What a component answered to a task. One that only reports has done it. The body, between the
// tags of the envelope, lies in the text.
struct OsXmlReply {
    explicit OsXmlReply(std::string_view a_reply);
    bool IsSuccess() const { return status == "success"; }

    std::string status;
    std::string_view body;
};

// The object whose address a device library hands back in its callback of that name. Null, with a
// line in the log, for any other text.
void* OsXmlCallbackObject(const char* a_text, std::string_view a_callbackName);
