#include "drv/window/drv_cdrvlink.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "os/base/os_coslog.h"
#include "os/base/os_deadline.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/process/os_coschild.h"
#include "os/process/os_processend.h"

using Clock = std::chrono::steady_clock;

// ---- Start and end of the link

bool CDrvLink::Start(DrvLinkProgram a_program)
{
    Stop({}); // the threads of the last program may still exist
    m_program = std::move(a_program);
    m_lastMessageNumber = 0;
    m_isExitRequested = false;
    m_hasProgramExited = false;
    {
        const OsGuard guard(m_lock);
        m_messages.clear();
        m_tasks.clear();
        m_tasksSize = 0;
        m_state = State::STARTING;
    }
    if (m_dispatcher.Start(m_names.dispatcher, OsThreadMethod<&CDrvLink::Run>, this) !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to Start Loading the %s!", m_names.program);
        m_state = State::ENDED;
        return false;
    }
    return true;
}

void CDrvLink::Stop(std::string_view a_exitElements)
{
    // A command may still be running. Firmware updates take up to half an hour.
    const int timeout = g_osMustFinishBeforeExit ? 1'800'000 : 70'000; // milliseconds
    if (m_state == State::CONNECTED && !a_exitElements.empty()) {
        // Ignore errors. A program that the driver has started is terminated later, even if it
        // doesn't get this message.
        OsCatchExceptions([&] { QueueMessageToProgram(std::string(a_exitElements)); }, 0);
        m_isExitRequested = true;
    }
    EndLink();
    m_dispatcher.End(timeout);
    Disconnect(); // in case the dispatcher was canceled before it could do this
}

// Ends the link. Each thread that detects the end of the link calls this function, but only the
// first call has an effect.
void CDrvLink::EndLink()
{
    State before = State::ENDED;
    {
        const OsGuard guard(m_lock);
        before = m_state.exchange(State::ENDED);
        m_changed.NotifyAll();
    }
    if (before == State::STARTING) {
        m_toProgram.CancelSelect(); // stop waiting for the program
        m_toDriver.CancelSelect();
    }
    if (before != State::ENDED) {
        OsCatchExceptions([this] { m_owner.OnProgramEnded(); }, 0);
    }
}

void CDrvLink::Add(Message a_message)
{
    const OsGuard guard(m_lock);
    if (m_state != State::ENDED) {
        m_messages.push_back(std::move(a_message));
        m_changed.NotifyAll();
    }
}

// ---- The dispatcher: starts the program and executes its tasks

static std::optional<DrvLinkTask> ReadTask(const OsXmlDocument& a_document)
{
    const OsXmlAtom* const root = a_document.Root();
    const OsXmlAtom* const id = root == nullptr ? nullptr : a_document.FindAttribute(*root, "id");
    if (id == nullptr) {
        return std::nullopt;
    }
    const std::string number(a_document.Data(*id));
    return DrvLinkTask{std::strtoll(number.c_str(), nullptr, 10), OsXmlNode(a_document)};
}

void CDrvLink::Run()
{
    bool isConnected = false;
    const auto talk = [&] {
        isConnected = Connect();
        if (!isConnected) {
            return;
        }
        m_owner.OnProgramConnected();
        OsXmlDocument document;
        for (std::string task; WaitForTask(&task);) {
            if (document.Load(task.data(), task.size()) == OS_STS_SUCCESS) {
                OsCatchExceptions([&] { m_owner.ExecuteQueuedTask(*ReadTask(document)); }, 0);
            }
        }
        WaitForProgramExit();
    };
    OsCatchExceptions(talk, 0);
    EndLink();
    if (!isConnected && m_child != nullptr &&
        COsSocket::GetPreferredSocketType() == OS_SOCKETTYPE_TCP) {
        // End the program before the ports are closed. Otherwise, another user could take over the
        // ports, and the program would connect to this user.
        m_child->SendSignal(SIGKILL);
    }
    Disconnect();
    if (m_child != nullptr) {
        // The system sends SIGTERM to the program when the current thread, the dispatcher, ends. A
        // suspended program only reacts to SIGTERM after it has been resumed.
        m_child->SendSignal(SIGCONT);
    }
}

