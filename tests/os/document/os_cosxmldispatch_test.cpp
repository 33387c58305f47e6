// Tests of COsXml::Dispatch, which calls the handlers of a template for the elements of a document.

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <functional>
#include <string>
#include <tuple>

#include "os/document/os_cosxml.h"

// Records which handlers were called for which elements.
class XmlRecorder {
public:
    // Each handler records its own mark: + for Enter, - for Exit, ? for Unknown and ~ for
    // Unordered. Templates refer to a handler as "this.Enter", where "this" is the name under
    // which the fixture adds the recorder.
    OS_XML_HANDLER(XmlRecorder, Enter) { return RecordCall("+", a_callback); }
    OS_XML_HANDLER(XmlRecorder, Exit) { return RecordCall("-", a_callback); }
    OS_XML_HANDLER(XmlRecorder, Unknown) { return RecordCall("?", a_callback); }
    OS_XML_HANDLER(XmlRecorder, Unordered) { return RecordCall("~", a_callback); }

    // Empties the record while returning it, so that the next dispatch of the same test starts
    // with an empty one.
    std::string TakeCalls() { return std::exchange(m_calls, {}); }

    // Optional. Its result becomes the result of the handler, and without an action the handlers
    // return success.
    std::function<EOSSTS(OsXmlCallback*)> m_action;

private:
    // Writes the call down before it runs the action, so a call that ends the dispatch is in the
    // record too. Entering <b> at depth 1 adds "+b1 ". Depths count from the element where the
    // dispatch starts.
    EOSSTS RecordCall(const char* a_kind, OsXmlCallback* a_callback)
    {
        m_calls += a_kind + std::string(a_callback->name) + std::to_string(a_callback->depth) + " ";
        return m_action ? m_action(a_callback) : OS_STS_SUCCESS;
    }

    std::string m_calls;
};

class COsXmlDispatch : public testing::Test {
protected:
    COsXmlDispatch()
    {
        // The constructor body runs when both members exist, so the address that is registered
        // here belongs to a complete object.
        EXPECT_EQ(OS_STS_SUCCESS, m_xml.DispatchAddObject("this", "XmlRecorder", &m_recorder));
    }

    EOSSTS LoadTemplate(const std::string& a_text)
    {
        // With a null name, dlopen returns a handle for the running program itself, which contains
        // the handlers of XmlRecorder.
        return m_xml.DispatchLoad(a_text.c_str(), dlopen(nullptr, RTLD_NOW));
    }
    std::string DispatchAndGetCalls(const char* a_text)
    {
        EXPECT_EQ(OS_STS_SUCCESS, m_xml.DocumentLoadAndDispatch(a_text, nullptr));
        return m_recorder.TakeCalls();
    }

    COsXml m_xml;
    XmlRecorder m_recorder;
};

// Starts with a space so that it can follow a tag name directly.
static const std::string s_both = " enter='this.Enter' exit='this.Exit'";

TEST_F(COsXmlDispatch, CallsHandlersInTheOrderOfTheDocument)
{
    // Just <a> has the handlers Unknown and Unordered, but they are also used for elements below
    // it: the cases expect "?x2" for a child of <c>, which has no such handler itself.
    ASSERT_EQ(OS_STS_SUCCESS,
              LoadTemplate("<a" + s_both +
                           " unknown='this.Unknown' unordered="
                           "'this.Unordered'><b" +
                           s_both + "><d" + s_both + "/></b><c" + s_both + "/><e/></a>"));
    struct Case {
        const char* document;
        const char* calls;
    };
    // An element that isn't at its place in the template gets ~ before its +, as with <c> before
    // <b> or a second <b> where <c> is expected. After an unknown first element, <c> is second in
    // both and gets no ~. Of two root elements, just the first is dispatched.
    const Case cases[] = {
        {"<a></a>", "+a0 -a0 "},
        {"<a><b/><c/></a>", "+a0 +b1 -b1 +c1 -c1 -a0 "},
        {"<a><b><d/></b><c/></a>", "+a0 +b1 +d2 -d2 -b1 +c1 -c1 -a0 "},
        {"<a><c/><b/></a>", "+a0 ~c1 +c1 -c1 ~b1 +b1 -b1 -a0 "},
        {"<a><b/><b/></a>", "+a0 +b1 -b1 ~b1 +b1 -b1 -a0 "},
        // The elements inside an unknown element are skipped.
        {"<a><x><b/></x><c/></a>", "+a0 ?x1 +c1 -c1 -a0 "},
        {"<a><b/><c><x/><y/></c></a>", "+a0 +b1 -b1 +c1 ?x2 ?y2 -c1 -a0 "},
        {"<x><b/></x>", "?x0 "},
        {"<a></a><a></a>", "+a0 -a0 "},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.document);
        EXPECT_EQ(test.calls, DispatchAndGetCalls(test.document));
    }
}

