// CDbNotify: which capabilities changed, and in which way, since somebody last asked.

#pragma once

#include <array>
#include <bitset>

#include "db/model/db_types.h"

class CDbDatum;

class CDbNotify {
public:
    // The access and the list of a window's capability are those of the base window.
    void Set(unsigned a_kinds, CDbDatum* a_datum);
    void Reset(unsigned a_kinds, CDbDatum* a_datum);
    void ResetAll(unsigned a_kinds);

    CDbDatum* Get(unsigned a_kind, int a_window, int a_bin, int a_id) const;
    // By window, then camera, then id; null behind the last.
    CDbDatum* GetFirst(unsigned a_kind) const;
    CDbDatum* GetNext(unsigned a_kind, const CDbDatum* a_datum) const;

    int GetSidesCount() const { return m_pairs[0].count; }
    int GetImagesCount() const { return m_pairs[1].count; }

private:
    using Ids = std::bitset<DB_ID_LAST>;
    using Members = std::array<std::array<Ids, DB_BIN_LAST>, g_dbWindows>;
    // What differs between sides or images is kept once for each id.
    struct Pairs {
        std::array<CDbDatum*, DB_ID_LAST> datums = {};
        int count = 0;
    };

    void Change(unsigned a_kinds, CDbDatum* a_datum, bool a_isIn);
    CDbDatum* Scan(unsigned a_kind, int a_window, int a_bin, size_t a_id) const;

    std::array<Members, 4> m_sets = {}; // values, accesses, constraints, profiles
    std::array<Pairs, 2> m_pairs = {};  // sides, images
};
