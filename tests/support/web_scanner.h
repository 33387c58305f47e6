// The web API of a network scanner, in software.

#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/http_server.h"

class WebScanner {
public:
    struct Reply {
        int status; // 0: the client is left waiting
        std::string body = "{}";
    };

    explicit WebScanner(int a_port = 0) // 0: a free one
        : m_server([this](const std::string& a_text) { return Serve(a_text); }, a_port)
    {
    }

    std::string Host() const { return m_server.Url("").substr(std::strlen("http://")); }
    // Requests that begin so, such as "GET /api/config/settings". All else is answered with 404.
    void Answer(const std::string& a_request, int a_status, const std::string& a_body)
    {
        Answer(a_request, {{a_status, a_body}});
    }
    // These in turn; the last one stays.
    void Answer(const std::string& a_request, std::vector<Reply> a_replies);
    // The requests as they came: their first line without the protocol, then their body.
    std::vector<std::string> Heard() const;

private:
    std::string Serve(const std::string& a_text);

    mutable std::mutex m_lock; // guards the next two
    std::map<std::string, std::vector<Reply>> m_replies;
    std::vector<std::string> m_heard;
    HttpServer m_server;
};