TEST_F(COsXmlDispatch, MatchesRepeatedNamesInTheirOrder)
{
    // The template contains <b> twice, with different child elements.
    ASSERT_EQ(OS_STS_SUCCESS, LoadTemplate("<a unknown='this.Unknown'><b><x" + s_both +
                                           "/></b><c/><b><y" + s_both + "/></b></a>"));
    // The second <b> must be paired with the second <b> of the template. Paired with the first
    // one, which contains no <y>, it would lead to "?y2" instead.
    EXPECT_EQ("+x2 -x2 +y2 -y2 ", DispatchAndGetCalls("<a><b><x/></b><b><y/></b></a>"));
}

TEST_F(COsXmlDispatch, HandlersReceiveTheirElement)
{
    ASSERT_EQ(OS_STS_SUCCESS,
              LoadTemplate("<a><b enter='this.Enter' user='0x1F'/><c exit='this.Exit'/></a>"));
    const std::string text = "<a x='1'><b id='7'>one<i/></b><c><![CDATA[<two>]]></c></a>";
    std::string seen;
    m_recorder.m_action = [&](OsXmlCallback* a_callback) {
        EXPECT_EQ(&m_recorder, a_callback->object);
        EXPECT_EQ(&m_xml, a_callback->xml);
        EXPECT_EQ(&seen, a_callback->argument);
        // The attribute user of the template is a hexadecimal number here, and it is handed to the
        // handler as a number. <c> has no such attribute and gets 0.
        EXPECT_EQ(a_callback->name[0] == 'b' ? 0x1Fu : 0u, a_callback->user);
        // Collects the content and then the id. This gives "one<i/>" and "7" for <b>, and "<two>"
        // without its CDATA marks for <c>, which has no id.
        seen += a_callback->content;

        char buffer[100];
        if (a_callback->xml->NodeGetProperty("id", buffer, sizeof(buffer)) == OS_STS_SUCCESS) {
            seen += buffer;
        }
        // A handler may move the cursor. Dispatch restores the cursor's position afterwards.
        for (int count = 0; count < 5; ++count) {
            // Takes more positions from the stack than the handler has put there, so the dispatch
            // must not lose its own place when the stack is emptied. The push further down leaves
            // an additional position behind.
            std::ignore = a_callback->xml->NodePop();
        }
        EXPECT_EQ(OS_STS_SUCCESS, a_callback->xml->NodeRewind());
        EXPECT_EQ(OS_STS_SUCCESS, a_callback->xml->NodeGetContent(buffer, sizeof(buffer), false));
        // Inside a handler, rewinding goes to the root of the document and not to the handler's
        // element. The start tag has 9 characters and the end tag has 4, so the content is 13
        // characters shorter than the text.
        EXPECT_EQ(text.substr(9, text.size() - 13), buffer);
        std::ignore = a_callback->xml->NodePush();
        return OS_STS_SUCCESS;
    };
    ASSERT_EQ(OS_STS_SUCCESS, m_xml.DocumentLoadAndDispatch(text.c_str(), &seen));
    EXPECT_EQ("one<i/>7<two>", seen);
    // After the dispatch, the document and its cursor are unchanged.
    char content[100];
    EXPECT_EQ(OS_STS_SUCCESS, m_xml.NodeGetContent(content, sizeof(content), false));
    EXPECT_EQ(text.substr(9, text.size() - 13), content);
}

TEST_F(COsXmlDispatch, StartsAtTheCursor)
{
    ASSERT_EQ(OS_STS_SUCCESS, LoadTemplate("<b" + s_both + "/>"));
    // A template alone isn't enough: without a loaded document the dispatch fails.
    EXPECT_EQ(OS_STS_FAILED, m_xml.Dispatch(nullptr));
    ASSERT_EQ(OS_STS_SUCCESS, m_xml.DocumentLoad("<a><b/><b/></a>"));
    ASSERT_EQ(OS_STS_SUCCESS, m_xml.NodeChild());
    EXPECT_EQ(OS_STS_SUCCESS, m_xml.Dispatch(nullptr));
    // The depth is 0 although <b> is a child in the document. The second <b> is a sibling of the
    // starting element and isn't visited.
    EXPECT_EQ("+b0 -b0 ", m_recorder.TakeCalls());
}

