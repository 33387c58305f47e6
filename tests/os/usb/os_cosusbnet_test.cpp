// Tests of the transport with a simulated network scanner, which is found through the device list
// of the scanner service.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <future>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceelements.h"
#include "os/file/os_cosfile.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/net_scanner.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

class NetTransport : public testing::Test {
protected:
    NetTransport()
    {
        setenv("TAV_FORCEPROBE", "1", 1);
        m_list = CreateServiceList({OS_USBWIRE_ETHER});
        WriteServiceList(m_list);
        std::ignore = m_usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED,
                                             OnCallback, this);
        std::ignore = m_usb.RegisterCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT,
                                             OnCallback, this);
    }

    // Returns the device list that the scanner service writes if it finds the scanner on these
    // connections.
    std::string CreateServiceList(std::initializer_list<EOSUSBWIRE> a_wires) const
    {
        OsUsbFind device = m_scanner.GetDeviceRecord();
        OsStrCopyToField(device.group, "models");
        OsStrCopyToField(device.devicetype, "adf");
        OsStrCopyToField(device.model, "tav100");
        device.complete = true;
        COsDeviceList list;
        for (const EOSUSBWIRE wire : a_wires) {
            device.eosusbwire = wire;
            list.LinkCreate(&device);
        }
        return COsDeviceList::CreateDeviceList(list);
    }
    static void WriteServiceList(const std::string& a_list)
    {
        const std::string name = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
        const std::string path = OsScannerServiceFilePath("lists", name + ".pnp.list");
        EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(path.c_str(), a_list.c_str()));
    }
    bool WaitForConnection(int a_connection)
    {
        return WaitUntil([&] { return m_connection == a_connection; });
    }

    EOSSTS Open()
    {
        constexpr int wires = OS_USBWIRE_ETHER | OS_USBWIRE_WIFI;
        OsUsbFind device;
        EOSSTS status = m_usb.Init(wires, m_list.c_str(), nullptr, nullptr);
        if (status == OS_STS_SUCCESS) {
            status = m_usb.FindFirstConnected(&device, "models");
        }
        OsUsbOpen request = {};
        const OsUsbPipes pipes = FakeNetScanner::GetPipeTable();
        std::copy_if(pipes.begin(), pipes.end(), request.pipes.begin(),
                     [](const OsUsbPipeEntry& a_entry) { return a_entry.eosusbpipe != 0; });
        for (OsUsbPipeEntry& entry : request.pipes) {
            entry.flags = m_flags;
        }
        request.monitorbuttonevents = true;
        request.pvHandle = &device;
        return status == OS_STS_SUCCESS ? m_usb.OpenAndLock(&request, true) : status;
    }
    EOSSTS WaitForEvents()
    {
        return m_usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, m_packet, sizeof m_packet, nullptr,
                           0);
    }
    EOSSTS SetRetries(EOSUSBIOCTL a_code, int8_t a_attempts)
    {
        uint8_t value[8] = {};
        memset(value, a_attempts < 0 ? 0xFF : 0, 4);
        value[0] = static_cast<uint8_t>(a_attempts);
        return m_usb.Ioctl(a_code, value, sizeof value, nullptr, 0, nullptr, 0);
    }
    EOSSTS Read(std::string* a_text)
    {
        unsigned read = 0;
        a_text->resize(100);
        const EOSSTS status =
            m_usb.Ioctl(OS_USBIOCTL_BULKIN, nullptr, 0, reinterpret_cast<uint8_t*>(a_text->data()),
                        100, &read, 0);
        a_text->resize(read);
        return status;
    }

    static EOSSTS OnCallback(void* a_record)
    {
        const auto& record = *static_cast<OsUsbCallback*>(a_record);
        auto& self = *static_cast<NetTransport*>(record.context);
        self.m_connection = record.connection != 0 ? record.connection : self.m_connection.load();
        self.m_eventBytes += static_cast<int>(record.received);
        self.m_endedWaits += record.status == 1;
        return OS_STS_SUCCESS;
    }

    FakeNetScanner m_scanner;
    RunningServices m_services;
    std::string m_list;
    unsigned m_flags = 0; // the flags for opening the pipes
    std::atomic<int> m_connection = 0;
    uint8_t m_packet[16] = {};
    std::atomic<int> m_eventBytes = 0; // size of all received events in bytes
    std::atomic<int> m_endedWaits = 0;
    COsUsb m_usb{nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_NEWPNPLIST};
};

