// What rules and set-up documents ask again and again. They hold the database's lock.

#pragma once

#include "db/values/db_setting.h"

// A text of the machine, or ""; it holds until somebody changes it.
inline const char* DbText(int a_id)
{
    const CDbDatum& datum = CDbDatum::DbDatumFindQuick(0, a_id, DB_BIN_MACHINE);
    return datum.IsSupported() ? datum.GetCurrentStringNoCallback() : "";
}

inline bool DbIsCameraOn(int a_window, int a_bin)
{
    return DbAt(DB_ID_CAMERAENABLE, a_bin, a_window).Number() == DB_ID_CAMERAENABLE_ENUM_TRUE;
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
