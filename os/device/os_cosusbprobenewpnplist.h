// COsUsbProbeNewPnpList: finds scanners in the list that the scanner service writes for the clients
// of this model.

#pragma once

#include "os/device/os_usbprobevariant.h"

class COsUsbProbeNewPnpList final : public OsUsbProbeVariant {
public:
    // a_path is the path of the list that the scanner service writes.
    explicit COsUsbProbeNewPnpList(std::string a_path) : m_path(std::move(a_path)) {}
    bool Online(OsUsbFind* a_device, COsFile* a_watch) override;

private:
    EOSSTS Load(const char* a_deviceList, Devices* a_devices) override;
    EOSSTS Search(const Devices& a_registered, Devices* a_found) override;

    const std::string m_path;
};
