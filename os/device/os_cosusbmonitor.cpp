#include "os/device/os_cosusbmonitor.h"

#include "os/device/os_usbpresent.h"

EOSSTS COsUsbMonitor::MonitorStart(Callback a_callback, void* a_argument)
{
    m_callback = a_callback;
    m_argument = a_argument;
    if (!m_udevadm.MonitorStart(OS_USBWIRE_USB, &m_cache, a_callback, a_argument)) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

void COsUsbMonitor::UpdateCache(COsDeviceList* a_present)
{
    std::vector<OsUsbFind> present;
    for (const OsUsbFind& device : a_present->Walk()) {
        present.push_back(device);
    }
    std::vector<OsUsbFind> added;
    m_cache.DeviceFoundClearAll();
    for (OsUsbFind& device : present) {
        OsUsbFind* const cached = m_cache.FindAndLock(__func__, OS_SOURCE, __LINE__, &device);
        if (cached != nullptr) {
            cached->found = true;
        }
        m_cache.LinkUnlock();
        if (cached != nullptr) {
            continue;
        }
        OsIsKnownDevice(m_known, &device); // else there is nothing to add to it
        device.complete = true;
        device.found = true;
        device.pnp = OS_USBMONITORACTION_ADDED;
        OS_LOG_DEBUG("usbpnp>>> mdns add usb %04x/%04x rev=%04x sn=%s %s %s", device.vid,
                     device.pid, device.revision, device.usbserialnumber, device.devicefriendlyname,
                     device.devicefilename);
        if (m_cache.LinkCreate(&device)) {
            added.push_back(device);
        }
    }
    m_cache.DeviceFoundRemoveIfNotFound(m_callback, m_argument);
    std::ignore = COsDeviceList::UpdateFile("usb.list", &m_cache); // it says what fails
    for (OsUsbFind& device : added) {
        if (m_callback != nullptr) {
            m_callback(&device, m_argument);
        }
    }
}
