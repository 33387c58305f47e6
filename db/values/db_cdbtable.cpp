// CDbSettingTable and CDbReactionPass: let settings react to the change of another setting.

#include "db/values/db_cdbtable.h"

void CDbSettingTable::FixCurrentAll(CDbDatum* a_changed)
{
    if (a_changed == nullptr || reactions == nullptr ||
        GetReactingSettings(*a_changed).all.empty() || CDbDatum::TestDbState(DB_STATE_FIXCURRENT)) {
        return;
    }
    const OsGuard guard(g_dbLock);
    // While a profile is being loaded, don't record settings for UpdateAccessOfPending.
    // FixAccessAll later determines the access of all settings.
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    CDbReactionPass pass(*a_changed, !isProfile);
    const std::vector<CDbDatum*>& reacting = GetReactingSettings(*a_changed).all;
    for (const CDbDatum* const datum : reacting) {
        __builtin_prefetch(datum); // the objects are far apart in memory
    }
    for (CDbDatum* const datum : reacting) {
        if (datum->IsSupported()) {
            pass.RemoveFromPending(*datum);
            datum->ReactToChange(*a_changed);
        }
    }
    pass.UpdateAccessOfPending();
}

CDbReactionPass::CDbReactionPass(CDbDatum& a_changed, bool a_updatesDependents)
    : changed(a_changed), m_outerPass(std::exchange(g_dbLock.GetThreadState().reactionPass, this))
{
    if (a_updatesDependents) {
        m_pending.emplace();
    }
    CDbDatum::SetDbState(DB_STATE_FIXCURRENT);
}

CDbReactionPass::~CDbReactionPass()
{
    g_dbLock.GetThreadState().reactionPass = m_outerPass;
    if (m_outerPass == nullptr) {
        CDbDatum::ClearDbState(DB_STATE_FIXCURRENT);
    }
}

// If a setting changes in several windows, this function is called for each window. The dependent
// settings are the same each time, so only the first call adds them.
void CDbReactionPass::AddDependentsToPending(const CDbDatum& a_changed, bool a_hasOnlyAccessChanged)
{
    const size_t place = GetSettingIndex(a_changed);
    if (!m_pending || place == m_lastRecorded) {
        return;
    }
    const DbReactingSettings& reacting = g_dbSettingTable.GetReactingSettings(a_changed);
    for (const CDbDatum* const datum :
         a_hasOnlyAccessChanged ? reacting.reactingToAccess : reacting.all) {
        m_pending->set(GetSettingIndex(*datum));
        m_hasPending = true;
        __builtin_prefetch(datum);
    }
    m_lastRecorded = a_hasOnlyAccessChanged ? m_lastRecorded : place;
}

// Some settings depend on each other. So their access is determined repeatedly until it no longer
// changes, but at most five times.
void CDbReactionPass::UpdateAccessOfPending()
{
    constexpr int rounds = 5;
    for (int round = 0; m_hasPending && round < rounds && m_pending->any(); ++round) {
        for (size_t place = m_pending->_Find_first(); place < m_pending->size();
             place = m_pending->_Find_next(place)) {
            CDbDatum* const datum = g_dbSettingTable.Get(0, place / ms_bins, place % ms_bins);
            RemoveFromPending(*datum);
            if (datum->IsSupported()) {
                datum->FixAccess();
            }
        }
    }
}
