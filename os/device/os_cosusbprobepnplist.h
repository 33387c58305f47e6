// COsUsbProbePnpList: finds scanners in pnp.list, in which other processes list them.

#pragma once

#include "os/device/os_cosusbpnplist.h"
#include "os/device/os_usbprobevariant.h"

class COsUsbProbePnpList final : public OsUsbProbeBase {
public:
    COsUsbProbePnpList();
    bool Online(OsUsbFind* a_device, COsFile* a_fileMonitor) override;

private:
    EOSSTS Load(const char* a_deviceListXml, Devices* a_devices) override;
    EOSSTS Search(const Devices& a_acceptedDevices, Devices* a_found) override;
    EOSSTS GetDevicesOfOtherProcesses(Devices* a_devices);

    OsMutex m_listLock; // several threads may search
    COsUsbPnpList m_list OS_GUARDED_BY(m_listLock);
    bool m_isOpen OS_GUARDED_BY(m_listLock) = false;
};
