// Tests of the transport with simulated USB scanners.

#include "os/usb/os_cosusb.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <future>
#include <random>

#include "os/base/os_bytes.h"
#include "os/config/os_coscfg.h"
#include "os/usb/os_usbcable.h"
#include "tests/openusb/fake_scanner.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace {

constexpr const char* s_devices =
    "<devicelist><device><group>models</group><devicetype>adf</devicetype><model>tav100</model>"
    "<usb><vid>0x1209</vid><pid>0x0001</pid></usb></device></devicelist>";

constexpr const char* s_request =
    "<osusbopen><configuration>1</configuration><interface>0</interface><alternate>0</alternate>"
    "<pipe><eosusbpipe>OS_USBPIPE_BULKIN</eosusbpipe><endpoint>1</endpoint></pipe>"
    "<pipe><eosusbpipe>os_usbpipe_bulkout</eosusbpipe><endpoint>2</endpoint></pipe>"
    "<pipe><eosusbpipe>6</eosusbpipe><endpoint>3</endpoint><flag>OS_USBPIPEFLAGS_PAUSE</flag></"
    "pipe>"
    "</osusbopen>";

// Uses the transport as a device library does.
class DeviceLibraryClient {
public:
    DeviceLibraryClient()
    {
        std::ignore = usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED,
                                           OnCallback, this);
        std::ignore =
            usb.RegisterCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, OnCallback, this);
    }

    EOSSTS Open(int a_lockTimeout = 0, bool a_locks = true)
    {
        OsUsbFind device;
        EOSSTS status = usb.Init(OS_USBWIRE_USB, s_devices, nullptr, nullptr);
        if (status == OS_STS_SUCCESS) {
            status = usb.FindFirstConnected(&device, "models");
        }
        OsUsbOpen request = {};
        if (status == OS_STS_SUCCESS) {
            status = usb.LoadOsUsbOpen(text.c_str(), &request);
        }
        request.nolock = !a_locks;
        request.pvHandle = &device;
        request.locktimeout = a_lockTimeout;
        return status == OS_STS_SUCCESS ? usb.OpenAndLock(&request, true) : status;
    }
    EOSSTS Write(std::string a_text)
    {
        return usb.Ioctl(OS_USBIOCTL_BULKOUT, nullptr, 0, reinterpret_cast<uint8_t*>(a_text.data()),
                         static_cast<unsigned>(a_text.size()), &transferredBytes, 0);
    }
    EOSSTS Read(size_t a_size, std::string* a_text, unsigned a_milliseconds = 0)
    {
        a_text->resize(a_size);
        const EOSSTS status =
            usb.Ioctl(OS_USBIOCTL_BULKIN, nullptr, 0, reinterpret_cast<uint8_t*>(a_text->data()),
                      static_cast<unsigned>(a_size), &transferredBytes, a_milliseconds);
        a_text->resize(transferredBytes);
        return status;
    }
    EOSSTS WaitForEvents()
    {
        return usb.Ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, events, sizeof events, nullptr, 0);
    }

    static EOSSTS OnCallback(void* a_record)
    {
        const auto& record = *static_cast<OsUsbCallback*>(a_record);
        auto& self = *static_cast<DeviceLibraryClient*>(record.context);
        EXPECT_EQ(&self.usb, record.owner);
        if (record.eosusbcallback == OS_USBCALLBACK_CONNECTIONCHANGED) {
            self.connection = record.connection;
        } else if (record.status == 0) {
            self.buttons += record.data[0];
            EXPECT_EQ(0, record.data[record.received]) << "nothing remains of the previous event";
        }
        if (self.onConnection != nullptr && record.connection != 0) {
            self.onConnection(record.connection);
        }
        return OS_STS_SUCCESS;
    }

    COsUsb usb;
    std::string text = s_request;
    unsigned transferredBytes = 0;
    uint8_t events[64] = {}; // has space for more than one event
    std::atomic<int> connection = 0;
    std::atomic<int> buttons = 0;
    std::function<void(int)> onConnection;
};

class UsbTransport : public testing::Test {
protected:
    FakeUsbBus m_bus;
    FakeUsbScanner m_scanner{m_bus};
    RunningServices m_services;
};

