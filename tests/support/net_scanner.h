// FakeNetScanner: simulates a network scanner, which listens at one port for each pipe.

#pragma once

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "os/base/os_fd.h"
#include "os/usb/os_netpipes.h"

class FakeNetScanner {
public:
    FakeNetScanner();
    ~FakeNetScanner();

    // Returns the device record that a search would return for this scanner.
    OsUsbFind GetDeviceRecord() const;
    // Returns the pipe table for opening all pipes of the scanner.
    static OsUsbPipes GetPipeTable();

    // Sets the replies to requests for the scanner's lock. Each entry is used once, and the last
    // one is used for all further requests.
    //
    // An entry is a status ("success", "busy", "waking", "notowner") or a fault: "silence" sends no
    // reply, "half" sends half a frame, and "garbage" sends invalid data.
    void SetLockReplies(std::vector<std::string> a_statusesOrFaults);
    // Sends a_data to all clients of a pipe. If a_addsFrameHeader is true, the header of a frame is
    // added first (AddFrameHeader).
    void Send(EOSUSBPIPE a_pipe, const std::string& a_data, bool a_addsFrameHeader = true);
    static std::string AddFrameHeader(const std::string& a_data);
    void CloseConnections(); // closes all connections; clients can reconnect immediately

    std::vector<std::string> GetLockTasks() const; // the tasks received on the lock pipe
    // The number of connections that were accepted so far.
    std::atomic<int> acceptedConnectionCount = 0;
    std::string inquiry; // added to the reported inquiry, after the ports

private:
    struct Client {
        OsFd socket;
        EOSUSBPIPE pipe;
        bool hasEchoed = false;
        std::string input;
    };
    void Run();
    bool ReceiveInput(Client& a_client);
    void ProcessInput(Client& a_client);
    void ProcessLockTask(const std::string& a_task);
    std::string CreateLockReply(const std::string& a_status) const;
    void Write(EOSUSBPIPE a_pipe, const std::string& a_bytes);

    std::array<OsFd, OS_USBPIPE_LAST> m_listeners;
    std::array<int, OS_USBPIPE_LAST> m_ports = {};
    mutable std::mutex m_lock; // guards m_clients, m_lockReplies and m_lockTasks
    std::vector<Client> m_clients;
    std::vector<std::string> m_lockReplies;
    std::vector<std::string> m_lockTasks;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
