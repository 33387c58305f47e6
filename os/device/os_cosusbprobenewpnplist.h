// COsUsbProbeNewPnpList: finds scanners in the device list that the scanner service writes for this
// driver's model.

#pragma once

#include "os/device/os_usbprobevariant.h"

class COsUsbProbeNewPnpList final : public OsUsbProbeBase {
public:
    // a_listPath is the path of the list that the scanner service writes.
    explicit COsUsbProbeNewPnpList(std::string a_listPath) : m_listPath(std::move(a_listPath)) {}
    bool Online(OsUsbFind* a_device, COsFile* a_fileMonitor) override;

private:
    EOSSTS Load(const char* a_deviceListXml, Devices* a_devices) override;
    EOSSTS Search(const Devices& a_acceptedDevices, Devices* a_found) override;

    const std::string m_listPath;
};
