// The history of a scanner's scans: a file that only grows, and tells its readers how to read it.
//
// It is a row of items, each a letter and what belongs to it; numbers are little-endian. First
// come '0' to '4', whose places are fixed and which later scans write again. Tables follow, 'a' to
// 'e', and again whenever they change; then a record for each scan, which begins with its times and
// ends with its settings. Whoever meets an unknown letter finds a length of 32 bits behind it.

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
    DEV_HISTORY_LASTSETTINGS = '2', // where those of the last scan that differed lie
    DEV_HISTORY_APPLICATIONS = '3',
    DEV_HISTORY_LASTDRIVER = '4',

    DEV_HISTORY_FORMAT = 'a',
    DEV_HISTORY_DRIVER = 'b',
    DEV_HISTORY_LOOKUP = 'c',     // the words for settings
    DEV_HISTORY_ATTRIBUTES = 'd', // how each is written
    DEV_HISTORY_STATUSES = 'e',

    DEV_HISTORY_TIMES = 'A', // and five more letters: of the end follow one to six bytes
    DEV_HISTORY_APPLICATION = 'G',
    DEV_HISTORY_KNOWNAPPLICATION = 'H', // and five more letters, one for each place in the table
    DEV_HISTORY_IMAGES = 'N',           // and two more letters: in one, two or four bytes
    DEV_HISTORY_SHEETS = 'Q',           // the same
    DEV_HISTORY_MULTIFEEDS = 'T',       // the same
    DEV_HISTORY_USER = 'y',
    DEV_HISTORY_STATUS = 'W',
    DEV_HISTORY_SETTINGS = 'X', // the same, for their length
    DEV_HISTORY_SAMESETTINGS = 'z',
};

inline constexpr size_t g_devHistoryName = 32; // the room for each name at the start
inline constexpr size_t g_devHistoryApplications = 6;
inline constexpr std::array<size_t, 3> g_devHistoryWidths = {1, 2, 4};

// Year since 1900, month, day, hour, minute and second.
using DevHistoryTime = std::array<uint8_t, 6>;

// How the values of each capability are written, by its id; 0 where they aren't. The two lowest
// bits are the EDBCONTAINERTYPE.
using DevAttributes = std::array<uint8_t, 512>;
inline constexpr uint8_t g_devAttributeContainer = 3;
inline constexpr uint8_t g_devAttributeByte = 8; // a range whose values fit into a byte
inline constexpr uint8_t g_devAttributeCameras = 0xF0;
constexpr uint8_t DevAttributeOf(int a_bin) { return static_cast<uint8_t>(1U << (a_bin + 2)); }
inline constexpr std::array<int, 4> g_devHistoryBins = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                                        DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

// Settings begin with these flags; then come the sorting rules, and each capability's id and
// values. An id from 255 on has a second byte.
inline constexpr uint8_t g_devSettingsOneSide = 1; // the rear cameras have what the front ones have
inline constexpr uint8_t g_devSettingsRules = 2;
inline constexpr uint8_t g_devSettingsLongId = 255;
inline constexpr uint8_t g_devSettingsAllBins = 0x80; // with a value: all four cameras have it

struct DevScanSettings {
    explicit DevScanSettings(CDatabase& a_database); // as they are now
    DevAttributes attributes = {};
    std::string block;
};

// Adds a record. A writer that is killed leaves what the next one cuts off.
EOSSTS DevWriteHistory(const DevDataFolder& a_folder, const DevDataScanner& a_scanner,
                       const DevScanOutcome& a_scan, const DevScanSettings& a_settings);

// Writes a report of the scans that began after that time, or of all. OS_STS_NOTAVAILABLE: there is
// none, and the report is empty. Without a history there is none either.
EOSSTS DevReadHistory(const std::string& a_history, const std::string& a_report,
                      const OsTimeRecord* a_after);
