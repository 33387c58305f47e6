#include "tests/openusb/fake_scanner.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <linux/usbdevice_fs.h>
#include <mutex>
#include <sstream>
#include <stdexcept>
#include <sys/ioctl.h>
#include <umockdev.h>
#include <vector>

namespace {

struct Unref {
    void operator()(void* a_object) const { g_object_unref(a_object); }
};
template <class T>
using Ref = std::unique_ptr<T, Unref>;

void ThrowUnless(bool a_isTrue, const char* a_what)
{
    if (!a_isTrue) {
        throw std::runtime_error(a_what);
    }
}

// A USB request block: a transfer that a program has submitted to the kernel.
struct Urb {
    const UMockdevIoctlClient* file; // the opened device file
    Ref<UMockdevIoctlData> record;
    Ref<UMockdevIoctlData> buffer; // null if the buffer is empty

    usbdevfs_urb& Get() const { return *reinterpret_cast<usbdevfs_urb*>(record->data); }
    uint8_t* GetData() const { return buffer == nullptr ? nullptr : buffer->data; }
    bool IsIn() const { return (Get().endpoint & 0x80) != 0; }
};

std::string ToHex(const std::string& a_bytes)
{
    std::string text;
    for (const unsigned char byte : a_bytes) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", byte);
        text += digits;
    }
    return text;
}

} // namespace

std::string FakeUsbScanner::CreateDescriptors(const Properties& a_properties)
{
    const auto low = [](uint16_t a_word) { return static_cast<uint8_t>(a_word); };
    const auto high = [](uint16_t a_word) { return static_cast<uint8_t>(a_word >> 8); };
    const uint8_t bytes[] = {
        // Device descriptor: USB 2.0, three strings, one configuration.
        18,
        1,
        0,
        2,
        0,
        0,
        0,
        64,
        low(a_properties.vendor),
        high(a_properties.vendor),
        low(a_properties.product),
        high(a_properties.product),
        0,
        1,
        1,
        2,
        3,
        1,
        9,
        2,
        39,
        0,
        1,
        1,
        0,
        0xc0,
        50, // end of the configuration descriptor
        9,
        4,
        0,
        0,
        3,
        255,
        255,
        255,
        0, // end of the interface descriptor
        7,
        5,
        0x81,
        2,
        0,
        2,
        0, // end of the endpoint descriptor: bulk, in
        7,
        5,
        0x02,
        2,
        0,
        2,
        0, // end of the endpoint descriptor: bulk, out
        7,
        5,
        0x83,
        3,
        8,
        0,
        10, // end of the endpoint descriptor: interrupt, in
    };
    return std::string(std::begin(bytes), std::end(bytes));
}

struct FakeUsbBus::Impl {
    Ref<UMockdevTestbed> testbed{umockdev_testbed_new()};
    int lastAddress = 0; // as in the kernel, each connection gets a new address
    int lastPort = 0;
    std::vector<std::shared_ptr<void>> scanners;
};

FakeUsbBus::FakeUsbBus() : m_impl(std::make_unique<Impl>())
{
    ThrowUnless(umockdev_in_mock_environment(), "libumockdev-preload.so.0 is not preloaded");
}
FakeUsbBus::~FakeUsbBus() = default;

struct FakeUsbScanner::Impl : std::enable_shared_from_this<Impl> {
    Impl(FakeUsbBus::Impl& a_bus, const Properties& a_properties)
        : bus(a_bus), properties(a_properties)
    {
        name = "usb" + std::to_string(++bus.lastPort);
    }