struct ChannelTypes {
    EOSSOCKETTYPE toProgram;
    EOSSOCKETTYPE toDriver;
};
static ChannelTypes GetChannelTypes()
{
    switch (COsSocket::GetPreferredSocketType()) {
    case OS_SOCKETTYPE_TCP:
        return {OS_SOCKETTYPE_PRIVATETCP, OS_SOCKETTYPE_PRIVATETCP};
    case OS_SOCKETTYPE_SHAREDMEMORY:
        return {OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY, OS_SOCKETTYPE_SHAREDMEMORY_READONLY};
    default:
        return {OS_SOCKETTYPE_PRIVATEQUEUE_WRITEONLY, OS_SOCKETTYPE_PRIVATEQUEUE_READONLY};
    }
}

bool CDrvLink::Connect()
{
    const auto [toProgram, toDriver] = GetChannelTypes();
    OS_LOG_DEBUG("### %s is <%s>", m_names.program, m_program.path.c_str());
    if (!Open(&m_toProgram, toProgram, OS_CFGTAG_FORCE_PORT_TWAIN, m_names.toProgram) ||
        !Open(&m_toDriver, toDriver, OS_CFGTAG_FORCE_PORT_GUI, m_names.toDriver) ||
        !StartProgram() || !Accept(&m_toProgram, m_names.toProgram) ||
        !Accept(&m_toDriver, m_names.toDriver)) {
        return false;
    }
    {
        const OsGuard guard(m_lock);
        if (m_state == State::ENDED) {
            return false;
        }
        m_state = State::CONNECTED;
    }
    return m_reader.Start(m_names.reader, OsThreadMethod<&CDrvLink::Read>, this) ==
               OS_STS_SUCCESS &&
           m_writer.Start(m_names.writer, OsThreadMethod<&CDrvLink::Write>, this) == OS_STS_SUCCESS;
}

// Opens a channel to which the settings window or the assistant can connect. If the configured port
// isn't available, uses another port, but only if the driver starts the program itself and can tell
// it the port. Otherwise returns false.
bool CDrvLink::Open(COsSocket* a_channel, EOSSOCKETTYPE a_type, EOSCFGTAG a_port,
                    const char* a_name)
{
    EOSSTS status = a_channel->Create(nullptr, COsCfg::GetText(a_port), a_type, a_name);
    if (status != OS_STS_SUCCESS && !m_program.path.starts_with('*')) {
        status = a_channel->Create(nullptr, "", a_type, a_name);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to create %s socket...", a_name);
        return false;
    }
    if (a_channel->Listen(1) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to listen on %s socket...", a_name);
        return false;
    }
    return true;
}

static std::string CreateAddressElement(const char* a_elementName, COsSocket* a_channel)
{
    char address[64] = "";
    char port[2048] = "";
    // The channel is open, so this can't fail.
    std::ignore = a_channel->GetAddress(address, sizeof address, port, sizeof port);
    return std::string("\t<") + a_elementName + ">\n\t\t" +
           OsXmlCreateElement("address", address, true) + "\n\t\t" +
           OsXmlCreateElement("port", port, true) + "\n\t</" + a_elementName + ">\n";
}

bool CDrvLink::StartProgram()
{
    m_child.reset();
    if (m_program.path.starts_with('*')) {
        return true;
    }
    if (!WaitUntilModelKnown()) {
        return false;
    }
    m_owner.AddProgramArguments(&m_program);
    const std::string sockets = "<uisockets>\n" + CreateAddressElement("drv2gui", &m_toProgram) +
                                CreateAddressElement("gui2drv", &m_toDriver) + "</uisockets>";
    OS_LOG_DEBUG("Spawning <%s>...", m_program.path.c_str());
    OS_LOG_DEBUG("TAV_UISOCKETS: %s...", sockets.c_str());
    std::vector<std::string> environment = m_program.environment;
    environment.push_back("TAV_UISOCKETS=" + sockets);
    environment.push_back("TAV_UISOCKETSUNICODE=" + sockets);
    environment.push_back(std::string("TAV_UIRESOURCEFILE=") +
                          COsCfg::GetText(OS_CFGTAG_DRIVER_PATH));

    OsChildProcess::Command command;
    command.program = m_program.path;
    command.arguments = m_program.arguments;
    command.arguments.insert(command.arguments.begin(), m_program.path);
    command.environment = COsCfg::ChildEnvironment(environment);
    command.endsWithThread = true; // terminates the program when the link ends
    m_child = OsChildProcess::Start(std::move(command));
    if (m_child == nullptr) {
        OS_LOG_ERROR("Failed to launch the %s...<%s>", m_names.program, m_program.path.c_str());
        return false;
    }
    const auto pid = static_cast<uint64_t>(m_child->Pid());
    m_toProgram.MonitorChildProcess(pid);
    m_toDriver.MonitorChildProcess(pid);
    return true;
}

