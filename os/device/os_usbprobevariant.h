// OsUsbProbeVariant: a driver's search for its scanner. It has the devices that the driver accepts,
// those that were found, and the one that was chosen; each kind looks in another place.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

class COpenUsb;
class COsFile;

// Records are handed out as copies, since a file monitor may start a search at any moment.
class OsUsbProbeVariant {
public:
    virtual ~OsUsbProbeVariant() = default;

    // The <devicelist> of what the driver accepts, and the settings with which the device will be
    // opened: they may ask for a simulated scanner.
    EOSSTS RegisterDevicesForProbe(const char* a_deviceList, const char* a_settings);
    virtual void SetOpenUsb(COpenUsb*) {}
    // OS_STS_NOTHING: there is no scanner, though there may be a flatbed.
    EOSSTS Probe();
    bool IsSimulation();
    // Fills the record, unless it is null, with what is known now. a_watch noticed a change.
    virtual bool Online(OsUsbFind* a_device, COsFile* a_watch) = 0;

    // All that was found; the first scanner comes as it was when it was chosen. False at the end.
    bool GetFirst(OsUsbFind* a_device);
    bool GetNext(OsUsbFind* a_device);
    // The same without a choice.
    bool GetFirstOnline(OsUsbFind* a_device) { return GetOnline(true, a_device); }
    bool GetNextOnline(OsUsbFind* a_device) { return GetOnline(false, a_device); }
    // The devices that the driver accepts.
    bool GetFirstFilter(OsUsbFind* a_device) { return GetFilter(true, a_device); }
    bool GetNextFilter(OsUsbFind* a_device) { return GetFilter(false, a_device); }

protected:
    using Devices = std::vector<OsUsbFind>;

    virtual EOSSTS Load(const char* a_deviceList, Devices* a_devices) = 0;
    // Runs without a lock.
    virtual EOSSTS Search(const Devices& a_registered, Devices* a_found) = 0;

    OsUsbFind Chosen();
    void SetFound(Devices a_found);

private:
    bool GetOnline(bool a_isFirst, OsUsbFind* a_device);
    bool GetFilter(bool a_isFirst, OsUsbFind* a_device);

    OsMutex m_lock;
    Devices m_registered OS_GUARDED_BY(m_lock);
    Devices m_found OS_GUARDED_BY(m_lock);
    OsUsbFind m_chosen OS_GUARDED_BY(m_lock) = {};
    size_t m_next OS_GUARDED_BY(m_lock) = 0; // of GetNext, as the next two
    size_t m_nextOnline OS_GUARDED_BY(m_lock) = 0;
    size_t m_nextFilter OS_GUARDED_BY(m_lock) = 0;
    bool m_isChosenNext OS_GUARDED_BY(m_lock) = false; // it wasn't handed out yet
    bool m_isSimulation OS_GUARDED_BY(m_lock) = false;
    std::string m_simulated OS_GUARDED_BY(m_lock); // the model, or "*"
};
