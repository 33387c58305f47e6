#include "os/usb/os_netpipes.h"

#include <chrono>
#include <future>
#include <gtest/gtest.h>
#include <random>

#include "os/config/os_coscfg.h"
#include "os/network/os_netping.h"
#include "os/network/os_pcid.h"
#include "tests/support/net_scanner.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

class NetPipes : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                                OS_CFGTAG_FORCE_NET_TIMEOUT_LOCK_IN_READ, "300"));
    }

    EOSSTS Read(EOSUSBPIPE a_pipe, unsigned a_room, unsigned a_milliseconds = 2000,
                bool a_isVariable = false)
    {
        std::string room(a_room, '\0');
        unsigned read = 0;
        const EOSSTS status = pipes.Read(a_pipe, reinterpret_cast<uint8_t*>(room.data()), a_room,
                                         &read, a_milliseconds, a_isVariable);
        text = room.substr(0, read);
        return status;
    }
    EOSSTS Write(EOSUSBPIPE a_pipe, const std::string& a_text)
    {
        unsigned written = 0;
        return pipes.Write(a_pipe, reinterpret_cast<const uint8_t*>(a_text.data()),
                           static_cast<unsigned>(a_text.size()), &written, 2000);
    }

    RunningServices services;
    FakeNetScanner scanner;
    OsScannerLock lock;
    OsNetPipes pipes{scanner.GetDeviceRecord(), FakeNetScanner::GetPipeTable(), lock};
    std::string text;
};

TEST_F(NetPipes, LocksTheScannerAndTransfersData)
{
    ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim());
    ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim()) << "it has it";
    EXPECT_EQ(7, scanner.acceptedConnectionCount);
    EXPECT_EQ(77U, lock.GetId());
    ASSERT_EQ(OS_STS_SUCCESS, Write(OS_USBPIPE_BULKOUT, "a command"));
    EXPECT_EQ(OS_STS_SUCCESS, Read(OS_USBPIPE_BULKIN, 100));
    EXPECT_EQ("a command", text);

    // A frame can be read in parts. A read never continues with the next frame, even if the buffer
    // has space for more.
    scanner.Send(OS_USBPIPE_IMAGEFRONT, "0123456789");
    scanner.Send(OS_USBPIPE_IMAGEFRONT, "next");
    std::string all;
    for (const unsigned room : {4, 4, 4, 4}) {
        EXPECT_EQ(OS_STS_SUCCESS, Read(OS_USBPIPE_IMAGEFRONT, room));
        all += text + "|";
    }
    EXPECT_EQ("0123|4567|89|next|", all);

    const std::string image(3'000'000, 'i');
    auto sending =
        std::async(std::launch::async, [&] { scanner.Send(OS_USBPIPE_IMAGEFRONT, image); });
    EXPECT_EQ(OS_STS_SUCCESS, Read(OS_USBPIPE_IMAGEFRONT, 4'000'000));
    EXPECT_TRUE(image == text);
    sending.get();

    EXPECT_EQ(OS_STS_FAILED, Read(OS_USBPIPE_IMAGEREAR, 10)) << "it has none";
    EXPECT_EQ(OS_STS_SUCCESS, pipes.Release());
    EXPECT_EQ(0U, lock.GetId());
    ASSERT_EQ(2U, scanner.GetLockTasks().size());
    EXPECT_NE(std::string::npos, scanner.GetLockTasks()[0].find("<getinquiry>true</getinquiry>"));
    EXPECT_NE(std::string::npos,
              scanner.GetLockTasks()[0].find("<pcid>" + OsComputerId() + "</pcid>"));
    EXPECT_NE(std::string::npos, scanner.GetLockTasks()[1].find("<lockid>77</lockid>"));

    ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim());
    EXPECT_EQ(std::string::npos, scanner.GetLockTasks()[2].find("getinquiry")) << "it is known";
}

TEST_F(NetPipes, RetriesToLockABusyScanner)
{
    const struct {
        std::vector<std::string> moods;
        EOSSTS status;
        size_t questions;
    } rows[] = {
        {{"busy", "waking", "success"}, OS_STS_SUCCESS, 3},
        {{"busy"}, OS_STS_BUSY, 3},
        {{"notowner"}, OS_STS_NOTOWNER, 1},
        {{"fail"}, OS_STS_BUSY, 1},
        {{"silence", "half", "success"}, OS_STS_SUCCESS, 3},
        {{"garbage"}, OS_STS_BUSY, 3},
    };
    std::vector<std::future<void>> all;
    for (const auto& row : rows) {
        all.push_back(std::async(std::launch::async, [&row] {
            FakeNetScanner asked;
            asked.SetLockReplies(row.moods);
            OsScannerLock own;
            OsNetPipes asking(asked.GetDeviceRecord(), FakeNetScanner::GetPipeTable(), own);
            EXPECT_EQ(row.status, asking.Claim()) << row.moods.front();
            EXPECT_EQ(row.questions, asked.GetLockTasks().size()) << row.moods.front();
        }));
    }
    for (auto& one : all) {
        one.get();
    }
    OsUsbFind other = scanner.GetDeviceRecord();
    other.pid = 2;
    EXPECT_EQ(OS_STS_DISCONNECTED, OsNetPipes(other, FakeNetScanner::GetPipeTable(), lock).Claim());
}

