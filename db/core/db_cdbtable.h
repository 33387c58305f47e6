// CDbTable: what all datums share. One for the process, like the database.

#pragma once

#include "db/core/db_cdbdatum.h"
#include "db/core/db_cdbnotify.h"

class CDbTable {
public:
    CDbDatum* Get(int a_window, int a_id, int a_bin) const
    {
        return IsPlace(a_window, a_id, a_bin) ? m_datums[a_window][a_id][a_bin] : nullptr;
    }
    void Enter(CDbDatum* a_datum)
    {
        m_datums[a_datum->m_window][a_datum->m_id][a_datum->m_bin] = a_datum;
    }

    CDatabase* database = nullptr;
    int windowCount = g_dbWindows; // of the model
    CDbNotify notify;

private:
    static bool IsPlace(int a_window, int a_id, int a_bin)
    {
        return a_window >= 0 && a_window < g_dbWindows && DbIsId(a_id) && a_bin >= 0 &&
               a_bin < DB_BIN_LAST;
    }

    CDbDatum* m_datums[g_dbWindows][DB_ID_LAST][DB_BIN_LAST] = {};
};

inline CDbTable g_dbTable;
