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

// Changes that device libraries have reported, and that the driver hasn't processed yet.
struct DevNews {
    std::string wire;               // the feeder's new connection; empty if it didn't change
    std::vector<std::string> lists; // <pnpchange> elements: devices were connected or disconnected
    bool hasButton = false; // a button of the flatbed was pressed; its number must be queried
};

// Queues events of the scanner, such as a pressed button, until the front end fetches them. Also
// stores changes that device libraries have reported, until the driver processes them
// (CDev::ApplyNews).
//
// Thread-safe. These functions never wait, and never call a device library or the database. This
// avoids a deadlock: device libraries call these functions on their own threads, and the driver may
// be waiting for a library that in turn waits for such a thread to end.
class CDevEvents {
public:
    // a_scan wakes the scan thread. a_flatbed continues a scan on the flatbed when the feeder was
    // empty.
    CDevEvents(std::function<void()> a_scan, std::function<void()> a_flatbed);

    // Creates the named event that is signaled when events are queued. Does nothing if it exists
    // already.
    EOSSTS Open();
    // Makes the callbacks below ignore all further calls of device libraries.
    void Close() { m_isClosed = true; }
    // Returns the name of the named event. The front end waits for this event, then requests the
    // queued events.
    std::string GetName();
    // Queues an event for the front end and signals the named event. a_text is the value of the
    // event, such as the number of a button.
    void Set(EDEVEVENT a_event, std::string_view a_text = {});
    // Moves the queued events to a_reply, or as many as fit. The reply's status is "fail" if there
    // are none.
    void Report(COsXmlTask* a_reply);
    // Sets the <reportinquiry> element that is reported together with DEV_EVENT_OPENCOMPLETE.
    void SetInquiry(std::string a_xml);
    std::string GetInquiry();

    // If a_isSkipping is true, only events of buttons and of the connection are queued. Use this
    // for scans that the front end hasn't started.
    void SkipOthers(bool a_isSkipping) { m_isSkipping = a_isSkipping; }
    // Sets whether DEV_EVENT_IMAGEAVAILABLE is queued.
    void AllowImages(bool a_isAllowed) { m_isAllowingImages = a_isAllowed; }
    // Resets the state of HasToldImage and TellLoss. Call this when a scan begins.
    void ForgetScan();
    // Returns true if DEV_EVENT_IMAGEAVAILABLE was queued since the scan began.
    bool HasToldImage() const { return m_hasToldImage; }
    // Call this with true if a scan has found the feeder empty and should continue on the flatbed.
    // Until the next call with false, Set(DEV_EVENT_IMAGEAVAILABLE) calls the constructor's
    // a_flatbed instead of queuing the event. Returns the previous value.
    bool ContinueOnFlatbed(bool a_isWanted) { return m_isContinuing.exchange(a_isWanted); }

    // Sets whether a device library is loaded. Until the library reports the state of the
    // connection, IsConnected returns false for its device, but IsOnline doesn't count the device
    // as offline.
    void SetLoaded(EDBID_FIRMWARE a_part, bool a_isLoaded);
    // Sets whether a device is connected. Queues an event if this changes the result of IsOnline.
    void SetConnected(EDBID_FIRMWARE a_part, bool a_isConnected);
    // Marks a device as offline without an event, because it is expected to come online later.
    void SetAwaited(EDBID_FIRMWARE a_part);
    // Queues DEV_EVENT_DEVICEOFFLINE because a scan has lost its device. Does this only once for
    // each scan. Doesn't change IsOnline: only the device library reports the state of the
    // connection.
    void TellLoss();
    // Returns true if the device library has reported that its device is connected.
    bool IsConnected(EDBID_FIRMWARE a_part);
    // Returns false if the feeder or the flatbed beside it has lost its connection. A flatbed
    // without a feeder is always treated as online.
    bool IsOnline();
    // Returns the changes that device libraries have reported since the last call.
    DevNews TakeNews();

    // Callbacks for CDevDevice::RegisterCallback. Pass the address of this object as its
    // a_argument: the library returns the address in a_text, the XML text about the event. a_record
    // is ignored.
    static void OnConnectionAdf(void* a_text, void* a_record);
    static void OnConnectionFlatbed(void* a_text, void* a_record);
    static void OnPnpChange(void* a_text, void* a_record);
    static void OnImageAvailable(void* a_text, void* a_record);
    static void OnButtonAdf(void* a_text, void* a_record);
    static void OnButtonFlatbed(void* a_text, void* a_record);

private:
    // Returns the object whose address a device library has put into a_text. a_name is the name of
    // the event. Returns null if a_text is about another event, or if the object has been closed.
    static CDevEvents* Of(void* a_text, const char* a_name);
    static void SetCable(void* a_text, EDBID_FIRMWARE a_part);

    struct Event {
        EDEVEVENT event;
        std::string text;
    };
    enum class Cable { UNKNOWN, CONNECTED, LOST };
    struct Part {
        bool isLoaded = false;
        Cable cable = Cable::UNKNOWN;
    };

    static constexpr size_t ms_most = 32; // maximum number of queued events; the oldest is dropped
    // Maximum total length of the events' texts in one reply of Report. This leaves space for the
    // inquiry, which can be in the same reply.
    static constexpr size_t ms_longestReport = 40'000;

    void Add(EDEVEVENT a_event, std::string_view a_text) OS_REQUIRES(m_lock);
    bool IsWanted(EDEVEVENT a_event);
    bool IsOnlineNow() const OS_REQUIRES(m_lock);
    void Ring() OS_REQUIRES(m_lock);

    const std::function<void()> m_wakeScan;
    const std::function<void()> m_scanFromFlatbed;
    std::atomic<bool> m_isClosed = false;
    std::atomic<bool> m_isSkipping = false;
    std::atomic<bool> m_isAllowingImages = false;
    std::atomic<bool> m_hasToldImage = false;
    std::atomic<bool> m_isContinuing = false;

    OsMutex m_lock;
    COsSync m_bell OS_GUARDED_BY(m_lock);
    std::string m_name OS_GUARDED_BY(m_lock);
    std::deque<Event> m_events OS_GUARDED_BY(m_lock);
    // The loss of the connection was already reported since the scan began.
    bool m_hasToldLoss OS_GUARDED_BY(m_lock) = false;
    // TellLoss has queued the event, so SetConnected must not queue it again.
    bool m_isLossAhead OS_GUARDED_BY(m_lock) = false;
    std::string m_inquiry OS_GUARDED_BY(m_lock);
    std::array<Part, 3> m_parts OS_GUARDED_BY(m_lock); // indexed by EDBID_FIRMWARE
    DevNews m_news OS_GUARDED_BY(m_lock);
};
