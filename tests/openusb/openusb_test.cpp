// Tests of libopenusb with the real libusb. Only the USB interface of the kernel and udev are
// simulated (fake_scanner.h).

#include "os/usb/os_copenusb.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>
#include <new>
#include <random>
#include <vector>

#include "tests/openusb/fake_scanner.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace {

struct Request {
    Request(openusb_dev_handle_t a_device, uint8_t a_endpoint, size_t a_length,
            uint32_t a_timeout = UINT32_MAX)
        : data(a_length, 'x')
    {
        bulk = {reinterpret_cast<uint8_t*>(data.data()),
                static_cast<uint32_t>(a_length),
                a_timeout,
                0,
                {},
                nullptr};
        handle = {a_device, 0, a_endpoint, USB_TYPE_BULK, {.bulk = &bulk}, nullptr, nullptr};
    }
    std::string Bytes() const { return data.substr(0, bulk.result.transferred_bytes); }

    std::string data;
    openusb_bulk_request bulk;
    openusb_request_handle handle;
};

class OpenUsb : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_NE(0U, m_usb.GetHandle());
        for (const openusb_event event : {USB_ATTACH, USB_REMOVE}) {
            EXPECT_EQ(OPENUSB_SUCCESS,
                      m_usb.openusb_set_event_callback(m_usb.GetHandle(), event, OnEvent, this));
        }
    }

    static void OnEvent(openusb_handle_t, openusb_devid_t a_id, openusb_event a_event, void* a_self)
    {
        auto& self = *static_cast<OpenUsb*>(a_self);
        (a_event == USB_ATTACH ? self.m_attached : self.m_removed) = a_id;
    }

    // Connects the scanner, opens it and claims its interface.
    openusb_dev_handle_t Open(FakeUsbScanner& a_scanner)
    {
        m_attached = 0;
        a_scanner.Plug();
        EXPECT_TRUE(WaitUntil([&] { return m_attached != 0; }));
        openusb_dev_handle_t device = 0;
        EXPECT_EQ(OPENUSB_SUCCESS,
                  m_usb.openusb_open_device(m_usb.GetHandle(), m_attached, 0, &device));
        EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_claim_interface(device, 0, 0));
        return device;
    }

    FakeUsbBus m_bus;
    RunningServices m_services;
    std::atomic<openusb_devid_t> m_attached = 0;
    std::atomic<openusb_devid_t> m_removed = 0;
    COpenUsb m_usb;
};

TEST_F(OpenUsb, ListsNothingWithoutDevices)
{
    auto* ids = reinterpret_cast<openusb_devid_t*>(this);
    uint32_t count = 9;
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_get_devids_by_bus(m_usb.GetHandle(), 0, &ids, &count));
    EXPECT_EQ(0U, count);
    EXPECT_EQ(nullptr, ids);
    EXPECT_EQ(OPENUSB_INVALID_HANDLE, m_usb.openusb_get_devids_by_bus(99, 0, &ids, &count));
}

TEST_F(OpenUsb, DescribesADevice)
{
    FakeUsbScanner scanner(m_bus, {.vendor = 0xABCD, .product = 0x1234, .serialNumber = "A1324"});
    const openusb_dev_handle_t device = Open(scanner);
    const openusb_devid_t id = m_attached;

    usb_device_desc description = {};
    EXPECT_EQ(OPENUSB_SUCCESS,
              m_usb.openusb_parse_device_desc(m_usb.GetHandle(), id, nullptr, 0, &description));
    EXPECT_EQ(0xABCD, description.idVendor);
    EXPECT_EQ(0x1234, description.idProduct);
    usb_endpoint_desc endpoint = {};
    const auto parse = [&](uint8_t a_endpoint) {
        return m_usb.openusb_parse_endpoint_desc(m_usb.GetHandle(), id, nullptr, 0, 0, 0, 0,
                                                 a_endpoint, &endpoint);
    };
    EXPECT_EQ(OPENUSB_SUCCESS, parse(1));
    EXPECT_EQ(0x02, endpoint.bEndpointAddress);
    EXPECT_EQ(512, endpoint.wMaxPacketSize);
    EXPECT_EQ(OPENUSB_PARSE_ERROR, parse(3));

    openusb_dev_data* data = nullptr;
    ASSERT_EQ(OPENUSB_SUCCESS, m_usb.openusb_get_device_data(m_usb.GetHandle(), id, 0, &data));
    ASSERT_NE(nullptr, data->serialnumber);
    EXPECT_EQ(12, data->serialnumber->bLength);
    EXPECT_EQ('4', data->serialnumber->wString[4]);
    m_usb.openusb_free_device_data(data);

    EXPECT_EQ(1, m_usb.openusb_is_interface_claimed(device, 0));
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_release_interface(device, 0));
    EXPECT_EQ(0, m_usb.openusb_is_interface_claimed(device, 0));
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_close_device(device));
    EXPECT_EQ(OPENUSB_INVALID_HANDLE, m_usb.openusb_close_device(device));
}

