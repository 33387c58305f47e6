// OsUsbProbeBase: searches for the scanner of a driver. It stores the devices that the driver
// accepts, the devices that were found, and the scanner that was chosen. Each derived class
// searches in a different place.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

class COpenUsb;
class COsFile;

// Searches for the scanner of a driver. The functions return copies of the device records, because
// a search on another thread may replace the records at any time.
class OsUsbProbeBase {
public:
    virtual ~OsUsbProbeBase() = default;

    // Sets the devices that the driver accepts, as a <devicelist>. a_settingsXml can request a
    // simulated scanner.
    EOSSTS RegisterDevicesForProbe(const char* a_deviceListXml, const char* a_settingsXml);
    virtual void SetOpenUsb(COpenUsb*) {}
    // Searches for devices and chooses a scanner. Returns OS_STS_NOTHING if no scanner was found,
    // even if a flatbed accessory was found.
    EOSSTS Probe();
    bool IsSimulation();
    // Returns true if the chosen scanner is connected. *a_device receives its current record;
    // a_device may be null. a_fileMonitor is the file monitor that has reported a change of a
    // device list, or null.
    virtual bool Online(OsUsbFind* a_device, COsFile* a_fileMonitor) = 0;

    // *a_device receives the record of the first device that Probe() has found. Returns false if no
    // device was found.
    bool GetFirst(OsUsbFind* a_device);
    // Like GetFirst, but copies the next record. Returns false after the last one.
    bool GetNext(OsUsbFind* a_device);
    // Like GetFirst, but if Online() has updated the record, *a_device receives the updated record.
    bool GetFirstOnline(OsUsbFind* a_device) { return GetNextFoundDevice(true, a_device); }
    // Like GetFirstOnline, but copies the next record. Returns false after the last one.
    bool GetNextOnline(OsUsbFind* a_device) { return GetNextFoundDevice(false, a_device); }
    // *a_device receives the first device in the <devicelist> that was passed to
    // RegisterDevicesForProbe. Returns false if this list is empty.
    bool GetFirstFilter(OsUsbFind* a_device) { return GetNextAcceptedDevice(true, a_device); }
    // Like GetFirstFilter, but copies the next record. Returns false after the last one.
    bool GetNextFilter(OsUsbFind* a_device) { return GetNextAcceptedDevice(false, a_device); }

protected:
    using Devices = std::vector<OsUsbFind>;

    // Reads the records of a <devicelist>.
    virtual EOSSTS Load(const char* a_deviceListXml, Devices* a_devices) = 0;
    // Searches for connected devices and adds their records to *a_found. a_acceptedDevices
    // describes the devices to search for. m_lock isn't held during the call.
    virtual EOSSTS Search(const Devices& a_acceptedDevices, Devices* a_found) = 0;

    OsUsbFind GetChosenScanner(); // returns a copy of the chosen scanner's record
    void SetFoundDevices(Devices a_found);

private:
    bool GetNextFoundDevice(bool a_fromStart, OsUsbFind* a_device);
    bool GetNextAcceptedDevice(bool a_fromStart, OsUsbFind* a_device);

    OsMutex m_lock;
    Devices m_acceptedDevices OS_GUARDED_BY(m_lock);
    Devices m_foundDevices OS_GUARDED_BY(m_lock);
    OsUsbFind m_chosenScanner OS_GUARDED_BY(m_lock) = {};
    size_t m_next OS_GUARDED_BY(m_lock) = 0;       // index of the record that GetNext returns next
    size_t m_nextOnline OS_GUARDED_BY(m_lock) = 0; // the same for GetNextOnline
    size_t m_nextAccepted OS_GUARDED_BY(m_lock) = 0; // the same for GetNextFilter
    // If true, GetNext returns m_chosenScanner instead of the next scanner in m_foundDevices.
    bool m_isChosenPending OS_GUARDED_BY(m_lock) = false;
    bool m_isSimulation OS_GUARDED_BY(m_lock) = false;
    std::string m_simulatedModel OS_GUARDED_BY(m_lock); // the model, or "*" for any
};