bool CDrvLink::WaitUntilModelKnown()
{
    constexpr int pause = 100;
    const OsDeadline deadline(g_poslog->IsFlushing() ? 600'000 : 60'000);
    while (IsProgramRunning() && !m_owner.IsModelKnown() && deadline.GetWaitMs() > 0) {
        m_dispatcher.Rest(pause);
    }
    OS_LOG_DEBUG("model wait completed...");
    if (!IsProgramRunning() || !m_owner.IsModelKnown()) {
        OS_LOG_ERROR("%s was stopped before starting...%d %d", m_names.program, !IsProgramRunning(),
                     m_dispatcher.GetCommand());
        return false;
    }
    return true;
}

// Waits up to a minute until the settings window or the assistant connects. Returns false if it
// doesn't, for example because it has exited.
bool CDrvLink::Accept(COsSocket* a_channel, const char* a_name)
{
    constexpr unsigned timeout = 60'000;
    if (!IsProgramRunning()) {
        return false;
    }
    const EOSSTS status = a_channel->Accept(timeout, nullptr, nullptr);
    if (status != OS_STS_SUCCESS && IsProgramRunning()) {
        OS_LOG_ERROR("Accept failed on %s...%d", a_name, status);
    }
    return status == OS_STS_SUCCESS;
}

// Waits for the next task. Returns false if the link has ended.
bool CDrvLink::WaitForTask(std::string* a_task)
{
    const OsGuard guard(m_lock);
    while (m_state != State::ENDED && m_tasks.empty()) {
        m_changed.Wait(m_lock);
    }
    if (m_state == State::ENDED) {
        return false;
    }
    *a_task = std::move(m_tasks.front());
    m_tasks.pop_front();
    m_tasksSize -= a_task->size();
    return true;
}

