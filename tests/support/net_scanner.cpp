#include "tests/support/net_scanner.h"

#include <arpa/inet.h>
#include <cstring>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include "os/base/os_bytes.h"

namespace {

constexpr struct {
    EOSUSBPIPE pipe;
    // The element that contains the port in the inquiry, or null if the inquiry doesn't contain the
    // port.
    const char* tag;
} s_pipes[] = {
    {OS_USBPIPE_LOCKOUT, nullptr},       {OS_USBPIPE_LOCKIN, nullptr},
    {OS_USBPIPE_MGRIN, "mgrin"},         {OS_USBPIPE_BULKIN, "bulkin"},
    {OS_USBPIPE_BULKOUT, "bulkout"},     {OS_USBPIPE_IMAGEFRONT, "imagefront"},
    {OS_USBPIPE_INTERRUPT, "interrupt"},
};

} // namespace

std::string FakeNetScanner::AddFrameHeader(const std::string& a_data)
{
    std::string frame;
    OsAppendLittleEndian<uint32_t>(&frame, static_cast<uint32_t>(16 + a_data.size()));
    OsAppendLittleEndian<uint16_t>(&frame, 1);
    OsAppendLittleEndian<uint16_t>(&frame, 16);
    OsAppendLittleEndian<uint32_t>(&frame, 0);
    OsAppendLittleEndian<uint32_t>(&frame, 42); // id of the scanner's lock
    return frame + a_data;
}

FakeNetScanner::FakeNetScanner() : m_lockReplies{"success"}
{
    for (const auto& row : s_pipes) {
        OsFd& listener = m_listeners[row.pipe];
        listener.Reset(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        auto* const place = reinterpret_cast<sockaddr*>(&address);
        socklen_t size = sizeof address;
        if (bind(listener.Get(), place, size) != 0 || listen(listener.Get(), 10) != 0 ||
            getsockname(listener.Get(), place, &size) != 0) {
            abort();
        }
        m_ports[row.pipe] = ntohs(address.sin_port);
    }
    m_thread = std::thread(&FakeNetScanner::Run, this);
}

FakeNetScanner::~FakeNetScanner()
{
    m_isEnding = true;
    m_thread.join();
}

OsUsbFind FakeNetScanner::GetDeviceRecord() const
{
    OsUsbFind device = {};
    device.eosusbwire = OS_USBWIRE_ETHER;
    strcpy(device.group, "models");
    strcpy(device.address, "127.0.0.1");
    strcpy(device.serialnumber, "00001324");
    device.vid = 0x1209;
    device.pid = 0x0001;
    strcpy(device.lockportout, std::to_string(m_ports[OS_USBPIPE_LOCKOUT]).c_str());
    strcpy(device.lockportin, std::to_string(m_ports[OS_USBPIPE_LOCKIN]).c_str());
    return device;
}

OsUsbPipes FakeNetScanner::GetPipeTable()
{
    OsUsbPipes pipes = {};
    for (const auto& row : s_pipes) {
        pipes[row.pipe] = {row.pipe, 1, 0, ""};
    }
    return pipes;
}

void FakeNetScanner::SetLockReplies(std::vector<std::string> a_statusesOrFaults)
{
    const std::lock_guard guard(m_lock);
    m_lockReplies = std::move(a_statusesOrFaults);
}

std::vector<std::string> FakeNetScanner::GetLockTasks() const
{
    const std::lock_guard guard(m_lock);
    return m_lockTasks;
}

void FakeNetScanner::CloseConnections()
{
    const std::lock_guard guard(m_lock);
    m_clients.clear();
}

void FakeNetScanner::Send(EOSUSBPIPE a_pipe, const std::string& a_data, bool a_addsFrameHeader)
{
    const std::lock_guard guard(m_lock);
    Write(a_pipe, a_addsFrameHeader ? AddFrameHeader(a_data) : a_data);
}

void FakeNetScanner::Write(EOSUSBPIPE a_pipe, const std::string& a_bytes)
{
    for (const Client& client : m_clients) {
        if (client.pipe == a_pipe) {
            send(client.socket.Get(), a_bytes.data(), a_bytes.size(), MSG_NOSIGNAL);
        }
    }
}

void FakeNetScanner::Run()
{
    while (!m_isEnding) {
        std::vector<pollfd> waiting;
        for (const auto& row : s_pipes) {
            waiting.push_back({m_listeners[row.pipe].Get(), POLLIN, 0});
        }
        {
            const std::lock_guard guard(m_lock);
            for (const Client& client : m_clients) {
                waiting.push_back({client.socket.Get(), POLLIN, 0});
            }
        }
        poll(waiting.data(), waiting.size(), 5);
        const std::lock_guard guard(m_lock);
        std::erase_if(m_clients, [&](Client& a_client) { return !ReceiveInput(a_client); });
        for (size_t i = 0; i < std::size(s_pipes); ++i) {
            if ((waiting[i].revents & POLLIN) != 0) {
                const int listener = m_listeners[s_pipes[i].pipe].Get();
                m_clients.push_back({OsFd(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)),
                                     s_pipes[i].pipe, false, ""});
                acceptedConnectionCount++;
            }
        }
    }
}

