// How one change reaches the others.

#include "db/values/db_cdbtable.h"

#include <optional>

void CDbTable::FixCurrentAll(CDbDatum* a_changed)
{
    if (a_changed == nullptr || reactions == nullptr || (*reactions)[a_changed->GetId()].empty() ||
        CDbDatum::TestDbState(DB_STATE_FIXCURRENT)) {
        return;
    }
    const OsGuard guard(g_dbLock);
    std::optional<CDbPass::Places> asking;
    if (!CDbDatum::TestDbState(DB_STATE_PROFILE)) { // else all are asked when it has been applied
        asking.emplace();
    }
    const CDbPass pass(*a_changed, asking ? &*asking : nullptr);
    for (CDbDatum* const datum : (*reactions)[a_changed->GetId()]) {
        if (datum->IsSupported()) {
            if (asking) {
                asking->reset(CDbPass::PlaceOf(*datum));
            }
            datum->React(*a_changed);
        }
    }
    // Who looks at something that only followed hasn't heard of it. Some look at each other: they
    // are asked until they agree.
    constexpr int rounds = 5;
    for (int round = 0; asking && round < rounds && asking->any(); ++round) {
        for (size_t place = asking->_Find_first(); place < asking->size();
             place = asking->_Find_next(place)) {
            asking->reset(place);
            CDbDatum* const datum = m_datums[0][place / CDbPass::ms_bins][place % CDbPass::ms_bins];
            if (datum->IsSupported()) {
                datum->FixAccess();
            }
        }
    }
}
