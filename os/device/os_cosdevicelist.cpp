// Records of scanners: which of them are the same, and what one takes over from another.

#include "os/device/os_cosdevicelist.h"

#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <vector>

#include "os/config/os_coscfg.h"

namespace {

bool IsSet(const char* a_text) { return *a_text != '\0'; }
bool IsEqual(const char* a_first, const char* a_second) { return strcmp(a_first, a_second) == 0; }
bool IsEqualCaseless(const char* a_first, const char* a_second)
{
    return strcasecmp(a_first, a_second) == 0;
}
long long Number(const char* a_text) { return strtoll(a_text, nullptr, 10); }

bool HasSameIds(const OsUsbFind& a_first, const OsUsbFind& a_second)
{
    return a_first.vid == a_second.vid && a_first.pid == a_second.pid;
}

// Texts and numbers that only count when both records have them.
bool MayBeEqual(const char* a_first, const char* a_second)
{
    return !IsSet(a_first) || !IsSet(a_second) || IsEqual(a_first, a_second);
}

bool IsInRange(const char* a_serialNumber, const OsUsbFind& a_model)
{
    const long long number = Number(a_serialNumber);
    return (!IsSet(a_model.minimumserialnumber) || number >= Number(a_model.minimumserialnumber)) &&
           (!IsSet(a_model.maximumserialnumber) || number <= Number(a_model.maximumserialnumber));
}

bool IsSameNetwork(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    return !IsSet(a_device.ssidadhoc) || (IsEqual(a_device.ssidadhoc, "true") &&
                                          IsEqualCaseless(a_known.nicguid, a_device.nicguid) &&
                                          IsEqual(a_known.ssid.hex, a_device.ssid.hex));
}

// The device file counts when both have one: what the system tells of a scanner on the cable has
// none, what a model declares may have one.
bool IsSameDeviceFile(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    return a_known.eosusbwire != OS_USBWIRE_USB || !IsSet(a_known.devicefilename) ||
           !IsSet(a_device.devicefilename) ||
           IsEqualCaseless(a_known.devicefilename, a_device.devicefilename);
}

bool IsMatch(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    return HasSameIds(a_known, a_device) &&
           (a_device.eosusbwire == OS_USBWIRE_UNDEFINED ||
            a_known.eosusbwire == a_device.eosusbwire) &&
           (a_known.adapterindex == 0 || a_device.adapterindex == 0 ||
            a_known.adapterindex == a_device.adapterindex) &&
           MayBeEqual(a_known.serialnumber, a_device.serialnumber) &&
           IsSameNetwork(a_known, a_device) && IsSameDeviceFile(a_known, a_device) &&
           (!IsSet(a_device.serialnumber) || IsInRange(a_device.serialnumber, a_known));
}

// Scanners without a serial number, or with nothing but zeros, are told apart by their ids alone.
bool IsSameDevice(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    const bool hasNumbers = IsSet(a_known.serialnumber) && IsSet(a_device.serialnumber) &&
                            Number(a_known.serialnumber) != 0 && Number(a_device.serialnumber) != 0;
    return HasSameIds(a_known, a_device) &&
           (!hasNumbers || COsCfg::GetLong(OS_CFGTAG_FORCE_USB_SKIP_SERIAL_NUMBER_LOCK, 0) != 0 ||
            IsEqual(a_known.serialnumber, a_device.serialnumber));
}

// Texts and raw addresses are set when they begin with something. Inquiries always count.
template <class T>
void Merge(T& a_target, const T& a_source)
{
    if constexpr (std::is_array_v<T>) {
        if (a_source[0] != 0) {
            std::memcpy(a_target, a_source, sizeof(T));
        }
    } else if constexpr (std::is_same_v<T, OsUsbSsidName>) {
        a_target = IsSet(a_source.hex) ? a_source : a_target;
    } else if constexpr (std::is_same_v<T, OsScsiInquiry>) {
        a_target = a_source;
    } else {
        a_target = a_source != T{} ? a_source : a_target;
    }
}

} // namespace

const char* OsUsbWireName(EOSUSBWIRE a_wire)
{
    static constexpr const char* names[] = {
        "OS_USBWIRE_UNDEFINED", "OS_USBWIRE_USB",  "OS_USBWIRE_ETHER", "OS_USBWIRE_3",
        "OS_USBWIRE_WIFI",      "OS_USBWIRE_5",    "OS_USBWIRE_6",     "OS_USBWIRE_7",
        "OS_USBPIPE_1394",      "OS_USBPIPE_9",    "OS_USBPIPE_10",    "OS_USBPIPE_11",
        "OS_USBPIPE_12",        "OS_USBPIPE_13",   "OS_USBPIPE_14",    "OS_USBPIPE_15",
        "OS_USBPIPE_STATICIP",  "OS_USBPIPE_LAST",
    };
    return static_cast<unsigned>(a_wire) < std::size(names) ? names[a_wire] : "(unknown)";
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

void COsDeviceList::LinkRemove(const OsUsbFind* a_device, bool a_lock)
{
    OsUsbFind* known = LinkGetFirstAndLock(__func__, OS_SOURCE, __LINE__, a_lock);
    while (known != nullptr &&
           !(known->eosusbwire == a_device->eosusbwire && HasSameIds(*known, *a_device) &&
             MayBeEqual(known->serialnumber, a_device->serialnumber))) {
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

OsUsbFind* COsDeviceList::FindAndLock(const char* a_function, const char* a_file, long a_line,
                                      const OsUsbFind* a_device, bool a_identityOnly, bool a_idOnly)
{
    const auto matches = !a_identityOnly ? IsMatch : a_idOnly ? HasSameIds : IsSameDevice;
    OsUsbFind* known = LinkGetFirstAndLock(a_function, a_file, a_line, true);
    while (known != nullptr && !matches(*known, *a_device)) {
        known = LinkGetNext(known);
    }
    return known;
}

OsUsbFind* COsDeviceList::FindDnsAndLock(const char* a_function, const char* a_file, long a_line,
                                         int, const OsUsbFind* a_device, EOSUSBMONITORACTION)
{
    OsUsbFind* known = LinkGetFirstAndLock(a_function, a_file, a_line, true);
    while (known != nullptr && !(known->adapterindex == a_device->adapterindex &&
                                 (IsEqual(known->mdnsname, a_device->mdnsname) ||
                                  IsEqual(known->hostname, a_device->hostname)))) {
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
    std::vector<OsUsbFind> removed;
    {
        auto devices = Walk();
        for (auto next = devices.begin(); next != devices.end();) {
            OsUsbFind& device = *next;
            ++next; // before its record goes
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
        if (a_callback != nullptr) {
            a_callback(&device, a_argument);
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