TEST_F(NetPipes, ReconnectsAfterADisconnection)
{
    ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim());
    auto reading = std::async(std::launch::async, [&] { return Read(OS_USBPIPE_BULKIN, 10, 0); });
    EXPECT_EQ(std::future_status::timeout, reading.wait_for(50ms));
    pipes.Cancel(OS_USBPIPE_BULKIN);
    EXPECT_EQ(OS_STS_CANCELLED, reading.get());
    pipes.Cancel(OS_USBPIPE_BULKIN); // no effect, because no thread is reading
    ASSERT_EQ(OS_STS_SUCCESS, Write(OS_USBPIPE_BULKOUT, "still there"));
    EXPECT_EQ(OS_STS_SUCCESS, Read(OS_USBPIPE_BULKIN, 100));

    reading = std::async(std::launch::async, [&] { return Read(OS_USBPIPE_IMAGEFRONT, 10, 0); });
    std::this_thread::sleep_for(20ms);
    scanner.CloseConnections();
    EXPECT_EQ(OS_STS_DISCONNECTED, reading.get());
    EXPECT_EQ(OS_STS_DISCONNECTED, Write(OS_USBPIPE_BULKOUT, "gone"));
    ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim());
    EXPECT_EQ(OS_STS_SUCCESS, Write(OS_USBPIPE_BULKOUT, "here again"));

    // The scanner sends half of a frame and then nothing more.
    scanner.Send(OS_USBPIPE_IMAGEFRONT, std::string("\x20\0\0\0\1\0\x10\0\0\0\0\0\0\0\0\0half", 20),
                 false);
    EXPECT_EQ(OS_STS_DISCONNECTED, Read(OS_USBPIPE_IMAGEFRONT, 100, 100));
    EXPECT_EQ("half", text);

    // CancelAllTransfers ends the wait of all threads, including a thread that waits for the
    // scanner lock.
    scanner.SetLockReplies({"waking"});
    auto locking = std::async(std::launch::async, [&] { return pipes.Claim(); });
    std::this_thread::sleep_for(100ms);
    const auto start = Clock::now();
    pipes.CancelAllTransfers();
    EXPECT_EQ(OS_STS_CANCELLED, locking.get());
    EXPECT_LT(Clock::now() - start, 3s);
}

// When random data arrives, a read must end with a status, and must never write beyond the end of
// the buffer.
TEST_F(NetPipes, SurvivesRandomFrames)
{
    std::mt19937 random(11);
    for (int i = 0; i < 300; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, pipes.Claim());
        std::string bytes(random() % 60, '\0');
        for (char& byte : bytes) {
            byte = static_cast<char>(random() % 3 == 0 ? random() : 0);
        }
        if (i % 2 == 0 && bytes.size() > 7) { // a valid header
            bytes.replace(4, 4, std::string("\1\0\x10\0", 4));
        }
        scanner.Send(OS_USBPIPE_IMAGEFRONT, bytes, false);
        EOSSTS status = OS_STS_SUCCESS;
        while (status == OS_STS_SUCCESS) {
            status = Read(OS_USBPIPE_IMAGEFRONT, random() % 20 + 1, 5);
        }
        EXPECT_EQ(OS_STS_DISCONNECTED, status);
    }
}

TEST_F(NetPipes, FindsScannersByTheirAddress)
{
    const OsUsbFind device = scanner.GetDeviceRecord();
    const int port = atoi(device.lockportout);
    EOSSOCKETTLS tls = OS_SOCKETTLS_UNDEFINED;
    std::string address;
    EXPECT_TRUE(OsPingScanner("localhost", port, 1, 1000, OS_SOCKETTLS_OFF, &tls, &address, true));
    EXPECT_EQ(OS_SOCKETTLS_OFF, tls);
    EXPECT_EQ("127.0.0.1", address);
    EXPECT_FALSE(OsPingScanner("localhost", 1, 2, 100, OS_SOCKETTLS_OFF, &tls, &address, true));
    EXPECT_TRUE(
        OsPingScanner("nowhere.invalid", 1, 0, 100, OS_SOCKETTLS_OFF, &tls, &address, true));
    EXPECT_FALSE(
        OsPingScanner("nowhere.invalid", 1, 1, 100, OS_SOCKETTLS_OFF, &tls, &address, true));
}

} // namespace
