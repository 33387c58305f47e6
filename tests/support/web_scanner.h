// WebScanner: simulates the web API of a network scanner.

#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/http_server.h"

class WebScanner {
public:
    struct Reply {
        int status; // HTTP status; 0: no reply is sent
        std::string body = "{}";
    };

    explicit WebScanner(int a_port = 0) // 0: any free port
        : m_server([this](const std::string& a_text) { return Serve(a_text); }, a_port)
    {
    }

    std::string Host() const { return m_server.Url("").substr(std::strlen("http://")); }
    // Sets the reply to requests that start with a_request, such as "GET /api/config/settings".
    // Requests without a reply get 404.
    void Answer(const std::string& a_request, int a_status, const std::string& a_body)
    {
        Answer(a_request, {{a_status, a_body}});
    }
    // Sets several replies. They are sent in turn, and the last one is sent for all further
    // requests.
    void Answer(const std::string& a_request, std::vector<Reply> a_replies);
    // Returns the received requests: the first line without the protocol version, then the body if
    // there is one.
    std::vector<std::string> Heard() const;

private:
    std::string Serve(const std::string& a_text);

    mutable std::mutex m_lock; // guards m_replies and m_heard
    std::map<std::string, std::vector<Reply>> m_replies;
    std::vector<std::string> m_heard;
    HttpServer m_server;
};