    static gboolean OnIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* a_client, void* a_self)
    {
        Impl& self = *static_cast<Impl*>(a_self);
        self.AttachWatch(a_client);
        std::unique_lock guard(self.lock);
        const long result = self.Ioctl(a_client, umockdev_ioctl_client_get_request(a_client),
                                       umockdev_ioctl_client_get_arg(a_client));
        const int error = result < 0 ? errno : 0;
        guard.unlock(); // completing the request may start the next one on this thread
        umockdev_ioctl_client_complete(a_client, result, error);
        return TRUE;
    }

    // Detects that a process has closed the device, or that the process has ended. umockdev doesn't
    // report this, but it then deletes its client object. A ClientWatch is attached to that client
    // object and is deleted with it.
    struct ClientWatch {
        ~ClientWatch()
        {
            const std::lock_guard guard(scanner->lock);
            const auto isHis = [this](const Urb& a_urb) { return a_urb.file == file; };
            std::erase_if(scanner->waitingTransfers, isHis);
            std::erase_if(scanner->finishedTransfers, isHis);
            scanner->owner = scanner->owner == file ? nullptr : scanner->owner;
        }
        const std::shared_ptr<Impl> scanner;
        const UMockdevIoctlClient* const file;
    };
    void AttachWatch(UMockdevIoctlClient* a_file)
    {
        GObject* const record = G_OBJECT(a_file);
        if (g_object_get_data(record, "watch") == nullptr) {
            g_object_set_data_full(
                record, "watch", new ClientWatch{shared_from_this(), a_file},
                [](void* a_watch) { delete static_cast<ClientWatch*>(a_watch); });
        }
    }

    long FailWithErrno(int a_errno)
    {
        errno = a_errno;
        return -1;
    }

    long Ioctl(UMockdevIoctlClient* a_file, unsigned long a_request, UMockdevIoctlData* a_argument)
    {
        if (!isPlugged && a_request != USBDEVFS_REAPURBNDELAY && a_request != USBDEVFS_DISCARDURB) {
            return FailWithErrno(ENODEV);
        }
        switch (a_request) {
        case USBDEVFS_GET_CAPABILITIES: {
            const Ref<UMockdevIoctlData> out(
                umockdev_ioctl_data_resolve(a_argument, 0, sizeof(uint32_t), nullptr));
            if (out == nullptr) {
                return FailWithErrno(EFAULT); // the process that made the request was killed
            }
            *reinterpret_cast<uint32_t*>(out->data) =
                USBDEVFS_CAP_BULK_CONTINUATION | USBDEVFS_CAP_NO_PACKET_SIZE_LIM |
                USBDEVFS_CAP_REAP_AFTER_DISCONNECT | USBDEVFS_CAP_ZERO_PACKET;
            return 0;
        }
        case USBDEVFS_SETCONFIGURATION:
            return owner != nullptr ? FailWithErrno(EBUSY) : 0;
        case USBDEVFS_CLAIMINTERFACE:
            if (owner != nullptr && owner != a_file) {
                return FailWithErrno(EBUSY);
            }
            owner = a_file;
            return 0;
        case USBDEVFS_RELEASEINTERFACE:
            if (owner != a_file) {
                return FailWithErrno(EINVAL);
            }
            owner = nullptr;
            FinishAllTransfers(-ESHUTDOWN); // as the kernel does
            return 0;
        case USBDEVFS_SUBMITURB:
            return SubmitTransfer(a_file, a_argument);
        case USBDEVFS_DISCARDURB:
            return DiscardTransfer(a_file, *reinterpret_cast<unsigned long*>(a_argument->data));
        case USBDEVFS_REAPURBNDELAY:
            return ReapTransfer(a_file, a_argument);
        default:
            return 0; // there is nothing to simulate, for example for a reset
        }
    }

    long SubmitTransfer(UMockdevIoctlClient* a_file, UMockdevIoctlData* a_argument)
    {
        Urb urb = {};
        urb.file = a_file;
        urb.record.reset(umockdev_ioctl_data_resolve(a_argument, 0, sizeof(usbdevfs_urb), nullptr));
        if (urb.record == nullptr) {
            return FailWithErrno(EFAULT);
        }
        urb.buffer.reset(umockdev_ioctl_data_resolve(
            urb.record.get(), offsetof(usbdevfs_urb, buffer), urb.Get().buffer_length, nullptr));
        if (urb.buffer == nullptr && urb.Get().buffer_length > 0) {
            return FailWithErrno(EFAULT);
        }
        urb.Get().actual_length = 0;
        if (urb.Get().type == USBDEVFS_URB_TYPE_CONTROL) {
            constexpr uint8_t vendorRequest = 0x40;
            const bool isKnown = (urb.GetData()[0] & vendorRequest) == 0;
            if (isKnown) {
                CompleteControlTransfer(urb);
            }
            FinishTransfer(std::move(urb), isKnown ? 0 : -EPIPE);
            return 0;
        }
        bulkReadCount += urb.Get().type == USBDEVFS_URB_TYPE_BULK && urb.IsIn() ? 1 : 0;
        waitingTransfers.push_back(std::move(urb));
        CompleteTransfers();
        return 0;
    }

    // Replies to a request for a string.
    void CompleteControlTransfer(Urb& a_urb)
    {
        uint8_t* const packet = a_urb.GetData();
        const int index = packet[2];
        std::string answer("\x04\x03\x09\x04", 4); // language list: English
        if (index != 0) {
            const std::string text = index == 1   ? "Morva"
                                     : index == 2 ? "Scanner"
                                                  : properties.serialNumber;
            answer = {static_cast<char>(2 + 2 * text.size()), 3};
            for (const char letter : text) {
                answer += letter;
                answer += '\0';
            }
        }
        const size_t room = a_urb.Get().buffer_length - 8;
        a_urb.Get().actual_length = static_cast<int>(std::min(room, answer.size()));
        std::memcpy(packet + 8, answer.data(), a_urb.Get().actual_length);
    }

    // Ends all waiting transfers that can be completed now.
    void CompleteTransfers()
    {
        for (auto at = waitingTransfers.begin(); at != waitingTransfers.end();) {
            if (TryCompleteTransfer(*at)) {
                Urb urb = std::move(*at);
                at = waitingTransfers.erase(at);
                FinishTransfer(std::move(urb), 0);
            } else {
                ++at;
            }
        }
    }

    bool TryCompleteTransfer(Urb& a_urb)
    {
        usbdevfs_urb& urb = a_urb.Get();
        const size_t length = urb.buffer_length;
        if (!a_urb.IsIn()) {
            return AcceptWrite(a_urb, length);
        }
        if (urb.type == USBDEVFS_URB_TYPE_INTERRUPT) {
            return CopyInterruptPackets(a_urb);
        }
        if (repeatsByte) {
            std::memset(a_urb.GetData(), repeatedByte, length);
            urb.actual_length = static_cast<int>(length);
            return true;
        }
        if (bytesToSend.empty()) {
            return false;
        }
        const size_t given = std::min(length - urb.actual_length, bytesToSend.size());
        std::memcpy(a_urb.GetData() + urb.actual_length, bytesToSend.data(), given);
        bytesToSend.erase(0, given);
        urb.actual_length += static_cast<int>(given);
        constexpr size_t packet = 512; // packet size in bytes; a shorter packet ends the transfer
        return given % packet != 0 || static_cast<size_t>(urb.actual_length) == length;
    }

    // Copies interrupt packets into the transfer. Returns true if this has ended the transfer. A
    // full packet doesn't end it if the buffer has space for more.
    bool CopyInterruptPackets(Urb& a_urb)
    {
        constexpr size_t full = 8; // maximum packet size in the endpoint descriptor
        usbdevfs_urb& urb = a_urb.Get();
        bool hasEnded = false;
        while (!hasEnded && !interruptPackets.empty()) {
            const std::string packet = interruptPackets.front();
            interruptPackets.pop_front();
            const size_t length =
                std::min<size_t>(urb.buffer_length - urb.actual_length, packet.size());
            std::memcpy(a_urb.GetData() + urb.actual_length, packet.data(), length);
            urb.actual_length += static_cast<int>(length);
            hasEnded = packet.size() < full || urb.actual_length == urb.buffer_length;
        }
        return hasEnded;
    }

    bool AcceptWrite(Urb& a_urb, size_t a_length)
    {
        const size_t before = a_urb.Get().actual_length;
        const size_t taken = std::min(a_length - before, acceptableBytes);
        const std::string bytes(reinterpret_cast<char*>(a_urb.GetData()) + before, taken);
        acceptableBytes -= taken;
        written += bytes;
        a_urb.Get().actual_length = static_cast<int>(before + taken);
        if (onCommand != nullptr && taken > 0) {
            bytesToSend += onCommand(bytes);
        }
        return before + taken == a_length;
    }

    void FinishTransfer(Urb a_urb, int a_status)
    {
        a_urb.Get().status = a_status;
        finishedTransfers.push_back(std::move(a_urb));
    }
    void FinishAllTransfers(int a_status)
    {
        for (Urb& urb : waitingTransfers) {
            FinishTransfer(std::move(urb), a_status);
        }
        waitingTransfers.clear();
    }

    long DiscardTransfer(UMockdevIoctlClient* a_file, unsigned long a_address)
    {
        const auto found = std::ranges::find_if(waitingTransfers, [&](const Urb& a_urb) {
            return a_urb.file == a_file && a_urb.record->client_addr == a_address;
        });
        if (found == waitingTransfers.end()) {
            return FailWithErrno(EINVAL);
        }
        Urb urb = std::move(*found);
        waitingTransfers.erase(found);
        FinishTransfer(std::move(urb), -ENOENT);
        return 0;
    }

    long ReapTransfer(UMockdevIoctlClient* a_file, UMockdevIoctlData* a_argument)
    {
        const auto found = std::ranges::find_if(
            finishedTransfers, [&](const Urb& a_urb) { return a_urb.file == a_file; });
        if (found == finishedTransfers.end()) {
            return FailWithErrno(isPlugged ? EAGAIN : ENODEV);
        }
        const Ref<UMockdevIoctlData> out(
            umockdev_ioctl_data_resolve(a_argument, 0, sizeof(void*), nullptr));
        if (out == nullptr) {
            return FailWithErrno(EFAULT);
        }
        umockdev_ioctl_data_set_ptr(out.get(), 0, found->record.get());
        finishedTransfers.erase(found);
        return 0;
    }

    FakeUsbBus::Impl& bus;
    const Properties properties;
    std::string name;
    std::string deviceFile; // device file of the current address
    Ref<UMockdevIoctlBase> ioctlHandler;

    std::mutex lock; // guards all members below
    bool isPlugged = false;
    const UMockdevIoctlClient* owner = nullptr; // the client that has claimed the interface
    std::deque<Urb> waitingTransfers;
    std::deque<Urb> finishedTransfers;
    std::string bytesToSend;
    std::deque<std::string> interruptPackets;
    bool repeatsByte = false;
    char repeatedByte = 0;
    size_t acceptableBytes = SIZE_MAX;
    std::string written;
    unsigned bulkReadCount = 0;
    std::function<std::string(const std::string&)> onCommand;
};

