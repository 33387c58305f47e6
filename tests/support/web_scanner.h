// The web API of a network scanner, in software.

#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "os/base/os_fd.h"

class WebScanner {
public:
    explicit WebScanner(int a_port = 0); // 0: a free one
    ~WebScanner();

    std::string Host() const { return "127.0.0.1:" + std::to_string(m_port); }
    // Of a request such as "GET /api/config/settings". All else is answered with 404.
    void Answer(const std::string& a_request, int a_status, const std::string& a_body);
    // The requests as they came: their first line without the protocol, then their body.
    std::vector<std::string> Heard() const;

private:
    void Run();
    void Serve(int a_socket);

    int m_port = 0;
    OsFd m_listener;
    mutable std::mutex m_lock; // guards the next two
    std::map<std::string, std::string> m_answers;
    std::vector<std::string> m_heard;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
