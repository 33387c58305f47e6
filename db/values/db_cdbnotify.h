// CDbNotify: records which settings have changed, until the changes are reset.

#pragma once

#include <array>
#include <bitset>

#include "db/model/db_types.h"

class CDbDatum;

// Records which settings have changed, and how. Each setting object can have several marks, which
// are the bits of EDBNOTIFY.
class CDbNotify {
public:
    // Set adds marks to a setting object, and Reset removes them. The access and the list of a
    // setting are the same in all windows, so their changes are recorded for the base window.
    void Set(unsigned a_changes, CDbDatum* a_setting);
    void Reset(unsigned a_changes, CDbDatum* a_setting);
    void ResetAll(unsigned a_changes);

    // Returns the setting object if it has the mark a_change, otherwise null. For DB_NOTIFY_SIDES
    // and DB_NOTIFY_IMAGES, ignores a_window and a_bin, and returns the object of the setting that
    // was marked last.
    CDbDatum* Get(unsigned a_change, int a_window, int a_bin, int a_id) const;
    // Enumerate the setting objects that have the mark a_change. They are ordered by window, then
    // camera, then setting. With DB_NOTIFY_SIDES and DB_NOTIFY_IMAGES, there is one object for each
    // setting. Null is returned after the last one.
    CDbDatum* GetFirst(unsigned a_change) const;
    CDbDatum* GetNext(unsigned a_change, const CDbDatum* a_setting) const;

    // Return how many settings have the mark DB_NOTIFY_SIDES or DB_NOTIFY_IMAGES.
    int GetSidesCount() const { return m_differenceSets[0].count; }
    int GetImagesCount() const { return m_differenceSets[1].count; }

private:
    using Ids = std::bitset<DB_ID_LAST>;
    using Members = std::array<std::array<Ids, DB_BIN_LAST>, g_dbWindows>;
    // The settings with the mark DB_NOTIFY_SIDES or DB_NOTIFY_IMAGES. For each setting, contains
    // the object that was marked last, or null.
    struct DifferenceSet {
        std::array<CDbDatum*, DB_ID_LAST> settings = {};
        int count = 0;
    };

    void SetChangeMarks(unsigned a_changes, CDbDatum* a_setting, bool a_isMarked);
    CDbDatum* FindNextMarked(unsigned a_change, int a_window, int a_bin, size_t a_previousId) const;

    std::array<Members, 4> m_changeSets = {}; // by kind: value, access, constraint, profile
    std::array<DifferenceSet, 2> m_differenceSets = {}; // by kind: sides, images
};
