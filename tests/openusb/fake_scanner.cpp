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

void Require(bool a_isTrue, const char* a_what)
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
    uint8_t* Bytes() const { return buffer == nullptr ? nullptr : buffer->data; }
    bool IsIn() const { return (Get().endpoint & 0x80) != 0; }
};

std::string Hex(const std::string& a_bytes)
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

std::string FakeScanner::Descriptors(const Looks& a_looks)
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
        low(a_looks.vendor),
        high(a_looks.vendor),
        low(a_looks.product),
        high(a_looks.product),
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

struct FakeBus::Inside {
    Ref<UMockdevTestbed> testbed{umockdev_testbed_new()};
    int lastAddress = 0; // as in the kernel, each connection gets a new address
    int lastPort = 0;
    std::vector<std::shared_ptr<void>> scanners;
};

FakeBus::FakeBus() : m_inside(std::make_unique<Inside>())
{
    Require(umockdev_in_mock_environment(), "libumockdev-preload.so.0 is not preloaded");
}
FakeBus::~FakeBus() = default;

struct FakeScanner::Inside : std::enable_shared_from_this<Inside> {
    Inside(FakeBus::Inside& a_bus, const Looks& a_looks) : bus(a_bus), looks(a_looks)
    {
        name = "usb" + std::to_string(++bus.lastPort);
    }