TEST_F(UsbTransport, FindsOpensAndReadsAScanner)
{
    DeviceLibraryClient client;
    EXPECT_EQ(OS_STS_NOTHING, client.Open());
    m_scanner.Plug();
    const std::string image(100000, 'i');
    m_scanner.SetCommandHandler(
        [&](const std::string& a_command) { return a_command == "scan" ? image : "what?"; });
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    EXPECT_TRUE(m_scanner.IsClaimed());
    EXPECT_EQ(1, client.usb.IsLocked());
    EXPECT_STREQ("USBSCAN/2.0", client.usb.GetWire(nullptr));

    std::string read;
    EXPECT_EQ(OS_STS_SUCCESS, client.Write("scan"));
    EXPECT_EQ(4U, client.transferredBytes);
    EXPECT_EQ(OS_STS_SUCCESS, client.Read(image.size(), &read));
    EXPECT_EQ(image, read);
    EXPECT_EQ(7U, m_scanner.CountBulkReads()) << "16 KiB at a time";

    m_scanner.Send("short");
    EXPECT_EQ(OS_STS_SUCCESS, client.Read(100, &read));
    EXPECT_EQ("short", read);
    EXPECT_EQ(OS_STS_TIMEOUT, client.Read(100, &read, 20));

    uint8_t setup[8] = {0x80, 6, 1, 3, 9, 4, 64, 0}; // requests the USB string 1 in English
    uint8_t name[64] = {};
    EXPECT_EQ(OS_STS_SUCCESS, client.usb.Ioctl(OS_USBIOCTL_CONTROL, setup, sizeof setup, name,
                                               sizeof name, &client.transferredBytes, 0));
    EXPECT_EQ(std::string("\x0C\x03M\0o\0r\0v\0a\0", 12),
              std::string(name, name + client.transferredBytes));

    // If the scanner refuses a request, it stays connected.
    uint8_t unknownRequest[8] = {0xC0, 1, 0, 0, 0, 0, 4, 0};
    EXPECT_EQ(OS_STS_FAILED,
              client.usb.Ioctl(OS_USBIOCTL_CONTROL, unknownRequest, sizeof unknownRequest, name,
                               sizeof name, &client.transferredBytes, 0));
    EXPECT_EQ(0, client.connection) << "no change";

    client.usb.Close(false, __FILE__, __LINE__);
    EXPECT_FALSE(m_scanner.IsClaimed());
    EXPECT_EQ(OS_STS_FAILED, client.Read(100, &read));

    // The log shows the start of each chunk. So it would contain complete pages if chunks could be
    // as small as another user wants.
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_MAX_CHUNK_USB, "512");
    EXPECT_EQ(OS_STS_SUCCESS, client.Open()) << "again";
    EXPECT_EQ(OS_STS_TIMEOUT, client.Read(0x4000, &read, 20)) << "this isn't too much";
}

// Two models can have the same USB product id, and differ only in the range of their serial
// numbers.
TEST_F(UsbTransport, DistinguishesModelsBySerialNumber)
{
    const auto device = [](const std::string& a_group, const std::string& a_model, int a_product,
                           const std::string& a_range) {
        return "<device><group>" + a_group + "</group><devicetype>adf</devicetype><model>" +
               a_model + "</model>" + a_range + "<usb><vid>0x1209</vid><pid>" +
               std::to_string(a_product) + "</pid></usb></device>";
    };
    const std::string devices =
        "<devicelist>" + device("flatbed", "flat", 2, "") +
        device("models", "old", 1, "<maximumserialnumber>1999</maximumserialnumber>") +
        device("models", "new", 1, "<minimumserialnumber>2000</minimumserialnumber>") +
        "</devicelist>";
    FakeUsbScanner flatbed(m_bus, {.product = 2});
    FakeUsbScanner second(m_bus, {.serialNumber = "2500"});
    FakeUsbScanner mouse(m_bus, {.product = 3});
    for (FakeUsbScanner* const scanner : {&flatbed, &m_scanner, &second, &mouse}) {
        scanner->Plug();
    }
    const auto found = [&](const char* a_devices, const char* a_group) {
        COsUsb usb;
        OsUsbFind one;
        std::string models;
        std::ignore = usb.Init(OS_USBWIRE_USB, a_devices, nullptr, nullptr);
        for (EOSSTS status = usb.FindFirstConnected(&one, a_group); status == OS_STS_SUCCESS;
             status = usb.FindNextConnected(&one, a_group)) {
            models += one.model + std::string(" ");
        }
        return models;
    };
    // The operating system determines the order of the devices.
    const std::string all = found(devices.c_str(), "");
    EXPECT_TRUE(all == "old new flat " || all == "new old flat ") << all;
    EXPECT_EQ("flat ", found(devices.c_str(), "flatbed"));
    EXPECT_EQ("    ", found(nullptr, nullptr)) << "all devices, when no models are known";
}

