// CDatabase: windows and their cameras.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

// Returns a setting object of this window, or null if there is none or if the model doesn't support
// the setting. Windows 1 to 10 have no objects for settings that are the same in all windows.
static CDbDatum* FindSettingInWindow(int a_window, int a_bin, int a_id)
{
    CDbDatum* const datum = g_dbSettingTable.Get(a_window, a_id, a_bin);
    return datum != nullptr && datum->IsSupported() ? datum : nullptr;
}

EDBSTS CDatabase::SetWindow(int a_window)
{
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::SetWindow(%d)", a_window);
    const OsGuard guard(g_dbLock);
    CDbDatum& window = CDbDatum::DbDatumFindQuick(0, DB_ID_WINDOW, DB_BIN_MACHINE);
    const EDBSTS status = window.Validate(window.GetWindow(), a_window);
    return status == DB_STS_SUCCESS ? DbSetting(&window).Set(a_window) : status;
}

// Selects the first camera that is on. Searches the current window first, and in each window the
// front first. On each side, searches the color camera first if the list of the setting WINDOWBIN
// begins with a color camera, otherwise the bitonal camera.
EDBSTS CDatabase::SetCurrentWindowBin()
{
    const OsGuard guard(g_dbLock);
    const DbSetting windowBin = DbGetSetting(DB_ID_WINDOWBIN);
    if (!windowBin) {
        OS_LOG_SEVERE("a_hdbdatum is NULL for DB_ID_WINDOWBIN");
        return DB_STS_FAILED;
    }
    const bool isColorFirst =
        DbIsColorBin(DbGetBin(static_cast<const CDbEnum&>(*windowBin).GetCurrentItem(0)));
    const int found =
        DbFindCameraThatIsOn(isColorFirst ? DB_BIN_COLOR_FRONT : DB_BIN_BITONAL_FRONT);
    const EDBSTS status =
        windowBin.Set(found < 0 ? DbGetWindowBin(GetWindow(), DB_BIN_LAST) : found);
    // WINDOW doesn't always react to the new value of WINDOWBIN, so also set WINDOW.
    DbGetSetting(DB_ID_WINDOW)->StoreValue(DbGetWindow(windowBin.GetNumber()));
    return status;
}

// The cameras can't be turned on and off one after the other, because the last camera of a scanned
// side can't be turned off. So all values are stored before other settings react.
EDBSTS CDatabase::SetEnabledCameras(const std::set<int>& a_windowBins)
{
    const OsGuard guard(g_dbLock);
    const auto isShut = [](int a_windowBin) {
        return DbGetSetting(DB_ID_CAMERAENABLE, DbGetBin(a_windowBin), DbGetWindow(a_windowBin))
                   .GetAccess() == DB_ACCESS_DISABLED;
    };
    if (!a_windowBins.empty() && std::ranges::all_of(a_windowBins, isShut)) {
        return DB_STS_BADVALUE;
    }
    std::vector<CDbDatum*> changed;
    for (int windowBin = 0; windowBin <= DB_ID_WINDOWBIN_ENUM_REARCOLOR_10; ++windowBin) {
        CDbDatum* const camera =
            FindSettingInWindow(DbGetWindow(windowBin), DbGetBin(windowBin), DB_ID_CAMERAENABLE);
        const int value = a_windowBins.contains(windowBin) ? DB_ID_CAMERAENABLE_ENUM_TRUE
                                                           : DB_ID_CAMERAENABLE_ENUM_FALSE;
        if (camera != nullptr && camera->GetCurrentLong() != value) {
            camera->StoreValue(value);
            changed.push_back(camera);
        }
    }
    for (CDbDatum* const camera : changed) {
        g_dbSettingTable.FixCurrentAll(camera);
    }
    EDBSTS status = DB_STS_SUCCESS;
    if (!a_windowBins.empty() && !DbIsAnyCameraOn(GetWindow())) {
        status = SetWindow(DbGetWindow(*a_windowBins.begin()));
    }
    return status == DB_STS_SUCCESS ? SetCurrentWindowBin() : status;
}

