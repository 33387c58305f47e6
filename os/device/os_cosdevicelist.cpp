// The records of a COsDeviceList, and functions that copy data between records. The functions of
// COsDeviceList for XML and list files are defined in os_devicelistread.cpp, os_devicelistwrite.cpp
// and os_devicelistfile.cpp.

#include "os/device/os_cosdevicelist.h"

#include <cstring>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/device/os_usbfindfields.h"

namespace {

// Copies a field of a record, unless a_source is empty. Exception: SCSI inquiries are always
// copied, because a valid inquiry can begin with 0, like an empty text.
template <class T>
void Merge(T& a_target, const T& a_source)
{
    if constexpr (std::is_array_v<T>) {
        if (a_source[0] != 0) {
            std::memcpy(a_target, a_source, sizeof(T));
        }
    } else if constexpr (std::is_same_v<T, OsUsbSsidName>) {
        a_target = *a_source.hex != '\0' ? a_source : a_target;
    } else if constexpr (std::is_same_v<T, OsScsiInquiry>) {
        a_target = a_source;
    } else {
        a_target = a_source != T{} ? a_source : a_target;
    }
}

} // namespace

const char* OsGetConnectionName(EOSUSBWIRE a_connection)
{
    static constexpr const char* names[] = {
        "OS_USBWIRE_UNDEFINED", "OS_USBWIRE_USB",  "OS_USBWIRE_ETHER", "OS_USBWIRE_3",
        "OS_USBWIRE_WIFI",      "OS_USBWIRE_5",    "OS_USBWIRE_6",     "OS_USBWIRE_7",
        "OS_USBPIPE_1394",      "OS_USBPIPE_9",    "OS_USBPIPE_10",    "OS_USBPIPE_11",
        "OS_USBPIPE_12",        "OS_USBPIPE_13",   "OS_USBPIPE_14",    "OS_USBPIPE_15",
        "OS_USBPIPE_STATICIP",  "OS_USBPIPE_LAST",
    };
    return static_cast<unsigned>(a_connection) < std::size(names) ? names[a_connection]
                                                                  : "(unknown)";
}

COsDeviceList::COsDeviceList() : m_devices(sizeof(OsUsbFind), 64) {}
COsDeviceList::~COsDeviceList() = default;

OsUsbFind* COsDeviceList::LinkGetFirstAndLock(const char* a_function, const char* a_file,
                                              long a_line, bool a_lock)
{
    return static_cast<OsUsbFind*>(
        m_devices.GetFirstAndLock(a_function, a_file, static_cast<int>(a_line), a_lock));
}

OsUsbFind* COsDeviceList::LinkGetNext(OsUsbFind* a_device)
{
    return static_cast<OsUsbFind*>(m_devices.GetNext(a_device));
}

void COsDeviceList::LinkUnlock() { m_devices.Unlock(); }

bool COsDeviceList::LinkCreate(const OsUsbFind* a_device, OsUsbFind* a_after, bool a_newHead)
{
    return m_devices.Add(a_device, a_after, a_newHead);
}

OsUsbFind* COsDeviceList::LinkCreateAndLock(const OsUsbFind* a_device)
{
    return static_cast<OsUsbFind*>(m_devices.AddAndLock(a_device, nullptr, true, false));
}

// Adds a device before all devices with a worse connection (see OsIsBetterConnection), because
// clients use the first scanner of their list.
bool COsDeviceList::AddByWire(const OsUsbFind& a_device)
{
    OsUsbFind* after = nullptr;
    OsUsbFind* listed = LinkGetFirstAndLock(__func__, OS_SOURCE, __LINE__, true);
    while (listed != nullptr && a_device.eosusbwire != OS_USBWIRE_USB &&
           !OsIsBetterConnection(a_device.eosusbwire, listed->eosusbwire)) {
        after = listed;
        listed = LinkGetNext(listed);
    }
    return LinkCreate(&a_device, after, after == nullptr); // also unlocks the list
}

void COsDeviceList::LinkRemove(const OsUsbFind* a_device, bool a_lock)
{
    OsUsbFind* known = LinkGetFirstAndLock(__func__, OS_SOURCE, __LINE__, a_lock);
    while (known != nullptr && !OsIsSameDevice(*known, *a_device, OsSame::CONNECTION)) {
        known = LinkGetNext(known);
    }
    if (known != nullptr) {
        m_devices.Remove(known, false, false);
    }
    if (a_lock) {
        LinkUnlock();
    }
}

void COsDeviceList::LinkRemoveAll() { m_devices.Remove(nullptr, true, true); }
bool COsDeviceList::LinkIsEmpty() { return m_devices.IsEmpty(); }

std::optional<OsUsbFind> COsDeviceList::Find(const OsUsbFind& a_device, OsSame a_criterion)
{
    for (const OsUsbFind& known : Walk()) {
        if (OsIsSameDevice(known, a_device, a_criterion)) {
            return known;
        }
    }
    return {};
}

bool COsDeviceList::Change(const OsUsbFind& a_device,
                           const std::function<void(OsUsbFind&)>& a_change)
{
    for (OsUsbFind& known : Walk()) {
        if (OsIsSameDevice(known, a_device, OsSame::ENTRY)) {
            a_change(known);
            return true;
        }
    }
    return false;
}

