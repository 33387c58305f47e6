// CDevEvents: events of the scanner, such as a pressed button or a lost connection.

#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_types.h"
#include "dev/dev_types.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/process/os_cossync.h"

class COsXmlTask;

// What device libraries have reported and the driver hasn't processed yet, such as newly connected
// devices.
struct DevReportedChanges {
    std::string wire;               // the feeder's new connection; empty if it didn't change
    std::vector<std::string> lists; // texts with <pnpchange>: connected or disconnected devices
    // True if a button of the flatbed was pressed. The driver then asks the scanner which one.
    bool hasFlatbedButton = false;
};

// Queues events of the scanner, such as a pressed button, until the front end fetches them. Also
// stores other changes that device libraries have reported, such as newly connected devices, until
// the driver processes them (CDev::ApplyChangesFromDeviceLibraries).
//
// Thread-safe. Library threads call functions of this class, so no function may wait for a device
// library or for the database.
class CDevEvents {
public:
    // a_wakeScan wakes the scan thread. a_scanFromFlatbed continues a scan on the flatbed when the
    // feeder was empty.
    CDevEvents(std::function<void()> a_wakeScan, std::function<void()> a_scanFromFlatbed);

    // Creates the named event that is signaled when events are queued. Does nothing if it exists
    // already.
    EOSSTS Open();
    // After this call, the callbacks below ignore everything that device libraries report.
    void Close() { m_isClosed = true; }
    // Returns the name of the named event. The front end waits for this event, then requests the
    // queued events.
    std::string GetName();
    // Queues an event for the front end, and signals the named event for which the front end waits.
    // a_text is the value of the queued event, such as the number of a button.
    void Set(EDEVEVENT a_event, std::string_view a_text = {});
    // Moves the queued events to a_reply, or as many as fit. The reply's status is "fail" if there
    // are none.
    void MoveEventsToReply(COsXmlTask* a_reply);
    // Sets the <reportinquiry> element that is reported together with DEV_EVENT_OPENCOMPLETE.
    void SetInquiry(std::string a_xml);
    std::string GetInquiry();

    // If a_isLimited is true, only events of buttons and of the connection are queued. Use this for
    // scans whose images the front end doesn't fetch, such as previews.
    void LimitToButtonEvents(bool a_isLimited) { m_hasOnlyButtonEvents = a_isLimited; }
    // Sets whether DEV_EVENT_IMAGEAVAILABLE is queued.
    void SetImageEventsAllowed(bool a_isAllowed) { m_areImageEventsAllowed = a_isAllowed; }
    // Allows QueueDeviceLostEvent to queue its event again. Call this when a scan begins.
    void AllowDeviceLostEvent();
    // Sets whether the scan continues on the flatbed because the feeder was empty. Returns the
    // previous value. To start the scan on the flatbed, pass true, and then call
    // Set(DEV_EVENT_IMAGEAVAILABLE).
    bool ExchangeIsContinuingOnFlatbed(bool a_isContinuing)
    {
        return m_isContinuingOnFlatbed.exchange(a_isContinuing);
    }

    // Sets whether the device's library is loaded. Until the library reports whether the device is
    // connected, IsDeviceConnected returns false, but IsOnline counts the device as online.
    void SetLibraryLoaded(EDBID_FIRMWARE a_device, bool a_isLoaded);
    // Sets whether a device is connected. If this changes the result of IsOnline, queues
    // DEV_EVENT_DEVICEONLINE or DEV_EVENT_DEVICEOFFLINE. If QueueDeviceLostEvent has already queued
    // DEV_EVENT_DEVICEOFFLINE, this event isn't queued again.
    void SetDeviceConnected(EDBID_FIRMWARE a_device, bool a_isConnected);
    // Marks a device as offline, but doesn't queue DEV_EVENT_DEVICEOFFLINE, because the device is
    // expected to come online later.
    void MarkOfflineWithoutEvent(EDBID_FIRMWARE a_device);
    // Call this if a scan finds its device disconnected. Queues DEV_EVENT_DEVICEOFFLINE, but at
    // most once for each scan. Doesn't change the result of IsOnline.
    void QueueDeviceLostEvent();
    // Returns true if the device is known to be connected.
    bool IsDeviceConnected(EDBID_FIRMWARE a_device);
    // Returns false if the feeder or the flatbed is known to be offline. Exception: a scanner that
    // has only a flatbed always counts as online.
    bool IsOnline();
    // Returns which devices were connected or disconnected, and the other changes that device
    // libraries have reported since the last call.
    DevReportedChanges PopChangesFromDeviceLibraries();