// If a write continues after a time-out, the bytes that the scanner has accepted before aren't sent
// again.
TEST_F(UsbTransport, ContinuesAWriteAfterATimeOut)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    std::string text;
    for (int i = 0; i < 5000; ++i) {
        text += std::to_string(i) + ' ';
    }
    const uint8_t timeout[4] = {50};
    EXPECT_EQ(OS_STS_SUCCESS,
              client.usb.Ioctl(OS_USBIOCTL_TIMEOUTBULKOUT, const_cast<uint8_t*>(timeout), 4,
                               nullptr, 0, nullptr, 0));
    m_scanner.LimitAcceptedBytes(16384 + 512);
    auto written = std::async([&] { return client.Write(text); });
    EXPECT_TRUE(WaitUntil([&] { return m_scanner.GetWrittenBytes().size() == 16384 + 512; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(70));
    m_scanner.LimitAcceptedBytes(SIZE_MAX);
    EXPECT_EQ(OS_STS_SUCCESS, written.get());
    EXPECT_EQ(text, m_scanner.GetWrittenBytes());

    m_scanner.LimitAcceptedBytes(0);
    EXPECT_EQ(OS_STS_TIMEOUT, client.Write("nobody takes it"));
    EXPECT_EQ(0U, client.transferredBytes);
}

TEST_F(UsbTransport, CancelsWaitingTransfers)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    const auto cancel = [&](EOSUSBIOCTL a_code) {
        return client.usb.Ioctl(a_code, nullptr, 0, nullptr, 0, nullptr, 0);
    };
    EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOBULKIN)) << "nothing to cancel";
    for (int round = 0; round < 20; ++round) {
        std::string read;
        auto status = std::async([&] { return client.Read(100, &read); });
        EXPECT_TRUE(WaitUntil([&] { return m_scanner.CountWaitingTransfers() == 1; }));
        EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOBULKIN));
        EXPECT_EQ(OS_STS_CANCELLED, status.get());
    }
    ASSERT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
    EXPECT_EQ(OS_STS_FAILED, client.WaitForEvents()) << "one at a time";
    EXPECT_EQ(OS_STS_SUCCESS, cancel(OS_USBIOCTL_CANCELIOINTERRUPT));
    EXPECT_EQ(0, m_scanner.CountWaitingTransfers());
    EXPECT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
}

TEST_F(UsbTransport, ReportsButtonsAndReconnects)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    ASSERT_EQ(OS_STS_SUCCESS, client.usb.DeviceIsReady());
    ASSERT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
    m_scanner.SendInterruptPacket("\x05-button");
    EXPECT_TRUE(WaitUntil([&] { return client.buttons == 5; }));

    std::string read;
    auto status = std::async([&] { return client.Read(100, &read); });
    EXPECT_TRUE(WaitUntil([&] { return m_scanner.CountWaitingTransfers() == 2; }));
    m_scanner.Unplug();
    EXPECT_EQ(OS_STS_DISCONNECTED, status.get());
    EXPECT_TRUE(WaitUntil([&] { return client.connection == OS_USBCONNECTION_DISCONNECTED; }));
    EXPECT_EQ(OS_STS_DISCONNECTED, client.Write("are you there?"));

    // The connection of another scanner of the same model isn't reported.
    FakeUsbScanner stranger(m_bus, {.serialNumber = "9999"});
    stranger.Plug();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(OS_USBCONNECTION_DISCONNECTED, client.connection);

    // The client locks the scanner again when the connection is reported.
    client.onConnection = [&](int a_connection) {
        EXPECT_EQ(OS_USBCONNECTION_CONNECTED, a_connection);
        EXPECT_EQ(OS_STS_SUCCESS, client.usb.Lock(0));
        EXPECT_EQ(OS_STS_SUCCESS, client.usb.DeviceIsReady());
    };
    m_scanner.Plug();
    EXPECT_TRUE(WaitUntil([&] { return client.connection == OS_USBCONNECTION_CONNECTED; }));
    m_scanner.Send("welcome back");
    EXPECT_EQ(OS_STS_SUCCESS, client.Read(100, &read));
    EXPECT_EQ("welcome back", read);
    m_scanner.SendInterruptPacket("\x02");
    EXPECT_TRUE(WaitUntil([&] { return client.buttons == 7; })) << "still listening";
    client.usb.Close(false, __FILE__, __LINE__); // no more callbacks after this
}

