// Windows and their cameras.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbtable.h"
#include "os/base/os_coslog.h"

static constexpr int s_cameras = DB_BIN_LAST - DB_BIN_BITONAL_FRONT; // of each window
static constexpr int s_windowBins = g_dbWindows * s_cameras;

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

EDBID_WINDOWBIN CDatabase::GetWindowBin()
{
    return static_cast<EDBID_WINDOWBIN>(ReadCurrent(DB_ID_WINDOWBIN));
}
