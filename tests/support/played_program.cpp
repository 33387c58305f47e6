#include "tests/support/played_program.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "tests/support/socket_text.h"
#include "tests/support/wait_until.h"

static void SetPorts(const char* a_toProgram, const char* a_toDriver)
{
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PORT_TWAIN, a_toProgram);
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PORT_GUI, a_toDriver);
}

FakeUiProgram::FakeUiProgram(bool a_isStartedByDriver)
    : m_isStartedByDriver(a_isStartedByDriver), m_inputPort("wplayed" + std::to_string(getpid())),
      m_outputPort("rplayed" + std::to_string(getpid()))
{
    if (!m_isStartedByDriver) {
        SetPorts(m_inputPort.c_str(), m_outputPort.c_str());
    }
}

FakeUiProgram::~FakeUiProgram()
{
    if (!m_isStartedByDriver && g_poscfg != nullptr) {
        SetPorts("0", "0");
    }
}

bool FakeUiProgram::Connect()
{
    std::string input = "@MESSAGEQUEUE";
    std::string output = input;
    if (m_isStartedByDriver) {
        const std::string sockets = getenv("TAV_UISOCKETS");
        const std::string toProgram = OsXmlReadElement(sockets, "drv2gui");
        const std::string toDriver = OsXmlReadElement(sockets, "gui2drv");
        input = OsXmlReadElement(toProgram, "address");
        m_inputPort = OsXmlReadElement(toProgram, "port");
        output = OsXmlReadElement(toDriver, "address");
        m_outputPort = OsXmlReadElement(toDriver, "port");
    }
    const auto connect = [](COsSocket& a_socket, const std::string& a_address,
                            const std::string& a_port) {
        return WaitUntil([&] {
            return a_socket.Connect(a_address.c_str(), a_port.c_str(), nullptr, 0, false, 1'000,
                                    false) == OS_STS_SUCCESS;
        });
    };
    return connect(m_input, input, m_inputPort) && connect(m_output, output, m_outputPort);
}

std::string FakeUiProgram::CreateTask(const std::string& a_commands)
{
    const std::string zeros(20, '0');
    char number[32];
    const auto digits = [&](size_t a_number) {
        std::snprintf(number, sizeof number, "%020zu", a_number);
        return std::string(number);
    };
    std::string text = "<task bytes='" + zeros + "' id='" +
                       digits(static_cast<size_t>(++m_lastTaskId)) + "' reply='" + zeros + "'>" +
                       a_commands + "</task>";
    return text.replace(text.find(zeros), zeros.size(), digits(text.size()));
}

int FakeUiProgram::SendTask(const std::string& a_commands)
{
    Write(CreateTask(a_commands));
    return m_lastTaskId;
}

void FakeUiProgram::Write(const std::string& a_text)
{
    std::ignore = WriteText(m_output, a_text); // the driver may have closed the connection
}

std::string FakeUiProgram::ReceiveTask()
{
    constexpr unsigned timeout = 10'000;
    while (true) {
        constexpr std::string_view mark = "bytes='";
        const size_t begin = m_received.find(mark);
        const size_t end =
            begin == m_received.npos ? begin : m_received.find('\'', begin + mark.size());
        // The number is incomplete if a read has ended within it.
        const size_t length = end == m_received.npos
                                  ? 0
                                  : std::strtoul(&m_received[begin + mark.size()], nullptr, 10);
        if (length == 0 || length > m_received.size()) {
            std::string text;
            if (ReadText(m_input, timeout, &text) != OS_STS_SUCCESS) {
                return {};
            }
            m_received += text;
            continue;
        }
        const std::string task = m_received.substr(0, length);
        m_received.erase(0, length);
        if (task.find("<notifydevicestatus>") == task.npos) {
            return task;
        }
    }
}

std::string FakeUiProgram::ReceiveTaskContaining(const std::string& a_text)
{
    std::string task = ReceiveTask();
    while (!task.empty() && task.find(a_text) == task.npos) {
        task = ReceiveTask();
    }
    return task;
}

void FakeUiProgram::CloseConnections()
{
    m_input.Close(false);
    m_output.Close(false);
}