TEST_F(COsXmlDispatch, HandlersCanEndTheDispatch)
{
    ASSERT_EQ(OS_STS_SUCCESS, LoadTemplate("<a" + s_both + "><b" + s_both + "/></a>"));
    // A status other than success ends the dispatch at once and is returned to its caller. Neither
    // <b> nor <a> gets its Exit call, so a handler can't count on Exit for cleaning up.
    m_recorder.m_action = [](OsXmlCallback* a_callback) {
        return a_callback->name[0] == 'b' ? OS_STS_BUSY : OS_STS_SUCCESS;
    };
    EXPECT_EQ(OS_STS_BUSY, m_xml.DocumentLoadAndDispatch("<a><b/></a>", nullptr));
    EXPECT_EQ("+a0 +b1 ", m_recorder.TakeCalls());

    // A handler can't load another document. If it frees the document, the dispatch ends.
    m_recorder.m_action = [](OsXmlCallback* a_callback) {
        EXPECT_EQ(OS_STS_FAILED, a_callback->xml->DocumentLoad("<c></c>"));
        EXPECT_EQ(OS_STS_FAILED, a_callback->xml->DispatchFree());
        a_callback->xml->DocumentFree();
        return OS_STS_SUCCESS;
    };
    // The handler returned success, but its document is gone, so the dispatch reports a failure
    // and calls no further handler.
    EXPECT_EQ(OS_STS_FAILED, m_xml.DocumentLoadAndDispatch("<a><b/></a>", nullptr));
    EXPECT_EQ("+a0 ", m_recorder.TakeCalls());

    // A text that can't be loaded has a status of its own, so the caller can tell it from a
    // failure in the dispatch.
    EXPECT_EQ(OS_STS_BADTASK, m_xml.DocumentLoadAndDispatch("<a><b></a>", nullptr));
    EXPECT_EQ(OS_STS_BADTASK, m_xml.DocumentLoadAndDispatch(nullptr, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, m_xml.DispatchFree());
    EXPECT_EQ(OS_STS_FAILED, m_xml.Dispatch(nullptr));
}

TEST_F(COsXmlDispatch, RefusesTemplatesWithUnknownHandlers)
{
    // Names must match as a whole, so "thi" doesn't find "this". Both the object and the method
    // are required, and a bad handler in a nested element makes the whole template fail.
    const char* const bad[] = {
        "<a enter='nosuch.Enter'/>", "<a enter='thi.Enter'/>", "<a enter='this'/>",
        "<a enter='this.NoSuch'/>",  "<a enter='0x0.Enter'/>", "<a><b exit='this.NoSuch'/></a>",
        "<a user='NoSuch_Name'/>",   "<a enter='this.'/>",     "<a></b>",
    };
    for (const char* text : bad) {
        SCOPED_TRACE(text);
        EXPECT_EQ(OS_STS_FAILED, LoadTemplate(text));
        // The document is valid, so this failure comes from the missing template. A refused
        // template can't be used in part.
        EXPECT_EQ(OS_STS_FAILED, m_xml.DocumentLoadAndDispatch("<a></a>", nullptr));
    }
    EXPECT_EQ(OS_STS_FAILED, m_xml.DispatchLoad(nullptr));
    EXPECT_EQ(OS_STS_FAILED, m_xml.DispatchAddObject("", "XmlRecorder", &m_recorder));
    EXPECT_EQ(OS_STS_FAILED, m_xml.DispatchAddObject("this", nullptr, &m_recorder));
    EXPECT_EQ(OS_STS_FAILED, m_xml.DispatchAddObject("this", "XmlRecorder", nullptr));

    char address[64];
    // The object can also be given by its address. No registered name leads to the class then, so
    // the handler is written with the class name in front, as XmlRecorder_Enter.
    snprintf(address, sizeof(address), "<a enter='%p.XmlRecorder_Enter'/>",
             static_cast<void*>(&m_recorder));
    EXPECT_EQ(OS_STS_SUCCESS, LoadTemplate(address));
    EXPECT_EQ("+a0 ", DispatchAndGetCalls("<a></a>"));
}
