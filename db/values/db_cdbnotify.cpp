// CDbNotify: the sets of changed settings.

#include "db/values/db_cdbnotify.h"

#include <bit>

#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

static constexpr unsigned s_kinds[] = {DB_NOTIFY_VALUE, DB_NOTIFY_ACCESS, DB_NOTIFY_CONSTRAINT,
                                       DB_NOTIFY_PROFILES};
static constexpr unsigned s_pairKinds[] = {DB_NOTIFY_SIDES, DB_NOTIFY_IMAGES};

static int SetWindow(unsigned a_kind, int a_window)
{
    return a_kind == DB_NOTIFY_ACCESS || a_kind == DB_NOTIFY_CONSTRAINT ? 0 : a_window;
}

void CDbNotify::Set(unsigned a_kinds, CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return;
    }
    if (!a_datum->IsSupported()) {
        OS_LOG_ERROR("access is undefined...");
        return;
    }
    Change(a_kinds, a_datum, true);
}

void CDbNotify::Reset(unsigned a_kinds, CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return;
    }
    Change(a_kinds, a_datum, false);
}

// Called several times for each change, so it must be fast. The sets have the same order as the
// bits of EDBNOTIFY.
void CDbNotify::Change(unsigned a_kinds, CDbDatum* a_datum, bool a_isIn)
{
    const EDBID id = a_datum->GetId();
    for (unsigned kinds = a_kinds; kinds != 0; kinds &= kinds - 1) {
        const size_t kind = std::countr_zero(kinds);
        if (kind < m_sets.size()) {
            const int window = SetWindow(1u << kind, a_datum->GetWindow());
            m_sets[kind][window][a_datum->GetBin()][id] = a_isIn;
        } else if (kind < m_sets.size() + m_pairs.size()) {
            Pairs& pairs = m_pairs[kind - m_sets.size()];
            pairs.count += int(a_isIn) - int(pairs.datums[id] != nullptr);
            pairs.datums[id] = a_isIn ? a_datum : nullptr;
        }
    }
}

void CDbNotify::ResetAll(unsigned a_kinds)
{
    for (size_t i = 0; i < m_sets.size(); ++i) {
        if ((a_kinds & s_kinds[i]) != 0) {
            m_sets[i] = {};
        }
    }
    for (size_t i = 0; i < m_pairs.size(); ++i) {
        if ((a_kinds & s_pairKinds[i]) != 0) {
            m_pairs[i] = {};
        }
    }
}

CDbDatum* CDbNotify::Get(unsigned a_kind, int a_window, int a_bin, int a_id) const
{
    for (size_t i = 0; i < m_sets.size(); ++i) {
        if ((a_kind & s_kinds[i]) != 0) {
            const int window = SetWindow(s_kinds[i], a_window);
            CDbDatum* const datum = g_dbTable.Get(window, a_id, a_bin);
            return datum != nullptr && m_sets[i][window][a_bin][a_id] ? datum : nullptr;
        }
    }
    for (size_t i = 0; i < m_pairs.size(); ++i) {
        if ((a_kind & s_pairKinds[i]) != 0 && DbIsId(a_id)) {
            return m_pairs[i].datums[a_id];
        }
    }
    return nullptr;
}

CDbDatum* CDbNotify::GetFirst(unsigned a_kind) const
{
    return Scan(a_kind, 0, DB_BIN_MACHINE, DB_ID_UNDEFINED);
}

CDbDatum* CDbNotify::GetNext(unsigned a_kind, const CDbDatum* a_datum) const
{
    return a_datum == nullptr ? nullptr
                              : Scan(a_kind, SetWindow(a_kind, a_datum->GetWindow()),
                                     a_datum->GetBin(), a_datum->GetId());
}

// Returns the first setting object with the mark a_kind that follows this window, camera and
// setting. _Find_next is fast, because it skips many settings at a time.
CDbDatum* CDbNotify::Scan(unsigned a_kind, int a_window, int a_bin, size_t a_id) const
{
    for (size_t i = 0; i < m_sets.size(); ++i) {
        if ((a_kind & s_kinds[i]) == 0) {
            continue;
        }
        for (; a_window < g_dbWindows; ++a_window, a_bin = DB_BIN_BITONAL_FRONT) {
            for (; a_bin < DB_BIN_LAST; ++a_bin, a_id = 0) {
                const size_t id = m_sets[i][a_window][a_bin]._Find_next(a_id);
                if (id < DB_ID_LAST) {
                    return g_dbTable.Get(a_window, static_cast<int>(id), a_bin);
                }
            }
        }
        return nullptr;
    }
    for (size_t i = 0; i < m_pairs.size(); ++i) {
        while ((a_kind & s_pairKinds[i]) != 0 && ++a_id < DB_ID_LAST) {
            if (m_pairs[i].datums[a_id] != nullptr) {
                return m_pairs[i].datums[a_id];
            }
        }
    }
    return nullptr;
}
