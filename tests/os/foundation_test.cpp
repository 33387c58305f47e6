// Tests the steps that all components of the driver have in common: start the OS services, write to
// the log, execute a task, exchange tasks with a second process, and stop the services.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/base/memory/os_cosmem.h"
#include "os/channel/os_cossocket.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/thread_count.h"

// Adds the numbers in a task. The class is at global scope, because the library finds the handlers
// by their symbols.
class CAddition {
public:
    OS_XML_HANDLER(CAddition, EnterNumber)
    {
        m_sum += std::atoi(a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(CAddition, ExitAdd)
    {
        m_reply.StartTask(1, 7, "success");
        m_reply.StartCommand("sum", 1);
        m_reply.AddArgument("value", m_sum);
        m_reply.FinalizeCommand("sum");
        m_reply.FinalizeTask();
        return OS_STS_SUCCESS;
    }

    std::string ExecuteTask(const std::string& a_task)
    {
        COsXml xml;
        EXPECT_EQ(OS_STS_SUCCESS, xml.DispatchAddObject("this", "CAddition", this));
        EXPECT_EQ(OS_STS_SUCCESS,
                  xml.DispatchLoad("<task><add exit='this.ExitAdd'>"
                                   "<number enter='this.EnterNumber'/></add></task>",
                                   static_cast<void*>(nullptr)));
        EXPECT_EQ(OS_STS_SUCCESS, xml.DocumentLoadAndDispatch(a_task.c_str(), nullptr));
        return m_reply.GetTaskBuffer();
    }

private:
    int m_sum = 0;
    COsXmlTask m_reply{nullptr, 0};
};

namespace {

constexpr const char* s_task = "<task>\n\t<add>\n\t\t<number>40</number>\n\t\t<number>2</number>\n"
                               "\t</add>\n</task>\n";

// Connects to the test, executes the task that arrives, and sends the reply.
SECOND_PROCESS(Calculator)
{
    OsServicesStart(nullptr);
    char task[1024];
    unsigned size = 0;
    {
        COsSocket socket;
        if (socket.Connect(a_args[0].c_str(), a_args[1].c_str()) != OS_STS_SUCCESS ||
            socket.ReadString(task, sizeof task, &size, 10'000) != OS_STS_SUCCESS) {
            return 1;
        }
        EXPECT_EQ(OS_STS_SUCCESS, socket.WriteString(CAddition().ExecuteTask(task).c_str(), &size));
    }
    OsServicesStop();
    return 0;
}

class Foundation : public testing::TestWithParam<EOSSOCKETTYPE> {};

TEST_P(Foundation, SendsATaskToASecondProcessAndReceivesItsReply)
{
    const int threads = CountThreads();
    {
        RunningServices services;
        OS_LOG_ERROR("a line of mine");
        EXPECT_THAT(TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG)),
                    testing::HasSubstr("a line of mine\r\n"));

        COsSocket socket;
        char address[512];
        char port[1024];
        ASSERT_EQ(OS_STS_SUCCESS, socket.Create(nullptr, "0", GetParam(), "calculator"));
        ASSERT_EQ(OS_STS_SUCCESS, socket.GetAddress(address, sizeof address, port, sizeof port));
        ASSERT_EQ(OS_STS_SUCCESS, socket.Listen(1));
        SecondProcess calculator("Calculator", {address, port});
        ASSERT_EQ(OS_STS_SUCCESS, socket.Accept(10'000, nullptr, nullptr));

        char reply[1024];
        unsigned size = 0;
        ASSERT_EQ(OS_STS_SUCCESS, socket.WriteString(s_task, &size));
        ASSERT_EQ(OS_STS_SUCCESS, socket.ReadString(reply, sizeof reply, &size, 10'000));
        EXPECT_THAT(reply, testing::HasSubstr("<sum>\n\t\t<value>42</value>\n\t</sum>"));
        socket.Close(true);
        EXPECT_EQ(0, calculator.WaitForExit());
    }
    EXPECT_TRUE(WaitForThreadCount(threads));
}

INSTANTIATE_TEST_SUITE_P(EveryChannel, Foundation,
                         testing::Values(OS_SOCKETTYPE_TCP, OS_SOCKETTYPE_SHAREDMEMORY,
                                         OS_SOCKETTYPE_MESSAGEQUEUE));

} // namespace
