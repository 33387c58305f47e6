#include "tests/support/web_scanner.h"

void WebScanner::Answer(const std::string& a_request, std::vector<Reply> a_replies)
{
    const std::lock_guard guard(m_lock);
    m_replies[a_request] = std::move(a_replies);
}

std::vector<std::string> WebScanner::Heard() const
{
    const std::lock_guard guard(m_lock);
    return m_heard;
}

std::string WebScanner::Serve(const std::string& a_text)
{
    const std::string request = a_text.substr(0, a_text.find(" HTTP/"));
    if (request == a_text) {
        return "no"; // for example, a client that tries TLS first
    }
    const std::string body = a_text.substr(a_text.find("\r\n\r\n") + 4);
    const std::lock_guard guard(m_lock);
    m_heard.push_back(body.empty() ? request : request + "\n" + body);
    Reply reply = {404};
    for (auto& [start, replies] : m_replies) {
        if (request.starts_with(start)) {
            reply = replies.front();
            replies.erase(replies.begin(), replies.begin() + (replies.size() > 1 ? 1 : 0));
        }
    }
    return reply.status == 0 ? ""
                             : "HTTP/1.1 " + std::to_string(reply.status) +
                                   " Answer\r\nConnection: close\r\nContent-Length: " +
                                   std::to_string(reply.body.size()) + "\r\n\r\n" + reply.body;
}
