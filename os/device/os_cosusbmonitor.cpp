#include "os/device/os_cosusbmonitor.h"

#include "os/device/os_usbpresent.h"

EOSSTS COsUsbMonitor::MonitorStart(OsDeviceListener a_listener)
{
    m_listener = std::move(a_listener);
    if (!m_udevadm.MonitorStart(OS_USBWIRE_USB, &m_cache, m_listener)) {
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
        if (m_cache.Change(device, [](OsUsbFind& a_cached) { a_cached.found = true; })) {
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
    m_cache.DeviceFoundRemoveIfNotFound(m_listener);
    std::ignore = COsDeviceList::UpdateFile("usb.list", &m_cache); // it says what fails
    for (const OsUsbFind& device : added) {
        if (m_listener) {
            m_listener(device);
        }
    }
}