TEST_F(NetTransport, ReadsFromAScannerAndReconnects)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    EXPECT_EQ(1, m_usb.IsLocked());
    EXPECT_STREQ("ETHER", m_usb.GetWire(nullptr));
    std::string text;
    m_scanner.Send(OS_USBPIPE_BULKIN, "a page");
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ("a page", text);

    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
    EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 6; }));

    m_scanner.CloseConnections();
    EXPECT_EQ(OS_STS_DISCONNECTED, Read(&text));
    EXPECT_TRUE(WaitUntil([&] { return m_connection == OS_USBCONNECTION_DISCONNECTED; }));
    // The next read connects again.
    auto again = std::async([&] { return Read(&text); });
    EXPECT_TRUE(WaitUntil([&] { return m_connection == OS_USBCONNECTION_CONNECTED; }));
    m_scanner.Send(OS_USBPIPE_BULKIN, "the next page");
    EXPECT_EQ(OS_STS_SUCCESS, again.get());
    EXPECT_EQ("the next page", text);
    EXPECT_EQ(1, m_usb.IsLocked());

    // The value 2 allows two attempts in total. After the connection is lost, the read therefore
    // connects again and returns no error.
    EXPECT_EQ(OS_STS_SUCCESS, SetRetries(OS_USBIOCTL_RETRYBULKIN, 2));
    const int connects = m_scanner.acceptedConnectionCount;
    again = std::async([&] { return Read(&text); });
    EXPECT_EQ(std::future_status::timeout, again.wait_for(std::chrono::milliseconds(50)));
    m_scanner.CloseConnections();
    EXPECT_TRUE(WaitUntil([&] { return m_scanner.acceptedConnectionCount == connects + 7; }));
    m_scanner.Send(OS_USBPIPE_BULKIN, "one more");
    EXPECT_EQ(OS_STS_SUCCESS, again.get());
    EXPECT_EQ("one more", text);
    m_usb.Close(false, __FILE__, __LINE__);
}

// If the connection is lost during a page, the page ends there. The next data from the scanner
// belongs to another page.
TEST_F(NetTransport, DoesNotMixPagesAfterADisconnection)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    std::string text;
    for (const int attempts : {0, 3}) {
        EXPECT_EQ(OS_STS_SUCCESS, SetRetries(OS_USBIOCTL_RETRYBULKIN, attempts));
        // The thread that waits for events detects the loss of the connection first.
        ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
        m_connection = 0;
        m_scanner.Send(OS_USBPIPE_BULKIN, std::string(300, 'a'));
        ASSERT_EQ(OS_STS_SUCCESS, Read(&text));
        m_scanner.CloseConnections();
        ASSERT_TRUE(WaitForConnection(OS_USBCONNECTION_DISCONNECTED));
        EXPECT_EQ(OS_STS_DISCONNECTED, Read(&text));
        EXPECT_EQ("", text);
        ASSERT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
        m_scanner.Send(OS_USBPIPE_BULKIN, "the next page");
        EXPECT_EQ(OS_STS_SUCCESS, Read(&text)) << "once is enough";
        EXPECT_EQ("the next page", text);
    }

    // The connection is lost while the rest of a frame is read.
    m_scanner.Send(OS_USBPIPE_BULKIN,
                   FakeNetScanner::AddFrameHeader(std::string(300, 'a')).substr(0, 150), false);
    ASSERT_EQ(OS_STS_SUCCESS, Read(&text));
    auto rest = std::async(std::launch::async, [&] { return Read(&text); });
    EXPECT_EQ(std::future_status::timeout, rest.wait_for(std::chrono::milliseconds(50)));
    m_scanner.CloseConnections();
    EXPECT_EQ(OS_STS_DISCONNECTED, rest.get()) << "in spite of its attempts";

    // If the caller releases the scanner lock during a page, the rest of the page is discarded.
    m_scanner.CloseConnections();
    m_usb.Close(false, __FILE__, __LINE__);
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    m_scanner.Send(OS_USBPIPE_BULKIN, std::string(300, 'a'));
    ASSERT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ(OS_STS_SUCCESS, m_usb.Unlock());
    EXPECT_EQ(OS_STS_SUCCESS, m_usb.Lock(0));
    m_scanner.Send(OS_USBPIPE_BULKIN, "the next page");
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ("the next page", text);
}