// If Stop has asked the settings window or the assistant to exit, waits up to 3 seconds until it
// has exited.
void CDrvLink::WaitForProgramExit()
{
    constexpr int pause = 10;
    const OsDeadline deadline(m_isExitRequested ? 3'000 : 0);
    while (!m_hasProgramExited && (m_child == nullptr || !m_child->HasEnded()) &&
           deadline.GetWaitMs() > 0) {
        m_dispatcher.Rest(pause);
    }
}

void CDrvLink::Disconnect()
{
    constexpr int timeout = 10'000; // milliseconds; closing the channels ends the threads
    m_toProgram.Close(false);
    m_toDriver.Close(false);
    m_writer.End(timeout);
    m_reader.End(timeout);
}

// ---- The reader: receives tasks

// Reads the length of a task from the attribute "bytes" of its start tag. Returns 0 if this
// attribute hasn't been received yet, and an empty value if the text isn't a task.
static std::optional<size_t> ParseTaskLength(std::string_view a_text)
{
    constexpr std::string_view mark = "bytes='";
    constexpr size_t longestHead = 256;
    constexpr size_t maxLength = 64 << 20;
    const std::string_view head = a_text.substr(0, longestHead);
    const size_t begin = head.find(mark);
    const size_t end = begin == head.npos ? begin : head.find('\'', begin + mark.size());
    if (end == head.npos) {
        return head.size() < longestHead ? std::optional<size_t>(0) : std::nullopt;
    }
    size_t length = 0;
    std::from_chars(head.data() + begin + mark.size(), head.data() + end, length);
    return length > end && length <= maxLength ? std::optional(length) : std::nullopt;
}

void CDrvLink::Read()
{
    OsCatchExceptions([this] { ReceiveTasks(); }, 0);
    m_hasProgramExited = true;
    EndLink();
}

void CDrvLink::ReceiveTasks()
{
    std::vector<char> piece(0x10000);
    std::string text; // received text that hasn't been processed yet
    while (ReceiveData(&piece, &text)) {
        std::string_view rest = text;
        std::optional<size_t> length = ParseTaskLength(rest);
        while (length && *length > 0 && *length <= rest.size()) {
            if (!ExecuteOrQueueTask(rest.substr(0, *length))) {
                return;
            }
            rest.remove_prefix(*length);
            length = ParseTaskLength(rest);
        }
        if (!length) {
            OS_LOG_ERROR("%s that is no task...<%.*s>", m_names.toDriverLogPrefix,
                         static_cast<int>(std::min<size_t>(rest.size(), 256)), rest.data());
            return;
        }
        text.erase(0, text.size() - rest.size());
    }
}

bool CDrvLink::ReceiveData(std::vector<char>* a_readBuffer, std::string* a_unprocessedText)
{
    EOSSTS status = OS_STS_TIMEOUT;
    unsigned got = 0;
    while (status == OS_STS_TIMEOUT) {
        status = m_toDriver.Read(reinterpret_cast<unsigned char*>(a_readBuffer->data()),
                                 static_cast<unsigned>(a_readBuffer->size()), &got,
                                 COsSocket::ms_forever, 0, nullptr, nullptr, true);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("%s error reading %s socket (we're probably shutting down)...%d",
                     m_names.toDriverLogPrefix, m_names.program, status);
        return false;
    }
    a_unprocessedText->append(a_readBuffer->data(), got);
    return true;
}

// Executes or queues a task from the settings window or the assistant. Returns false if the link
// must end, because the program sends invalid XML or too much data.
bool CDrvLink::ExecuteOrQueueTask(std::string_view a_task)
{
    constexpr size_t maxSize = 64 << 20; // bytes in the queue
    const int length = static_cast<int>(a_task.size());
    OS_LOG_DEBUG("<%s>%.*s</%s>", m_names.toDriver, length, a_task.data(), m_names.toDriver);
    OsXmlDocument document;
    if (document.Load(a_task.data(), a_task.size()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("%s DocumentLoad failed...", m_names.toDriverLogPrefix);
        OS_LOG_ERROR("%s %.*s", m_names.toDriverLogPrefix, length, a_task.data());
        return false;
    }
    const std::optional<DrvLinkTask> task = ReadTask(document);
    if (!task) {
        OS_LOG_ERROR("GetProperty failed..."); // without an ID, there is no way to reply
        return true;
    }
    if (m_owner.TryExecuteImmediately(*task)) {
        return true;
    }
    const OsGuard guard(m_lock);
    m_tasks.emplace_back(a_task);
    m_tasksSize += a_task.size();
    m_changed.NotifyAll();
    return m_tasksSize <= maxSize;
}

// ---- The writer: sends messages

void CDrvLink::Write()
{
    const auto send = [this] {
        for (Message message; WaitForMessageToSend(&message) && Send(message);) {
        }
    };
    OsCatchExceptions(send, 0);
    EndLink();
}

// Returns the next message to send in *a_message. If there is none for some time, creates a
// periodic message. Returns false if the link has ended and all messages have been sent.
bool CDrvLink::WaitForMessageToSend(Message* a_message)
{
    while (true) {
        const Clock::time_point end =
            Clock::now() + std::chrono::milliseconds(m_owner.GetPeriodicMessageIntervalMs());
        {
            const OsGuard guard(m_lock);
            while (m_state != State::ENDED && m_messages.empty() &&
                   m_changed.WaitUntil(m_lock, end)) {
            }
            if (!m_messages.empty()) {
                *a_message = std::move(m_messages.front());
                m_messages.pop_front();
                return true;
            }
            if (m_state == State::ENDED) {
                return false;
            }
        }
        *a_message = {std::nullopt, m_owner.GetPeriodicMessageToProgram()};
        if (!a_message->elements.empty()) {
            return true;
        }
    }
}

// Replies and other messages have different start tags: `bytes` must be the first attribute in
// replies, and `id` in other messages.
bool CDrvLink::Send(const Message& a_message)
{
    constexpr unsigned timeout = 10'000; // milliseconds until the program counts as frozen
    char head[128];
    const auto write = [&](size_t a_length) {
        const auto number = static_cast<unsigned long long>(m_lastMessageNumber);
        const int size =
            a_message.replyTo
                ? std::snprintf(head, sizeof head,
                                "<task bytes='%020zu' id='%020llu' reply='%020lld'>\n", a_length,
                                number, static_cast<long long>(*a_message.replyTo))
                : std::snprintf(head, sizeof head,
                                "<task id='%020llu' reply='%020d' bytes='%020zu'>\n", number, 0,
                                a_length);
        return static_cast<size_t>(size);
    };
    constexpr std::string_view end = "</task>";
    ++m_lastMessageNumber;
    write(write(0) + a_message.elements.size() + end.size());
    const std::string text = head + a_message.elements + std::string(end);

    OS_LOG_DEBUG("<%s>%s</%s>", m_names.toProgram, text.c_str(), m_names.toProgram);
    const EOSSTS status =
        m_toProgram.Write(reinterpret_cast<const unsigned char*>(text.data()),
                          static_cast<unsigned>(text.size()), nullptr, timeout, 0, false);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("%s lost communication with the GUI...%d", m_names.toProgramLogPrefix, status);
    }
    return status == OS_STS_SUCCESS;
}
