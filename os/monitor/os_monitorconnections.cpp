#include "os/monitor/os_monitorconnections.h"

#include <strings.h>

#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceprint.h"
#include "os/monitor/os_cosmonitorcache.h"

// A copy of what the list knows of the scanner, on this connection or with a_isAnyWire on any.
static bool Find(COsDeviceList& a_list, const OsUsbFind& a_device, OsUsbFind* a_found,
                 bool a_isAnyWire = false)
{
    const OsUsbFind* const found =
        a_list.FindAndLock(__func__, OS_SOURCE, __LINE__, &a_device, a_isAnyWire);
    if (found != nullptr) {
        *a_found = *found;
    }
    a_list.LinkUnlock();
    return found != nullptr;
}

static std::string Describe(const OsUsbFind& a_device)
{
    return COsDeviceList::CreateDeviceList(a_device, {.isPnpList = true});
}

void OsMonitorConnections::CallbackUsb(OsUsbFind* a_device, void* a_self)
{
    auto* const self = static_cast<OsMonitorConnections*>(a_self);
    if (self->m_state.filter.LinkIsEmpty()) {
        return;
    }
    if (a_device->pnp != OS_USBMONITORACTION_ADDED) {
        return self->OnRemoved(*a_device, "USB Remove");
    }
    if (GetForceProbe(a_device->folder) == 0) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is ignoring this scanner: ForceProbe=0 in <%s>",
                     a_device->folder);
        return;
    }
    OsUsbFind accepted;
    const Acceptance acceptance = self->CacheAdd(*a_device, &accepted);
    if (acceptance == Acceptance::NEW) {
        self->EventConnected(accepted, "USB Add");
    } else if (acceptance == Acceptance::REFUSED) {
        self->ServeUnchosen(*a_device);
    }
}

void OsMonitorConnections::CallbackDns(OsUsbFind* a_device, void* a_self)
{
    auto* const self = static_cast<OsMonitorConnections*>(a_self);
    if (self->m_state.filter.LinkIsEmpty()) {
        return;
    }
    if (a_device->pnp != OS_USBMONITORACTION_ADDED) {
        return self->OnRemoved(*a_device, "NET Remove");
    }
    OsUsbFind accepted;
    if (self->CacheAdd(*a_device, &accepted) == Acceptance::NEW) {
        self->EventConnected(accepted, "NET Add");
    }
}

void OsMonitorConnections::EventConnected(const OsUsbFind& a_device, const char* a_title)
{
    const std::string device = Describe(a_device);
    OS_LOG_DEBUG("usbpnp>>> EventConnect <%s>", device.c_str());
    if (m_state.caches->New(true, true, device) == nullptr) {
        OS_LOG_ERROR("usbpnp>>> New failed...");
    }
    PrintEvent(a_title, a_device);
}

// Nobody has chosen it, but it is on the cable of this computer, and its buttons shall work.
void OsMonitorConnections::ServeUnchosen(const OsUsbFind& a_device)
{
    OsUsbFind model;
    if (Find(m_state.known, a_device, &model) &&
        m_state.caches->New(true, true, Describe(a_device)) == nullptr) {
        OS_LOG_ERROR("usbpnp>>> New failed...");
    }
}

void OsMonitorConnections::OnRemoved(const OsUsbFind& a_device, const char* a_title)
{
    OsUsbFind connected;
    const bool isConnected = Find(m_state.connected, a_device, &connected);
    const std::string device = Describe(isConnected ? connected : a_device);
    OS_LOG_DEBUG("usbpnp>>> EventDisconnect <%s>", device.c_str());
    if (isConnected) {
        CacheRemove(connected);
        PrintEvent(a_title, connected);
    }
    m_state.caches->Delete(m_state.caches->Find(device)); // takes as long as the scanner does
}

static bool IsBefore(const OsUsbFind& a_listed, const OsUsbFind& a_device)
{
    return a_device.eosusbwire != OS_USBWIRE_USB && a_listed.eosusbwire <= a_device.eosusbwire;
}

// Clients take the first scanner of their list: the one that is connected in the best way.
static bool AddByWire(COsDeviceList& a_list, const OsUsbFind& a_device)
{
    OsUsbFind* after = nullptr;
    OsUsbFind* listed = a_list.LinkGetFirstAndLock(__func__, OS_SOURCE, __LINE__, true);
    while (listed != nullptr && IsBefore(*listed, a_device)) {
        after = listed;
        listed = a_list.LinkGetNext(listed);
    }
    return a_list.LinkCreate(&a_device, after, after == nullptr); // unlocks
}

