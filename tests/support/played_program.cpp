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

PlayedProgram::PlayedProgram(bool a_isStarted)
    : m_isStarted(a_isStarted), m_inputPort("wplayed" + std::to_string(getpid())),
      m_outputPort("rplayed" + std::to_string(getpid()))
{
    if (!m_isStarted) {
        SetPorts(m_inputPort.c_str(), m_outputPort.c_str());
    }
}

PlayedProgram::~PlayedProgram()
{
    if (!m_isStarted && g_poscfg != nullptr) {
        SetPorts("0", "0");
    }
}

bool PlayedProgram::Connect()
{
    std::string input = "@MESSAGEQUEUE";
    std::string output = input;
    if (m_isStarted) {
        const std::string sockets = getenv("TAV_UISOCKETS");
        const std::string toProgram = OsXmlElement(sockets, "drv2gui");
        const std::string toDriver = OsXmlElement(sockets, "gui2drv");
        input = OsXmlElement(toProgram, "address");
        m_inputPort = OsXmlElement(toProgram, "port");
        output = OsXmlElement(toDriver, "address");
        m_outputPort = OsXmlElement(toDriver, "port");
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

std::string PlayedProgram::Task(const std::string& a_elements)
{
    const std::string zeros(20, '0');
    char number[32];
    const auto digits = [&](size_t a_number) {
        std::snprintf(number, sizeof number, "%020zu", a_number);
        return std::string(number);
    };
    std::string text = "<task bytes='" + zeros + "' id='" +
                       digits(static_cast<size_t>(++m_number)) + "' reply='" + zeros + "'>" +
                       a_elements + "</task>";
    return text.replace(text.find(zeros), zeros.size(), digits(text.size()));
}

int PlayedProgram::Say(const std::string& a_elements)
{
    Write(Task(a_elements));
    return m_number;
}

void PlayedProgram::Write(const std::string& a_text)
{
    std::ignore = WriteText(m_output, a_text); // the driver may have closed the connection
}

std::string PlayedProgram::Hear()
{
    constexpr unsigned patience = 10'000;
    while (true) {
        constexpr std::string_view mark = "bytes='";
        const size_t begin = m_heard.find(mark);
        const size_t end = begin == m_heard.npos ? begin : m_heard.find('\'', begin + mark.size());
        // The number is incomplete if a read has ended within it.
        const size_t length =
            end == m_heard.npos ? 0 : std::strtoul(&m_heard[begin + mark.size()], nullptr, 10);
        if (length == 0 || length > m_heard.size()) {
            std::string text;
            if (ReadText(m_input, patience, &text) != OS_STS_SUCCESS) {
                return {};
            }
            m_heard += text;
            continue;
        }
        const std::string task = m_heard.substr(0, length);
        m_heard.erase(0, length);
        if (task.find("<notifydevicestatus>") == task.npos) {
            return task;
        }
    }
}

std::string PlayedProgram::HearUntil(const std::string& a_text)
{
    std::string task = Hear();
    while (!task.empty() && task.find(a_text) == task.npos) {
        task = Hear();
    }
    return task;
}

void PlayedProgram::Leave()
{
    m_input.Close(false);
    m_output.Close(false);
}