// After an error on the cable, the transport opens the scanner again, so the user doesn't have to
// reconnect the cable.
TEST_F(UsbTransport, ReopensTheScannerAfterTransferErrors)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    ASSERT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
    client.onConnection = [&](int a_connection) {
        if (a_connection == OS_USBCONNECTION_CONNECTED) {
            EXPECT_EQ(OS_STS_SUCCESS, client.usb.Lock(0));
            EXPECT_EQ(OS_STS_SUCCESS, client.usb.DeviceIsReady());
        }
    };
    for (int round = 1; round <= 2; ++round) {
        std::string read;
        client.connection = 0;
        if (round == 1) {
            auto status = std::async([&] { return client.Read(100, &read); });
            EXPECT_TRUE(WaitUntil([&] { return m_scanner.CountWaitingTransfers() == 2; }));
            m_scanner.FailTransfers();
            EXPECT_EQ(OS_STS_DISCONNECTED, status.get());
        } else {
            // In this round, only the thread that waits for events notices the error.
            EXPECT_TRUE(WaitUntil([&] { return m_scanner.CountWaitingTransfers() == 1; }));
            m_scanner.FailTransfers();
        }
        EXPECT_TRUE(WaitUntil([&] { return client.connection == OS_USBCONNECTION_CONNECTED; }));
        m_scanner.SendInterruptPacket("\x01-button");
        EXPECT_TRUE(WaitUntil([&] { return client.buttons == round; }));
        m_scanner.Send("a page");
        EXPECT_EQ(OS_STS_SUCCESS, client.Read(100, &read));
        EXPECT_EQ("a page", read);
    }
    client.usb.Close(false, __FILE__, __LINE__); // no more callbacks after this
}

TEST_F(UsbTransport, OnlyOneClientCanLockTheScanner)
{
    m_scanner.Plug();
    DeviceLibraryClient first, second;
    ASSERT_EQ(OS_STS_SUCCESS, first.Open());
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Lock(0));
    EXPECT_EQ(2, first.usb.IsLocked());
    EXPECT_EQ(1, COsUsb::IsBusy(nullptr));

    OsUsbFind device;
    ASSERT_EQ(OS_STS_SUCCESS, second.usb.Init(OS_USBWIRE_USB, s_devices, nullptr, nullptr));
    ASSERT_EQ(OS_STS_SUCCESS, second.usb.FindFirstConnected(&device, nullptr));
    EXPECT_EQ(OS_STS_BUSY, second.usb.Lock(0));

    auto waiting = std::async([&] { return second.usb.Lock(-1); });
    EXPECT_EQ(OS_STS_SUCCESS, first.usb.Unlock());
    EXPECT_EQ(std::future_status::timeout, waiting.wait_for(std::chrono::milliseconds(300)));
    first.usb.Close(false, __FILE__, __LINE__);
    EXPECT_EQ(OS_STS_SUCCESS, waiting.get());
    EXPECT_EQ(OS_STS_SUCCESS, second.usb.Unlock());
    EXPECT_EQ(OS_STS_SUCCESS, second.usb.Unlock()) << "once too often";
    EXPECT_EQ(0, COsUsb::IsBusy(nullptr));
}

