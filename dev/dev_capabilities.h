// Capabilities that are windows onto the scanner: reading one asks the device, and writing one
// makes it act.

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

class DevCapabilities {
public:
    DevCapabilities(const DevParts& a_parts, CDevScan& a_scan) : m_parts(a_parts), m_scan(a_scan) {}
    ~DevCapabilities();
    DevCapabilities(const DevCapabilities&) = delete;
    DevCapabilities& operator=(const DevCapabilities&) = delete;

    void Register();                               // once the model is known
    EDEVSTS GetStatus() const { return m_status; } // of the last one that the device was told

    // The scanner counts documents by itself: the next scan goes on where it stands. What it
    // doesn't tell is asked again before that scan, unless somebody has set it since.
    void ReadCounters();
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

    // What a row does; the status is the device's.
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
    std::vector<Link> m_links; // whom the database calls
    std::atomic<EDEVSTS> m_status = DEV_STS_SUCCESS;
    std::optional<std::array<int, 2>> m_missing; // what the counters are until it has told them
};