static void LogMdns(const char* a_what, const OsUsbFind& a_device)
{
    OS_LOG_DEBUG("usbpnp>>> mdns %s %s index=%u desc=%s %04x/%04x sn=%s %s ip=%s", a_what,
                 OsUsbWireName(a_device.eosusbwire), a_device.adapterindex, a_device.nicdescription,
                 a_device.vid, a_device.pid, a_device.serialnumber, a_device.devicefriendlyname,
                 a_device.ipv4);
}

OsMonitorConnections::Acceptance OsMonitorConnections::CacheAdd(const OsUsbFind& a_device,
                                                                OsUsbFind* a_accepted)
{
    OsUsbFind* const known =
        m_state.connected.FindAndLock(__func__, OS_SOURCE, __LINE__, &a_device);
    if (known != nullptr) {
        COsDeviceList::SetSurpriseRemoval(known, false);
    }
    m_state.connected.LinkUnlock();
    if (known != nullptr) {
        return Acceptance::KNOWN;
    }
    PreferWire(a_device);
    OsUsbFind* const chosen = m_state.filter.FindAndLock(__func__, OS_SOURCE, __LINE__, &a_device);
    if (chosen != nullptr) {
        *a_accepted = *chosen;
        chosen->lastseen = static_cast<uint32_t>(COsTime::GetTimeStamp());
    }
    m_state.filter.LinkUnlock();
    if (chosen == nullptr) {
        OS_LOG_DEBUG("usbpnp>>> no match for: %04x/%04x/%s", a_device.vid, a_device.pid,
                     a_device.serialnumber);
        return Acceptance::REFUSED;
    }
    COsDeviceList::Update(a_accepted, &a_device);
    if (!AddByWire(m_state.connected, *a_accepted)) {
        OS_LOG_ERROR("usbpnp>>> LinkCreate failed...");
        return Acceptance::KNOWN; // there is no memory for more
    }
    UpdatePnpListFiles(a_accepted->folder);
    LogMdns("add", *a_accepted);
    return Acceptance::NEW;
}

// The scanner can't serve two connections: the worse one is closed.
void OsMonitorConnections::PreferWire(const OsUsbFind& a_device)
{
    OsUsbFind other;
    if (!Find(m_state.connected, a_device, &other, true) ||
        a_device.eosusbwire >= other.eosusbwire) {
        return;
    }
    OS_LOG_DEBUG("usbpnp>>> closing buttons for a better wire: (%d < %d) (%x/%x == %x/%x) (%s == "
                 "%s)",
                 a_device.eosusbwire, other.eosusbwire, a_device.vid, a_device.pid, other.vid,
                 other.pid, a_device.serialnumber, other.serialnumber);
    for (const OsMonitorCachePtr& cache : m_state.caches->GetAll()) {
        cache->CleanupButtonMonitoring(other);
    }
}

void OsMonitorConnections::CacheRemove(const OsUsbFind& a_device)
{
    LogMdns("remove", a_device);
    OsUsbFind* const chosen = m_state.filter.FindAndLock(__func__, OS_SOURCE, __LINE__, &a_device);
    if (chosen != nullptr) {
        chosen->lastseen = static_cast<uint32_t>(COsTime::GetTimeStamp());
    }
    m_state.filter.LinkUnlock();
    m_state.connected.LinkRemove(&a_device, true);
    UpdatePnpListFiles();
}

void OsMonitorConnections::UpdatePnpListFiles(const char* a_folder)
{
    OsGuard guard(m_state.lock);
    const std::vector<std::string> folders = m_state.folders;
    guard.Unlock();
    for (const std::string& folder : folders) {
        if (a_folder == nullptr || strcasecmp(a_folder, folder.c_str()) == 0) {
            std::ignore = COsDeviceList::UpdateFile((folder + ".pnp.list").c_str(),
                                                    &m_state.connected, {.folder = folder});
        }
    }
}

void OsMonitorConnections::Clear()
{
    m_state.connected.LinkRemoveAll();
    for (const OsMonitorCachePtr& cache : m_state.caches->GetAll()) {
        m_state.caches->Delete(cache);
    }
}
