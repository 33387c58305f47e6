// COsUsbProbeLegacy: searches for USB scanners without the scanner service.

#pragma once

#include <map>

#include "os/device/os_usbprobevariant.h"
#include "os/usb/os_usbdescriptors.h"

class COsUsbProbeLegacy final : public OsUsbProbeBase {
public:
    // If a_usb is null, only simulated scanners can be found. Otherwise a_usb must outlive this
    // object.
    explicit COsUsbProbeLegacy(const COpenUsb* a_usb) : m_usb(a_usb) {}
    // Not needed, because OpenUSB reports when a scanner is connected or disconnected.
    bool Online(OsUsbFind*, COsFile*) override { return false; }

private:
    EOSSTS Load(const char* a_deviceListXml, Devices* a_devices) override;
    EOSSTS Search(const Devices& a_acceptedDevices, Devices* a_found) override;
    void Add(openusb_devid_t a_devid, const Devices& a_acceptedDevices, Devices* a_found);
    bool IsSerialNumberInRange(const OsUsbFind& a_model, openusb_devid_t a_devid) const;

    const COpenUsb* m_usb;
    // The USB devices of the found scanners. The records of these scanners contain pointers to the
    // elements of this map.
    std::map<openusb_devid_t, OsUsbInfo> m_infos;
};
