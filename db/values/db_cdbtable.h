// CDbTable: what all datums share. One for the process, like the database.

#pragma once

#include "db/values/db_cdbdatum.h"
#include "db/values/db_cdbnotify.h"

class CDbConfig;
class COsXmlTask;

class CDbTable {
public:
    CDbDatum* Get(int a_window, int a_id, int a_bin) const
    {
        return a_window >= 0 && a_window < g_dbWindows && DbIsId(a_id) && a_bin >= 0 &&
                       a_bin < DB_BIN_LAST
                   ? m_datums[a_window][a_id][a_bin]
                   : nullptr;
    }
    // Whether windows have values of their own for it.
    bool IsInWindows(int a_id) const { return Get(1, a_id, DB_BIN_BITONAL_FRONT) != nullptr; }
    void Enter(CDbDatum* a_datum)
    {
        m_datums[a_datum->GetWindow()][a_datum->GetId()][a_datum->GetBin()] = a_datum;
    }
    void Remove(const CDbDatum& a_datum)
    {
        m_datums[a_datum.GetWindow()][a_datum.GetId()][a_datum.GetBin()] = nullptr;
    }

    // From that place on, in the base window.
    CDbDatum* NextSupported(int a_id, int a_bin) const
    {
        for (; a_id < DB_ID_LAST; ++a_id, a_bin = DB_BIN_MACHINE) {
            for (; a_bin < DB_BIN_LAST; ++a_bin) {
                CDbDatum* const datum = m_datums[0][a_id][a_bin];
                if (datum != nullptr && datum->IsSupported()) {
                    return datum;
                }
            }
        }
        return nullptr;
    }

    // One change, one pass: what settings store while they react starts none of its own. It only
    // opens and closes others.
    void FixCurrentAll(CDbDatum* a_changed);
    const DbReacting& ReactingTo(const CDbDatum& a_changed) const
    {
        return (*reactions)[a_changed.GetId()][a_changed.GetBin()];
    }

    CDatabase* database = nullptr;
    CDbConfig* config = nullptr;    // what the model supports
    COsXmlTask* document = nullptr; // of a set-up: what MakeXml writes into
    const DbReactions* reactions = nullptr;
    bool isAlwaysSetting = false;       // also what doesn't change
    int windowCount = g_dbWindows;      // of the model
    std::bitset<DB_BIN_LAST> bins = ~0; // the machine, and the cameras that the model has
    CDbNotify notify;

private:
    CDbDatum* m_datums[g_dbWindows][DB_ID_LAST][DB_BIN_LAST] = {};
};

inline CDbTable g_dbTable;

// For rules: the database that they belong to.
inline CDatabase& Db() { return *g_dbTable.database; }
