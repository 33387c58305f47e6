// CDbNotify: records which settings have changed, until the changes are reset.

#pragma once

#include <array>
#include <bitset>

#include "db/model/db_types.h"

class CDbDatum;

// Records which settings have changed, and what has changed: the value or the access, for example
// (EDBNOTIFY).
class CDbNotify {
public:
    // Records that a_setting has changed. a_changes says what has changed, as bits of EDBNOTIFY.
    void Set(unsigned a_changes, CDbDatum* a_setting);
    // Removes the records of certain kinds of changes for a_setting. a_changes are bits of
    // EDBNOTIFY.
    void Reset(unsigned a_changes, CDbDatum* a_setting);
    // Removes the records of certain kinds of changes for all settings. a_changes are bits of
    // EDBNOTIFY.
    void ResetAll(unsigned a_changes);

    // Returns the setting object if the change a_change is recorded for it, otherwise null. For
    // DB_NOTIFY_SIDES and DB_NOTIFY_IMAGES, ignores a_window and a_bin, and returns the object that
    // was recorded last for the setting a_id.
    CDbDatum* Get(unsigned a_change, int a_window, int a_bin, int a_id) const;
    // Returns the first setting object with a recorded change of the kind a_change (one bit of
    // EDBNOTIFY), or null. The objects are ordered by window, then camera, then setting. For
    // DB_NOTIFY_SIDES and DB_NOTIFY_IMAGES, they are ordered by setting.
    CDbDatum* GetFirst(unsigned a_change) const;
    // Returns the next setting object after a_setting with a recorded change of the kind a_change,
    // or null. For DB_NOTIFY_SIDES and DB_NOTIFY_IMAGES, only returns one object of each setting.
    CDbDatum* GetNext(unsigned a_change, const CDbDatum* a_setting) const;

    // Returns the number of settings whose values differ between sides or windows
    // (DB_NOTIFY_SIDES).
    int GetSidesCount() const { return m_differenceSets[0].count; }
    // Returns the number of settings whose values differ between image types or windows
    // (DB_NOTIFY_IMAGES).
    int GetImagesCount() const { return m_differenceSets[1].count; }

private:
    using Ids = std::bitset<DB_ID_LAST>;
    using Members = std::array<std::array<Ids, DB_BIN_LAST>, g_dbWindows>;
    // The settings whose values differ. For DB_NOTIFY_SIDES, they differ between sides or windows.
    // For DB_NOTIFY_IMAGES, they differ between image types or windows.
    struct DifferenceSet {
        // Indexed by EDBID. For each setting in this set, contains the object that was last passed
        // to CDbNotify::Set. Contains null for all other settings.
        std::array<CDbDatum*, DB_ID_LAST> settings = {};
        int count = 0;
    };

    void SetChangeMarks(unsigned a_changes, CDbDatum* a_setting, bool a_isMarked);
    CDbDatum* FindNextMarked(unsigned a_change, int a_window, int a_bin, size_t a_previousId) const;

    std::array<Members, 4> m_changeSets = {}; // by kind: value, access, constraint, profile
    std::array<DifferenceSet, 2> m_differenceSets = {}; // by kind: sides, images
};