bool CDatabase::GetCameraEnable(int a_bin)
{
    const OsGuard guard(g_dbLock);
    return DbIsCameraOn(GetWindow(), a_bin);
}

static void StoreForAllCameras(int a_window, EDBID a_id, int a_value)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (CDbDatum* const datum = FindSettingInWindow(a_window, bin, a_id)) {
            datum->StoreValue(a_value);
        }
    }
}

// If window 3 is deleted, window 4 becomes window 3, window 5 becomes window 4, and so on.
EDBSTS CDatabase::DeleteCurrentWindow(int a_windowBin)
{
    constexpr int last = g_dbWindows - 1;
    const OsGuard guard(g_dbLock);
    // The only window that delivers images can't be deleted. If no camera is on in window 1, no
    // window can be deleted.
    if (!DbIsAnyCameraOn(1) || !DbIsAnyOtherCameraOn(DbGetWindow(a_windowBin))) {
        return DB_STS_NOTMODIFIABLE;
    }
    if (DbGetSetting(DB_ID_WINDOWBIN).GetNumber() != a_windowBin) {
        const EDBSTS status = DbGetSetting(DB_ID_WINDOWBIN).Set(a_windowBin);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    const int current = GetWindow();
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool isInWindows = FindSettingInWindow(0, bin, id) != nullptr &&
                                     FindSettingInWindow(1, bin, id) != nullptr;
            for (int window = current; isInWindows && window < last; ++window) {
                g_dbSettingTable.Get(window, id, bin)
                    ->StoreValue(g_dbSettingTable.Get(window + 1, id, bin)->GetCurrentLong());
            }
        }
    }
    StoreForAllCameras(last, DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_FALSE);
    return current == 0 ? DB_STS_SUCCESS : SetWindow(current - 1);
}

// Stores a_values in the settings of a camera and a window. Skips settings that the model doesn't
// support. Returns the last setting that wasn't skipped, or null.
template <size_t Count>
static CDbDatum* StoreValuesAndGetLast(int a_window, int a_bin,
                                       const std::pair<EDBID, int> (&a_values)[Count])
{
    CDbDatum* last = nullptr;
    for (const auto& [id, value] : a_values) {
        if (CDbDatum* const datum = FindSettingInWindow(a_window, a_bin, id)) {
            datum->StoreValue(value);
            last = datum;
        }
    }
    return last;
}

void CDatabase::SetFrameAngle(int a_window, int a_bin, int a_x, int a_y, int a_width, int a_height,
                              int a_angle)
{
    const OsGuard guard(g_dbLock);
    g_dbSettingTable.FixCurrentAll(StoreValuesAndGetLast(a_window, a_bin,
                                                         {{DB_ID_FRAMEXOFFSET, a_x},
                                                          {DB_ID_FRAMEYOFFSET, a_y},
                                                          {DB_ID_FRAMEWIDTH, a_width},
                                                          {DB_ID_FRAMEHEIGHT, a_height},
                                                          {DB_ID_IMAGESKEWANGLE, a_angle}}));
}

// All windows of a camera have the same region, so the first argument isn't used.
void CDatabase::SetBarcodeSearchRegion(int, int a_bin, int a_x, int a_y, int a_width, int a_height)
{
    const OsGuard guard(g_dbLock);
    const std::pair<EDBID, int> values[] = {{DB_ID_BARCODESEARCHREGIONOFFSETX, a_x},
                                            {DB_ID_BARCODESEARCHREGIONOFFSETY, a_y},
                                            {DB_ID_BARCODESEARCHREGIONWIDTH, a_width},
                                            {DB_ID_BARCODESEARCHREGIONHEIGHT, a_height}};
    for (const auto& value : values) {
        g_dbSettingTable.FixCurrentAll(StoreValuesAndGetLast(0, a_bin, {value}));
    }
}
