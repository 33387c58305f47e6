/*
 * Checks the text that COsXmlTask builds in a buffer of limited size: a <task> envelope or a plain
 * root element, filled with nested commands and arguments. A text is started, its commands are
 * opened and closed in order, and then it is finalized; a call out of order leaves the text
 * unchanged and sets an error that stays until it is read with a reset. Further tests cover
 * changing the numbers in existing tasks, replies that are forwarded with new ids, and the use by
 * several threads. The numbers in the envelope have a fixed width of 20 digits, so they can be
 * replaced without moving the text.
 */
#include "os/document/os_cosxmltask.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <string>
#include <thread>

namespace {

// An empty task has exactly 99 characters, including both line feeds, and this is the number in
// bytes. The NUL isn't counted.
constexpr const char* s_envelopeOfNothing = "<task bytes='00000000000000000099' "
                                            "id='00000000000000000000' "
                                            "reply='00000000000000000000'>\n</task>\n";

class XmlTask : public testing::Test {
protected:
    // Returns the text between <task> and </task>.
    std::string GetTaskBody()
    {
        const std::string text = m_task.GetTaskBuffer();
        const size_t begin = text.find('\n') + 1;
        return text.substr(begin, text.rfind("</task>") - begin);
    }

    COsXmlTask m_task{nullptr, 0};
};

TEST_F(XmlTask, WritesTheEnvelope)
{
    EXPECT_STREQ("", m_task.GetTaskBuffer());
    m_task.StartTask(5, 7, nullptr);
    m_task.FinalizeTask();
    EXPECT_STREQ("<task bytes='00000000000000000099' id='00000000000000000005' "
                 "reply='00000000000000000007'>\n</task>\n",
                 m_task.GetTaskBuffer());
    EXPECT_EQ(99u, m_task.Size());

    // The object can be used for another task, which contains nothing of the first one.
    m_task.StartTask(0, 0, "success");
    m_task.FinalizeTask();
    std::string expected = COsXmlTask::ReportStatusSuccess();
    // The prepared reply has 158 characters and no line feed at its end. The written task has one,
    // so the count becomes 159. replace returns the string itself, so the line feed is appended to
    // expected.
    expected.replace(expected.find("158"), 3, "159") += "\n";
    EXPECT_EQ(expected, m_task.GetTaskBuffer());

    m_task.SetId(INT_MAX);
    EXPECT_EQ(INT_MAX, COsXmlTask::GetTaskId(m_task.GetTaskBuffer()));
    // A negative id is refused. The id that was set before stays in the text, and the error is
    // noted.
    m_task.SetId(-1);
    EXPECT_EQ(INT_MAX, COsXmlTask::GetTaskId(m_task.GetTaskBuffer()));
    // The argument true also resets the error, so the next call finds none. With false, the error
    // is kept.
    EXPECT_TRUE(m_task.IsError(true));
    EXPECT_FALSE(m_task.IsError(false));
}

TEST_F(XmlTask, WritesCommandsAndArguments)
{
    m_task.StartTask(1, 0, nullptr);
    // The last argument true allows an argument outside of a command and writes it without tabs.
    // It has the same effect on the tabs within a command, as longlong shows.
    m_task.AddArgument("bare", "1", true);
    // The number is the level of the command and also its count of tabs. Arguments get one tab
    // more than the command that contains them.
    m_task.StartCommand("report", 1);
    m_task.AddArgument("text", "");
    m_task.AddArgument("int", INT_MIN);
    m_task.AddArgument("unsigned", UINT_MAX);
    m_task.AddArgument("longlong", LLONG_MIN, true);
    m_task.StartCommand("inner", 2);
    m_task.AddArgument("size", sizeof(char));
    m_task.FinalizeCommand("inner");
    m_task.FinalizeCommand("report");
    m_task.FinalizeTask();
    EXPECT_EQ("<bare>1</bare>\n"
              "\t<report>\n"
              "\t\t<text></text>\n"
              "\t\t<int>-2147483648</int>\n"
              "\t\t<unsigned>4294967295</unsigned>\n"
              "<longlong>-9223372036854775808</longlong>\n"
              "\t\t<inner>\n"
              "\t\t\t<size>1</size>\n"
              "\t\t</inner>\n"
              "\t</report>\n",
              GetTaskBody());
    EXPECT_FALSE(m_task.IsError(false));
}

TEST_F(XmlTask, FormatsAndEscapesValues)
{
    m_task.StartTask(1, 0, nullptr);
    m_task.StartCommand("r", 1);
    // Six digits are written after the point, so the last one is rounded: -0.1234567 becomes
    // -0.123457.
    m_task.AddArgumentDouble("double", -0.1234567);
    m_task.AddArgumentHexPtr("pointer", reinterpret_cast<void*>(0xABCD));
    m_task.AddArgumentCheck("plain", "ab c");
    // The characters < and & lead to a CDATA section, while "ab c" above is written as it is.
    m_task.AddArgumentCheck("check", "a<b");
    m_task.AddArgumentCheck("company", "a & b");
    // A space is put into each "]]>" so that the value can't end its CDATA section early, which
    // means that a reader gets a slightly different value. The brackets at the end need no space:
    // followed by the end mark, they become "]]]]>".
    m_task.AddArgumentSafe("safe", "x]]>y]]]>]]");
    m_task.FinalizeCommand("r");
    m_task.FinalizeTask();
    // A pointer is padded to two digits for each of its bytes. ABCD takes four of them, and the
    // others are zeros.
    const std::string zeros(2 * sizeof(void*) - 4, '0');
    EXPECT_EQ("\t<r>\n"
              "\t\t<double>-0.123457</double>\n"
              "\t\t<pointer>0x" +
                  zeros +
                  "abcd</pointer>\n"
                  "\t\t<plain>ab c</plain>\n"
                  "\t\t<check><![CDATA[a<b]]></check>\n"
                  "\t\t<company><![CDATA[a & b]]></company>\n"
                  "\t\t<safe><![CDATA[x]] >y]]] >]]]]></safe>\n"
                  "\t</r>\n",
              GetTaskBody());
}

TEST_F(XmlTask, AddsExistingXml)
{
    // A length of 0 stands for the whole text, and a length beyond the end stops at the NUL. A
    // level of 3 puts two more tabs in front of each line, and 2 puts one, while 0 adds none. Tabs
    // after the last line feed are dropped.
    const struct {
        const char* text;
        size_t length;
        int tabs;
        const char* expected;
    } cases[] = {
        {"\n\t<a>1</a>\n\t", 0, 0, "\t<a>1</a>\n"},
        // The line feed at the start is dropped, but it is included in the length.
        {"\n<a>1</a>", 9, 0, "<a>1</a>"},
        {"<a>1</a>\n<b>", 9, 0, "<a>1</a>\n"},
        {"<a>", 100, 0, "<a>"},
        {"<a>\n\t1\n</a>\n", 0, 3, "\t\t<a>\n\t\t\t1\n\t\t</a>\n"},
        {"<a>\n</a>", 0, 2, "\t<a>\n\t</a>"},
        {"", 0, 3, ""},
    };
    for (const auto& each : cases) {
        m_task.StartTask(1, 0, nullptr);
        m_task.AddPassThrough(each.text, each.length, each.tabs);
        m_task.FinalizeTask();
        EXPECT_EQ(each.expected, GetTaskBody());
        EXPECT_FALSE(m_task.IsError(false));
    }
}

TEST_F(XmlTask, WritesDocumentsWithoutAnEnvelope)
{
    // There is no <task> around this document. The name given here becomes the root element, and
    // the same name closes it.
    m_task.StartNonTask("profile", 0);
    m_task.StartCommand("header", 1);
    m_task.AddArgument("id", "x");
    m_task.FinalizeCommand("header");
    m_task.FinalizeNonTask("profile");
    const std::string profile = "<profile>\n\t<header>\n\t\t<id>x</id>\n\t</header>\n</profile>\n";
    EXPECT_EQ(profile, m_task.GetTaskBuffer());
    // The size includes the NUL.
    EXPECT_EQ(profile.size() + 1, m_task.Size());

    // This root element is indented by one level, so the commands in it are at level 2. An argument
    // can also be added directly to the root element.
    m_task.StartNonTask("report", 1);
    m_task.AddArgument("id", 3);
    m_task.StartCommand("item", 2);
    m_task.FinalizeCommand("item");
    m_task.FinalizeNonTask("report");
    EXPECT_STREQ("\t<report>\n\t\t<id>3</id>\n\t\t<item>\n\t\t</item>\n\t</report>\n",
                 m_task.GetTaskBuffer());
    m_task.SetId(1); // fails: this root element has no id
    EXPECT_TRUE(m_task.IsError(true));
    // The refused id must not have been written over the start of the root element.
    EXPECT_EQ(0, std::strncmp("\t<report>", m_task.GetTaskBuffer(), 9));
}

TEST_F(XmlTask, RefusesCallsInTheWrongOrder)
{
    const struct {
        const char* what;
        // The lambdas capture nothing, so they convert to plain function pointers. The cases
        // without a name or value pass true, so that they aren't refused just for being outside of
        // a command.
        void (*act)(COsXmlTask&);
    } cases[] = {
        {"argument in the root", [](COsXmlTask& a_task) { a_task.AddArgument("x", "1"); }},
        {"command too deep", [](COsXmlTask& a_task) { a_task.StartCommand("a", 2); }},
        {"end without command", [](COsXmlTask& a_task) { a_task.FinalizeCommand("a"); }},
        {"no name", [](COsXmlTask& a_task) { a_task.AddArgument(nullptr, "1", true); }},
        {"no value",
         [](COsXmlTask& a_task) {
             a_task.AddArgument("x", static_cast<const char*>(nullptr), true);
         }},
        {"no text", [](COsXmlTask& a_task) { a_task.AddPassThrough(nullptr, 0, 0); }},
    };
    for (const auto& each : cases) {
        m_task.StartTask(0, 0, nullptr);
        each.act(m_task);
        EXPECT_TRUE(m_task.IsError(false)) << each.what;
        // The task can still be completed after a refused call, and it contains nothing of that
        // call.
        m_task.FinalizeTask();
        EXPECT_STREQ(s_envelopeOfNothing, m_task.GetTaskBuffer()) << each.what;
        each.act(m_task); // fails again, because the task is complete
        EXPECT_STREQ(s_envelopeOfNothing, m_task.GetTaskBuffer()) << each.what;
    }
    m_task.StartTask(0, 0, nullptr);
    // The command is left open on purpose, so that completing the task is the call that fails.
    m_task.StartCommand("a", 1);
    m_task.FinalizeTask(); // fails: the command isn't complete
    EXPECT_TRUE(m_task.IsError(true));
}

TEST_F(XmlTask, StaysWithinItsBuffer)
{
    const std::string line = "\t\t<value>" + std::string(100, 'x') + "</value>\n";
    m_task.StartTask(0, 0, nullptr);
    m_task.StartCommand("list", 1);
    const size_t begin = m_task.Size();
    // Ends with the first argument that doesn't fit, because this sets the error. Each line has
    // 118 characters: two tabs, 15 for the tags, 100 for the value and a line feed.
    while (!m_task.IsError(false)) {
        m_task.AddArgument("value", std::string(100, 'x').c_str());
    }
    // The buffer contains only complete elements, and as many as fit.
    EXPECT_EQ(0u, (m_task.Size() - begin) % line.size());
    // Another line would not have fitted together with the NUL, so the buffer wasn't given up too
    // early.
    EXPECT_LT(65536 - line.size(), m_task.Size() + 1);
    EXPECT_GT(65536u, m_task.Size());
    EXPECT_EQ(m_task.Size(), std::strlen(m_task.GetTaskBuffer()));

    const std::string tooLong(65536, 'x');
    // Here 1 means failure and 0 means success. 65536 characters leave no room for the NUL, and
    // one character less fits exactly.
    EXPECT_EQ(1, m_task.SetTaskBuffer(tooLong.c_str()));
    EXPECT_EQ(0, m_task.SetTaskBuffer(tooLong.c_str() + 1));
}

TEST_F(XmlTask, ChangesIdsOfExistingTasks)
{
    std::string text = s_envelopeOfNothing;
    // Adds 12 characters, so the size has to become 99 + 12 = 111. The id of <x> must stay as it
    // is, because it isn't an attribute of <task>.
    text.insert(text.find('\n') + 1, "<x id='1'/>\n");
    ASSERT_EQ(0, m_task.SetTaskBuffer(text.c_str()));
    m_task.SetId(3);
    m_task.SetReplyId(4);
    m_task.SetBytes();
    EXPECT_STREQ("<task bytes='00000000000000000111' id='00000000000000000003' "
                 "reply='00000000000000000004'>\n<x id='1'/>\n</task>\n",
                 m_task.GetTaskBuffer());

    // Numbers that don't have 20 digits, and attributes outside the <task> element, aren't changed.
    const char* const strange = "<task id='1' bytes='2'>\n<x reply='00000000000000000000'/></task>";
    ASSERT_EQ(0, m_task.SetTaskBuffer(strange));
    m_task.SetId(3);
    m_task.SetReplyId(4);
    m_task.SetBytes();
    EXPECT_STREQ(strange, m_task.GetTaskBuffer());
    EXPECT_TRUE(m_task.IsError(true));
}

TEST(XmlTaskText, ReadsTheIdOfATask)
{
    // White space before the task is skipped. A result of 0 stands for no id, which can't be told
    // from a task whose id is 0.
    EXPECT_EQ(42, COsXmlTask::GetTaskId(" \r\n\t<task id='00000000000000000042'>"));
    // An id with 19 digits instead of 20 can be read, too.
    EXPECT_EQ(42, COsXmlTask::GetTaskId("<task id='0000000000000000042'>"));
    EXPECT_EQ(0, COsXmlTask::GetTaskId("<task><x id='00000000000000000042'>"));
    EXPECT_EQ(0, COsXmlTask::GetTaskId("<tusk id='00000000000000000042'>"));
    // The text ends where the number should start, so reading has to stop at the NUL.
    EXPECT_EQ(0, COsXmlTask::GetTaskId("<task id='"));
    EXPECT_EQ(0, COsXmlTask::GetTaskId(nullptr));
}

TEST(XmlTaskText, ProvidesRepliesThatContainOnlyAStatus)
{
    EXPECT_STREQ("<task bytes='00000000000000000158' id='00000000000000000000' "
                 "reply='00000000000000000000'>\n\t<reportstatus>\n\t\t<status>success</status>\n"
                 "\t</reportstatus>\n</task>",
                 COsXmlTask::ReportStatusSuccess());
    // The lengths differ from the 158 of "success" just by the word: "fail" has three letters
    // less, which gives 155, and "disconnected" has five more, which gives 163.
    const struct {
        const char* text;
        const char* word;
        size_t length;
    } replies[] = {
        {COsXmlTask::ReportStatusFail(), ">fail<", 155},
        {COsXmlTask::ReportStatusBusy(), ">busy<", 155},
        {COsXmlTask::ReportStatusDisconnected(), ">disconnected<", 163},
        {COsXmlTask::ReportStatusNotavailable(), ">notavailable<", 163},
        {COsXmlTask::ReportStatusNotowner(), ">notowner<", 159},
    };
    for (const auto& each : replies) {
        EXPECT_EQ(each.length, std::strlen(each.text));
        EXPECT_NE(nullptr, std::strstr(each.text, each.word));
        // Skips the 13 characters of "<task bytes='". The conversion stops at the closing quote,
        // so the number in the text is compared with its real length.
        EXPECT_EQ(each.length, std::stoul(each.text + 13));
    }
}

TEST_F(XmlTask, ForwardsRepliesWithNewIds)
{
    const char* const request = "<task bytes='0' id='00000000000000000021'>";
    int counter = 8;
    // Compares pointers, not texts: an empty reply has to give the very constant that
    // ReportStatusFail returns.
    EXPECT_EQ(COsXmlTask::ReportStatusFail(),
              COsXmlTask::FixReplyTaskAttributes(request, "", &m_task, &counter));
    EXPECT_STREQ("plain", COsXmlTask::FixReplyTaskAttributes(request, "plain", &m_task, &counter));
    // Neither call used up a number: the first returned the prepared failure, and the second
    // returned its text unchanged because it isn't a task.
    EXPECT_EQ(8, counter);
    // The new id is the counter plus one, and the id of the request becomes the reply number. The
    // size is 99 plus the 8 characters of "<a></a>\n", because the line break after <task> isn't
    // counted twice.
    EXPECT_STREQ("<task bytes='00000000000000000107' id='00000000000000000009' "
                 "reply='00000000000000000021'>\n<a></a>\n</task>\n",
                 COsXmlTask::FixReplyTaskAttributes(request, "<task>\r\n<a></a>\n</task>", &m_task,
                                                    &counter));
    EXPECT_STREQ("<task bytes='00000000000000000099' id='00000000000000000010' "
                 "reply='00000000000000000021'>\n</task>\n",
                 COsXmlTask::FixReplyTaskAttributes(request, "<task>\n</task>", &m_task, &counter));
    // A reply that doesn't fit into the buffer is replaced by a failure.
    const std::string large = "<task>" + std::string(70000, 'x') + "</task>";
    EXPECT_EQ(COsXmlTask::ReportStatusFail(),
              COsXmlTask::FixReplyTaskAttributes(request, large.c_str(), &m_task, &counter));

    std::string reply = COsXmlTask::ReportStatusBusy();
    // Writes the numbers into the caller's text, which therefore must be writable and already have
    // the full envelope. The short text below has no room for it and stays unchanged.
    COsXmlTask::FixDestroyReplyTaskAttributes(request, reply.data(), &counter);
    EXPECT_EQ(0u, reply.find("<task bytes='00000000000000000155' id='00000000000000000012' "
                             "reply='00000000000000000021'>\n"));
    std::string shortReply = "<task>";
    COsXmlTask::FixDestroyReplyTaskAttributes(request, shortReply.data(), &counter);
    EXPECT_EQ("<task>", shortReply);
}

TEST(XmlTaskText, SeveralThreadsCanNumberReplies)
{
    constexpr int each = 100000;
    int counter = 0;
    const std::string request = COsXmlTask::ReportStatusSuccess();
    // Both threads number their replies with the same counter, but each one has its own text to
    // write to. A sum of exactly 200000 shows that no increment was lost, and it is read after the
    // join.
    std::thread other([&] {
        std::string reply = COsXmlTask::ReportStatusBusy();
        for (int i = 0; i < each; ++i) {
            COsXmlTask::FixDestroyReplyTaskAttributes(request.c_str(), reply.data(), &counter);
        }
    });
    COsXmlTask task(nullptr, 0);
    for (int i = 0; i < each; ++i) {
        COsXmlTask::FixReplyTaskAttributes(request.c_str(), "<task></task>", &task, &counter);
    }
    other.join();
    EXPECT_EQ(2 * each, counter);
}

TEST(XmlTaskText, EachThreadHasASeparateBuffer)
{
    COsXmlTask task("Reply", 0);
    task.StartTask(1, 0, nullptr);
    task.StartCommand("mine", 1);
    // The same object is used here while the main thread has an open command in it. This thread
    // must find an empty buffer, and the task it writes must not show up in the other one. Joining
    // at once makes the order of the steps certain.
    std::thread([&task] {
        EXPECT_STREQ("", task.GetTaskBuffer());
        task.StartTask(2, 0, "busy");
        task.FinalizeTask();
        EXPECT_EQ(2, COsXmlTask::GetTaskId(task.GetTaskBuffer()));
    }).join();
    // Works because the open command of this thread is still known. If the levels were shared, the
    // task that the other thread completed would have made this call fail.
    task.FinalizeCommand("mine");
    task.FinalizeTask();
    EXPECT_FALSE(task.IsError(false));
    EXPECT_EQ(1, COsXmlTask::GetTaskId(task.GetTaskBuffer()));
    EXPECT_EQ(nullptr, std::strstr(task.GetTaskBuffer(), "busy"));
}

} // namespace
