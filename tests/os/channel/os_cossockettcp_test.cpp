#include "os/channel/os_cossocket.h"

#include <chrono>
#include <future>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "os/channel/os_cossocketend.h"
#include "os/process/os_costhread.h"
#include "tests/support/socket_text.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A connected server and client in this process.
class Tcp : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(OS_STS_SUCCESS, server.Create(nullptr, "0", OS_SOCKETTYPE_TCP, "test"));
        ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(address, sizeof address, port, sizeof port));
        ASSERT_EQ(OS_STS_SUCCESS, server.Listen(1));
    }
    void Open()
    {
        ASSERT_EQ(OS_STS_SUCCESS, client.Connect("localhost", port, "test", 0, true, 1000));
        ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));
    }

    COsSocket server;
    COsSocket client;
    char address[64];
    char port[16];
    unsigned count = 0;
    std::string text;
};

TEST_F(Tcp, ExchangesTexts)
{
    EXPECT_STREQ("127.0.0.1", address);
    EXPECT_STRNE("0", port);
    Open();
    EXPECT_EQ(OS_STS_SUCCESS, client.WriteString("<task/>", &count));
    EXPECT_EQ(7U, count);
    EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, 1000, &text));
    EXPECT_EQ("<task/>", text);
    EXPECT_EQ(OS_STS_SUCCESS, server.WriteString("", &count));
    EXPECT_EQ(0U, count);

    // There is no data to read. With a time-out of 0, the server doesn't wait and returns
    // OS_STS_DISCONNECTED, although the connection still exists.
    EXPECT_EQ(OS_STS_DISCONNECTED, ReadText(server, 0, &text));
    EXPECT_EQ(OS_STS_TIMEOUT, ReadText(server, 50, &text));
    EXPECT_EQ(OS_STS_TIMEOUT, ReadText(client, 50, &text));

    client.Close(false);
    EXPECT_EQ(OS_STS_PEERDIED, ReadText(server, 1000, &text));
    EXPECT_EQ(OS_STS_BADARGUMENT, ReadText(client, 1000, &text));
    EXPECT_EQ(OS_STS_BADARGUMENT, client.WriteString("late", &count));
}

// Writes more than fits into the buffers of the system, so that the writer must wait for the
// reader.
TEST_F(Tcp, WritesEverythingOrFails)
{
    Open();
    const std::string frame(32 << 20, 'x');
    std::thread writer([&] { EXPECT_EQ(OS_STS_SUCCESS, WriteText(client, frame)); });
    std::vector<unsigned char> buffer(1 << 20);
    size_t received = 0;
    while (received < frame.size() &&
           server.Read(buffer.data(), buffer.size(), &count, 5000) == OS_STS_SUCCESS) {
        received += count;
    }
    writer.join();
    EXPECT_EQ(frame.size(), received);

    EXPECT_EQ(OS_STS_TIMEOUT, WriteText(server, frame, 50)) << "nobody reads";
    auto stuck = std::async(std::launch::async, [&] { return WriteText(client, frame); });
    for (int i = 0; i < 4; ++i) {
        client.CancelSelect();
        EXPECT_EQ(std::future_status::timeout, stuck.wait_for(50ms)) << "it only ends reads";
    }
    client.Close(false);
    EXPECT_EQ(OS_STS_DISCONNECTED, stuck.get());
    EXPECT_EQ(OS_STS_DISCONNECTED, WriteText(server, frame, 1000)) << "no signal, just a status";
}