// A process that only waits for buttons doesn't prevent other processes from scanning.
TEST_F(UsbTransport, WaitingForButtonsDoesNotLockTheScanner)
{
    m_scanner.Plug();
    DeviceLibraryClient first, second;
    for (DeviceLibraryClient* const client : {&first, &second}) {
        ASSERT_EQ(OS_STS_SUCCESS, client->Open()) << "both listen, and nobody has a lock";
        ASSERT_EQ(OS_STS_SUCCESS, client->WaitForEvents());
        ASSERT_EQ(OS_STS_SUCCESS, client->usb.Unlock());
    }
    m_scanner.SendInterruptPacket("\x01-button");
    EXPECT_TRUE(WaitUntil([&] { return first.buttons + second.buttons == 1; }));
    m_scanner.SetCommandHandler([](const std::string&) { return "page"; });
    for (DeviceLibraryClient* const client : {&first, &second, &first}) {
        DeviceLibraryClient& other = client == &first ? second : first;
        const int before = other.buttons;
        ASSERT_EQ(OS_STS_SUCCESS, client->usb.Lock(0));
        std::string page;
        EXPECT_EQ(OS_STS_SUCCESS, client->Write("scan"));
        EXPECT_EQ(OS_STS_SUCCESS, client->Read(4, &page));
        EXPECT_EQ("page", page);
        client->buttons = 0;
        m_scanner.SendInterruptPacket("\x02-button");
        EXPECT_TRUE(WaitUntil([&] { return client->buttons == 2; }));
        EXPECT_EQ(before, other.buttons);
        EXPECT_EQ(OS_STS_SUCCESS, client->usb.Unlock());
    }
    first.usb.Close(false, __FILE__, __LINE__);
    second.buttons = 0;
    m_scanner.SendInterruptPacket("\x03-button");
    EXPECT_TRUE(WaitUntil([&] { return second.buttons == 3; })) << "alone again";

    second.usb.Close(false, __FILE__, __LINE__);
    ASSERT_EQ(OS_STS_SUCCESS, first.Open(0, false)) << "without a lock";
    EXPECT_EQ(OS_STS_BUSY, second.Open());
    ASSERT_EQ(OS_STS_SUCCESS, first.WaitForEvents());
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Lock(0));
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Unlock());
    first.buttons = 0;
    m_scanner.SendInterruptPacket("\x04-button");
    EXPECT_TRUE(WaitUntil([&] { return first.buttons == 4; })) << "with one for a while";
}

// When the scanner is unlocked, its USB interface is released. A read of button events that begins
// just after the release must end with OS_STS_CANCELLED. With another error, the transport would
// stop reading events.
TEST_F(UsbTransport, CancelsAWaitForEventsThatBeginsAfterTheUnlock)
{
    m_scanner.Plug();
    const COpenUsb library;
    OsUsbCable cable(library);
    OsUsbOpen request = {};
    request.configuration = 1;
    OsUsbPipes pipes = {};
    pipes[OS_USBPIPE_INTERRUPT].eosusbpipe = OS_USBPIPE_INTERRUPT;
    pipes[OS_USBPIPE_INTERRUPT].endpoint = 3;
    openusb_devid_t* devices = nullptr;
    uint32_t count = 0;
    ASSERT_EQ(OPENUSB_SUCCESS,
              library.openusb_get_devids_by_bus(library.GetHandle(), 0, &devices, &count));
    OsUsbInfo info = {};
    info.devid = devices[0];
    library.openusb_free_devid_list(devices);
    ASSERT_EQ(OS_STS_SUCCESS, cable.Open(request, 0, &info, &pipes));
    ASSERT_EQ(OS_STS_SUCCESS, cable.Release());
    uint8_t event[8];
    unsigned read = 0;
    EXPECT_EQ(OS_STS_CANCELLED,
              cable.Read(OS_USBPIPE_INTERRUPT, event, sizeof event, &read, 0, false));
}

