// CDbTable and CDbPass: let settings react to the change of another setting.

#include "db/values/db_cdbtable.h"

void CDbTable::FixCurrentAll(CDbDatum* a_changed)
{
    if (a_changed == nullptr || reactions == nullptr || ReactingTo(*a_changed).all.empty() ||
        CDbDatum::TestDbState(DB_STATE_FIXCURRENT)) {
        return;
    }
    const OsGuard guard(g_dbLock);
    // While a profile is loaded, no settings are recorded for AskOthers, because FixAccessAll then
    // determines the access of all settings.
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    CDbPass pass(*a_changed, !isProfile);
    const std::vector<CDbDatum*>& reacting = ReactingTo(*a_changed).all;
    for (const CDbDatum* const datum : reacting) {
        __builtin_prefetch(datum); // the objects are far apart in memory
    }
    for (CDbDatum* const datum : reacting) {
        if (datum->IsSupported()) {
            pass.Hears(*datum);
            datum->React(*a_changed);
        }
    }
    pass.AskOthers();
}

CDbPass::CDbPass(CDbDatum& a_changed, bool a_asksOthers)
    : changed(a_changed), m_before(std::exchange(g_dbLock.Thread().pass, this))
{
    if (a_asksOthers) {
        m_asking.emplace();
    }
    CDbDatum::SetDbState(DB_STATE_FIXCURRENT);
}

CDbPass::~CDbPass()
{
    g_dbLock.Thread().pass = m_before;
    if (m_before == nullptr) {
        CDbDatum::ClearDbState(DB_STATE_FIXCURRENT);
    }
}

// Often, the same setting is stored for all windows of a camera. m_last avoids that its dependents
// are recorded each time.
void CDbPass::Follows(const CDbDatum& a_datum, bool a_isOnlyAccess)
{
    const size_t place = PlaceOf(a_datum);
    if (!m_asking || place == m_last) {
        return;
    }
    const DbReacting& reacting = g_dbTable.ReactingTo(a_datum);
    for (const CDbDatum* const datum : a_isOnlyAccess ? reacting.toAccess : reacting.all) {
        m_asking->set(PlaceOf(*datum));
        m_hasAsking = true;
        __builtin_prefetch(datum);
    }
    m_last = a_isOnlyAccess ? m_last : place;
}

// Some settings depend on each other, so their access is determined several times, until it no
// longer changes.
void CDbPass::AskOthers()
{
    constexpr int rounds = 5;
    for (int round = 0; m_hasAsking && round < rounds && m_asking->any(); ++round) {
        for (size_t place = m_asking->_Find_first(); place < m_asking->size();
             place = m_asking->_Find_next(place)) {
            CDbDatum* const datum = g_dbTable.Get(0, place / ms_bins, place % ms_bins);
            Hears(*datum);
            if (datum->IsSupported()) {
                datum->FixAccess();
            }
        }
    }
}