FakeUsbScanner::FakeUsbScanner(FakeUsbBus& a_bus) : FakeUsbScanner(a_bus, Properties()) {}
FakeUsbScanner::FakeUsbScanner(FakeUsbBus& a_bus, const Properties& a_properties)
    : m_impl(std::make_shared<Impl>(a_bus.Get(), a_properties))
{
    a_bus.Get().scanners.push_back(m_impl);
}
FakeUsbScanner::~FakeUsbScanner() { Unplug(); }

void FakeUsbScanner::Plug()
{
    Impl& self = *m_impl;
    const int address = ++self.bus.lastAddress;
    const int bus = 1 + address / 128;
    const int device = address % 128;
    char node[32];
    char ids[100];
    snprintf(node, sizeof node, "bus/usb/%03d/%03d", bus, device);
    snprintf(ids, sizeof ids, "E: ID_VENDOR_ID=%04x\nE: ID_MODEL_ID=%04x\nE: ID_REVISION=0100\n",
             self.properties.vendor, self.properties.product);
    self.deviceFile = std::string("/dev/") + node;
    self.ioctlHandler.reset(umockdev_ioctl_base_new());
    g_signal_connect(self.ioctlHandler.get(), "handle-ioctl", G_CALLBACK(Impl::OnIoctl), &self);
    {
        const std::lock_guard guard(self.lock);
        self.isPlugged = true;
    }
    UMockdevTestbed* const testbed = self.bus.testbed.get();
    ThrowUnless(umockdev_testbed_attach_ioctl(testbed, self.deviceFile.c_str(),
                                              self.ioctlHandler.get(), nullptr),
                "no place for a device");
    const std::string bytes = self.properties.descriptors.empty()
                                  ? CreateDescriptors(self.properties)
                                  : self.properties.descriptors;
    std::ostringstream text;
    text << "P: /devices/" << self.name << "\nN: " << node
         << "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nE: DEVNAME=" << self.deviceFile
         << "\nE: BUSNUM=" << bus << "\nE: DEVNUM=" << device << '\n'
         << ids << "E: ID_SERIAL_SHORT="
         << (self.properties.udevNumber.empty() ? self.properties.serialNumber
                                                : self.properties.udevNumber)
         << "\nA: busnum=" << bus << "\\n\nA: devnum=" << device
         << "\\n\nA: bConfigurationValue=1\\n\nA: speed=480\\n\n"
         << "A: serial=" << self.properties.serialNumber << "\\n\nH: descriptors=" << ToHex(bytes)
         << '\n';
    ThrowUnless(umockdev_testbed_add_from_string(testbed, text.str().c_str(), nullptr),
                "no device added");
}