    static gboolean OnIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* a_client, void* a_self)
    {
        Inside& self = *static_cast<Inside*>(a_self);
        self.WatchOnce(a_client);
        std::unique_lock guard(self.lock);
        const long result = self.Ioctl(a_client, umockdev_ioctl_client_get_request(a_client),
                                       umockdev_ioctl_client_get_arg(a_client));
        const int error = result < 0 ? errno : 0;
        guard.unlock(); // completing the request may start the next one on this thread
        umockdev_ioctl_client_complete(a_client, result, error);
        return TRUE;
    }

    // Detects that a process has closed the device, or that the process has ended. umockdev doesn't
    // report this, but it then deletes its client object. A Watch is attached to that client object
    // and is deleted with it.
    struct Watch {
        ~Watch()
        {
            const std::lock_guard guard(scanner->lock);
            const auto isHis = [this](const Urb& a_urb) { return a_urb.file == file; };
            std::erase_if(scanner->waiting, isHis);
            std::erase_if(scanner->ended, isHis);
            scanner->owner = scanner->owner == file ? nullptr : scanner->owner;
        }
        const std::shared_ptr<Inside> scanner;
        const UMockdevIoctlClient* const file;
    };
    void WatchOnce(UMockdevIoctlClient* a_file)
    {
        GObject* const record = G_OBJECT(a_file);
        if (g_object_get_data(record, "watch") == nullptr) {
            g_object_set_data_full(record, "watch", new Watch{shared_from_this(), a_file},
                                   [](void* a_watch) { delete static_cast<Watch*>(a_watch); });
        }
    }

    long Fail(int a_errno)
    {
        errno = a_errno;
        return -1;
    }

    long Ioctl(UMockdevIoctlClient* a_file, unsigned long a_request, UMockdevIoctlData* a_argument)
    {
        if (!isPlugged && a_request != USBDEVFS_REAPURBNDELAY && a_request != USBDEVFS_DISCARDURB) {
            return Fail(ENODEV);
        }
        switch (a_request) {
        case USBDEVFS_GET_CAPABILITIES: {
            const Ref<UMockdevIoctlData> out(
                umockdev_ioctl_data_resolve(a_argument, 0, sizeof(uint32_t), nullptr));
            if (out == nullptr) {
                return Fail(EFAULT); // the process that made the request was killed
            }
            *reinterpret_cast<uint32_t*>(out->data) =
                USBDEVFS_CAP_BULK_CONTINUATION | USBDEVFS_CAP_NO_PACKET_SIZE_LIM |
                USBDEVFS_CAP_REAP_AFTER_DISCONNECT | USBDEVFS_CAP_ZERO_PACKET;
            return 0;
        }
        case USBDEVFS_SETCONFIGURATION:
            return owner != nullptr ? Fail(EBUSY) : 0;
        case USBDEVFS_CLAIMINTERFACE:
            if (owner != nullptr && owner != a_file) {
                return Fail(EBUSY);
            }
            owner = a_file;
            return 0;
        case USBDEVFS_RELEASEINTERFACE:
            if (owner != a_file) {
                return Fail(EINVAL);
            }
            owner = nullptr;
            EndAll(-ESHUTDOWN); // as the kernel does
            return 0;
        case USBDEVFS_SUBMITURB:
            return Submit(a_file, a_argument);
        case USBDEVFS_DISCARDURB:
            return Discard(a_file, *reinterpret_cast<unsigned long*>(a_argument->data));
        case USBDEVFS_REAPURBNDELAY:
            return Reap(a_file, a_argument);
        default:
            return 0; // there is nothing to simulate, for example for a reset
        }
    }

    long Submit(UMockdevIoctlClient* a_file, UMockdevIoctlData* a_argument)
    {
        Urb urb = {};
        urb.file = a_file;
        urb.record.reset(umockdev_ioctl_data_resolve(a_argument, 0, sizeof(usbdevfs_urb), nullptr));
        if (urb.record == nullptr) {
            return Fail(EFAULT);
        }
        urb.buffer.reset(umockdev_ioctl_data_resolve(
            urb.record.get(), offsetof(usbdevfs_urb, buffer), urb.Get().buffer_length, nullptr));
        if (urb.buffer == nullptr && urb.Get().buffer_length > 0) {
            return Fail(EFAULT);
        }
        urb.Get().actual_length = 0;
        if (urb.Get().type == USBDEVFS_URB_TYPE_CONTROL) {
            Control(urb);
            End(std::move(urb), 0);
            return 0;
        }
        reads += urb.Get().type == USBDEVFS_URB_TYPE_BULK && urb.IsIn() ? 1 : 0;
        waiting.push_back(std::move(urb));
        Serve();
        return 0;
    }

    // Replies to a control transfer. Only requests for strings occur.
    void Control(Urb& a_urb)
    {
        uint8_t* const packet = a_urb.Bytes();
        const int index = packet[2];
        std::string answer("\x04\x03\x09\x04", 4); // language list: English
        if (index != 0) {
            const std::string text = index == 1   ? "Morva"
                                     : index == 2 ? "Scanner"
                                                  : looks.serialNumber;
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
    void Serve()
    {
        for (auto at = waiting.begin(); at != waiting.end();) {
            if (Fill(*at)) {
                Urb urb = std::move(*at);
                at = waiting.erase(at);
                End(std::move(urb), 0);
            } else {
                ++at;
            }
        }
    }

    bool Fill(Urb& a_urb)
    {
        usbdevfs_urb& urb = a_urb.Get();
        const size_t length = urb.buffer_length;
        if (!a_urb.IsIn()) {
            return Take(a_urb, length);
        }
        if (urb.type == USBDEVFS_URB_TYPE_INTERRUPT) {
            return GivePackets(a_urb);
        }
        if (isEndless) {
            std::memset(a_urb.Bytes(), filling, length);
            urb.actual_length = static_cast<int>(length);
            return true;
        }
        if (toSend.empty()) {
            return false;
        }
        const size_t given = std::min(length - urb.actual_length, toSend.size());
        std::memcpy(a_urb.Bytes() + urb.actual_length, toSend.data(), given);
        toSend.erase(0, given);
        urb.actual_length += static_cast<int>(given);
        constexpr size_t packet = 512; // packet size in bytes; a shorter packet ends the transfer
        return given % packet != 0 || static_cast<size_t>(urb.actual_length) == length;
    }

    // Copies interrupt packets into the transfer. Returns true if this has ended the transfer. A
    // full packet doesn't end it if the buffer has space for more.
    bool GivePackets(Urb& a_urb)
    {
        constexpr size_t full = 8; // maximum packet size in the endpoint descriptor
        usbdevfs_urb& urb = a_urb.Get();
        bool hasEnded = false;
        while (!hasEnded && !packets.empty()) {
            const std::string packet = packets.front();
            packets.pop_front();
            const size_t length =
                std::min<size_t>(urb.buffer_length - urb.actual_length, packet.size());
            std::memcpy(a_urb.Bytes() + urb.actual_length, packet.data(), length);
            urb.actual_length += static_cast<int>(length);
            hasEnded = packet.size() < full || urb.actual_length == urb.buffer_length;
        }
        return hasEnded;
    }

    bool Take(Urb& a_urb, size_t a_length)
    {
        const size_t before = a_urb.Get().actual_length;
        const size_t taken = std::min(a_length - before, room);
        const std::string bytes(reinterpret_cast<char*>(a_urb.Bytes()) + before, taken);
        room -= taken;
        written += bytes;
        a_urb.Get().actual_length = static_cast<int>(before + taken);
        if (onCommand != nullptr && taken > 0) {
            toSend += onCommand(bytes);
        }
        return before + taken == a_length;
    }

    void End(Urb a_urb, int a_status)
    {
        a_urb.Get().status = a_status;
        ended.push_back(std::move(a_urb));
    }
    void EndAll(int a_status)
    {
        for (Urb& urb : waiting) {
            End(std::move(urb), a_status);
        }
        waiting.clear();
    }

    long Discard(UMockdevIoctlClient* a_file, unsigned long a_address)
    {
        const auto found = std::ranges::find_if(waiting, [&](const Urb& a_urb) {
            return a_urb.file == a_file && a_urb.record->client_addr == a_address;
        });
        if (found == waiting.end()) {
            return Fail(EINVAL);
        }
        Urb urb = std::move(*found);
        waiting.erase(found);
        End(std::move(urb), -ENOENT);
        return 0;
    }

    long Reap(UMockdevIoctlClient* a_file, UMockdevIoctlData* a_argument)
    {
        const auto found =
            std::ranges::find_if(ended, [&](const Urb& a_urb) { return a_urb.file == a_file; });
        if (found == ended.end()) {
            return Fail(isPlugged ? EAGAIN : ENODEV);
        }
        const Ref<UMockdevIoctlData> out(
            umockdev_ioctl_data_resolve(a_argument, 0, sizeof(void*), nullptr));
        if (out == nullptr) {
            return Fail(EFAULT);
        }
        umockdev_ioctl_data_set_ptr(out.get(), 0, found->record.get());
        ended.erase(found);
        return 0;
    }

    FakeBus::Inside& bus;
    const Looks looks;
    std::string name;
    std::string node; // device file of the current address
    Ref<UMockdevIoctlBase> door;

    std::mutex lock; // guards all members below
    bool isPlugged = false;
    const UMockdevIoctlClient* owner = nullptr; // the client that has claimed the interface
    std::deque<Urb> waiting;
    std::deque<Urb> ended;
    std::string toSend;
    std::deque<std::string> packets;
    bool isEndless = false;
    char filling = 0;
    size_t room = SIZE_MAX;
    std::string written;
    unsigned reads = 0;
    std::function<std::string(const std::string&)> onCommand;
};

FakeScanner::FakeScanner(FakeBus& a_bus) : FakeScanner(a_bus, Looks()) {}
FakeScanner::FakeScanner(FakeBus& a_bus, const Looks& a_looks)
    : m_inside(std::make_shared<Inside>(a_bus.Get(), a_looks))
{
    a_bus.Get().scanners.push_back(m_inside);
}
FakeScanner::~FakeScanner() { Unplug(); }

void FakeScanner::Plug()
{
    Inside& self = *m_inside;
    const int address = ++self.bus.lastAddress;
    const int bus = 1 + address / 128;
    const int device = address % 128;
    char node[32];
    char ids[100];
    snprintf(node, sizeof node, "bus/usb/%03d/%03d", bus, device);
    snprintf(ids, sizeof ids, "E: ID_VENDOR_ID=%04x\nE: ID_MODEL_ID=%04x\nE: ID_REVISION=0100\n",
             self.looks.vendor, self.looks.product);
    self.node = std::string("/dev/") + node;
    self.door.reset(umockdev_ioctl_base_new());
    g_signal_connect(self.door.get(), "handle-ioctl", G_CALLBACK(Inside::OnIoctl), &self);
    {
        const std::lock_guard guard(self.lock);
        self.isPlugged = true;
    }
    UMockdevTestbed* const testbed = self.bus.testbed.get();
    Require(umockdev_testbed_attach_ioctl(testbed, self.node.c_str(), self.door.get(), nullptr),
            "no place for a device");
    const std::string bytes =
        self.looks.descriptors.empty() ? Descriptors(self.looks) : self.looks.descriptors;
    std::ostringstream text;
    text << "P: /devices/" << self.name << "\nN: " << node
         << "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nE: DEVNAME=" << self.node
         << "\nE: BUSNUM=" << bus << "\nE: DEVNUM=" << device << '\n'
         << ids << "E: ID_SERIAL_SHORT="
         << (self.looks.udevNumber.empty() ? self.looks.serialNumber : self.looks.udevNumber)
         << "\nA: busnum=" << bus << "\\n\nA: devnum=" << device
         << "\\n\nA: bConfigurationValue=1\\n\nA: speed=480\\n\n"
         << "A: serial=" << self.looks.serialNumber << "\\n\nH: descriptors=" << Hex(bytes) << '\n';
    Require(umockdev_testbed_add_from_string(testbed, text.str().c_str(), nullptr),
            "no device added");
}

void FakeScanner::Unplug()
{
    Inside& self = *m_inside;
    {
        const std::lock_guard guard(self.lock);
        if (!self.isPlugged) {
            return;
        }
        self.isPlugged = false;
        self.owner = nullptr;
        self.EndAll(-ESHUTDOWN);
    }
    UMockdevTestbed* const testbed = self.bus.testbed.get();
    const std::string path = "/sys/devices/" + self.name;
    // Clear the properties, so that udev can't return them for the removed device.
    for (const char* const property : {"ID_VENDOR_ID", "ID_MODEL_ID", "ID_SERIAL_SHORT"}) {
        umockdev_testbed_set_property(testbed, path.c_str(), property, "");
    }
    umockdev_testbed_uevent(testbed, path.c_str(), "remove");
    umockdev_testbed_remove_device(testbed, path.c_str());
    umockdev_testbed_detach_ioctl(testbed, self.node.c_str(), nullptr);
}

void FakeScanner::Send(const std::string& a_bytes)
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->toSend += a_bytes;
    m_inside->Serve();
}

void FakeScanner::SendForever(char a_byte)
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->isEndless = true;
    m_inside->filling = a_byte;
    m_inside->Serve();
}

void FakeScanner::Disturb()
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->EndAll(-EPROTO);
}

void FakeScanner::Press(const std::string& a_packet)
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->packets.push_back(a_packet);
    m_inside->Serve();
}

void FakeScanner::OnCommand(std::function<std::string(const std::string&)> a_answer)
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->onCommand = std::move(a_answer);
}

void FakeScanner::TakeOnly(size_t a_bytes)
{
    const std::lock_guard guard(m_inside->lock);
    m_inside->room = a_bytes;
    m_inside->Serve();
}

std::string FakeScanner::Written() const
{
    const std::lock_guard guard(m_inside->lock);
    return m_inside->written;
}
unsigned FakeScanner::Reads() const
{
    const std::lock_guard guard(m_inside->lock);
    return m_inside->reads;
}
int FakeScanner::Waiting() const
{
    const std::lock_guard guard(m_inside->lock);
    return static_cast<int>(m_inside->waiting.size());
}
bool FakeScanner::IsClaimed() const
{
    const std::lock_guard guard(m_inside->lock);
    return m_inside->owner != nullptr;
}