// Some scanners have their own lock, with separate pipes for its requests and replies. The replies
// are padded to complete blocks.
TEST_F(UsbTransport, UsesTheLockOfTheScanner)
{
    std::string heard;
    m_scanner.SetCommandHandler([&](const std::string& a_command) {
        const bool isLock = a_command.find("<resourcelock>") != std::string::npos;
        const bool isUnlock = a_command.find("<resourceunlock>") != std::string::npos;
        heard += isLock ? "+" : isUnlock ? "-" : "?";
        std::string answer = "<task><reportresourcelock><status>success</status><lockid>77</lockid>"
                             "</reportresourcelock></task>";
        answer.resize(isLock ? 1024 : 512);
        return answer;
    });
    m_scanner.Plug();
    DeviceLibraryClient first, second;
    for (DeviceLibraryClient* const client : {&first, &second}) {
        client->text.insert(client->text.find("<pipe>"),
                            "<pipe><eosusbpipe>8</eosusbpipe><endpoint>1</endpoint></pipe>"
                            "<pipe><eosusbpipe>9</eosusbpipe><endpoint>2</endpoint></pipe>");
    }
    ASSERT_EQ(OS_STS_SUCCESS, first.Open());
    EXPECT_EQ("+", heard);
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Lock(0));
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Unlock());
    EXPECT_EQ("+", heard) << "it has it";
    auto opening = std::async(std::launch::async, [&] { return second.Open(-1); });
    EXPECT_EQ(std::future_status::timeout, opening.wait_for(std::chrono::milliseconds(100)));
    EXPECT_EQ("+", heard) << "nobody disturbs a scan";
    ASSERT_EQ(OS_STS_SUCCESS, first.usb.Unlock());
    EXPECT_EQ(OS_STS_SUCCESS, opening.get());
    EXPECT_EQ("+-+", heard);
    ASSERT_EQ(OS_STS_SUCCESS, second.usb.Unlock());
    ASSERT_EQ(OS_STS_SUCCESS, second.usb.Lock(0));
    EXPECT_EQ("+-+-+", heard);

    // A scanner loses its lock when it is disconnected. The transport therefore requests the lock
    // again afterwards.
    ASSERT_EQ(OS_STS_SUCCESS, second.WaitForEvents());
    m_scanner.Unplug();
    EXPECT_TRUE(WaitUntil([&] { return second.connection == OS_USBCONNECTION_DISCONNECTED; }));
    m_scanner.Plug();
    EXPECT_TRUE(WaitUntil([&] { return second.connection == OS_USBCONNECTION_CONNECTED; }));
    EXPECT_EQ("+-+-++", heard);
    second.usb.Close(false, __FILE__, __LINE__);
    EXPECT_EQ("+-+-++-", heard);
}

// The callback may close the transport and open it again. The transport must keep the new lock
// then.
TEST_F(UsbTransport, CanBeReopenedInItsCallback)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    std::promise<void> opened;
    client.onConnection = [&](int a_connection) {
        if (a_connection == OS_USBCONNECTION_CONNECTED) {
            client.usb.Close(false, __FILE__, __LINE__);
            EXPECT_EQ(OS_STS_SUCCESS, client.Open());
            opened.set_value();
        }
    };
    m_scanner.Unplug();
    EXPECT_TRUE(WaitUntil([&] { return client.connection == OS_USBCONNECTION_DISCONNECTED; }));
    m_scanner.Plug();
    opened.get_future().get();
    WaitForOtherThreadsToPoll();
    EXPECT_EQ(1, client.usb.IsLocked());
    EXPECT_TRUE(m_scanner.IsClaimed());
}

// Waiting for the lock of a scanner ends if the scanner is disconnected or the transport is closed.
TEST_F(UsbTransport, StopsWaitingForTheLockOfADisconnectedScanner)
{
    m_scanner.Plug();
    for (const bool closes : {false, true}) {
        DeviceLibraryClient client, owner;
        ASSERT_EQ(OS_STS_SUCCESS, client.Open());
        while (client.usb.IsLocked() > 0) {
            ASSERT_EQ(OS_STS_SUCCESS, client.usb.Unlock());
        }
        ASSERT_EQ(OS_STS_SUCCESS, owner.Open());
        auto waiting = std::async([&] { return client.usb.Lock(-1); });
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        if (closes) {
            client.usb.Close(false, __FILE__, __LINE__);
        } else {
            m_scanner.Unplug();
        }
        EXPECT_NE(OS_STS_SUCCESS, waiting.get());
        m_scanner.Unplug();
        m_scanner.Plug();
    }
}

// Locks the scanner, uses it and unlocks it, again and again, until the process is killed.
SECOND_PROCESS(CableClient)
{
    OsServicesStart(nullptr);
    DeviceLibraryClient client;
    std::string page;
    std::puts(std::to_string(client.Open(-1)).c_str());
    for (;;) {
        std::ignore = client.Write("scan");
        std::ignore = client.Read(4, &page);
        std::ignore = client.usb.Unlock();
        std::ignore = client.usb.Lock(-1);
    }
}

// Blocks SIGINT in its only thread. If another thread received the signal, the process would end.
SECOND_PROCESS(CableClientThatGetsCtrlC)
{
    OsServicesStart(nullptr);
    {
        DeviceLibraryClient client;
        std::puts(std::to_string(client.Open()).c_str());
        std::signal(SIGINT, SIG_DFL); // shells ignore SIGINT in background processes
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGINT);
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        kill(getpid(), SIGINT);
        int signal = 0;
        sigwait(&signals, &signal);
    }
    OsServicesStop();
    return 0;
}

