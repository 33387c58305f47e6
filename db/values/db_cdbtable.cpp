// How one change reaches the others.

#include "db/values/db_cdbtable.h"

void CDbTable::FixCurrentAll(CDbDatum* a_changed)
{
    if (a_changed == nullptr || reactions == nullptr || (*reactions)[a_changed->GetId()].empty() ||
        CDbDatum::TestDbState(DB_STATE_FIXCURRENT)) {
        return;
    }
    const OsGuard guard(g_dbLock);
    const CDbPass pass(*a_changed);
    for (CDbDatum* const datum : (*reactions)[a_changed->GetId()]) {
        if (datum->IsSupported()) {
            datum->React(*a_changed);
        }
    }
}
