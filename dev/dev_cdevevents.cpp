// Queues events for the front end, and receives the callbacks of device libraries.

#include "dev/dev_cdevevents.h"

#include <algorithm>

#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

namespace {

struct EventName {
    const char* name; // for the log
    const char* word; // keyword in the report to the front end
};
constexpr EventName s_eventNames[] = {
    {"DEV_EVENT_UNDEFINED", ""},
    {"DEV_EVENT_DEVICEBUTTON", "devicebutton"},
    {"DEV_EVENT_DEVICEOFFLINE", "deviceoffline"},
    {"DEV_EVENT_DEVICEONLINE", "deviceonline"},
    {"DEV_EVENT_IMAGEAVAILABLE", "imageavailable"},
    {"DEV_EVENT_LAMPSWARMING", "lampswarming"},
    {"DEV_EVENT_MULTIFEED", "multifeed"},
    {"DEV_EVENT_OPENCOMPLETE", "opencomplete"},
    {"DEV_EVENT_PAPERJAM", "paperjam"},
    {"DEV_EVENT_UIBUTTON", "uibutton"},
    {"DEV_EVENT_IDMODIFIED", "idmodified"},
    {"DEV_EVENT_PNPCHANGE", "pnpchange"},
};
static_assert(std::size(s_eventNames) == DEV_EVENT_LAST);

} // namespace

CDevEvents::CDevEvents(std::function<void()> a_wakeScan, std::function<void()> a_scanFromFlatbed)
    : m_wakeScan(std::move(a_wakeScan)), m_scanFromFlatbed(std::move(a_scanFromFlatbed))
{
}

// If the named event exists already, it isn't replaced, because the front end may be waiting for
// it.
EOSSTS CDevEvents::Open()
{
    const OsGuard guard(m_lock);
    if (!m_namedEventName.empty()) {
        return OS_STS_SUCCESS;
    }
    const std::string name = std::string("DriverEvent_") + OsTimeDigits(OsSystemTime()).text;
    const EOSSTS status = m_namedEvent.SimpleEventOpen(name.c_str(), true);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("EventCreate failed...<%s>", name.c_str());
        return status;
    }
    m_namedEventName = name;
    return OS_STS_SUCCESS;
}

std::string CDevEvents::GetName()
{
    const OsGuard guard(m_lock);
    return m_namedEventName;
}

bool CDevEvents::IsEventAllowed(EDEVEVENT a_event)
{
    const bool isPersons = a_event == DEV_EVENT_DEVICEBUTTON ||
                           a_event == DEV_EVENT_DEVICEOFFLINE ||
                           a_event == DEV_EVENT_DEVICEONLINE || a_event == DEV_EVENT_UIBUTTON;
    if (m_hasOnlyButtonEvents && !isPersons) {
        return false;
    }
    return a_event != DEV_EVENT_IMAGEAVAILABLE || m_areImageEventsAllowed;
}

void CDevEvents::Set(EDEVEVENT a_event, std::string_view a_text)
{
    if (a_event == DEV_EVENT_IMAGEAVAILABLE && m_isContinuingOnFlatbed && m_scanFromFlatbed) {
        return m_scanFromFlatbed();
    }
    if (a_event <= DEV_EVENT_UNDEFINED || a_event >= DEV_EVENT_LAST ||
        a_text.size() > ms_maxReportBytes) {
        OS_LOG_SEVERE("callback>>> SetDriverEvent(%u,%zu)", a_event, a_text.size());
        return;
    }
    const OsGuard guard(m_lock);
    Add(a_event, a_text);
}

void CDevEvents::Add(EDEVEVENT a_event, std::string_view a_text)
{
    OS_LOG_DEBUG("callback>>> SetDriverEvent(%s,%.*s)", s_eventNames[a_event].name,
                 static_cast<int>(a_text.size()), a_text.data());
    if (!IsEventAllowed(a_event)) {
        return;
    }
    m_events.push_back({a_event, std::string(a_text)});
    if (m_events.size() > ms_maxEvents) {
        OS_LOG_DEBUG("No more empty slot for event %u, so an old one goes...", a_event);
        // If there are several events about images, drop one of them, because front ends can also
        // fetch images without an event.
        const auto isAboutImage = [](const Event& a_one) {
            return a_one.event == DEV_EVENT_IMAGEAVAILABLE;
        };
        m_events.erase(std::ranges::count_if(m_events, isAboutImage) > 1
                           ? std::ranges::find_if(m_events, isAboutImage)
                           : m_events.begin());
    }
    SignalNamedEvent();
}