OsUsbFind* COsDeviceList::FindAndLock(const char* a_function, const char* a_file, long a_line,
                                      const OsUsbFind* a_device, bool a_identityOnly, bool a_idOnly)
{
    const OsSame how = !a_identityOnly ? OsSame::ENTRY : a_idOnly ? OsSame::MODEL : OsSame::SCANNER;
    OsUsbFind* known = LinkGetFirstAndLock(a_function, a_file, a_line, true);
    while (known != nullptr && !OsIsSameDevice(*known, *a_device, how)) {
        known = LinkGetNext(known);
    }
    return known;
}

OsUsbFind* COsDeviceList::FindDnsAndLock(const char* a_function, const char* a_file, long a_line,
                                         int, const OsUsbFind* a_device, EOSUSBMONITORACTION)
{
    OsUsbFind* known = LinkGetFirstAndLock(a_function, a_file, a_line, true);
    while (known != nullptr && !(known->adapterindex == a_device->adapterindex &&
                                 (strcmp(known->mdnsname, a_device->mdnsname) == 0 ||
                                  strcmp(known->hostname, a_device->hostname) == 0))) {
        known = LinkGetNext(known);
    }
    return known;
}

bool COsDeviceList::Update(OsUsbFind* a_target, const OsUsbFind* a_source)
{
    if (a_target == nullptr || a_source == nullptr) {
        OS_LOG_ERROR("null argument...");
        return false;
    }
    std::apply([&](auto... a_fields) { (Merge(a_target->*a_fields, a_source->*a_fields), ...); },
               g_osUsbFindFields);
    Merge(a_target->serialnumber, a_source->netserialnumber);
    Merge(a_target->serialnumber, a_source->usbserialnumber);
    return true;
}

OsPtr<COsDeviceList> COsDeviceList::GetSnapshot(const OsUsbFind* a_filter)
{
    const auto wire = a_filter == nullptr ? OS_USBWIRE_UNDEFINED : a_filter->eosusbwire;
    OsPtr<COsDeviceList> snapshot = OS_NEW(COsDeviceList);
    if (snapshot == nullptr) {
        return nullptr;
    }
    for (const OsUsbFind& device : Walk()) {
        if (wire != OS_USBWIRE_UNDEFINED && wire != device.eosusbwire) {
            continue;
        }
        if (!snapshot->LinkCreate(&device)) {
            OS_LOG_SEVERE("LinkCreate failed...");
            return nullptr;
        }
    }
    return snapshot->LinkIsEmpty() ? nullptr : std::move(snapshot);
}

void COsDeviceList::DeviceFoundClearAll()
{
    for (OsUsbFind& device : Walk()) {
        device.found = device.found && device.eosusbwire == OS_USBWIRE_STATICIP;
    }
}

void COsDeviceList::DeviceFoundRemoveIfNotFound(Callback a_callback, void* a_argument)
{
    DeviceFoundRemoveIfNotFound([=](OsUsbFind a_device) {
        if (a_callback != nullptr) {
            a_callback(&a_device, a_argument);
        }
    });
}

void COsDeviceList::DeviceFoundRemoveIfNotFound(const OsDeviceListener& a_listener)
{
    std::vector<OsUsbFind> removed;
    {
        auto devices = Walk();
        for (auto next = devices.begin(); next != devices.end();) {
            OsUsbFind& device = *next;
            ++next; // advance now, because the record may be removed below
            if (!device.found) {
                removed.push_back(device);
                m_devices.Remove(&device, false, false);
            }
        }
    }
    for (OsUsbFind& device : removed) {
        OS_LOG_DEBUG("usbpnp>>> mdns remove usb %04x/%04x rev=%04x sn=%s %s %s", device.vid,
                     device.pid, device.revision, device.usbserialnumber, device.devicefriendlyname,
                     device.devicefilename);
        device.complete = true;
        device.pnp = OS_USBMONITORACTION_REMOVED;
        if (a_listener) {
            a_listener(device);
        }
    }
}

void COsDeviceList::SetSurpriseRemoval(OsUsbFind* a_device, bool a_isRemoved)
{
    if (a_device == nullptr) {
        OS_LOG_ERROR("a_posusbfind is null");
        return;
    }
    if (!a_isRemoved) {
        a_device->surpriseremoval = false;
        a_device->surprisecountdown =
            static_cast<int32_t>(COsCfg::GetLong(OS_CFGTAG_FORCE_NET_SURPRISE_COUNTDOWN, 0));
        return;
    }
    if (a_device->eosusbwire == OS_USBWIRE_STATICIP) {
        OS_LOG_ERROR("Denied attempt to set surprise removal on staticip...");
        return;
    }
    a_device->surpriseremoval = true;
}

bool COsDeviceList::GetSurpriseRemoval(OsUsbFind* a_device, bool* a_isForgiven)
{
    *a_isForgiven =
        a_device != nullptr && a_device->surpriseremoval && a_device->surprisecountdown > 0;
    if (*a_isForgiven) {
        a_device->surprisecountdown--;
        a_device->surpriseremoval = false;
        return false;
    }
    return a_device != nullptr && a_device->surpriseremoval;
}
