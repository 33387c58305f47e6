#include "tests/support/web_scanner.h"

void FakeWebScanner::SetReply(const std::string& a_requestStart, std::vector<Reply> a_replies)
{
    const std::lock_guard guard(m_lock);
    m_replies[a_requestStart] = std::move(a_replies);
}

std::vector<std::string> FakeWebScanner::GetReceivedRequests() const
{
    const std::lock_guard guard(m_lock);
    return m_requests;
}

std::string FakeWebScanner::CreateReply(const std::string& a_request)
{
    const std::string request = a_request.substr(0, a_request.find(" HTTP/"));
    if (request == a_request) {
        return "no"; // for example, a client that tries TLS first
    }
    const std::string body = a_request.substr(a_request.find("\r\n\r\n") + 4);
    const std::lock_guard guard(m_lock);
    m_requests.push_back(body.empty() ? request : request + "\n" + body);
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
