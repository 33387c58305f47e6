// Windows and their cameras.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbtable.h"
#include "db/core/db_values.h"
#include "os/base/os_coslog.h"

static constexpr int s_cameras = DB_BIN_LAST - DB_BIN_BITONAL_FRONT; // of each window
static constexpr int s_windowBins = g_dbWindows * s_cameras;

// Whoever has no camera or no window gets the base window's first camera; only the last window
// has none to give.
EDBID_WINDOWBIN CDatabase::ComposeWindowBin(int a_window, int a_bin)
{
    constexpr auto none = static_cast<EDBID_WINDOWBIN>(-1);
    if (a_window == g_dbWindows || (a_bin == DB_BIN_LAST && a_window < g_dbWindows - 1)) {
        return DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00;
    }
    return a_window < 0 || a_window > g_dbWindows || !DbIsCameraBin(a_bin)
               ? none
               : static_cast<EDBID_WINDOWBIN>(a_window * s_cameras + a_bin - DB_BIN_BITONAL_FRONT);
}

void CDatabase::DecomposeWindowBin(int a_windowBin, EDBID_WINDOW* a_window, EDBBIN* a_bin)
{
    const bool isOne = a_windowBin >= 0 && a_windowBin < s_windowBins;
    *a_window = static_cast<EDBID_WINDOW>(isOne ? a_windowBin / s_cameras : g_dbWindows);
    *a_bin = isOne ? GetBinFromWindowBin(a_windowBin) : DB_BIN_LAST;
}

EDBBIN CDatabase::GetBinFromWindowBin(int a_windowBin)
{
    if (a_windowBin < 0 || a_windowBin >= s_windowBins) {
        OS_LOG_SEVERE("bad a_edbidwindowbin...");
        return DB_BIN_SEARCH;
    }
    return static_cast<EDBBIN>(DB_BIN_BITONAL_FRONT + a_windowBin % s_cameras);
}

static int ReadCurrent(EDBID a_id)
{
    const OsGuard guard(g_dbLock);
    return CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE).GetCurrentLong();
}

EDBID_WINDOW CDatabase::GetWindow() { return static_cast<EDBID_WINDOW>(ReadCurrent(DB_ID_WINDOW)); }

EDBID_WINDOW CDatabase::GetWindow(const CDbDatum* a_datum)
{
    return a_datum == nullptr ? GetWindow() : a_datum->GetWindow();
}

EDBID_WINDOWBIN CDatabase::GetWindowBin()
{
    return static_cast<EDBID_WINDOWBIN>(ReadCurrent(DB_ID_WINDOWBIN));
}

static bool IsPlace(int a_window, int a_bin, int a_id)
{
    const char* const fault = a_window < 0 || a_window >= g_dbWindows          ? "edbidwindow"
                              : a_bin < DB_BIN_MACHINE || a_bin >= DB_BIN_LAST ? "edbbin"
                              : !DbIsId(a_id)                                  ? "edbid"
                                                                               : nullptr;
    if (fault != nullptr) {
        OS_LOG_ERROR("Bad a_%s...%d %d %d", fault, a_window, a_bin, a_id);
    }
    return fault == nullptr;
}

CDbDatum* CDatabase::FindInWindowBin(int a_windowBin, int a_id)
{
    EDBID_WINDOW window = {};
    EDBBIN camera = {};
    DecomposeWindowBin(a_windowBin, &window, &camera);
    if (!IsPlace(window, camera, a_id)) {
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    for (const EDBBIN bin : {camera, DB_BIN_MACHINE}) {
        CDbDatum* const datum = CDbDatum::DbDatumFind(window, a_id, bin);
        if (datum != nullptr && datum->IsSupported()) {
            return datum;
        }
    }
    OS_LOG(OS_LOGFLAG_FIND, "edbid not found...%d windowbin:%d", a_id, a_windowBin);
    return nullptr;
}

CDbDatum* CDatabase::FindInWindowBin(int a_window, int a_bin, int a_id)
{
    return IsPlace(a_window, a_bin, a_id) ? &CDbDatum::DbDatumFindQuick(a_window, a_id, a_bin)
                                          : nullptr;
}

EDBSTS CDatabase::SetWindow(int a_window)
{
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDatabase::SetWindow(%d)", a_window);
    const OsGuard guard(g_dbLock);
    CDbDatum& window = CDbDatum::DbDatumFindQuick(0, DB_ID_WINDOW, DB_BIN_MACHINE);
    const EDBSTS status = window.Validate(window.GetWindow(), a_window);
    return status == DB_STS_SUCCESS ? SetCurrentLong(&window, a_window) : status;
}

// Of a side with both images on, the one that the list of window-bins begins with counts.
EDBSTS CDatabase::SetCurrentWindowBin()
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const windowBin = Find(DB_ID_WINDOWBIN);
    if (windowBin == nullptr) {
        OS_LOG_SEVERE("a_hdbdatum is NULL for DB_ID_WINDOWBIN");
        return DB_STS_FAILED;
    }
    static constexpr EDBBIN bitonalFirst[] = {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT,
                                              DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR};
    static constexpr EDBBIN colorFirst[] = {DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_FRONT,
                                            DB_BIN_COLOR_REAR, DB_BIN_BITONAL_REAR};
    const bool isColorFirst = DbIsColorBin(GetBinFromWindowBin(EnumGetItem(windowBin, 0)));
    EDBBIN camera = DB_BIN_LAST;
    for (const EDBBIN bin : isColorFirst ? colorFirst : bitonalFirst) {
        if (camera == DB_BIN_LAST && GetCameraEnable(bin)) {
            camera = bin;
        }
    }
    return SetCurrentLong(windowBin, ComposeWindowBin(GetWindow(), camera));
}