void CDevEvents::SignalNamedEvent()
{
    if (!m_namedEventName.empty()) {
        // If this fails, front ends that poll for events still get them.
        std::ignore = m_namedEvent.SimpleEventSet();
    }
}

// Events that don't fit into the reply stay in the queue for the next reply.
void CDevEvents::MoveEventsToReply(COsXmlTask* a_reply)
{
    const OsGuard guard(m_lock);
    if (m_events.empty()) {
        OS_LOG_DEBUG("No event in the queue");
        a_reply->StartTask(0, 0, "fail");
        a_reply->FinalizeTask();
        return;
    }
    const bool isLost =
        std::ranges::find(m_events, DEV_EVENT_DEVICEOFFLINE, &Event::event) != m_events.end();
    const char* const folder = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    bool isComplete = false;
    a_reply->StartTask(0, 0, "success");
    a_reply->StartCommand("reporteventlist", 1);
    for (size_t size = 0; !m_events.empty(); m_events.pop_front()) {
        const auto& [event, text] = m_events.front();
        size += text.size();
        if (size > ms_maxReportBytes) {
            SignalNamedEvent(); // signals that there are more events
            break;
        }
        if (event == DEV_EVENT_IMAGEAVAILABLE && isLost) {
            continue; // images can't be fetched from a disconnected device
        }
        const bool isList = event == DEV_EVENT_PNPCHANGE;
        a_reply->StartCommand("eventitem", 2);
        a_reply->AddArgument("event", s_eventNames[event].word);
        a_reply->AddArgument("folder", folder);
        a_reply->AddArgumentCheck("value", isList ? "" : text.c_str());
        if (isList) {
            a_reply->AddPassThrough(text.c_str(), text.size(), 0);
        }
        a_reply->FinalizeCommand("eventitem");
        isComplete = isComplete || event == DEV_EVENT_OPENCOMPLETE;
    }
    a_reply->FinalizeCommand("reporteventlist");
    if (isComplete) {
        a_reply->AddPassThrough(m_inquiry.c_str(), m_inquiry.size(), 0);
    }
    a_reply->FinalizeTask();
}

void CDevEvents::SetInquiry(std::string a_xml)
{
    const OsGuard guard(m_lock);
    m_inquiry = std::move(a_xml);
}

std::string CDevEvents::GetInquiry()
{
    const OsGuard guard(m_lock);
    return m_inquiry;
}

// ---- Connections

void CDevEvents::SetLibraryLoaded(EDBID_FIRMWARE a_device, bool a_isLoaded)
{
    const OsGuard guard(m_lock);
    m_devices[a_device] = {a_isLoaded, ConnectionState::UNKNOWN};
}

// A scanner that has only a flatbed always counts as online.
bool CDevEvents::AreAllDevicesOnline() const
{
    const DeviceState& feeder = m_devices[DB_ID_FIRMWARE_ENUM_ADF];
    const DeviceState& flatbed = m_devices[DB_ID_FIRMWARE_ENUM_FLATBED];
    return !feeder.isLoaded || (feeder.connection != ConnectionState::LOST &&
                                (!flatbed.isLoaded || flatbed.connection != ConnectionState::LOST));
}

void CDevEvents::SetDeviceConnected(EDBID_FIRMWARE a_device, bool a_isConnected)
{
    {
        const OsGuard guard(m_lock);
        const bool wasOnline = AreAllDevicesOnline();
        m_devices[a_device].connection =
            a_isConnected ? ConnectionState::CONNECTED : ConnectionState::LOST;
        if (wasOnline == AreAllDevicesOnline()) {
            return;
        }
        // Queue the event before m_wakeScan ends the scan. A front end that notices the end of the
        // scan then also finds the event.
        m_hasReportedLoss = true;
        if (!std::exchange(m_isOfflineEventQueued, false) || !wasOnline) {
            Add(wasOnline ? DEV_EVENT_DEVICEOFFLINE : DEV_EVENT_DEVICEONLINE, {});
        }
    }
    m_wakeScan(); // ends the scan if the scanner was disconnected
}

