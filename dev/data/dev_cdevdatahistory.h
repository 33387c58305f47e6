// The history of a scanner's scans: a file to which a record is added after each scan.
//
// The file is a sequence of items. Each item is a character (DevHistoryItem), followed by its data.
// Numbers are little-endian.
//
// The items '0' to '4' come first. Later scans can change the data of '2' to '4', but not its
// length. The tables 'a' to 'e' come next. They describe how to read the records, and are written
// again when they change. Then there is a record for each scan, which starts with its times and
// ends with its settings.
//
// If you add an item, its data must start with its length in 32 bits, so that older readers can
// skip the item.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "db/model/db_types.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdatafolder.h"

enum DevHistoryItem : char {
    DEV_HISTORY_SERIALNUMBER = '0',
    DEV_HISTORY_MODEL = '1',
    DEV_HISTORY_LASTSETTINGS = '2', // position and length of the last settings that were written
    DEV_HISTORY_APPLICATIONS = '3', // the names of up to 6 applications
    DEV_HISTORY_LASTDRIVER = '4',   // version of the driver that wrote the last tables

    DEV_HISTORY_FORMAT = 'a',
    DEV_HISTORY_DRIVER = 'b',
    DEV_HISTORY_LOOKUP = 'c', // names and keywords of all settings
    // The format of each setting's values in the history (DevSettingAttributes).
    DEV_HISTORY_ATTRIBUTES = 'd',
    DEV_HISTORY_STATUSES = 'e', // the names of all statuses

    // The start time of the scan, followed by the last bytes of the end time: 1 byte for 'A', 2 for
    // 'B', up to 6 for 'F'. The omitted bytes are the same as in the start time.
    DEV_HISTORY_TIMES = 'A',
    DEV_HISTORY_APPLICATION = 'G',
    // 'H' to 'M': the application is the first to sixth name in DEV_HISTORY_APPLICATIONS.
    DEV_HISTORY_KNOWNAPPLICATION = 'H',
    DEV_HISTORY_IMAGES = 'N',     // 'N' to 'P': number of images in 1, 2 or 4 bytes
    DEV_HISTORY_SHEETS = 'Q',     // 'Q' to 'S': number of sheets in 1, 2 or 4 bytes
    DEV_HISTORY_MULTIFEEDS = 'T', // 'T' to 'V': number of multifeeds in 1, 2 or 4 bytes
    DEV_HISTORY_USER = 'y',
    DEV_HISTORY_STATUS = 'W',
    DEV_HISTORY_SETTINGS = 'X',     // 'X' to 'Z': length in 1, 2 or 4 bytes, and the settings
    DEV_HISTORY_SAMESETTINGS = 'z', // the scan had the last settings that were written ('2')
};

inline constexpr size_t g_devHistoryNameBytes = 32; // bytes for each name at the start of the file
inline constexpr size_t g_devHistoryApplicationCount = 6;
inline constexpr std::array<size_t, 3> g_devHistoryCountBytes = {1, 2, 4};

// A UTC time: year since 1900, month (1 to 12), day, hour, minute and second.
using DevHistoryTime = std::array<uint8_t, 6>;

// Describes how the values of each setting are written to the history of scans, indexed by the
// setting's id. 0 means that the setting is never written.
//
// The two lowest bits (g_devAttributeContainer) are the setting's EDBCONTAINERTYPE. The constants
// below describe the other bits.
using DevSettingAttributes = std::array<uint8_t, 512>;
inline constexpr uint8_t g_devAttributeContainer = 3;
inline constexpr uint8_t g_devAttributeByte = 8;       // a range whose values fit into a byte
inline constexpr uint8_t g_devAttributeCameras = 0xF0; // a bit for each camera that has the setting
constexpr uint8_t DevGetHistoryBitOfCamera(int a_bin)
{
    return static_cast<uint8_t>(1U << (a_bin + 2));
}
inline constexpr std::array<int, 4> g_devHistoryBins = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                                        DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

// In the history of scans, the settings of a scan start with a byte that contains the flags
// g_devSettingsSidesEqual and g_devSettingsRules. The sorting rules follow, then the id and the
// values of each setting.
//
// An id of 255 or more is written as two bytes: 255, and the id minus 255.

inline constexpr uint8_t g_devSettingsSidesEqual = 1; // front and rear have the same settings
inline constexpr uint8_t g_devSettingsRules = 2;      // there are sorting rules
inline constexpr uint8_t g_devSettingsLongId = 255;   // first byte of a long id
inline constexpr uint8_t g_devSettingsAllBins = 0x80; // added to a value that all four cameras have

// The settings with which a scan was made, in the format in which DevAddHistoryRecord writes them
// to the history of scans.
struct DevScanSettings {
    explicit DevScanSettings(CDatabase& a_database); // copies the current settings
    DevSettingAttributes attributes = {};
    std::string block; // the flags, sorting rules and settings
};

// Adds a record about a scan to the history of the scanner's scans. If the process is killed during
// this call, the next call removes the incomplete record.
EOSSTS DevAddHistoryRecord(const DevDataFolderLock& a_folder, const DevScannerNames& a_scanner,
                           const DevScanResult& a_result, const DevScanSettings& a_settings);

// Writes an XML report of the scans in the history a_historyPath to the file a_reportPath. If
// a_after isn't null, the report starts with the first scan that began later.
//
// If a_historyPath is empty, or there are no scans to report, writes an empty report and returns
// OS_STS_NOTAVAILABLE.
EOSSTS DevWriteHistoryReport(const std::string& a_historyPath, const std::string& a_reportPath,
                             const OsTimeRecord* a_after);
