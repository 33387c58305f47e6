// FakeWebScanner: simulates the web API of a network scanner.

#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/http_server.h"

class FakeWebScanner {
public:
    struct Reply {
        int status; // HTTP status; 0: no reply is sent
        std::string body = "{}";
    };

    explicit FakeWebScanner(int a_port = 0) // 0: any free port
        : m_server([this](const std::string& a_text) { return CreateReply(a_text); }, a_port)
    {
    }

    std::string GetHostAndPort() const
    {
        return m_server.GetUrl("").substr(std::strlen("http://"));
    }
    // Sets the reply to requests that start with a_requestStart, such as "GET
    // /api/config/settings". Requests without a reply get 404.
    void SetReply(const std::string& a_requestStart, int a_status, const std::string& a_body)
    {
        SetReply(a_requestStart, {{a_status, a_body}});
    }
    // Sets several replies. They are sent in turn, and the last one is sent for all further
    // requests.
    void SetReply(const std::string& a_requestStart, std::vector<Reply> a_replies);
    // Returns the received requests: the first line without the protocol version, then the body if
    // there is one.
    std::vector<std::string> GetReceivedRequests() const;

private:
    std::string CreateReply(const std::string& a_request);

    mutable std::mutex m_lock; // guards m_replies and m_requests
    std::map<std::string, std::vector<Reply>> m_replies;
    std::vector<std::string> m_requests;
    HttpServer m_server;
};