TEST_F(Tcp, WaitsCanBeCancelled)
{
    Open();
    int readable = 0;
    const auto start = Clock::now();
    std::thread waiting([&] {
        EXPECT_EQ(OS_STS_CANCELLED, client.Select(&readable, nullptr, nullptr, 30'000));
        EXPECT_EQ(OS_STS_DISCONNECTED, ReadText(client, 0, &text)) << "closed meanwhile";
    });
    std::this_thread::sleep_for(50ms);
    client.CancelSelect();
    std::this_thread::sleep_for(50ms);
    client.Close(false);
    waiting.join();

    server.CancelSelect();
    EXPECT_EQ(OS_STS_DISCONNECTED, ReadText(server, 30'000, &text)) << "nobody waited: the next";
    EXPECT_LT(Clock::now() - start, 5s);
    EXPECT_EQ(OS_STS_PEERDIED, ReadText(server, 30'000, &text)) << "the one after runs normally";
}

TEST_F(Tcp, SelectReportsWhetherReadsAndWritesArePossible)
{
    Open();
    int readable = 1;
    int writable = 0;
    EXPECT_EQ(OS_STS_TIMEOUT, client.Select(&readable, nullptr, nullptr, 20));
    EXPECT_EQ(OS_STS_SUCCESS, client.Select(&readable, &writable, nullptr, 1000));
    EXPECT_EQ(0, readable);
    EXPECT_EQ(1, writable);
    EXPECT_EQ(OS_STS_SUCCESS, server.WriteString("x", &count));
    EXPECT_EQ(OS_STS_SUCCESS, client.Select(&readable, nullptr, nullptr, 1000));
    EXPECT_EQ(1, readable);
}

// A graceful close sends all remaining data first, and waits until the peer has closed, too.
TEST_F(Tcp, ClosesGracefully)
{
    Open();
    const std::string last(100'000, 'x');
    ASSERT_EQ(OS_STS_SUCCESS, WriteText(server, "unread"));
    ASSERT_EQ(OS_STS_SUCCESS, WriteText(client, last));
    std::thread closing([&] { client.Close(true); });
    std::this_thread::sleep_for(50ms);
    size_t received = 0;
    EOSSTS status = OS_STS_SUCCESS;
    while (status == OS_STS_SUCCESS) {
        status = ReadText(server, 1000, &text);
        received += text.size();
    }
    EXPECT_EQ(OS_STS_PEERDIED, status);
    EXPECT_EQ(last.size(), received);
    server.Close(false);
    const auto start = Clock::now();
    closing.join();
    EXPECT_LT(Clock::now() - start, 1s) << "it goes when the peer has gone";
}

TEST_F(Tcp, APortCanBeReusedImmediately)
{
    Open();
    // The server closes first, so its port stays in the state TIME_WAIT. It must be possible to use
    // the port again anyway.
    server.Close(false);
    client.Close(false);
    EXPECT_EQ(OS_STS_SUCCESS, server.Create("localhost", port, OS_SOCKETTYPE_TCP, "again"));
    EXPECT_EQ(OS_STS_SUCCESS, server.Listen(1));
    Open();
}

TEST_F(Tcp, ConnectTimesOut)
{
    server.Close(false);
    EXPECT_EQ(OS_STS_FAILED, client.Connect(address, port)) << "refused";

    // This server accepts no connection. Its queue is full, so the system drops further requests.
    COsSocket full;
    ASSERT_EQ(OS_STS_SUCCESS, full.Create(nullptr, "0", OS_SOCKETTYPE_TCP, "full"));
    ASSERT_EQ(OS_STS_SUCCESS, full.Listen(0));
    EXPECT_EQ(OS_STS_SUCCESS, full.GetAddress(address, sizeof address, port, sizeof port));
    COsSocket queued;
    ASSERT_EQ(OS_STS_SUCCESS, queued.Connect(address, port));
    const auto start = Clock::now();
    EXPECT_EQ(OS_STS_FAILED, client.Connect(address, port, "late", 0, true, 100));
    EXPECT_LT(Clock::now() - start, 2s);
}

// A cancelled thread ends in its next call that can wait. If it ends in a destructor, the whole
// process ends. The thread must therefore not end in the destructor of OsCancellableWait.
TEST(SocketWait, ToleratesACancelInItsDestructor)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address sanitizer can't follow a cancel";
#endif
    const auto wait = [](void*) -> void* {
        OsWaitCanceller gate;
        const OsCancellableWait ended(gate);
        gate.CancelRunningOrNext();
        for (const auto end = Clock::now() + 200ms; Clock::now() < end;) {
        }
        return nullptr;
    };
    COsThread thread;
    ASSERT_EQ(OS_STS_SUCCESS, thread.Start("wait", wait, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 20));
    EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
}

} // namespace
