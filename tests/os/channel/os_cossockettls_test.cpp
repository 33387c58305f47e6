/*
 * Checks the TLS side of COsSocket against real listeners. The fixture makes a self-signed
 * certificate, starts openssl as a child process and takes the port from the child's output, and
 * the test then reuses one client socket for several connections. A separate test replaces that
 * server with a bare TCP listener, to see what each TLS mode does when the handshake gets no
 * answer.
 */
#include "os/channel/os_cossocket.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

#include "os/process/os_costhread.h"
#include "tests/support/socket_text.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Runs a TLS server that sends each line back reversed. The system trusts its certificate for
// "localhost".
class Tls : public testing::Test {
protected:
    void SetUp() override
    {
        char name[] = "/tmp/tls_test.XXXXXX";
        folder = mkdtemp(name);
        const std::string files = "-keyout " + folder + "/key -out " + folder + "/certificate";
        ASSERT_EQ(0,
                  std::system(("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=test "
                               "-addext subjectAltName=DNS:localhost " +
                               files + " 2>/dev/null")
                                  .c_str()));
        setenv("SSL_CERT_FILE", (folder + "/certificate").c_str(), 1);
        // Port 0 lets the system choose a free port, so the real one has to be read from the
        // output.
        ASSERT_EQ(OS_STS_SUCCESS,
                  server.Spawn(OS_SPAWNFLAGS_PIPES, "/usr/bin/openssl", "openssl", "s_server",
                               "-accept", "127.0.0.1:0", "-rev", "-key", (folder + "/key").c_str(),
                               "-cert", (folder + "/certificate").c_str(), nullptr));
        char line[256];
        unsigned length = 0;
        while (port.empty() &&
               server.SpawnReadLine(reinterpret_cast<unsigned char*>(line), sizeof line, &length,
                                    10'000) == OS_STS_SUCCESS) {
            const std::string text(line, length);
            if (text.starts_with("ACCEPT ")) {
                port = std::to_string(std::stoi(text.substr(text.rfind(':') + 1)));
            }
        }
        ASSERT_FALSE(port.empty());
    }
    void TearDown() override
    {
        server.SpawnStop(1000);
        std::filesystem::remove_all(folder);
    }
    EOSSTS Connect(const char* a_host, EOSSOCKETTLS a_tls)
    {
        return client.Connect(a_host, port.c_str(), "test", 0, true, 5000, true, false, a_tls);
    }

    std::string folder;
    std::string port;
    COsThread server;
    COsSocket client;
    std::string text;
};

TEST_F(Tls, EncryptsTheConnectionOrFails)
{
    ASSERT_EQ(OS_STS_SUCCESS, Connect("localhost", OS_SOCKETTLS_ON));
    EXPECT_EQ(304, client.IsSecure());
    EXPECT_EQ(OS_STS_TIMEOUT, ReadText(client, 20, &text));
    // Sends more data than fits into one TLS record. A single read doesn't return all of it.
    std::string lines;
    std::string reversed;
    // Each line has 8 bytes, so 80,000 bytes are sent. A TLS record holds at most 16,384, which
    // makes at least five records. The server leaves the newline at the end of each reversed line.
    for (int i = 0; i < 10'000; ++i) {
        lines += "<task/>\n";
        reversed += ">/ksat<\n";
    }
    ASSERT_EQ(OS_STS_SUCCESS, WriteText(client, lines));
    std::string answer;
    while (answer.size() < lines.size() && ReadText(client, 5000, &text) == OS_STS_SUCCESS) {
        answer += text;
    }
    EXPECT_TRUE(answer == reversed) << answer.size();

    // A timeout of 0 must wait for data instead of returning at once. The other thread writes to
    // text, so it may only be read here after get().
    auto waiting = std::async(std::launch::async, [&] { return ReadText(client, 0, &text); });
    EXPECT_EQ(std::future_status::timeout, waiting.wait_for(50ms));
    ASSERT_EQ(OS_STS_SUCCESS, WriteText(client, "cd\n")) << "while another thread reads";
    EXPECT_EQ(OS_STS_SUCCESS, waiting.get());
    EXPECT_EQ("dc\n", text);
    client.Close(true);

    // Same server, but the name doesn't match: ON refuses the connection, while TRY goes on
    // without encryption.
    EXPECT_EQ(OS_STS_FAILED, Connect("127.0.0.1", OS_SOCKETTLS_ON)) << "the certificate of another";
    EXPECT_EQ(OS_STS_SUCCESS, Connect("127.0.0.1", OS_SOCKETTLS_TRY));
    EXPECT_EQ(0, client.IsSecure());
    EXPECT_EQ(OS_STS_SUCCESS, Connect("localhost", OS_SOCKETTLS_TRY));
    EXPECT_EQ(304, client.IsSecure());
}

// This server accepts connections, but never sends anything.
TEST(TlsSilence, ConnectTimesOutIfTheServerIsSilent)
{
    COsSocket server;
    char port[16];
    ASSERT_EQ(OS_STS_SUCCESS, server.Create(nullptr, "0", OS_SOCKETTYPE_TCP, "test"));
    ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(nullptr, 0, port, sizeof port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Listen(5));
    const auto connect = [&](EOSSOCKETTLS a_tls, int a_milliseconds) {
        COsSocket client;
        const auto start = Clock::now();
        const EOSSTS status =
            client.Connect("localhost", port, "test", 0, true, a_milliseconds, true, false, a_tls);
        // The limit is below the 10 seconds that TRY gets, so TRY must give up on the handshake
        // early enough to still connect unencrypted.
        EXPECT_LT(Clock::now() - start, 6s);
        EXPECT_EQ(0, client.IsSecure());
        return status;
    };
    EXPECT_EQ(OS_STS_FAILED, connect(OS_SOCKETTLS_ON, 300));
    EXPECT_EQ(OS_STS_SUCCESS, connect(OS_SOCKETTLS_TRY, 10'000));
    EXPECT_EQ(OS_STS_SUCCESS, connect(OS_SOCKETTLS_UNDEFINED, 300));
}

} // namespace
