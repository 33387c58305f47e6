// What the calls of libopenusb share: the libraries that are open, and the open devices.
//
//  thread                                   may wait for
//  transfers  ends them and tells callers   nothing
//  plugging   tells of devices that come    anything, also a transfer: a callback there may open
//             and go                        a device and read from it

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

int32_t ResultOf(int a_libusbError);

// What callers name by a number. A number is never used twice.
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
    std::shared_ptr<T> Take(uint64_t a_handle)
    {
        const std::lock_guard guard(m_lock);
        const auto taken = m_objects.extract(a_handle);
        return taken.empty() ? nullptr : taken.mapped();
    }
    // The first one that is wanted, with its handle; null when there is none.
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
    std::mutex m_lock; // never held while libusb is called, which may log and look for its library
    std::map<uint64_t, std::shared_ptr<T>> m_objects;
    uint64_t m_last = 0;
};

// One openusb_init.
class Library {
public:
    Library() = default;
    ~Library();
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    int32_t Init();
    void Start(openusb_handle_t a_handle);
    void Stop();
    libusb_context* Context() const { return m_context; }

    DeviceRef Find(openusb_devid_t a_id);
    openusb_devid_t IdOf(libusb_device* a_device);
    void SetCallback(openusb_event a_event, openusb_event_callback a_callback, void* a_argument);

    std::array<std::atomic<uint32_t>, USB_TYPE_LAST> timeouts = {}; // ms, by type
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

    static int LIBUSB_CALL OnPlug(libusb_context*, libusb_device* a_device,
                                  libusb_hotplug_event a_event, void* a_library);
    openusb_devid_t IdOfLocked(libusb_device* a_device);
    void RunTransfers();
    void RunPlugging();

    openusb_handle_t m_handle = 0;
    libusb_context* m_context = nullptr;
    std::atomic<bool> m_isEnding = false;
    std::thread m_transfers;
    std::thread m_plugging;

    std::mutex m_lock; // guards what follows
    std::map<openusb_devid_t, DeviceRef> m_devices;
    openusb_devid_t m_lastId = 0;
    std::array<Callback, 2> m_callbacks;
    std::deque<Event> m_events;
    bool m_isCalling = false;
    std::condition_variable m_changed;
};

// One device that was opened.
class OpenDevice {
public:
    static constexpr unsigned ms_interfaces = 32;

    explicit OpenDevice(std::shared_ptr<Library> a_library) : m_library(std::move(a_library)) {}
    ~OpenDevice();
    OpenDevice(const OpenDevice&) = delete;
    OpenDevice& operator=(const OpenDevice&) = delete;

    int32_t Open(libusb_device* a_device);
    void EndTransfers(); // all, for good
    const Library* Owner() const { return m_library.get(); }
    libusb_device_handle* Handle() const { return m_handle; }

    void ForgetClaim(uint8_t a_interface); // before its transfers end by the release
    // Without a_isWaiting, the request's callback tells of the end.
    int32_t Transfer(openusb_request_handle& a_request, bool a_isWaiting);
    int32_t Abort(const openusb_request_handle* a_request);

    struct Interface {
        std::atomic<bool> isClaimed = false;
        std::atomic<uint8_t> alternate = 0;
        std::atomic<unsigned> releases = 0;
    };
    std::array<Interface, ms_interfaces> interfaces;

private:
    struct Running;
    static void LIBUSB_CALL OnEnd(libusb_transfer* a_transfer);
    uint32_t TimeoutOf(openusb_transfer_type a_type, uint32_t a_timeout) const;

    const std::shared_ptr<Library> m_library;
    libusb_device_handle* m_handle = nullptr;

    std::mutex m_lock; // guards what follows
    std::map<const openusb_request_handle*, libusb_transfer*> m_running;
    unsigned m_unfinished = 0; // transfers, until their callbacks have returned
    bool m_isClosing = false;
    std::condition_variable m_ended;
};

// Never destroyed: a process may end while its libraries are open.
extern HandleTable<Library>& g_libraries;
extern HandleTable<OpenDevice>& g_devices;