// If a read is cancelled in the middle of a frame, the next read returns the rest.
TEST_F(NetTransport, ACancelledReadLosesNoData)
{
    const auto cancel = [&](EOSUSBIOCTL a_code) {
        return m_usb.Ioctl(a_code, nullptr, 0, nullptr, 0, nullptr, 0);
    };
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    std::string text;
    const std::string page = FakeNetScanner::AddFrameHeader("the first half, and the second");
    auto reading = std::async(std::launch::async, [&] { return Read(&text); });
    m_scanner.Send(OS_USBPIPE_BULKIN, page.substr(0, 30), false);
    EXPECT_EQ(std::future_status::timeout, reading.wait_for(std::chrono::milliseconds(50)));
    EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOBULKIN));
    EXPECT_EQ(OS_STS_CANCELLED, reading.get());
    const std::string begun = text;
    m_scanner.Send(OS_USBPIPE_BULKIN, page.substr(30), false);
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ("the first half, and the second", begun + text);

    // An event is reported only when it is complete.
    const std::string event = FakeNetScanner::AddFrameHeader("button 5");
    for (size_t cut = 1; cut < event.size(); cut += 2) {
        ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
        m_scanner.Send(OS_USBPIPE_INTERRUPT, event.substr(0, cut), false);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOINTERRUPT));
        m_eventBytes = 0;
        memset(m_packet, 0, sizeof m_packet);
        ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
        m_scanner.Send(OS_USBPIPE_INTERRUPT, event.substr(cut), false);
        EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 8; })) << cut << " " << m_eventBytes;
        EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOINTERRUPT));
        EXPECT_STREQ("button 5", reinterpret_cast<char*>(m_packet));
    }
}

// When the connection is lost, waiting for events ends with a notification. If retries are set, the
// transport connects again instead.
TEST_F(NetTransport, RetriesWaitingForEvents)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    m_scanner.CloseConnections();
    EXPECT_TRUE(WaitUntil([&] { return m_endedWaits == 1; }));
    EXPECT_EQ(OS_USBCONNECTION_DISCONNECTED, m_connection);
    EXPECT_EQ(OS_STS_SUCCESS, WaitForEvents()) << "connects again";
    m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
    EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 6; }));
    const auto cancel = [&] {
        return m_usb.Ioctl(OS_USBIOCTL_CANCELIOINTERRUPT, nullptr, 0, nullptr, 0, nullptr, 0);
    };
    EXPECT_EQ(OS_STS_SUCCESS, cancel());

    ASSERT_EQ(OS_STS_SUCCESS, SetRetries(OS_USBIOCTL_RETRYINTERRUPT, 2));
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    for (int round = 1; round <= 3; ++round) { // the retries are counted from the last event
        m_connection = 0;
        m_scanner.CloseConnections();
        EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
        m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
        EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 6 + 6 * round; }));
    }
    EXPECT_EQ(1, m_endedWaits);
    EXPECT_EQ(OS_STS_SUCCESS, cancel());

    ASSERT_EQ(OS_STS_SUCCESS, SetRetries(OS_USBIOCTL_RETRYINTERRUPT, -1));
    EXPECT_EQ(OS_STS_SUCCESS, WaitForEvents()) << "there will be none";
    EXPECT_TRUE(WaitUntil([&] { return WaitForEvents() == OS_STS_SUCCESS; }));
    EXPECT_EQ(1, m_endedWaits);
}

