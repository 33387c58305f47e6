#include "os/channel/os_cossocket.h"

#include <arpa/inet.h>
#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <strings.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

// Answers each request, one a connection, with what Answer gives; an empty answer leaves the
// client waiting.
class HttpServer {
public:
    using Answer = std::function<std::string(const std::string& a_request)>;

    explicit HttpServer(Answer a_answer) : m_answer(std::move(a_answer))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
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
    std::string Url(const char* a_path) const { return m_url + a_path; }

private:
    void Run()
    {
        for (int client = 0; (client = accept(m_listener, nullptr, nullptr)) >= 0;) {
            m_clients.push_back(client);
            const std::string answer = m_answer(ReadRequest(client));
            if (!answer.empty()) {
                send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
                shutdown(client, SHUT_WR);
            }
        }
    }
    static std::string ReadRequest(int a_client)
    {
        std::string request;
        size_t wanted = std::string::npos;
        while (request.size() < wanted) {
            char buffer[4096];
            const ssize_t got = recv(a_client, buffer, sizeof buffer, 0);
            if (got <= 0) {
                break;
            }
            request.append(buffer, static_cast<size_t>(got));
            const size_t end = request.find("\r\n\r\n");
            const char* length = strcasestr(request.c_str(), "Content-Length: ");
            if (end != std::string::npos) {
                wanted = end + 4 + (length == nullptr ? 0 : std::strtoul(length + 16, nullptr, 10));
            }
        }
        return request;
    }

    Answer m_answer;
    int m_listener = -1;
    std::vector<int> m_clients;
    std::string m_url;
    std::thread m_thread;
};

// The request comes back as the reply.
std::string Echo(const std::string& a_request)
{
    return "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + a_request;
}

struct Reply {
    EOSSTS status = OS_STS_SUCCESS;
    int httpStatus = 0;
    std::string text;
};

Reply Request(COsSocket& a_socket, const std::string& a_url, const char* a_method = "GET",
              const std::string& a_body = "", unsigned a_milliseconds = 5000)
{
    Reply reply;
    void* block = &reply;
    unsigned size = 12345;
    reply.status =
        a_socket.HttpRequest(a_url.c_str(), a_method, a_body.data(), a_body.size(), &block, &size,
                             a_milliseconds, nullptr, nullptr, &reply.httpStatus);
    if (block != nullptr) {
        reply.text = static_cast<const char*>(block); // read as text, as callers do
        EXPECT_EQ(reply.text.size(), size);
        OsMemFree(block);
    } else {
        EXPECT_EQ(0U, size);
    }
    return reply;
}

class Http : public testing::Test {
protected:
    COsMem mem{OS_MEM_METHOD_MALLOC, 0};
    COsSocket socket;
};

TEST_F(Http, SendsWhatTheMethodAsksFor)
{
    const HttpServer server(Echo);
    Reply reply = Request(socket, server.Url("/api?x=1"), "get");
    EXPECT_EQ(OS_STS_SUCCESS, reply.status);
    EXPECT_EQ(200, reply.httpStatus);
    EXPECT_THAT(reply.text, StartsWith("GET /api?x=1 HTTP/1.1\r\n"));

    const std::string body(5000, 'b');
    reply = Request(socket, server.Url("/"), "post", body);
    EXPECT_THAT(reply.text, StartsWith("POST / "));
    EXPECT_THAT(reply.text, HasSubstr("Content-Type: application/json\r\n"));
    EXPECT_THAT(reply.text, HasSubstr("\r\n\r\n" + body));
    EXPECT_THAT(Request(socket, server.Url("/"), "POST").text, HasSubstr("Content-Length: 0\r\n"));

    reply = Request(socket, server.Url("/"), "Delete");
    EXPECT_THAT(reply.text, StartsWith("DELETE / "));
    EXPECT_THAT(reply.text, HasSubstr("Accept: text / html, */*; q=0.01\r\n"));
    EXPECT_THAT(Request(socket, server.Url("/"), "put").text, StartsWith("GET / "));
}

TEST_F(Http, ReportsWhatTheServerDoes)
{
    const HttpServer server([](const std::string& a_request) -> std::string {
        const auto asksFor = [&](const char* a_path) {
            return a_request.find(a_path) != std::string::npos;
        };
        const std::string close = "Connection: close\r\n";
        return asksFor("/missing") ? "HTTP/1.1 404 No\r\n" + close + "\r\nnone"
               : asksFor("/empty") ? "HTTP/1.1 204 No\r\n" + close + "\r\n"
               : asksFor("/moved") ? "HTTP/1.1 302 No\r\nLocation: /empty\r\n" + close + "\r\nold"
               : asksFor("/large")
                   ? "HTTP/1.1 200 OK\r\n" + close + "\r\n" + std::string(2 * 1024 * 1024 + 1, 'x')
                   : "no HTTP at all";
    });
    const struct {
        const char* path;
        EOSSTS status;
        int httpStatus;
        const char* text;
    } rows[] = {
        {"/missing", OS_STS_SUCCESS, 404, "none"},
        {"/empty", OS_STS_SUCCESS, 204, ""},
        {"/moved", OS_STS_SUCCESS, 204, ""},
        {"/large", OS_STS_FAILED, 200, ""},
        {"/odd", OS_STS_FAILED, 0, ""},
    };
    for (const auto& row : rows) {
        const Reply reply = Request(socket, server.Url(row.path));
        EXPECT_EQ(row.status, reply.status) << row.path;
        EXPECT_EQ(row.httpStatus, reply.httpStatus) << row.path;
        EXPECT_EQ(row.text, reply.text) << row.path;
    }
}

// A long poll ends on request; others on the same object go on.
TEST_F(Http, CancelsWhatRuns)
{
    std::atomic<bool> isPolled = false;
    const HttpServer server([&isPolled](const std::string& a_request) {
        const bool isPoll = a_request.find("/poll") != std::string::npos;
        isPolled = isPolled || isPoll;
        return isPoll ? "" : Echo(a_request);
    });
    socket.HttpCancel(false);
    const auto start = std::chrono::steady_clock::now();
    std::thread poll([&] {
        const Reply reply = Request(socket, server.Url("/poll"), "GET", "", 35'000);
        EXPECT_EQ(OS_STS_DISCONNECTED, reply.status);
    });
    EXPECT_TRUE(WaitUntil([&] { return isPolled.load(); }));
    EXPECT_EQ(200, Request(socket, server.Url("/")).httpStatus) << "while the other one waits";
    socket.HttpCancel(false);
    poll.join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(200, Request(socket, server.Url("/")).httpStatus);
}

} // namespace
