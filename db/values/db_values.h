// Functions that rules and the scan setup use frequently. Callers must hold the database lock,
// unless the function only uses DbGetSetting.

#pragma once

#include "db/values/db_bins.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_setting.h"

// Returns the value of a machine setting that is a string, or "" if the model doesn't support the
// setting. The string is valid until the setting changes.
inline const char* DbGetMachineText(int a_id)
{
    const CDbDatum& datum = CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE);
    return datum.IsSupported() ? datum.GetCurrentStringNoCallback() : "";
}

// Returns the value of a machine setting as a number, or 0 if the model doesn't support the
// setting. The device isn't called, so don't use this for settings whose value the device stores.
inline int DbGetMachineValue(int a_id)
{
    const CDbDatum* const datum = g_dbSettingTable.Get(0, a_id, DB_BIN_MACHINE);
    return datum != nullptr && datum->IsSupported() ? datum->GetCurrentLongNoCallback() : 0;
}

// Returns true if the camera a_bin is on in a_window. This is called very often, so it reads the
// table of setting objects directly.
inline bool DbIsCameraOn(int a_window, int a_bin)
{
    const CDbDatum* const camera = g_dbSettingTable.Get(a_window, DB_ID_CAMERAENABLE, a_bin);
    return camera != nullptr && camera->IsSupported() &&
           camera->GetCurrentLongNoCallback() == DB_ID_CAMERAENABLE_ENUM_TRUE;
}

// Returns true if the camera a_bin is on in a_window, and the paper source has this camera. A
// flatbed has no rear cameras.
inline bool DbIsCameraOnAndInPaperSource(int a_window, int a_bin)
{
    return DbIsCameraOn(a_window, a_bin) &&
           !(DbIsRearBin(a_bin) &&
             DbGetMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_FLATBED);
}

// Finds a camera that delivers images. Returns the camera and its window as a value of the setting
// WINDOWBIN, or -1 if there is none. Searches the current window first, and a_preferredCamera first
// in each window.
inline int DbFindCameraThatIsOn(EDBBIN a_preferredCamera)
{
    const int current = DbGetMachineValue(DB_ID_WINDOW);
    for (int place = -1; place < g_dbSettingTable.windowCount; ++place) {
        const int window = place < 0 ? current : place;
        for (const EDBBIN bin : DbGetCamerasStartingWith(a_preferredCamera)) {
            if (DbIsCameraOnAndInPaperSource(window, bin)) {
                return DbGetWindowBin(window, bin);
            }
        }
    }
    return -1;
}

// Returns true if a scan would still deliver images if the camera a_bin were turned off in
// a_window. If a_bin is omitted, all cameras of the window count as turned off.
inline bool DbIsAnyOtherCameraOn(int a_window, int a_bin = g_dbCurrentCameraOrWindow)
{
    for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool isLeft =
                window != a_window || (a_bin != g_dbCurrentCameraOrWindow && bin != a_bin);
            if (isLeft && DbIsCameraOnAndInPaperSource(window, bin)) {
                return true;
            }
        }
    }
    return false;
}

inline bool DbIsAnyCameraOn(int a_window)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (DbIsCameraOn(a_window, bin)) {
            return true;
        }
    }
    return false;
}

// Returns true if the window is used. Window 0 is always used. Windows 1 to 10 are only used if one
// of their cameras is on.
inline bool DbIsWindowUsed(int a_window) { return a_window == 0 || DbIsAnyCameraOn(a_window); }

// Returns true if the camera a_bin is on in any window from a_firstWindow on.
inline bool DbIsCameraOnInAnyWindow(int a_bin, int a_firstWindow = 0)
{
    for (int window = a_firstWindow; window < g_dbSettingTable.windowCount; ++window) {
        if (DbIsCameraOn(window, a_bin)) {
            return true;
        }
    }
    return false;
}

// Stores a_value for the setting and camera of a_setting in all windows from a_firstWindow on.
inline void DbStoreInAllWindows(const CDbDatum& a_setting, int a_value, int a_firstWindow = 0)
{
    for (int window = a_firstWindow; window < g_dbWindows; ++window) {
        if (CDbDatum* const own =
                g_dbSettingTable.Get(window, a_setting.GetId(), a_setting.GetBin())) {
            own->StoreValue(a_value);
        }
    }
}

// Returns true if color detection is on for the side of a_bin. The scanner then detects whether a
// page has color, normally to select the image type.
inline bool DbIsColorDetectionOn(int a_bin)
{
    return DbGetSetting(DB_ID_AUTOCOLORCONTENT, a_bin, 0).GetNumber() >
           DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
}

// Returns true if patch sheets switch between bitonal and color images.
inline bool DbIsPatchTogglingOn()
{
    const int mode = DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber();
    return mode > DB_ID_TOGGLEPATCH_ENUM_NONE && mode != DB_ID_TOGGLEPATCH_ENUM_DETECTONLY;
}

inline bool DbIsPreviewModeOn()
{
    return DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
}

// The window whose part of the scan setup is being written, or -1 at other times. Use
// DbGetScanSetupWindow to read it.
inline int g_dbScanSetupWindow OS_GUARDED_BY(g_dbLock) = -1;
// Returns the window whose part of the scan setup is being written. At other times, returns the
// current window.
inline int DbGetScanSetupWindow() OS_REQUIRES(g_dbLock)
{
    return g_dbScanSetupWindow < 0 ? DbGetSetting(DB_ID_WINDOW).GetNumber() : g_dbScanSetupWindow;
}
// While this object exists, DbGetScanSetupWindow returns the window a_window.
class DbScanSetupWindowScope {
public:
    explicit DbScanSetupWindowScope(int a_window) OS_REQUIRES(g_dbLock)
    {
        g_dbScanSetupWindow = a_window;
    }
    ~DbScanSetupWindowScope() OS_REQUIRES(g_dbLock) { g_dbScanSetupWindow = -1; }
    DbScanSetupWindowScope(const DbScanSetupWindowScope&) = delete;
    DbScanSetupWindowScope& operator=(const DbScanSetupWindowScope&) = delete;
};
