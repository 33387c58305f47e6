// DevScannerSettings: the settings whose values are stored in the scanner.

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

// Exchanges the values of settings that are stored in the scanner, such as its serial number,
// between the database and the device.
class DevScannerSettings {
public:
    DevScannerSettings(const DevSessionParts& a_parts, CDevScan& a_scan)
        : m_parts(a_parts), m_scan(a_scan)
    {
    }
    ~DevScannerSettings();
    DevScannerSettings(const DevScannerSettings&) = delete;
    DevScannerSettings& operator=(const DevScannerSettings&) = delete;

    // Lets the database read settings from the device and send them to it. Call this as soon as the
    // scanner's model is known. Further calls do nothing.
    void RegisterSettingCallbacks();
    // Returns the status of the last attempt to read a setting from the device or to send it to the
    // device. Only considers settings with ExchangeRule::isStatusStored, such as the serial number.
    EDEVSTS GetStatus() const { return m_status; }

    // Reads the scanner's document and sheet counters into the database. Call this after a scan, so
    // that the next scan continues from these numbers.
    void ReadSheetCounters();
    // Tries again to read the counters if ReadSheetCounters has failed. Does nothing if the
    // counters have been set since then. Call this before a scan.
    void RetryReadSheetCounters();

    struct ExchangeRule;

private:
    struct SettingCallback final : DbDeviceCallback {
        SettingCallback(DevScannerSettings& a_owner, const ExchangeRule& a_rule)
            : owner(a_owner), row(a_rule)
        {
        }
        void Exchange(CDbDatum& a_setting) override { owner.ReadOrSendSetting(row, a_setting); }

        DevScannerSettings& owner;
        const ExchangeRule& row;
    };

    void ReadOrSendSetting(const ExchangeRule& a_rule, CDbDatum& a_setting);
    bool CanReadOrSendSetting(const ExchangeRule& a_rule) const;

    // ---- The functions in the table ExchangeRule::ms_rules. Most of them read the value of
    // a_setting from the device a_device or send the value to it.

    EDEVSTS GetConfig(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS SetConfig(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS SendSettingToAllDevices(CDbDatum* a_setting, EDBID_FIRMWARE);
    EDEVSTS GetMeter(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS SetMeter(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS GetSerialNumber(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS SetSerialNumber(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS GetFeederLoaded(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS ShowOrClearOfflineMessage(CDbDatum* a_onlineSetting, EDBID_FIRMWARE);
    EDEVSTS RunDiagnostic(CDbDatum* a_setting, EDBID_FIRMWARE a_device);
    EDEVSTS GetEcdo(CDbDatum* a_setting, EDBID_FIRMWARE a_device);

    const DevSessionParts m_parts;
    CDevScan& m_scan;
    std::vector<SettingCallback> m_callbacks; // the callbacks that are registered with the database
    std::atomic<EDEVSTS> m_status = DEV_STS_SUCCESS;
    // Set if the document and sheet counters couldn't be read from the scanner. Contains the values
    // that the database had at that time. RetryReadSheetCounters does nothing if the database has
    // other values now.
    std::optional<std::array<int, 2>> m_countersAtFailure;
};
