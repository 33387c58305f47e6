// What rules and set-up documents ask again and again. They hold the database's lock.

#pragma once

#include "db/values/db_bins.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_setting.h"

// A text of the machine, or ""; it holds until somebody changes it.
inline const char* DbText(int a_id)
{
    const CDbDatum& datum = CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE);
    return datum.IsSupported() ? datum.GetCurrentStringNoCallback() : "";
}

// A number of the machine that no device knows better, or 0.
inline int DbNumber(int a_id)
{
    const CDbDatum* const datum = g_dbTable.Get(0, a_id, DB_BIN_MACHINE);
    return datum != nullptr && datum->IsSupported() ? datum->GetCurrentLongNoCallback() : 0;
}

// Many changes lead here, so it looks only at the table.
inline bool DbIsCameraOn(int a_window, int a_bin)
{
    const CDbDatum* const camera = g_dbTable.Get(a_window, DB_ID_CAMERAENABLE, a_bin);
    return camera != nullptr && camera->IsSupported() &&
           camera->GetCurrentLongNoCallback() == DB_ID_CAMERAENABLE_ENUM_TRUE;
}

// And the source has it: a flatbed has no rear.
inline bool DbIsCameraUsed(int a_window, int a_bin)
{
    return DbIsCameraOn(a_window, a_bin) &&
           !(DbIsRearBin(a_bin) && DbNumber(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_FLATBED);
}

// That camera, or what stands in for it: in the current window, or else in any. As a window-bin;
// -1: no image comes.
inline int DbFindCamera(EDBBIN a_wanted)
{
    const int current = DbNumber(DB_ID_WINDOW);
    for (int place = -1; place < g_dbTable.windowCount; ++place) {
        const int window = place < 0 ? current : place;
        for (const EDBBIN bin : DbCamerasFrom(a_wanted)) {
            if (DbIsCameraUsed(window, bin)) {
                return DbWindowBin(window, bin);
            }
        }
    }
    return -1;
}

// Whether images come without that camera, or without that whole window.
inline bool DbHasImagesWithout(int a_window, int a_bin = g_dbCurrent)
{
    for (int window = 0; window < g_dbTable.windowCount; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool isLeft = window != a_window || (a_bin != g_dbCurrent && bin != a_bin);
            if (isLeft && DbIsCameraUsed(window, bin)) {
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

// Windows 1 to 10 hold values even if nobody has made them: those don't count.
inline bool DbIsWindowUsed(int a_window) { return a_window == 0 || DbIsAnyCameraOn(a_window); }

// In any window, or any from that one on.
inline bool DbIsCameraOnAnywhere(int a_bin, int a_firstWindow = 0)
{
    for (int window = a_firstWindow; window < g_dbTable.windowCount; ++window) {
        if (DbIsCameraOn(window, a_bin)) {
            return true;
        }
    }
    return false;
}

// In the base window, or from that one on, and in all others.
inline void DbPutInWindows(const CDbDatum& a_datum, int a_value, int a_firstWindow = 0)
{
    for (int window = a_firstWindow; window < g_dbWindows; ++window) {
        if (CDbDatum* const own = g_dbTable.Get(window, a_datum.GetId(), a_datum.GetBin())) {
            own->Put(a_value);
        }
    }
}

// Whether a camera may bring the other image of its side when a page has color, or hasn't.
inline bool DbIsAutoColor(int a_bin)
{
    return DbAt(DB_ID_AUTOCOLORCONTENT, a_bin, 0).Number() > DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
}

// The same by a patch sheet.
inline bool DbIsToggling()
{
    const int mode = DbAt(DB_ID_TOGGLEPATCH).Number();
    return mode > DB_ID_TOGGLEPATCH_ENUM_NONE && mode != DB_ID_TOGGLEPATCH_ENUM_DETECTONLY;
}

inline bool DbIsPreview()
{
    return DbAt(DB_ID_PREVIEWMODE).Number() == DB_ID_PREVIEWMODE_ENUM_TRUE;
}

// Frames differ between windows, and the rules that write them are those of the base window: this
// is the window that a set-up document is about. At other times the current one is meant.
inline int g_dbWrittenWindow OS_GUARDED_BY(g_dbLock) = -1;
inline int DbWrittenWindow() OS_REQUIRES(g_dbLock)
{
    return g_dbWrittenWindow < 0 ? DbAt(DB_ID_WINDOW).Number() : g_dbWrittenWindow;
}
class DbWritingWindow {
public:
    explicit DbWritingWindow(int a_window) OS_REQUIRES(g_dbLock) { g_dbWrittenWindow = a_window; }
    ~DbWritingWindow() OS_REQUIRES(g_dbLock) { g_dbWrittenWindow = -1; }
    DbWritingWindow(const DbWritingWindow&) = delete;
    DbWritingWindow& operator=(const DbWritingWindow&) = delete;
};