    // ---- Callbacks for CDevDevice::RegisterCallback. Pass the address of the CDevEvents object as
    // a_argument of RegisterCallback. a_eventXml is the XML text about the event, which contains
    // this address. a_unused is ignored.

    // Called when the connection of the feeder has changed.
    static void OnAdfConnectionChange(void* a_eventXml, void* a_unused);
    // Called when the connection of the flatbed has changed.
    static void OnFlatbedConnectionChange(void* a_eventXml, void* a_unused);
    // Called when devices have been connected or disconnected.
    static void OnPnpChange(void* a_eventXml, void* a_unused);
    // Called when the scanner has a new image. Wakes the scan thread.
    static void OnImageAvailable(void* a_eventXml, void* a_unused);
    // Called when a button of the feeder was pressed.
    static void OnAdfButton(void* a_eventXml, void* a_unused);
    // Called when a button of the flatbed was pressed.
    static void OnFlatbedButton(void* a_eventXml, void* a_unused);

private:
    // Returns the CDevEvents object whose address is in a_eventXml. Returns null if a_eventXml
    // isn't about the event a_eventName, or if the object has been closed.
    static CDevEvents* FindCallbackObject(void* a_eventXml, const char* a_eventName);
    static void HandleConnectionChange(void* a_eventXml, EDBID_FIRMWARE a_device);

    struct Event {
        EDEVEVENT event;
        std::string text;
    };
    enum class ConnectionState { UNKNOWN, CONNECTED, LOST };
    struct DeviceState {
        bool isLoaded = false;
        ConnectionState connection = ConnectionState::UNKNOWN;
    };

    // Maximum number of queued events. If there are more, an old event is dropped.
    static constexpr size_t ms_maxEvents = 32;
    // Maximum total length of the texts of the events that MoveEventsToReply adds to one reply.
    // This leaves space for the inquiry, which can be in the same reply.
    static constexpr size_t ms_maxReportBytes = 40'000;

    void Add(EDEVEVENT a_event, std::string_view a_text) OS_REQUIRES(m_lock);
    bool IsEventAllowed(EDEVEVENT a_event);
    bool AreAllDevicesOnline() const OS_REQUIRES(m_lock);
    void SignalNamedEvent() OS_REQUIRES(m_lock);

    const std::function<void()> m_wakeScan;
    const std::function<void()> m_scanFromFlatbed;
    std::atomic<bool> m_isClosed = false;
    std::atomic<bool> m_hasOnlyButtonEvents = false;
    std::atomic<bool> m_areImageEventsAllowed = false;
    std::atomic<bool> m_isContinuingOnFlatbed = false;

    OsMutex m_lock;
    COsSync m_namedEvent OS_GUARDED_BY(m_lock);
    std::string m_namedEventName OS_GUARDED_BY(m_lock);
    std::deque<Event> m_events OS_GUARDED_BY(m_lock);
    // True if an event about the connection was queued since the last scan began.
    // QueueDeviceLostEvent then does nothing.
    bool m_hasReportedLoss OS_GUARDED_BY(m_lock) = false;
    // True if QueueDeviceLostEvent has queued DEV_EVENT_DEVICEOFFLINE. SetDeviceConnected must then
    // not queue this event again.
    bool m_isOfflineEventQueued OS_GUARDED_BY(m_lock) = false;
    std::string m_inquiry OS_GUARDED_BY(m_lock);
    std::array<DeviceState, 3> m_devices OS_GUARDED_BY(m_lock); // indexed by EDBID_FIRMWARE
    DevReportedChanges m_reportedChanges OS_GUARDED_BY(m_lock);
};
