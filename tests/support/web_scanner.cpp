#include "tests/support/web_scanner.h"

#include <arpa/inet.h>
#include <cstdlib>
#include <poll.h>
#include <sys/socket.h>

WebScanner::WebScanner(int a_port) : m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    const int isOn = 1;
    setsockopt(m_listener.Get(), SOL_SOCKET, SO_REUSEADDR, &isOn, sizeof isOn);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(a_port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    if (bind(m_listener.Get(), any, size) == 0 && listen(m_listener.Get(), 8) == 0 &&
        getsockname(m_listener.Get(), any, &size) == 0) {
        m_port = ntohs(address.sin_port);
    }
    m_thread = std::thread(&WebScanner::Run, this);
}

WebScanner::~WebScanner()
{
    m_isEnding = true;
    m_thread.join();
}

void WebScanner::Answer(const std::string& a_request, int a_status, const std::string& a_body)
{
    const std::lock_guard guard(m_lock);
    m_answers[a_request] =
        "HTTP/1.1 " + std::to_string(a_status) +
        " Answer\r\nConnection: close\r\nContent-Length: " + std::to_string(a_body.size()) +
        "\r\n\r\n" + a_body;
}

std::vector<std::string> WebScanner::Heard() const
{
    const std::lock_guard guard(m_lock);
    return m_heard;
}

void WebScanner::Run()
{
    constexpr int slice = 20; // milliseconds
    while (!m_isEnding) {
        pollfd wait = {m_listener.Get(), POLLIN, 0};
        if (poll(&wait, 1, slice) > 0) {
            const OsFd client(accept4(m_listener.Get(), nullptr, nullptr, SOCK_CLOEXEC));
            Serve(client.Get());
        }
    }
}

// One request. Who doesn't speak HTTP, such as a client that tries TLS first, is left.
void WebScanner::Serve(int a_socket)
{
    const timeval patience = {2, 0};
    setsockopt(a_socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    std::string text;
    size_t expected = std::string::npos;
    while (text.size() < expected) {
        char piece[4096];
        const ssize_t count = recv(a_socket, piece, sizeof piece, 0);
        if (count <= 0 || (text.empty() && (piece[0] < 'A' || piece[0] > 'Z'))) {
            return;
        }
        text.append(piece, static_cast<size_t>(count));
        if (const size_t end = text.find("\r\n\r\n"); end != text.npos) {
            const size_t length = text.find("Content-Length: ");
            expected = end + 4 +
                       (length < end ? std::strtoul(text.c_str() + length + 16, nullptr, 10) : 0);
        }
    }
    const std::string request = text.substr(0, text.find(" HTTP/"));
    const std::string body = text.substr(text.find("\r\n\r\n") + 4);
    const std::lock_guard guard(m_lock);
    m_heard.push_back(body.empty() ? request : request + "\n" + body);
    const auto found = m_answers.find(request);
    const std::string answer =
        found == m_answers.end()
            ? "HTTP/1.1 404 Nothing\r\nConnection: close\r\nContent-Length: 0\r\n\r\n"
            : found->second;
    send(a_socket, answer.data(), answer.size(), MSG_NOSIGNAL);
}