void CDevEvents::AllowDeviceLostEvent()
{
    const OsGuard guard(m_lock);
    m_hasReportedLoss = m_isOfflineEventQueued = false;
}

void CDevEvents::QueueDeviceLostEvent()
{
    const OsGuard guard(m_lock);
    if (!std::exchange(m_hasReportedLoss, true)) {
        m_isOfflineEventQueued = true;
        Add(DEV_EVENT_DEVICEOFFLINE, {});
    }
}

void CDevEvents::MarkOfflineWithoutEvent(EDBID_FIRMWARE a_device)
{
    const OsGuard guard(m_lock);
    m_devices[a_device].connection = ConnectionState::LOST;
}

bool CDevEvents::IsDeviceConnected(EDBID_FIRMWARE a_device)
{
    const OsGuard guard(m_lock);
    return m_devices[a_device].connection == ConnectionState::CONNECTED;
}

bool CDevEvents::IsOnline()
{
    const OsGuard guard(m_lock);
    return AreAllDevicesOnline();
}

DevReportedChanges CDevEvents::PopChangesFromDeviceLibraries()
{
    const OsGuard guard(m_lock);
    return std::exchange(m_reportedChanges, {});
}

// ---- Callbacks of device libraries, on library threads

CDevEvents* CDevEvents::FindCallbackObject(void* a_eventXml, const char* a_eventName)
{
    auto* const events = static_cast<CDevEvents*>(
        OsXmlGetObjectFromCallbackXml(static_cast<const char*>(a_eventXml), a_eventName));
    return events == nullptr || events->m_isClosed ? nullptr : events;
}

void CDevEvents::HandleConnectionChange(void* a_eventXml, EDBID_FIRMWARE a_device)
{
    if (CDevEvents* const events = FindCallbackObject(a_eventXml, "connectionchange")) {
        const std::string state =
            OsXmlReadElement(static_cast<const char*>(a_eventXml), "deviceonline");
        events->SetDeviceConnected(a_device, state == "true");
    }
}

void CDevEvents::OnAdfConnectionChange(void* a_eventXml, void*)
{
    if (CDevEvents* const events = FindCallbackObject(a_eventXml, "connectionchange")) {
        std::string wire = OsXmlReadElement(static_cast<const char*>(a_eventXml), "wire");
        const OsGuard guard(events->m_lock);
        if (!wire.empty()) {
            events->m_reportedChanges.wire = std::move(wire);
        }
    }
    HandleConnectionChange(a_eventXml, DB_ID_FIRMWARE_ENUM_ADF);
}

void CDevEvents::OnFlatbedConnectionChange(void* a_eventXml, void*)
{
    HandleConnectionChange(a_eventXml, DB_ID_FIRMWARE_ENUM_FLATBED);
}

void CDevEvents::OnPnpChange(void* a_eventXml, void*)
{
    CDevEvents* const events = FindCallbackObject(a_eventXml, "pnpchange");
    if (events == nullptr) {
        return;
    }
    const OsGuard guard(events->m_lock);
    std::vector<std::string>& lists = events->m_reportedChanges.lists;
    if (lists.size() == ms_maxEvents) {
        lists.erase(lists.begin());
    }
    lists.emplace_back(static_cast<const char*>(a_eventXml));
    // The signal makes the front end send a task. The driver then processes m_reportedChanges.
    events->SignalNamedEvent();
}

void CDevEvents::OnImageAvailable(void* a_eventXml, void*)
{
    if (CDevEvents* const events = FindCallbackObject(a_eventXml, "imageavailable")) {
        events->m_wakeScan();
    }
}

void CDevEvents::OnFlatbedButton(void* a_eventXml, void*)
{
    if (CDevEvents* const events = FindCallbackObject(a_eventXml, "buttonevent")) {
        const OsGuard guard(events->m_lock);
        events->m_reportedChanges.hasFlatbedButton = true;
        // The signal makes the front end send a task. The driver then asks the scanner which button
        // was pressed.
        events->SignalNamedEvent();
    }
}

void CDevEvents::OnAdfButton(void* a_eventXml, void*)
{
    if (CDevEvents* const events = FindCallbackObject(a_eventXml, "buttonevent")) {
        const std::string button = OsXmlReadElement(static_cast<const char*>(a_eventXml), "button");
        if (!button.empty()) {
            events->Set(DEV_EVENT_DEVICEBUTTON, button);
        }
    }
}
