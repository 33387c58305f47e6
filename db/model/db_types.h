// What the capability database and its callers say to each other in numbers, beside the
// capabilities' own (db_def.h).

#pragma once

#include "db_def.h"

// The result of an operation on a capability. Replies carry 0 as "success", 4 as "badvalue",
// 14 as "notavailable" and all others as "fail".
enum [[nodiscard]] EDBSTS : int{
    DB_STS_SUCCESS = 0, // also when there was nothing to do
    DB_STS_FAILED = 1,  // also: the model has no such capability
    DB_STS_TAKEN = 3,   // another process was faster: only files have it
    DB_STS_BADVALUE = 4,
    DB_STS_BADCONTAINER = 6, // a range was asked for its list, a text for its number
    DB_STS_BADARGUMENT = 13, DB_STS_NOTMODIFIABLE = 14,
};

// What somebody is doing, since rules and the device's callbacks look at it.
enum EDBSTATE : int {
    DB_STATE_DEVICEEXCHANGE = 1, // values come from the scanner: they aren't sent back to it
    DB_STATE_FIXCURRENT = 2,     // capabilities react to a change; only the database sets this
    DB_STATE_PROFILE = 3,        // built-in or saved values are loaded: read-only ones take them
    DB_STATE_COMMAND = 4,        // get, set, setmany or reset: unchanged values are stored, too
    DB_STATE_UI = 5,             // the same for a message of the settings window
    DB_STATE_FLATBEDSCAN = 6,    // the scan that is set up comes from the flatbed
    DB_STATE_DIAGNOSTICS = 7,
    DB_STATE_CONFIGONLY = 8, // a scan's set-up ends after the configuration
    DB_STATE_COLORLEARNING = 9,
    DB_STATE_UISET = 11,
    DB_STATE_ECDOLEARNING = 12,
    DB_STATE_PREVIEWRESCAN = 13,
    DB_STATE_UIREPORT = 14,
    DB_STATE_SETUP = 16, // the device is set up, or a set command ends
    DB_STATE_LAST = 17,
};

// Why a capability is in the sets of what changed; a bit set.
enum EDBNOTIFY : unsigned {
    DB_NOTIFY_VALUE = 1,
    DB_NOTIFY_ACCESS = 2,
    DB_NOTIFY_CONSTRAINT = 4, // its list or its limits
    DB_NOTIFY_PROFILES = 8,   // it differs from the profile
    DB_NOTIFY_SIDES = 16,     // front and rear differ
    DB_NOTIFY_IMAGES = 32,    // bitonal and color differ
    DB_NOTIFY_ALL = 255,
};

enum EDBCALLBACK : int {
    DB_CALLBACK_GETLONG = 1, // before a value is read
    DB_CALLBACK_GETSTRING = 2,
    DB_CALLBACK_SETLONG = 3, // after it was stored
    DB_CALLBACK_SETSTRING = 4,
    DB_CALLBACK_LOAD = 5, // when a capability wants its list from the device
    DB_CALLBACK_LAST = 6,
};

enum EDBSCANSOURCE : int {
    DB_SCANSOURCE_NONE = 1,
    DB_SCANSOURCE_ADF = 3,
    DB_SCANSOURCE_FLATBED = 4
};

inline constexpr int g_dbWindows = 11; // the base window and ten others

constexpr bool DbIsId(int a_id) { return a_id > DB_ID_UNDEFINED && a_id < DB_ID_LAST; }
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

// The first of these capabilities that stands in none of the lists. Where each has to stand in one,
// the build refuses another, and its message has the number.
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