// Releasing the lock closes the pipes. The scanner is still connected, so no loss of the connection
// is reported.
TEST_F(NetTransport, UnlockEndsReads)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    std::string text;
    auto reading = std::async(std::launch::async, [&] { return Read(&text); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(OS_STS_SUCCESS, m_usb.Unlock());
    EXPECT_EQ(OS_STS_CANCELLED, reading.get());
    EXPECT_TRUE(WaitUntil([&] { return m_endedWaits == 1; }));
    EXPECT_EQ(0, m_connection) << "nobody has lost anything";
    EXPECT_EQ(0, m_usb.IsLocked());

    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
    EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 6; }));
    EXPECT_EQ(1, m_usb.IsLocked());
}

// Close must not wait for the events thread, which may be searching for the scanner at this moment.
TEST_F(NetTransport, CanCloseWhileItSearchesForTheScanner)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    ASSERT_EQ(OS_STS_SUCCESS, SetRetries(OS_USBIOCTL_RETRYINTERRUPT, 100));
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    m_scanner.SetLockReplies({"waking"});
    m_scanner.CloseConnections();
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_DISCONNECTED));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_NE(0, m_usb.IsLocked()) << "who only asks needn't wait for it";
    EXPECT_STREQ("ETHER", m_usb.GetWire(nullptr));
    m_usb.Close(false, __FILE__, __LINE__);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST_F(NetTransport, MonitorsTheListOfTheScannerService)
{
    const std::string nobody = "<devicelist>\n</devicelist>";
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    WriteServiceList(nobody);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_DISCONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_usb.IsLocked() == 0; }));
    WriteServiceList(m_list);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_usb.IsLocked() == 0; })) << "the client takes his own";

    // If the scanner disappears while it is locked and the caller waits for events, the transport
    // locks the scanner again as soon as it is found again. The caller then has to start a new wait
    // for events.
    ASSERT_EQ(OS_STS_SUCCESS, m_usb.Lock(0));
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());
    m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
    EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 6; }));
    WriteServiceList(nobody);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_DISCONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_endedWaits == 1; }));
    EXPECT_TRUE(WaitUntil([&] { return m_usb.IsLocked() == 0; }));
    WriteServiceList(m_list);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_usb.IsLocked() == 1; }));
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());

    // If the caller has released the lock while the scanner was disconnected, the transport doesn't
    // lock the scanner again.
    m_scanner.Send(OS_USBPIPE_INTERRUPT, "button");
    EXPECT_TRUE(WaitUntil([&] { return m_eventBytes == 12; }));
    WriteServiceList(nobody);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_DISCONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_endedWaits == 2 && m_usb.IsLocked() == 0; }));
    EXPECT_EQ(OS_STS_SUCCESS, m_usb.Unlock());
    WriteServiceList(m_list);
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
    EXPECT_TRUE(WaitUntil([&] { return m_usb.IsLocked() == 0; }));
    ASSERT_EQ(OS_STS_SUCCESS, m_usb.Lock(0));
    ASSERT_EQ(OS_STS_SUCCESS, WaitForEvents());

    // If the scanner is also found on Wi-Fi, the transport keeps using Ethernet. It changes to
    // Wi-Fi only when the scanner is no longer found on Ethernet.
    WriteServiceList(CreateServiceList({OS_USBWIRE_WIFI, OS_USBWIRE_ETHER}));
    EXPECT_TRUE(WaitForConnection(3)) << "connected again";
    EXPECT_STREQ("ETHER", m_usb.GetWire(nullptr));
    m_connection = 0;
    WriteServiceList(CreateServiceList({OS_USBWIRE_WIFI}));
    EXPECT_TRUE(WaitForConnection(OS_USBCONNECTION_CONNECTED));
    EXPECT_STREQ("WIFI", m_usb.GetWire(nullptr));
    std::string text;
    m_scanner.Send(OS_USBPIPE_BULKIN, "a page");
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ("a page", text);
}