// If a signal handler called exit() in a thread of the transport, the process would hang.
TEST_F(UsbTransport, OnlyThreadsOfTheHostProcessReceiveCtrlC)
{
    m_scanner.Plug();
    SecondProcess host("CableClientThatGetsCtrlC");
    EXPECT_EQ("0", host.ReadLine());
    EXPECT_EQ(0, host.WaitForExit());
}

// If a process that uses the scanner or waits for it is killed, the next process gets the scanner
// immediately.
TEST_F(UsbTransport, GetsTheScannerAfterItsUserWasKilled)
{
    m_scanner.Plug();
    m_scanner.SetCommandHandler([](const std::string&) { return "page"; });
    for (int round = 0; round < 20; ++round) {
        SecondProcess other("CableClient");
        if (round % 2 == 0) {
            ASSERT_EQ("0", other.ReadLine());
        }
        DeviceLibraryClient client;
        auto opening = std::async([&] { return client.Open(-1); });
        std::this_thread::sleep_for(std::chrono::milliseconds(7 * round));
        other.Kill();
        ASSERT_EQ(OS_STS_SUCCESS, opening.get()) << round;
        std::string page;
        EXPECT_EQ(OS_STS_SUCCESS, client.Write("scan"));
        EXPECT_EQ(OS_STS_SUCCESS, client.Read(4, &page));
        EXPECT_EQ("page", page);
    }
    EXPECT_EQ(0, COsUsb::IsBusy(nullptr));
    EXPECT_FALSE(m_scanner.IsClaimed());
}

// When Close has returned, the transport may be deleted, even if another thread was closing it at
// the same time.
TEST_F(UsbTransport, IsClosedWhenACloseReturns)
{
    m_scanner.Plug();
    for (int round = 0; round < 20; ++round) {
        DeviceLibraryClient client;
        ASSERT_EQ(OS_STS_SUCCESS, client.Open());
        ASSERT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
        EXPECT_EQ(120000, client.usb.SetTimeout(OS_USBPIPE_BULKIN, 50)) << "not that of before";
        const auto close = [&] {
            client.usb.Close(false, __FILE__, __LINE__);
            EXPECT_FALSE(m_scanner.IsClaimed());
        };
        auto other = std::async(std::launch::async, close);
        close();
        other.get();
        ASSERT_EQ(OS_STS_SUCCESS, client.Open());
        EXPECT_EQ(120000, client.usb.SetTimeout(OS_USBPIPE_BULKIN, 50));
    }
}

TEST_F(UsbTransport, LeaksNoThreadsOrFiles)
{
    m_scanner.Plug();
    m_scanner.SetCommandHandler([](const std::string&) { return "page"; });
    const auto files = [] {
        const std::filesystem::directory_iterator open("/proc/self/fd");
        return std::distance(begin(open), end(open));
    };
    {
        DeviceLibraryClient client;
        ASSERT_EQ(OS_STS_SUCCESS, client.Open());
    }
    const int threads = CountThreads();
    const auto before = files();
    for (int round = 0; round < 300; ++round) {
        DeviceLibraryClient client;
        ASSERT_EQ(OS_STS_SUCCESS, client.Open()) << round;
        ASSERT_EQ(OS_STS_SUCCESS, client.WaitForEvents());
        m_scanner.SendInterruptPacket("\x01-button");
        std::string read;
        if (round % 10 == 0) { // disconnect the scanner during a read
            auto status = std::async(std::launch::async, [&] { return client.Read(4, &read); });
            EXPECT_TRUE(WaitUntil([&] { return m_scanner.CountWaitingTransfers() == 2; }));
            m_scanner.Unplug();
            EXPECT_EQ(OS_STS_DISCONNECTED, status.get());
            m_scanner.Plug();
            EXPECT_TRUE(WaitUntil([&] { return client.connection == OS_USBCONNECTION_CONNECTED; }));
            EXPECT_EQ(OS_STS_SUCCESS, client.usb.Lock(1000));
        }
        EXPECT_EQ(OS_STS_SUCCESS, client.Write("scan"));
        EXPECT_EQ(OS_STS_SUCCESS, client.Read(4, &read));
        EXPECT_EQ("page", read);
        EXPECT_TRUE(WaitUntil([&] { return client.buttons == 1; }));
        if (round % 2 == 0) {
            client.usb.Close(false, __FILE__, __LINE__);
        }
    }
    // The simulated bus closes its files with a delay, even those that were included in the first
    // count. There can therefore be fewer files now.
    EXPECT_TRUE(WaitUntil([&] { return files() <= before; })) << files();
    EXPECT_TRUE(WaitForThreadCount(threads));
    EXPECT_EQ(0, COsUsb::IsBusy(nullptr));
    EXPECT_FALSE(m_scanner.IsClaimed());
}

