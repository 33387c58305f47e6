#include "os/channel/os_cossocket.h"

#include <atomic>
#include <chrono>
#include <gmock/gmock.h>
#include <thread>

#include "os/base/memory/os_cosmem.h"
#include "tests/support/http_server.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

std::string CreateEchoReply(const std::string& a_request)
{
    return "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + a_request;
}

struct Reply {
    EOSSTS status = OS_STS_SUCCESS;
    int httpStatus = 0;
    std::string text;
};

Reply SendRequest(COsSocket& a_socket, const std::string& a_url, const char* a_method = "GET",
                  const std::string& a_body = "", unsigned a_timeoutMs = 5000)
{
    Reply reply;
    void* block = &reply;
    unsigned size = 12345;
    reply.status =
        a_socket.HttpRequest(a_url.c_str(), a_method, a_body.data(), a_body.size(), &block, &size,
                             a_timeoutMs, nullptr, nullptr, &reply.httpStatus);
    if (block != nullptr) {
        reply.text = static_cast<const char*>(block); // read up to the NUL, as callers do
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

TEST_F(Http, SendsARequestForEachMethod)
{
    const HttpServer server(CreateEchoReply);
    Reply reply = SendRequest(socket, server.GetUrl("/api?x=1"), "get");
    EXPECT_EQ(OS_STS_SUCCESS, reply.status);
    EXPECT_EQ(200, reply.httpStatus);
    EXPECT_THAT(reply.text, StartsWith("GET /api?x=1 HTTP/1.1\r\n"));

    const std::string body(5000, 'b');
    reply = SendRequest(socket, server.GetUrl("/"), "post", body);
    EXPECT_THAT(reply.text, StartsWith("POST / "));
    EXPECT_THAT(reply.text, HasSubstr("Content-Type: application/json\r\n"));
    EXPECT_THAT(reply.text, HasSubstr("\r\n\r\n" + body));
    EXPECT_THAT(SendRequest(socket, server.GetUrl("/"), "POST").text,
                HasSubstr("Content-Length: 0\r\n"));

    reply = SendRequest(socket, server.GetUrl("/"), "Delete");
    EXPECT_THAT(reply.text, StartsWith("DELETE / "));
    EXPECT_THAT(reply.text, HasSubstr("Accept: text / html, */*; q=0.01\r\n"));
    EXPECT_THAT(SendRequest(socket, server.GetUrl("/"), "put").text, StartsWith("GET / "));
}

TEST_F(Http, ReportsTheServersReplyAndErrors)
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
        const Reply reply = SendRequest(socket, server.GetUrl(row.path));
        EXPECT_EQ(row.status, reply.status) << row.path;
        EXPECT_EQ(row.httpStatus, reply.httpStatus) << row.path;
        EXPECT_EQ(row.text, reply.text) << row.path;
    }
}

TEST_F(Http, IgnoresTheProxyForWebPages)
{
    const HttpServer server(CreateEchoReply);
    setenv("http_proxy", "http://127.0.0.1:1", 1);
    EXPECT_EQ(200, SendRequest(socket, server.GetUrl("/")).httpStatus);
}

// HttpCancel ends a request that another thread is waiting for. Later requests on the same object
// work normally.
TEST_F(Http, CancelsARunningRequest)
{
    std::atomic<bool> isPolled = false;
    const HttpServer server([&isPolled](const std::string& a_request) {
        const bool isPoll = a_request.find("/poll") != std::string::npos;
        isPolled = isPolled || isPoll;
        return isPoll ? "" : CreateEchoReply(a_request);
    });
    socket.HttpCancel(false);
    const auto start = std::chrono::steady_clock::now();
    std::thread poll([&] {
        const Reply reply = SendRequest(socket, server.GetUrl("/poll"), "GET", "", 35'000);
        EXPECT_EQ(OS_STS_DISCONNECTED, reply.status);
    });
    EXPECT_TRUE(WaitUntil([&] { return isPolled.load(); }));
    EXPECT_EQ(200, SendRequest(socket, server.GetUrl("/")).httpStatus)
        << "while the other one waits";
    socket.HttpCancel(false);
    poll.join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_EQ(200, SendRequest(socket, server.GetUrl("/")).httpStatus);
}

} // namespace