// Returns false if the client has closed the connection.
bool FakeNetScanner::ReceiveInput(Client& a_client)
{
    char part[65536];
    const ssize_t got = recv(a_client.socket.Get(), part, sizeof part, MSG_DONTWAIT);
    if (got <= 0) {
        return got < 0 && errno == EAGAIN;
    }
    a_client.input.append(part, static_cast<size_t>(got));
    ProcessInput(a_client);
    return true;
}

void FakeNetScanner::ProcessInput(Client& a_client)
{
    std::string& input = a_client.input;
    if (!a_client.hasEchoed) {
        const size_t end = input.find('\0');
        if (end == std::string::npos) {
            return;
        }
        send(a_client.socket.Get(), input.data(), end + 1, MSG_NOSIGNAL);
        input.erase(0, end + 1);
        a_client.hasEchoed = true;
    }
    while (input.size() >= 16 && input.size() >= OsReadLittleEndian<uint32_t>(input.data())) {
        const uint32_t total = OsReadLittleEndian<uint32_t>(input.data());
        const std::string data = input.substr(16, total - 16);
        input.erase(0, total);
        if (a_client.pipe == OS_USBPIPE_LOCKOUT) {
            ProcessLockTask(data);
        } else {
            // A command is sent back as its own reply.
            Write(OS_USBPIPE_BULKIN, AddFrameHeader(data));
        }
    }
}

void FakeNetScanner::ProcessLockTask(const std::string& a_task)
{
    m_lockTasks.push_back(a_task);
    std::string mood = "success";
    if (a_task.find("<resourcelock>") != std::string::npos) {
        mood = m_lockReplies.front();
        if (m_lockReplies.size() > 1) {
            m_lockReplies.erase(m_lockReplies.begin());
        }
    }
    const std::string frame = AddFrameHeader(CreateLockReply(mood));
    if (mood == "half") {
        Write(OS_USBPIPE_LOCKIN, frame.substr(0, frame.size() / 2));
    } else if (mood == "garbage") {
        Write(OS_USBPIPE_LOCKIN, std::string(100, '\x07'));
    } else if (mood != "silence") {
        Write(OS_USBPIPE_LOCKIN, frame);
    }
}

std::string FakeNetScanner::CreateLockReply(const std::string& a_status) const
{
    std::string reply = "<task><reportresourcelock><status>" + a_status +
                        "</status><lockid>77</lockid><vid>1209</vid><pid>0001</pid>"
                        "<wakingcount>1</wakingcount><wakingmax>2</wakingmax><reportinquiry>";
    for (const auto& row : s_pipes) {
        if (row.tag != nullptr) {
            reply += "<" + std::string(row.tag) + ">" + std::to_string(m_ports[row.pipe]) + "</" +
                     row.tag + ">";
        }
    }
    return reply + inquiry + "</reportinquiry></reportresourcelock></task>";
}