TEST_F(UsbTransport, RefusesInvalidArguments)
{
    m_scanner.Plug();
    DeviceLibraryClient client;
    OsUsbFind device = {};
    EXPECT_EQ(OS_STS_FAILED, client.usb.FindFirstConnected(&device, nullptr)) << "before Init";
    EXPECT_EQ(OS_STS_FAILED, client.usb.Init(0, s_devices, nullptr, nullptr));
    EXPECT_EQ(OS_STS_FAILED, client.usb.Init(18, s_devices, nullptr, nullptr));
    ASSERT_EQ(OS_STS_SUCCESS, client.Open());

    uint8_t data[64] = {};
    uint8_t setup[8] = {0xC0, 1, 0, 0, 0, 0, 65, 0};
    const auto ioctl = [&](int a_code, uint8_t* a_command, unsigned a_commandSize,
                           unsigned a_dataSize) {
        return client.usb.Ioctl(static_cast<EOSUSBIOCTL>(a_code), a_command, a_commandSize, data,
                                a_dataSize, &client.transferredBytes, 0);
    };
    for (const int code : {-1, 0, 20, 35, 53, 54, 9999}) {
        EXPECT_EQ(OS_STS_FAILED, ioctl(code, nullptr, 0, 4)) << code;
    }
    EXPECT_EQ(OS_STS_FAILED, ioctl(OS_USBIOCTL_CONTROL, setup, 8, sizeof data));
    EXPECT_EQ(OS_STS_FAILED, ioctl(OS_USBIOCTL_CONTROL, setup, 7, sizeof data));
    EXPECT_EQ(OS_STS_FAILED, ioctl(OS_USBIOCTL_INTERRUPT, nullptr, 0, 7));
    EXPECT_EQ(OS_STS_FAILED, ioctl(OS_USBIOCTL_TIMEOUTBULKIN, setup, 3, 4));
    EXPECT_EQ(OS_STS_FAILED, ioctl(OS_USBIOCTL_BULKIN, nullptr, 0, 5 << 20));

    EXPECT_EQ(OS_STS_SUCCESS, ioctl(OS_USBIOCTL_TIMEOUTBULKIN, nullptr, 0, 4));
    EXPECT_EQ(120000U, OsReadLittleEndian<uint32_t>(data));
    EXPECT_EQ(OS_STS_SUCCESS, ioctl(OS_USBIOCTL_GETCHUNKSIZEBULKOUT, nullptr, 0, 63));
    EXPECT_EQ(512U, OsReadLittleEndian<uint32_t>(data));
    EXPECT_EQ(OS_STS_SUCCESS, ioctl(OS_USBIOCTL_GETCHUNKSIZEBULKIN, nullptr, 0, 8));
    EXPECT_EQ(4U << 20, OsReadLittleEndian<uint64_t>(data));
}

// The transport must not crash if a scanner reports random descriptors.
TEST_F(UsbTransport, SurvivesAnyDescriptors)
{
    std::minstd_rand random(11);
    int opened = 0;
    for (int round = 0; round < 40; ++round) {
        std::string bytes = FakeUsbScanner::CreateDescriptors({});
        // Damages random bytes after the device descriptor, which is 18 bytes long.
        for (int fault = random() % 4; fault > 0; --fault) {
            bytes[18 + random() % (bytes.size() - 18)] = static_cast<char>(random() % 256);
        }
        FakeUsbScanner scanner(m_bus, {.descriptors = bytes});
        scanner.Plug();
        DeviceLibraryClient client;
        opened += client.Open() == OS_STS_SUCCESS;
    }
    EXPECT_GT(opened, 10);
    EXPECT_LT(opened, 40);
    EXPECT_EQ(0, COsUsb::IsBusy(nullptr));
}

} // namespace
