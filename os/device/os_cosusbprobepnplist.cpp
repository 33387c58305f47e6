#include "os/device/os_cosusbprobepnplist.h"

#include <cstring>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_hostname.h"
#include "os/file/os_cosfile.h"

COsUsbProbePnpList::COsUsbProbePnpList() : m_isOpen(m_list.Open() == OS_STS_SUCCESS) {}

EOSSTS COsUsbProbePnpList::Load(const char* a_deviceListXml, Devices* a_devices)
{
    return OsAppendDevicesFromXml(a_deviceListXml, a_devices);
}

// Returns the devices that other processes have listed. Ignores the entries of this process,
// because it may still list a scanner that has been disconnected.
EOSSTS COsUsbProbePnpList::GetDevicesOfOtherProcesses(Devices* a_devices)
{
    const OsGuard guard(m_listLock);
    const EOSSTS status = m_isOpen ? m_list.GetDevices(a_devices, true) : OS_STS_FAILED;
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Poll failed...");
    }
    return status;
}

// Returns true if the record contains all data that is required for its connection.
static bool HasRequiredFields(const OsUsbFind& a_device)
{
    const unsigned wire = a_device.eosusbwire;
    const struct {
        const char* fault;
        bool isThere;
    } parts[] = {
        {"Missing model", *a_device.model != '\0'},
        {"Missing devicefriendlyname", *a_device.devicefriendlyname != '\0'},
        {"Missing devicetype", *a_device.devicetype != '\0'},
        {"Missing devicefilename", wire != OS_USBWIRE_USB || *a_device.devicefilename != '\0'},
        {"Missing mdnsname",
         (wire & (OS_USBWIRE_ETHER | OS_USBWIRE_WIFI)) == 0 || *a_device.mdnsname != '\0'},
        {"Missing ssidname", wire != OS_USBWIRE_WIFI || a_device.ssid.length != 0},
        {"Missing serialnumber", wire == OS_USBWIRE_STATICIP || *a_device.serialnumber != '\0'},
        {"Missing ipdns", wire != OS_USBWIRE_STATICIP || *a_device.ipdns != '\0'},
        {"Missing directory", *a_device.directory != '\0'},
        {"vid is zero", a_device.vid != 0},
        {"pid is zero", a_device.pid != 0},
    };
    for (const auto& part : parts) {
        if (!part.isThere) {
            OS_LOG_ERROR("usbpnp>>> %s...<%s>", part.fault, a_device.devicefriendlyname);
            return false;
        }
    }
    return true;
}

EOSSTS COsUsbProbePnpList::Search(const Devices& a_acceptedDevices, Devices* a_found)
{
    Devices listed;
    const EOSSTS status = GetDevicesOfOtherProcesses(&listed);
    for (OsUsbFind& device : listed) {
        if (device.eosusbwire == OS_USBWIRE_UNDEFINED) {
            device.eosusbwire = OS_USBWIRE_USB;
        }
        if (!HasRequiredFields(device)) {
            continue;
        }
        if (device.eosusbwire == OS_USBWIRE_STATICIP && *device.ipv4 == '\0') {
            OsStrCopyToField(device.ipv4, OsResolveHost(device.ipdns));
            OsStrCopyToField(device.address, device.ipv4);
        }
        // Add the data that the driver has about the model. Above all, OsUsbFind::group is needed,
        // which says whether the device is a scanner or a flatbed accessory.
        for (const OsUsbFind& known : a_acceptedDevices) {
            if (OsIsSameDevice(known, device, OsSame::CONNECTION)) {
                COsDeviceList::Update(&device, &known);
                break;
            }
        }
        a_found->push_back(device);
    }
    return status;
}

// Returns true if a listed device can be the chosen scanner. Doesn't compare the serial numbers of
// USB scanners, because some processes list a wrong one.
static bool CanBeChosenScanner(const OsUsbFind& a_listed, const OsUsbFind& a_chosen)
{
    const bool isOnCable =
        a_listed.eosusbwire == OS_USBWIRE_USB || a_chosen.eosusbwire == OS_USBWIRE_USB;
    return OsIsSameDevice(a_chosen, a_listed, isOnCable ? OsSame::MODEL : OsSame::SCANNER) &&
           (a_listed.eosusbwire == a_chosen.eosusbwire ||
            COsCfg::GetLong(OS_CFGTAG_FORCE_ONLINE_IGNORE_WIRE, 0) != 0);
}

bool COsUsbProbePnpList::Online(OsUsbFind* a_device, COsFile* a_fileMonitor)
{
    char path[g_osPathSize] = "";
    if (a_fileMonitor != nullptr) {
        std::ignore =
            a_fileMonitor->MonitorGetInfo(nullptr, path, sizeof path, nullptr, nullptr, nullptr);
    }
    Devices listed;
    if (std::strstr(path, ".pnp.list") == nullptr) {
        // Milliseconds to wait before the list is read, because a scanner that changes its
        // connection may disappear from the list for a moment.
        constexpr int settled = 1000;
        COsTime::Sleep(settled, OS_SOURCE, __LINE__);
        std::ignore = GetDevicesOfOtherProcesses(&listed); // on failure, listed stays empty
    } else {
        std::ignore = OsAppendDevicesFromFile(path, 10'000, &listed);
    }
    OsUsbFind device = GetChosenScanner();
    const OsUsbFind* best = nullptr;
    for (const OsUsbFind& other : listed) {
        if (CanBeChosenScanner(other, device) &&
            (best == nullptr || OsIsBetterConnection(other.eosusbwire, best->eosusbwire))) {
            best = &other;
        }
    }
    if (best == nullptr) {
        return false;
    }
    if (std::strcmp(device.devicefilename, best->devicefilename) != 0) {
        OS_LOG_DEBUG("usbpnp>>> changing device: %s --> %s", device.devicefilename,
                     best->devicefilename);
    }
    COsDeviceList::Update(&device, best);
    if (a_device != nullptr) {
        *a_device = device;
    }
    return true;
}