int CDatabase::GetCameraIndex()
{
    const int camera = GetBinFromWindowBin(GetWindowBin());
    return DbIsCameraBin(camera) ? camera - DB_BIN_BITONAL_FRONT : 0;
}

bool CDatabase::GetCameraEnable(int a_bin)
{
    const OsGuard guard(g_dbLock);
    return DbIsCameraOn(GetWindow(), a_bin);
}

int CDatabase::GetNumCameraEnable()
{
    const OsGuard guard(g_dbLock);
    const bool isTwoSided = DbValue(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    int count = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        count += (isTwoSided || !DbIsRearBin(bin)) && GetCameraEnable(bin);
    }
    return count;
}

// What a window has of its own, or what the base window has in its place; null when the window
// shares it with the others, or the model lacks it.
static CDbDatum* Own(int a_window, int a_bin, int a_id)
{
    CDbDatum* const datum = g_dbTable.Get(a_window, a_id, a_bin);
    return datum != nullptr && datum->IsSupported() ? datum : nullptr;
}

static void StoreInCameras(int a_window, EDBID a_id, int a_value)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (CDbDatum* const datum = Own(a_window, bin, a_id)) {
            datum->SetCurrentLong(a_value);
        }
    }
}

// The later windows move down by one.
EDBSTS CDatabase::DeleteCurrentWindow(int a_windowBin)
{
    constexpr int last = g_dbWindows - 1;
    const OsGuard guard(g_dbLock);
    if (GetCurrentLongFromId(DB_ID_WINDOWBIN) != a_windowBin) {
        const EDBSTS status = SetCurrentLongFromId(DB_ID_WINDOWBIN, a_windowBin);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
    }
    bool hasWindows = false;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        hasWindows = hasWindows || DbIsCameraOn(1, bin);
    }
    if (!hasWindows) {
        return DB_STS_NOTMODIFIABLE;
    }
    const int current = GetWindow();
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool isInWindows = Own(0, bin, id) != nullptr && Own(1, bin, id) != nullptr;
            for (int window = current; isInWindows && window < last; ++window) {
                g_dbTable.Get(window, id, bin)
                    ->SetCurrentLong(g_dbTable.Get(window + 1, id, bin)->GetCurrentLong());
            }
        }
    }
    StoreInCameras(last, DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_FALSE);
    return current == 0 ? DB_STS_SUCCESS : SetWindow(current - 1);
}

void CDatabase::DeleteAllWindows()
{
    static constexpr struct {
        EDBID id;
        int value;
    } values[] = {
        {DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_FALSE},
        {DB_ID_IMAGESKEWANGLE, 0},
        {DB_ID_FRAMEXOFFSET, 0},
        {DB_ID_FRAMEYOFFSET, 0},
        {DB_ID_FRAMEWIDTH, 1200},
        {DB_ID_FRAMEHEIGHT, 1200},
    };
    const OsGuard guard(g_dbLock);
    for (int window = 1; window < g_dbWindows; ++window) {
        for (const auto& [id, value] : values) {
            StoreInCameras(window, id, value);
        }
    }
}

// Gives the last one that was there to store.
template <size_t Count>
static CDbDatum* StoreFrame(int a_window, int a_bin, const std::pair<EDBID, int> (&a_values)[Count])
{
    CDbDatum* last = nullptr;
    for (const auto& [id, value] : a_values) {
        if (CDbDatum* const datum = Own(a_window, a_bin, id)) {
            datum->SetCurrentLong(value);
            last = datum;
        }
    }
    return last;
}

void CDatabase::SetFrameAngle(int a_window, int a_bin, int a_x, int a_y, int a_width, int a_height,
                              int a_angle)
{
    const OsGuard guard(g_dbLock);
    FixCurrentAll(StoreFrame(a_window, a_bin,
                             {{DB_ID_FRAMEXOFFSET, a_x},
                              {DB_ID_FRAMEYOFFSET, a_y},
                              {DB_ID_FRAMEWIDTH, a_width},
                              {DB_ID_FRAMEHEIGHT, a_height},
                              {DB_ID_IMAGESKEWANGLE, a_angle}}));
}

void CDatabase::SetBarcodeSearchRegion(int a_window, int a_bin, int a_x, int a_y, int a_width,
                                       int a_height)
{
    const OsGuard guard(g_dbLock);
    const std::pair<EDBID, int> values[] = {{DB_ID_BARCODESEARCHREGIONOFFSETX, a_x},
                                            {DB_ID_BARCODESEARCHREGIONOFFSETY, a_y},
                                            {DB_ID_BARCODESEARCHREGIONWIDTH, a_width},
                                            {DB_ID_BARCODESEARCHREGIONHEIGHT, a_height}};
    for (const auto& value : values) {
        FixCurrentAll(StoreFrame(a_window, a_bin, {value}));
    }
}
