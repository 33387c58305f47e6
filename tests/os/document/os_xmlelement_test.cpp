/*
 * Checks how repeated elements, replies to tasks and callbacks are read directly from XML text,
 * with the emphasis on text that is cut off or lacks a part.
 */
#include "os/document/os_xmlelement.h"

#include <cstdio>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "os/document/os_cosxmltask.h"

namespace {

// An element that isn't complete ends the loop without being reported. The tag name must match as
// a whole, so "dd" is skipped, and an end tag inside a CDATA section doesn't end the element.
TEST(XmlElements, AreIteratedUntilTheEndOrAnError)
{
    const struct {
        const char* xml;
        std::vector<std::string> contents;
    } cases[] = {
        {"<l><d>one</d>\n<d></d><dd>no</dd><d><![CDATA[</d>]]></d></l>", {"one", "", "</d>"}},
        {"<d>one</d><d>cut", {"one"}},
        {"<d><![CDATA[cut</d><d>two</d>", {}},
        {"", {}},
    };
    for (const auto& [xml, expected] : cases) {
        std::vector<std::string> contents;
        for (OsXmlElementIterator elements(xml, "d"); elements.Next();) {
            contents.emplace_back(elements.Content());
        }
        EXPECT_EQ(expected, contents) << xml;
    }
}

// The body is everything between the task tags, including white space. A reply that reports
// something other than a status counts as a success, but an empty status or an empty task doesn't.
TEST(XmlReply, HasAStatusAndABody)
{
    const OsXmlReply reply(COsXmlTask::ReportStatusBusy());
    EXPECT_EQ("busy", reply.status);
    EXPECT_FALSE(reply.IsSuccess());
    EXPECT_EQ("\n\t<reportstatus>\n\t\t<status>busy</status>\n\t</reportstatus>\n", reply.body);
    EXPECT_TRUE(OsXmlReply(COsXmlTask::ReportStatusSuccess()).IsSuccess());
    EXPECT_EQ("", OsXmlReply("</task>'>").body);
    EXPECT_TRUE(OsXmlReply("<task id='1'><reportimage></reportimage></task>").IsSuccess());
    EXPECT_FALSE(OsXmlReply("<task id='1'><reportstatus></reportstatus></task>").IsSuccess());
    EXPECT_FALSE(OsXmlReply("<task id='1'></task>").IsSuccess());
}

// The address is printed with %p and must be read back as the same pointer. The callback name has
// to match in full: "button" doesn't find "buttonevent".
TEST(XmlCallback, ContainsTheRegisteredObject)
{
    int object = 0;
    char text[256];
    std::snprintf(text, sizeof text,
                  "<callbackname>buttonevent</callbackname><userargumentptr>%p</userargumentptr>",
                  static_cast<void*>(&object));
    EXPECT_EQ(&object, OsXmlGetObjectFromCallbackXml(text, "buttonevent"));
    EXPECT_EQ(nullptr, OsXmlGetObjectFromCallbackXml(text, "button"));
    EXPECT_EQ(nullptr,
              OsXmlGetObjectFromCallbackXml("<callbackname>button</callbackname>", "button"));
    EXPECT_EQ(nullptr, OsXmlGetObjectFromCallbackXml(nullptr, "button"));
}

} // namespace