void FakeUsbScanner::Unplug()
{
    Impl& self = *m_impl;
    {
        const std::lock_guard guard(self.lock);
        if (!self.isPlugged) {
            return;
        }
        self.isPlugged = false;
        self.owner = nullptr;
        self.FinishAllTransfers(-ESHUTDOWN);
    }
    UMockdevTestbed* const testbed = self.bus.testbed.get();
    const std::string path = "/sys/devices/" + self.name;
    // Clear the properties, so that udev can't return them for the removed device.
    for (const char* const property : {"ID_VENDOR_ID", "ID_MODEL_ID", "ID_SERIAL_SHORT"}) {
        umockdev_testbed_set_property(testbed, path.c_str(), property, "");
    }
    umockdev_testbed_uevent(testbed, path.c_str(), "remove");
    umockdev_testbed_remove_device(testbed, path.c_str());
    umockdev_testbed_detach_ioctl(testbed, self.deviceFile.c_str(), nullptr);
}

void FakeUsbScanner::Send(const std::string& a_bytes)
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->bytesToSend += a_bytes;
    m_impl->CompleteTransfers();
}

void FakeUsbScanner::SendForever(char a_byte)
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->repeatsByte = true;
    m_impl->repeatedByte = a_byte;
    m_impl->CompleteTransfers();
}

