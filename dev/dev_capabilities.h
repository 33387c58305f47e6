// DevCapabilities: the settings whose values are stored in the scanner.

#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "db/values/db_cdbdatum.h"
#include "dev/dev_parts.h"
#include "dev/dev_types.h"

class CDevScan;

// Connects the database with the settings whose values are stored in the scanner, such as its
// serial number. When such a setting is read, its value is queried from the device. When the
// setting is changed, the new value is sent to the device.
class DevCapabilities {
public:
    DevCapabilities(const DevParts& a_parts, CDevScan& a_scan) : m_parts(a_parts), m_scan(a_scan) {}
    ~DevCapabilities();
    DevCapabilities(const DevCapabilities&) = delete;
    DevCapabilities& operator=(const DevCapabilities&) = delete;

    // Registers a callback with the database for each setting that is stored in the scanner. From
    // then on, the database reads these settings from the device and sends changes to it. Call this
    // as soon as the scanner's model is known. Further calls do nothing.
    void Register();
    // Returns the result of the last callback that read or changed the serial number,
    // magnification, image address, counters or paper source in the device. The settings window
    // uses this to detect that a new serial number couldn't be stored.
    EDEVSTS GetStatus() const { return m_status; }

    // Reads the document and sheet counters from the scanner, which counts by itself. Call this
    // after a scan, so that the next scan continues from these values.
    void ReadCounters();
    // Tries again to read the counters if ReadCounters has failed. Does nothing if the counters
    // have been set since then. Call this before a scan.
    void ReadMissingCounters();

    struct Row;

private:
    struct Link final : DbDevice {
        Link(DevCapabilities& a_owner, const Row& a_row) : owner(a_owner), row(a_row) {}
        void Exchange(CDbDatum& a_datum) override { owner.Exchange(row, a_datum); }

        DevCapabilities& owner;
        const Row& row;
    };

    void Exchange(const Row& a_row, CDbDatum& a_datum);
    bool IsAllowed(const Row& a_row) const;

    // Functions that the table of settings refers to. They exchange the value of a_datum with the
    // device a_part and return the device's status.
    EDEVSTS GetConfig(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS SetConfig(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS SetConfigOfBoth(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS GetMeter(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS SetMeter(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS GetSerialNumber(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS SetSerialNumber(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS GetFeederLoaded(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS SetDeviceOnline(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS RunDiagnostic(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    EDEVSTS GetEcdo(CDbDatum* a_datum, EDBID_FIRMWARE a_part);

    const DevParts m_parts;
    CDevScan& m_scan;
    std::vector<Link> m_links; // the callbacks that are registered with the database
    std::atomic<EDEVSTS> m_status = DEV_STS_SUCCESS;
    // The values that the counters had in the database when ReadCounters failed to read them from
    // the scanner, otherwise empty. If the database contains other values later, the counters were
    // set since then, and ReadMissingCounters doesn't replace them.
    std::optional<std::array<int, 2>> m_missing;
};
