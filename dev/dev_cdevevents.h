// CDevEvents: what happens at the scanner without being asked for. Events wait here until the front
// end fetches them; what threads of a device library report waits for the driver's next task.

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

// What the database has to learn of the device libraries' calls.
struct DevNews {
    std::string wire;               // by which the feeder is connected; empty: nothing new
    std::vector<std::string> lists; // <pnpchange>: devices that came and went
    bool hasButton = false;         // one of the flatbed was pressed; the scanner knows which
};

// Any thread may call it. Nothing here waits, or calls a device library or the database: a library
// may end its threads while the driver waits for it.
class CDevEvents {
public:
    // a_scan wakes the scan thread; a_flatbed goes on with a scan for which the feeder was empty.
    CDevEvents(std::function<void()> a_scan, std::function<void()> a_flatbed);

    // The front end waits for an event of that name, and then asks for the report.
    EOSSTS Open();
    void Close() { m_isClosed = true; } // what libraries still tell counts for nothing
    std::string GetName();
    void Set(EDEVEVENT a_event, std::string_view a_text = {});
    void Report(COsXmlTask* a_reply);
    void SetInquiry(std::string a_xml); // what a completed opening tells with its event
    std::string GetInquiry();

    void SkipOthers(bool a_isSkipping) { m_isSkipping = a_isSkipping; } // all but a person's doing
    void AllowImages(bool a_isAllowed) { m_isAllowingImages = a_isAllowed; }
    void ForgetScan(); // what the last one has told
    bool HasToldImage() const { return m_hasToldImage; }
    // While set, an image that becomes available continues the scan on the flatbed instead.
    bool ContinueOnFlatbed(bool a_isWanted) { return m_isContinuing.exchange(a_isWanted); }

    // The cables. A device that has said nothing yet counts as online, but not as connected.
    void SetLoaded(EDBID_FIRMWARE a_part, bool a_isLoaded);
    void SetConnected(EDBID_FIRMWARE a_part, bool a_isConnected);
    void SetAwaited(EDBID_FIRMWARE a_part); // it will come online later
    void TellLoss(); // a scan ends for it. Whether there is a cable only the device library says
    bool IsConnected(EDBID_FIRMWARE a_part);
    bool IsOnline();
    DevNews TakeNews();

    // For <registercallback>, with this object as the user's argument. The record counts for
    // nothing.
    static void OnConnectionAdf(void* a_text, void* a_record);
    static void OnConnectionFlatbed(void* a_text, void* a_record);
    static void OnPnpChange(void* a_text, void* a_record);
    static void OnImageAvailable(void* a_text, void* a_record);
    static void OnButtonAdf(void* a_text, void* a_record);
    static void OnButtonFlatbed(void* a_text, void* a_record);

private:
    static CDevEvents* Of(void* a_text, const char* a_name); // null: nobody listens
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

    static constexpr size_t ms_most = 32;              // events that wait
    static constexpr size_t ms_longestReport = 40'000; // so that the inquiry still fits behind it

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
    bool m_hasToldLoss OS_GUARDED_BY(m_lock) = false; // since the scan began
    bool m_isLossAhead OS_GUARDED_BY(m_lock) = false; // a scan told it, the cable has yet to
    std::string m_inquiry OS_GUARDED_BY(m_lock);
    std::array<Part, 3> m_parts OS_GUARDED_BY(m_lock); // by EDBID_FIRMWARE
    DevNews m_news OS_GUARDED_BY(m_lock);
};
