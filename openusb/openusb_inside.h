// The internal classes of libopenusb: initialized libraries and open devices.
//
// Each library has two threads:
//
// thread     task                                      may wait for
// transfers  handles the ends of transfers             nothing
// plugging   reports devices that are plugged in or    anything: a callback may open a device and
//            removed                                   read from it

#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <libusb-1.0/libusb.h>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "openusb/openusb.h"

struct DeviceUnref {
    void operator()(libusb_device* a_device) const { libusb_unref_device(a_device); }
};
using DeviceRef = std::unique_ptr<libusb_device, DeviceUnref>;

// Converts an error code of libusb to an openusb_result.
int32_t ToOpenUsbResult(int a_libusbError);

// Stores objects, and gives each of them a number by which callers can identify the object. A
// number is never used twice.
template <class T>
class HandleTable {
public:
    uint64_t Add(std::shared_ptr<T> a_object)
    {
        const std::lock_guard guard(m_lock);
        m_objects[++m_last] = std::move(a_object);
        return m_last;
    }
    std::shared_ptr<T> Find(uint64_t a_handle)
    {
        const std::lock_guard guard(m_lock);
        const auto found = m_objects.find(a_handle);
        return found == m_objects.end() ? nullptr : found->second;
    }
    // Removes the object and returns it.
    std::shared_ptr<T> Remove(uint64_t a_handle)
    {
        const std::lock_guard guard(m_lock);
        const auto taken = m_objects.extract(a_handle);
        return taken.empty() ? nullptr : taken.mapped();
    }
    // Returns the first object for which a_isWanted returns true, with its handle. The object is
    // null if there is none.
    template <class Wanted>
    std::pair<uint64_t, std::shared_ptr<T>> FindIf(Wanted a_isWanted)
    {
        const std::lock_guard guard(m_lock);
        for (const auto& [handle, object] : m_objects) {
            if (a_isWanted(*object)) {
                return {handle, object};
            }
        }
        return {};
    }

private:
    std::mutex m_lock; // not held during calls of libusb, because OnLog acquires it
    std::map<uint64_t, std::shared_ptr<T>> m_objects;
    uint64_t m_last = 0;
};

// The object behind an openusb_handle_t. Each call of openusb_init creates an object with its own
// list of devices and its own threads.
class OpenUsbLibrary {
public:
    OpenUsbLibrary() = default;
    ~OpenUsbLibrary();
    OpenUsbLibrary(const OpenUsbLibrary&) = delete;
    OpenUsbLibrary& operator=(const OpenUsbLibrary&) = delete;

    int32_t Init();
    void Start(openusb_handle_t a_handle);
    void Stop();
    libusb_context* GetContext() const { return m_context; }

    DeviceRef Find(openusb_devid_t a_id);
    openusb_devid_t GetDeviceId(libusb_device* a_device);
    void SetEventCallback(openusb_event a_event, openusb_event_callback a_callback,
                          void* a_argument);

    // The default time-outs in milliseconds, by transfer type.
    std::array<std::atomic<uint32_t>, USB_TYPE_LAST> defaultTimeoutsMs = {};
    std::atomic<openusb_debug_callback> debug = nullptr;

private:
    struct Event {
        openusb_devid_t id;
        openusb_event event;
    };
    struct Callback {
        openusb_event_callback function = nullptr;
        void* argument = nullptr;
    };

    static int LIBUSB_CALL OnHotplug(libusb_context*, libusb_device* a_device,
                                     libusb_hotplug_event a_event, void* a_library);
    openusb_devid_t FindOrAddDevice(libusb_device* a_device);
    void RunTransferThread();
    void RunHotplugThread();

    openusb_handle_t m_handle = 0;
    libusb_context* m_context = nullptr;
    std::atomic<bool> m_isEnding = false;
    std::thread m_transferThread;
    std::thread m_hotplugThread;

    std::mutex m_lock; // protects the members below
    std::map<openusb_devid_t, DeviceRef> m_devices;
    openusb_devid_t m_lastId = 0;
    std::array<Callback, 2> m_callbacks;
    std::deque<Event> m_events;
    bool m_isCalling = false;
    std::condition_variable m_changed;
};

// The object behind an openusb_dev_handle_t: an open device.
class OpenDevice {
public:
    static constexpr unsigned ms_interfaces = 32;

    explicit OpenDevice(std::shared_ptr<OpenUsbLibrary> a_library) : m_library(std::move(a_library))
    {
    }
    ~OpenDevice();
    OpenDevice(const OpenDevice&) = delete;
    OpenDevice& operator=(const OpenDevice&) = delete;

    int32_t Open(libusb_device* a_device);
    void CancelTransfersAndWait(); // cancels all transfers, waits for their end, allows no new ones
    const OpenUsbLibrary* GetLibrary() const { return m_library.get(); }
    libusb_device_handle* GetHandle() const { return m_handle; }

    // Call this before an interface is released. Transfers that end because of the release are then
    // reported as cancelled, and not as if the device was unplugged.
    void SetInterfaceReleased(uint8_t a_interface);
    // Performs a transfer. If a_waitsForEnd is false, returns at once, and the callback of the
    // request reports the end.
    int32_t Transfer(openusb_request_handle& a_request, bool a_waitsForEnd);
    int32_t Abort(const openusb_request_handle* a_request);

    struct Interface {
        std::atomic<bool> isClaimed = false;
        std::atomic<uint8_t> alternate = 0;
        std::atomic<unsigned> releases = 0; // how often the interface was released
    };
    std::array<Interface, ms_interfaces> interfaces;

private:
    struct PendingTransfer;
    static void LIBUSB_CALL OnTransferEnded(libusb_transfer* a_transfer);
    uint32_t GetTimeoutMs(openusb_transfer_type a_type, uint32_t a_requestedMs) const;

    const std::shared_ptr<OpenUsbLibrary> m_library;
    libusb_device_handle* m_handle = nullptr;

    std::mutex m_lock; // protects the members below
    std::map<const openusb_request_handle*, libusb_transfer*> m_running;
    unsigned m_unfinished = 0; // running transfers, and those whose callback hasn't returned
    bool m_isClosing = false;
    std::condition_variable m_ended;
};

// The OpenUsbLibrary objects. Each successful call of openusb_init adds one, and openusb_fini
// removes it. This table is never destroyed, because threads may still use it while the process
// ends.
extern HandleTable<OpenUsbLibrary>& g_libraries;
// All open devices. Like g_libraries, this table is never destroyed.
extern HandleTable<OpenDevice>& g_devices;