void FakeUsbScanner::FailTransfers()
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->FinishAllTransfers(-EPROTO);
}

void FakeUsbScanner::SendInterruptPacket(const std::string& a_packet)
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->interruptPackets.push_back(a_packet);
    m_impl->CompleteTransfers();
}

void FakeUsbScanner::SetCommandHandler(std::function<std::string(const std::string&)> a_handler)
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->onCommand = std::move(a_handler);
}

void FakeUsbScanner::LimitAcceptedBytes(size_t a_bytes)
{
    const std::lock_guard guard(m_impl->lock);
    m_impl->acceptableBytes = a_bytes;
    m_impl->CompleteTransfers();
}

std::string FakeUsbScanner::GetWrittenBytes() const
{
    const std::lock_guard guard(m_impl->lock);
    return m_impl->written;
}
unsigned FakeUsbScanner::CountBulkReads() const
{
    const std::lock_guard guard(m_impl->lock);
    return m_impl->bulkReadCount;
}
int FakeUsbScanner::CountWaitingTransfers() const
{
    const std::lock_guard guard(m_impl->lock);
    return static_cast<int>(m_impl->waitingTransfers.size());
}
bool FakeUsbScanner::IsClaimed() const
{
    const std::lock_guard guard(m_impl->lock);
    return m_impl->owner != nullptr;
}
