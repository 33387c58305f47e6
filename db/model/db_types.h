// Statuses, states and other numbers that the database and its callers use. The numbers of the
// settings and their values are in db_def.h.

#pragma once

#include "db_def.h"

// The result of a database function. In replies to tasks, 0 becomes "success", 4 "badvalue", 14
// "notavailable", and all others "fail". The command <set> also replies "badvalue" for 13.
enum [[nodiscard]] EDBSTS : int{
    DB_STS_SUCCESS = 0,       // also if there was nothing to do
    DB_STS_FAILED = 1,        // also if the model doesn't support the setting
    DB_STS_ALREADYEXISTS = 3, // another process has created the file or replaced its folder
    DB_STS_BADVALUE = 4,
    DB_STS_BADCONTAINER = 6, // wrong type, such as the list of a number
    DB_STS_BADARGUMENT = 13,  DB_STS_NOTMODIFIABLE = 14,
};

// Operations that are in progress. These states influence the rules of the settings, and the
// callbacks that exchange values with the device. Some states belong to the calling thread, the
// others to the scanner (see CDbDatum::SetDbState).
enum EDBSTATE : int {
    DB_STATE_DEVICEEXCHANGE = 1, // values from the scanner or a reset; not sent to the scanner
    DB_STATE_FIXCURRENT = 2,     // settings react to a change; only set by the database
    DB_STATE_PROFILE = 3,        // a profile is being loaded, also into read-only settings
    DB_STATE_COMMAND = 4,        // a command is executed; unchanged values are stored, too
    DB_STATE_UI = 5,             // like COMMAND, for a message of the settings window
    DB_STATE_FLATBEDSCAN = 6,    // the scan uses the flatbed
    DB_STATE_DIAGNOSTICS = 7,    // the settings window has started diagnostic mode
    DB_STATE_CONFIGONLY = 8,     // the scan setup only contains the configuration
    DB_STATE_COLORLEARNING = 9,  // the driver learns which sheets count as color
    DB_STATE_UISET = 11,         // the settings window sets values
    DB_STATE_ECDOLEARNING = 12,  // the scanner learns a custom dropout color
    DB_STATE_PREVIEWRESCAN = 13, // a sheet is scanned again for the preview
    DB_STATE_UIREPORT = 14,      // the settings window reads values
    DB_STATE_SETUP = 16,         // the scan setup is sent, or a command sets values
    DB_STATE_LAST = 17,
};

// Kinds of changes to a setting, as bits.
enum EDBNOTIFY : unsigned {
    DB_NOTIFY_VALUE = 1,      // the value has changed
    DB_NOTIFY_ACCESS = 2,     // the access has changed
    DB_NOTIFY_CONSTRAINT = 4, // the list or the limits have changed
    DB_NOTIFY_PROFILES = 8,   // the setting differs from the profile
    DB_NOTIFY_SIDES = 16,     // the setting differs between sides or windows
    DB_NOTIFY_IMAGES = 32,    // the setting differs between image types or windows
    DB_NOTIFY_ALL = 255,
};

// The occasions for which a DbDeviceCallback can be registered.
enum EDBCALLBACK : int {
    DB_CALLBACK_GETLONG = 1,   // before a number is read
    DB_CALLBACK_GETSTRING = 2, // before a string is read
    DB_CALLBACK_SETLONG = 3,   // after a number was stored
    DB_CALLBACK_SETSTRING = 4, // after a string was stored
    DB_CALLBACK_LOAD = 5,      // when the list of values is needed
    DB_CALLBACK_LAST = 6,
};

// The device from which a scan gets its sheets.
enum EDBSCANSOURCE : int {
    DB_SCANSOURCE_NONE = 1,
    DB_SCANSOURCE_ADF = 3,
    DB_SCANSOURCE_FLATBED = 4
};

inline constexpr int g_dbWindows = 11; // window 0, which is the base window, and ten others

constexpr bool DbIsSettingId(int a_id) { return a_id > DB_ID_UNDEFINED && a_id < DB_ID_LAST; }
constexpr bool DbIsCameraBin(int a_bin)
{
    return a_bin >= DB_BIN_BITONAL_FRONT && a_bin <= DB_BIN_COLOR_REAR;
}
constexpr bool DbIsColorBin(int a_bin)
{
    return a_bin == DB_BIN_COLOR_FRONT || a_bin == DB_BIN_COLOR_REAR;
}
constexpr bool DbIsRearBin(int a_bin)
{
    return a_bin == DB_BIN_BITONAL_REAR || a_bin == DB_BIN_COLOR_REAR;
}

// Returns the first setting in a_ids that is in none of a_lists, or DB_ID_UNDEFINED if there is
// none. Use this function in a static_assert: the compiler's message then contains the number of
// the missing setting.
template <class Ids, class... Lists>
consteval EDBID DbFindUnlisted(const Ids& a_ids, const Lists&... a_lists)
{
    bool isListed[DB_ID_LAST] = {};
    const auto mark = [&](const auto& a_list) {
        for (const EDBID id : a_list) {
            isListed[id] = true;
        }
    };
    (mark(a_lists), ...);
    for (const EDBID id : a_ids) {
        if (!isListed[id]) {
            return id;
        }
    }
    return DB_ID_UNDEFINED;
}
