// CDbNotify: the sets of changed settings.

#include "db/values/db_cdbnotify.h"

#include <bit>

#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

static constexpr unsigned s_kinds[] = {DB_NOTIFY_VALUE, DB_NOTIFY_ACCESS, DB_NOTIFY_CONSTRAINT,
                                       DB_NOTIFY_PROFILES};
static constexpr unsigned s_pairKinds[] = {DB_NOTIFY_SIDES, DB_NOTIFY_IMAGES};

// Returns the window for which a change is recorded. The access, the list of values and the limits
// are the same in all windows, so their changes are recorded for the base window.
static int GetRecordedWindow(unsigned a_change, int a_window)
{
    return a_change == DB_NOTIFY_ACCESS || a_change == DB_NOTIFY_CONSTRAINT ? 0 : a_window;
}

void CDbNotify::Set(unsigned a_changes, CDbDatum* a_setting)
{
    if (a_setting == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return;
    }
    if (!a_setting->IsSupported()) {
        OS_LOG_ERROR("access is undefined...");
        return;
    }
    SetChangeMarks(a_changes, a_setting, true);
}

void CDbNotify::Reset(unsigned a_changes, CDbDatum* a_setting)
{
    if (a_setting == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return;
    }
    SetChangeMarks(a_changes, a_setting, false);
}

// Records the changes a_changes for a_setting. If a_isMarked is false, removes these records. This
// function must be fast, because it is called very often.
void CDbNotify::SetChangeMarks(unsigned a_changes, CDbDatum* a_setting, bool a_isMarked)
{
    const EDBID id = a_setting->GetId();
    for (unsigned kinds = a_changes; kinds != 0; kinds &= kinds - 1) {
        const size_t kind = std::countr_zero(kinds);
        if (kind < m_changeSets.size()) {
            const int window = GetRecordedWindow(1u << kind, a_setting->GetWindow());
            m_changeSets[kind][window][a_setting->GetBin()][id] = a_isMarked;
        } else if (kind < m_changeSets.size() + m_differenceSets.size()) {
            DifferenceSet& pairs = m_differenceSets[kind - m_changeSets.size()];
            pairs.count += int(a_isMarked) - int(pairs.settings[id] != nullptr);
            pairs.settings[id] = a_isMarked ? a_setting : nullptr;
        }
    }
}

void CDbNotify::ResetAll(unsigned a_changes)
{
    for (size_t i = 0; i < m_changeSets.size(); ++i) {
        if ((a_changes & s_kinds[i]) != 0) {
            m_changeSets[i] = {};
        }
    }
    for (size_t i = 0; i < m_differenceSets.size(); ++i) {
        if ((a_changes & s_pairKinds[i]) != 0) {
            m_differenceSets[i] = {};
        }
    }
}

CDbDatum* CDbNotify::Get(unsigned a_change, int a_window, int a_bin, int a_id) const
{
    for (size_t i = 0; i < m_changeSets.size(); ++i) {
        if ((a_change & s_kinds[i]) != 0) {
            const int window = GetRecordedWindow(s_kinds[i], a_window);
            CDbDatum* const datum = g_dbSettingTable.Get(window, a_id, a_bin);
            return datum != nullptr && m_changeSets[i][window][a_bin][a_id] ? datum : nullptr;
        }
    }
    for (size_t i = 0; i < m_differenceSets.size(); ++i) {
        if ((a_change & s_pairKinds[i]) != 0 && DbIsSettingId(a_id)) {
            return m_differenceSets[i].settings[a_id];
        }
    }
    return nullptr;
}

CDbDatum* CDbNotify::GetFirst(unsigned a_change) const
{
    return FindNextMarked(a_change, 0, DB_BIN_MACHINE, DB_ID_UNDEFINED);
}

CDbDatum* CDbNotify::GetNext(unsigned a_change, const CDbDatum* a_setting) const
{
    return a_setting == nullptr
               ? nullptr
               : FindNextMarked(a_change, GetRecordedWindow(a_change, a_setting->GetWindow()),
                                a_setting->GetBin(), a_setting->GetId());
}

// Returns the next setting object for which the change a_change is recorded, or null. The search
// starts after the object that the other parameters identify.
CDbDatum* CDbNotify::FindNextMarked(unsigned a_change, int a_window, int a_bin,
                                    size_t a_previousId) const
{
    for (size_t i = 0; i < m_changeSets.size(); ++i) {
        if ((a_change & s_kinds[i]) == 0) {
            continue;
        }
        for (; a_window < g_dbWindows; ++a_window, a_bin = DB_BIN_BITONAL_FRONT) {
            for (; a_bin < DB_BIN_LAST; ++a_bin, a_previousId = 0) {
                const size_t id = m_changeSets[i][a_window][a_bin]._Find_next(a_previousId);
                if (id < DB_ID_LAST) {
                    return g_dbSettingTable.Get(a_window, static_cast<int>(id), a_bin);
                }
            }
        }
        return nullptr;
    }
    for (size_t i = 0; i < m_differenceSets.size(); ++i) {
        while ((a_change & s_pairKinds[i]) != 0 && ++a_previousId < DB_ID_LAST) {
            if (m_differenceSets[i].settings[a_previousId] != nullptr) {
                return m_differenceSets[i].settings[a_previousId];
            }
        }
    }
    return nullptr;
}