// Close must not block while another thread processes a change of the device list.
TEST_F(NetTransport, CanCloseWhileTheListChanges)
{
    for (int round = 0; round < 20; ++round) {
        WriteServiceList(m_list);
        ASSERT_EQ(OS_STS_SUCCESS, Open());
        WriteServiceList(round % 2 == 0 ? "<devicelist>\n</devicelist>"
                                        : CreateServiceList({OS_USBWIRE_WIFI}));
        std::this_thread::sleep_for(std::chrono::milliseconds(round));
        m_usb.Close(false, __FILE__, __LINE__);
        EXPECT_EQ(0, m_usb.IsLocked());
    }
}

TEST_F(NetTransport, SkipsPipesThatExistOnlyOnUsb)
{
    m_flags = OS_USBPIPEFLAGS_REMOVEFROMNET;
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    EXPECT_EQ(OS_STS_FAILED, WaitForEvents());
    std::string text;
    m_scanner.Send(OS_USBPIPE_BULKIN, "a page");
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));

    // If OS_USBIOCTL_RETRYBULKIN is called without a value, it turns off the retries and resets the
    // time-out to its default.
    std::ignore = m_usb.SetTimeout(OS_USBPIPE_BULKIN, 5);
    EXPECT_EQ(OS_STS_SUCCESS,
              m_usb.Ioctl(OS_USBIOCTL_RETRYBULKIN, nullptr, 0, nullptr, 0, nullptr, 0));
    EXPECT_EQ(10000, m_usb.SetTimeout(OS_USBPIPE_BULKIN, 5));
}

TEST_F(NetTransport, LogsTheTransferredData)
{
    g_poslog->SetDebugLevel(1);
    g_poslog->SetNetXfer(true);
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    uint8_t command[] = "a command";
    EXPECT_EQ(OS_STS_SUCCESS, m_usb.Ioctl(OS_USBIOCTL_BULKOUT, nullptr, 0, command, 9, nullptr, 0));
    std::string text;
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text)); // the simulated scanner sends the command back
    m_scanner.Send(OS_USBPIPE_BULKIN, std::string(150, 'x'));
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    EXPECT_EQ(OS_STS_SUCCESS, Read(&text));
    g_poslog->Flush();
    const std::string log = TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    for (const char* const line : {
             "USBPUT: 61 20 63 6f 6d",
             "USBGET: 61 20 63 6f 6d",
             "USBXFR: 100",
             "USBSTS: 0",
             "usb>>> hdr sz=16 got=16 tot=16 net=0",
             "usb>>> dat sz=100 got=100 tot=100 net=50",
             "usb>>> ovr sz=50 got=50 tot=50 net=0",
         }) {
        EXPECT_THAT(log, testing::HasSubstr(line + std::string("\r\n")));
    }
}

TEST_F(NetTransport, LocksAScannerWithAnySerialNumber)
{
    const std::string number = "/../" + std::string(251, '9');
    const size_t at = m_list.find("<serialnumber>") + 14;
    m_list.replace(at, m_list.find("</serialnumber>") - at, number);
    WriteServiceList(m_list);
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    EXPECT_EQ(1, m_usb.IsLocked());
    EXPECT_EQ(1, COsUsb::IsBusy(nullptr));
}

TEST_F(NetTransport, OpenFailsIfTheScannerIsBusy)
{
    m_scanner.SetLockReplies({"busy"});
    EXPECT_EQ(OS_STS_BUSY, Open());
    EXPECT_EQ(0, m_usb.IsLocked());
    EXPECT_EQ(0, COsUsb::IsBusy(nullptr));
    m_scanner.SetLockReplies({"success"});
    EXPECT_EQ(OS_STS_SUCCESS, Open());
}

TEST_F(NetTransport, ARefusedLockLeavesTheScannerUnlocked)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open());
    ASSERT_EQ(OS_STS_SUCCESS, m_usb.Unlock());
    m_scanner.SetLockReplies({"busy"});
    EXPECT_NE(OS_STS_SUCCESS, m_usb.Lock(0));
    EXPECT_EQ(0, m_usb.IsLocked());
}

} // namespace
