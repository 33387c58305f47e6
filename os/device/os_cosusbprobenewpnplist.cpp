#include "os/device/os_cosusbprobenewpnplist.h"

#include <cstring>

#include "os/base/os_costime.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_devicelistfile.h"

EOSSTS COsUsbProbeNewPnpList::Load(const char* a_deviceListXml, Devices* a_devices)
{
    return OsAppendDevicesFromXml(a_deviceListXml, a_devices);
}

// Searches the list of the scanner service for scanners that the driver accepts. If there are none,
// tries again for several seconds, because the service may still be starting.
EOSSTS COsUsbProbeNewPnpList::Search(const Devices& a_acceptedDevices, Devices* a_found)
{
    constexpr int tries = 10;
    constexpr int pause = 1000; // milliseconds
    COsDeviceList accepted;
    for (const OsUsbFind& device : a_acceptedDevices) {
        accepted.LinkCreate(&device);
    }
    for (int i = 0; i < tries; ++i) {
        if (i > 0) {
            COsTime::Sleep(pause, OS_SOURCE, __LINE__);
        }
        Devices listed;
        if (OsAppendDevicesFromFile(m_listPath, 10'000, &listed) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usbpnp>>> Load failed...");
        }
        for (const OsUsbFind& device : listed) {
            if (accepted.Find(device) && std::strcmp(device.group, "models") == 0) {
                a_found->push_back(device);
            }
        }
        if (!a_found->empty()) {
            return OS_STS_SUCCESS;
        }
    }
    OS_LOG_ERROR("usbpnp>>> failed to find a device in the 'models' group...");
    return OS_STS_NOTHING;
}

bool COsUsbProbeNewPnpList::Online(OsUsbFind* a_device, COsFile*)
{
    if (IsSimulation()) {
        return true;
    }
    Devices listed;
    if (OsAppendDevicesFromFile(m_listPath, 1000, &listed) != OS_STS_SUCCESS) {
        return false;
    }
    // Ignore other scanners of the same model.
    const OsUsbFind chosen = GetChosenScanner();
    std::erase_if(listed, [&chosen](const OsUsbFind& a_listed) {
        return !OsIsSameDevice(chosen, a_listed, OsSame::SCANNER);
    });
    if (!listed.empty() && a_device != nullptr) {
        *a_device = listed.front();
    }
    const bool isOnline = !listed.empty();
    SetFoundDevices(std::move(listed));
    return isOnline;
}
