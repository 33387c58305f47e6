// A scanner in the network, in software: it listens on a port for each of its pipes.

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

class NetScanner {
public:
    NetScanner();
    ~NetScanner();

    // The record of it, as a search gives it, and a request for all of its pipes.
    OsUsbFind Device() const;
    static OsUsbPipes Pipes();

    // How it answers those who ask for its lock: "success", "busy", "waking", "notowner";
    // "silence", "half" for half a frame, or "garbage". The first ones of the list answer once
    // each.
    void Answer(std::vector<std::string> a_moods);
    // A message on a pipe; as it is, or in a frame.
    void Send(EOSUSBPIPE a_pipe, const std::string& a_data, bool a_isFramed = true);
    static std::string Frame(const std::string& a_data);
    void Unplug(); // and is plugged in again at once

    std::vector<std::string> Heard() const; // on the lock's pipe
    std::atomic<int> connects = 0;
    std::string inquiry; // after the ports

private:
    struct Client {
        OsFd socket;
        EOSUSBPIPE pipe;
        bool hasEchoed = false;
        std::string input;
    };
    void Run();
    bool Receive(Client& a_client);
    void Take(Client& a_client);
    void TakeTask(const std::string& a_task);
    std::string Reply(const std::string& a_mood) const;
    void Write(EOSUSBPIPE a_pipe, const std::string& a_bytes);

    std::array<OsFd, OS_USBPIPE_LAST> m_listeners;
    std::array<int, OS_USBPIPE_LAST> m_ports = {};
    mutable std::mutex m_lock; // guards what follows
    std::vector<Client> m_clients;
    std::vector<std::string> m_moods;
    std::vector<std::string> m_heard;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
