// The cameras of a scanner: their relations to each other, and the numbers that identify a camera
// in a window.

#include "db/values/db_bins.h"

#include "os/base/os_coslog.h"

// Returns the replacement for a_bin. a_bins contains the replacements for the four cameras. If
// a_bin isn't a camera, returns a_bin.
static EDBBIN MapCamera(EDBBIN a_bin, const EDBBIN (&a_bins)[4])
{
    if (DbIsCameraBin(a_bin)) {
        return a_bins[a_bin - DB_BIN_BITONAL_FRONT];
    }
    if (a_bin != DB_BIN_SEARCH && a_bin != DB_BIN_MACHINE) {
        OS_LOG_ERROR("Unrecognized bin...%d", a_bin);
    }
    return a_bin;
}

EDBBIN DbGetCameraOnOtherSide(EDBBIN a_bin)
{
    return MapCamera(
        a_bin, {DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT});
}

EDBBIN DbGetCameraForOtherImageType(EDBBIN a_bin)
{
    return MapCamera(
        a_bin, {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR});
}

EDBBIN DbGetCameraForOtherTypeAndSide(EDBBIN a_bin)
{
    return MapCamera(
        a_bin, {DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT});
}

std::array<EDBBIN, 4> DbGetCamerasStartingWith(EDBBIN a_first)
{
    return {a_first, DbGetCameraForOtherImageType(a_first), DbGetCameraOnOtherSide(a_first),
            DbGetCameraForOtherTypeAndSide(a_first)};
}

static constexpr int s_cameras = DB_BIN_LAST - DB_BIN_BITONAL_FRONT; // cameras in each window
static constexpr int s_windowBins = g_dbWindows * s_cameras;

EDBID_WINDOWBIN DbGetWindowBin(int a_window, int a_bin)
{
    constexpr auto none = static_cast<EDBID_WINDOWBIN>(-1);
    if (a_window == g_dbWindows || (a_bin == DB_BIN_LAST && a_window < g_dbWindows - 1)) {
        return DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00;
    }
    return a_window < 0 || a_window > g_dbWindows || !DbIsCameraBin(a_bin)
               ? none
               : static_cast<EDBID_WINDOWBIN>(a_window * s_cameras + a_bin - DB_BIN_BITONAL_FRONT);
}

EDBBIN DbGetBin(int a_windowBin)
{
    if (a_windowBin < 0 || a_windowBin >= s_windowBins) {
        OS_LOG_SEVERE("bad a_edbidwindowbin...");
        return DB_BIN_SEARCH;
    }
    return static_cast<EDBBIN>(DB_BIN_BITONAL_FRONT + a_windowBin % s_cameras);
}

EDBID_WINDOW DbGetWindow(int a_windowBin)
{
    const bool isOne = a_windowBin >= 0 && a_windowBin < s_windowBins;
    return static_cast<EDBID_WINDOW>(isOne ? a_windowBin / s_cameras : g_dbWindows);
}