TEST_F(OpenUsb, TransfersData)
{
    FakeUsbScanner scanner(m_bus);
    const openusb_dev_handle_t device = Open(scanner);
    scanner.SetCommandHandler([](const std::string& a_command) { return "heard " + a_command; });
    Request command(device, 0x02, 4);
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_xfer_wait(&command.handle));
    EXPECT_EQ("xxxx", scanner.GetWrittenBytes());

    Request answer(device, 0x81, 100);
    std::promise<int32_t> ended;
    answer.handle.arg = &ended;
    answer.handle.cb = [](openusb_request_handle* a_request) {
        static_cast<std::promise<int32_t>*>(a_request->arg)
            ->set_value(a_request->req.bulk->result.status);
        return 0;
    };
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_xfer_aio(&answer.handle));
    EXPECT_EQ(OPENUSB_SUCCESS, ended.get_future().get());
    EXPECT_EQ("heard xxxx", answer.Bytes());

    scanner.LimitAcceptedBytes(512);
    Request part(device, 0x02, 1000, 50);
    EXPECT_EQ(OPENUSB_IO_TIMEOUT, m_usb.openusb_xfer_wait(&part.handle));
    EXPECT_EQ(512U, part.bulk.result.transferred_bytes);
}

// Closing the device must not wait forever if a transfer couldn't be started because of a lack of
// memory.
TEST_F(OpenUsb, CanCloseADeviceAfterALackOfMemory)
{
    FakeUsbScanner scanner(m_bus);
    const openusb_dev_handle_t device = Open(scanner);
    std::vector<std::unique_ptr<Request>> requests;
    bool hasFailed = true;
    for (int good = 0; hasFailed; ++good) {
        requests.push_back(std::make_unique<Request>(device, 0x81, 10));
        requests.back()->handle.cb = [](openusb_request_handle*) { return 0; };
        const FailingAllocations scarce(good, 1);
        try {
            std::ignore = m_usb.openusb_xfer_aio(&requests.back()->handle);
        } catch (const std::bad_alloc&) { // callers in the driver catch this, too
        }
        hasFailed = FailingAllocations::HasFailed();
    }
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_release_interface(device, 0)); // ends the transfers
    Request last(device, 0x02, 4);
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_xfer_wait(&last.handle));
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_close_device(device));
}

// The status of a read shows whether the read was cancelled or the device was disconnected.
TEST_F(OpenUsb, ReportsWhyAReadEnded)
{
    FakeUsbScanner scanner(m_bus);
    const openusb_dev_handle_t device = Open(scanner);
    const auto read = [&](const std::function<void(openusb_request_handle*)>& a_end) {
        Request request(device, 0x81, 10);
        auto result = std::async([&] { return m_usb.openusb_xfer_wait(&request.handle); });
        EXPECT_TRUE(WaitUntil([&] { return scanner.CountWaitingTransfers() == 1; }));
        a_end(&request.handle);
        return result.get();
    };
    EXPECT_EQ(OPENUSB_IO_CANCELED, read([&](openusb_request_handle* a_request) {
                  EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_abort(a_request));
              }));
    EXPECT_EQ(OPENUSB_IO_CANCELED, read([&](openusb_request_handle*) {
                  EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_release_interface(device, 0));
              }));
    EXPECT_EQ(OPENUSB_UNKNOWN_DEVICE, read([&](openusb_request_handle*) { scanner.Unplug(); }));
    EXPECT_TRUE(WaitUntil([&] { return m_removed == m_attached; }));

    Request idle(device, 0x81, 10);
    EXPECT_EQ(OPENUSB_BADARG, m_usb.openusb_abort(&idle.handle));
    EXPECT_EQ(OPENUSB_UNKNOWN_DEVICE, m_usb.openusb_xfer_wait(&idle.handle));
    EXPECT_EQ(OPENUSB_SUCCESS, m_usb.openusb_close_device(device));
    EXPECT_EQ(OPENUSB_INVALID_HANDLE, m_usb.openusb_xfer_wait(&idle.handle));
}

