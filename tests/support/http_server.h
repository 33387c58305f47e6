// HttpServer: a small HTTP server that stands for a scanner with a web API.

#pragma once

#include <arpa/inet.h>
#include <cstring>
#include <functional>
#include <netinet/in.h>
#include <string>
#include <strings.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

// Accepts one request per connection and replies with the string that a_createReply returns. If
// that string is empty, the client gets no reply and its connection stays open.
//
// The server uses a separate thread, which also calls a_createReply. It listens at a_port of
// 127.0.0.1, or at a free port if a_port is 0.
class HttpServer {
public:
    using ReplyFunction = std::function<std::string(const std::string& a_request)>;

    explicit HttpServer(ReplyFunction a_createReply, int a_port = 0)
        : m_createReply(std::move(a_createReply))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(a_port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const int isOn = 1;
        setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &isOn, sizeof isOn);
        bind(m_listener, reinterpret_cast<sockaddr*>(&address), size);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
        listen(m_listener, 10);
        m_url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        m_thread = std::thread([this] { Run(); });
    }
    ~HttpServer()
    {
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
        for (const int client : m_clients) {
            close(client);
        }
    }
    std::string GetUrl(const char* a_path) const { return m_url + a_path; }

private:
    void Run()
    {
        for (int client = 0; (client = accept(m_listener, nullptr, nullptr)) >= 0;) {
            m_clients.push_back(client);
            const std::string answer = m_createReply(ReadRequest(client));
            if (!answer.empty()) {
                send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
                shutdown(client, SHUT_WR);
            }
        }
    }
    static std::string ReadRequest(int a_client)
    {
        const timeval timeout = {2, 0};
        setsockopt(a_client, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
        std::string request;
        size_t wanted = std::string::npos;
        while (request.size() < wanted) {
            char buffer[4096];
            const ssize_t got = recv(a_client, buffer, sizeof buffer, 0);
            if (got <= 0) {
                break;
            }
            request.append(buffer, static_cast<size_t>(got));
            if (request[0] < 'A') {
                break; // not HTTP: a client that tries TLS
            }
            const size_t end = request.find("\r\n\r\n");
            const char* length = strcasestr(request.c_str(), "Content-Length: ");
            if (end != std::string::npos) {
                wanted = end + 4 + (length == nullptr ? 0 : std::strtoul(length + 16, nullptr, 10));
            }
        }
        return request;
    }

    ReplyFunction m_createReply;
    int m_listener = -1;
    std::vector<int> m_clients;
    std::string m_url;
    std::thread m_thread;
};