TEST_F(OpenUsb, ClosingCancelsRunningTransfers)
{
    FakeUsbScanner scanner(m_bus);
    Open(scanner);
    const int threads = CountThreads();
    for (const bool closesDevice : {true, false}) {
        auto usb = std::make_unique<COpenUsb>();
        openusb_devid_t* ids = nullptr;
        uint32_t count = 0;
        usb->openusb_get_devids_by_bus(usb->GetHandle(), 0, &ids, &count);
        ASSERT_EQ(1U, count);
        openusb_dev_handle_t device = 0;
        EXPECT_EQ(OPENUSB_SUCCESS, usb->openusb_open_device(usb->GetHandle(), ids[0], 0, &device));
        usb->openusb_free_devid_list(ids);

        Request request(device, 0x81, 10);
        auto result = std::async([&] { return m_usb.openusb_xfer_wait(&request.handle); });
        EXPECT_TRUE(WaitUntil([&] { return scanner.CountWaitingTransfers() == 1; }));
        if (closesDevice) {
            EXPECT_EQ(OPENUSB_SUCCESS, usb->openusb_close_device(device));
        }
        usb.reset();
        EXPECT_EQ(OPENUSB_IO_CANCELED, result.get());
    }
    EXPECT_TRUE(WaitForThreadCount(threads));
}

// A callback may wait for a transfer, and may remove itself.
TEST_F(OpenUsb, LetsACallbackUseTheDevice)
{
    FakeUsbScanner scanner(m_bus);
    struct Reader {
        COpenUsb& usb;
        std::atomic<int32_t> result;
        std::string bytes;
    } reader{m_usb, 1, ""};
    m_usb.openusb_set_event_callback(
        m_usb.GetHandle(), USB_ATTACH,
        [](openusb_handle_t a_library, openusb_devid_t a_id, openusb_event, void* a_reader) {
            auto& self = *static_cast<Reader*>(a_reader);
            openusb_dev_handle_t device = 0;
            self.usb.openusb_open_device(a_library, a_id, 0, &device);
            Request request(device, 0x81, 10);
            const int32_t result = self.usb.openusb_xfer_wait(&request.handle);
            self.usb.openusb_set_event_callback(a_library, USB_ATTACH, nullptr, nullptr);
            self.usb.openusb_close_device(device);
            self.bytes = request.Bytes();
            self.result = result;
        },
        &reader);
    scanner.Plug();
    EXPECT_TRUE(WaitUntil([&] { return scanner.CountWaitingTransfers() == 1; }));
    scanner.Send("hello");
    m_usb.openusb_set_event_callback(m_usb.GetHandle(), USB_ATTACH, nullptr, nullptr);
    EXPECT_EQ(OPENUSB_SUCCESS, reader.result) << "the removal waits for the callback";
    EXPECT_EQ("hello", reader.bytes);
}

TEST_F(OpenUsb, SurvivesAnyDescriptors)
{
    std::mt19937 random(7);
    for (int round = 0; round < 40; ++round) {
        std::string descriptors;
        for (unsigned i = random() % 80; i > 0; --i) {
            descriptors += static_cast<char>(random() % 3 == 0 ? random() : random() % 10);
        }
        if (round % 2 == 0) { // a valid device descriptor, followed by random bytes
            descriptors.insert(0,
                               "\x12\x01\x00\x02\x00\x00\x00\x40\x09\x12\x01\x00\x00\x01\x01"
                               "\x02\x03\x01\x09\x02",
                               20);
        }
        FakeUsbScanner scanner(m_bus, {.descriptors = descriptors});
        scanner.Plug();
        openusb_devid_t* ids = nullptr;
        uint32_t count = 0;
        ASSERT_EQ(OPENUSB_SUCCESS,
                  m_usb.openusb_get_devids_by_bus(m_usb.GetHandle(), 0, &ids, &count));
        for (uint32_t i = 0; i < count; ++i) {
            usb_device_desc device;
            usb_endpoint_desc endpoint;
            EXPECT_LE(
                m_usb.openusb_parse_device_desc(m_usb.GetHandle(), ids[i], nullptr, 0, &device), 0);
            EXPECT_LE(m_usb.openusb_parse_endpoint_desc(m_usb.GetHandle(), ids[i], nullptr, 0, 0, 0,
                                                        0, 0, &endpoint),
                      0);
        }
        m_usb.openusb_free_devid_list(ids);
    }
}

} // namespace
