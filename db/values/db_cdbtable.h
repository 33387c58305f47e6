// CDbSettingTable: the table of all setting objects, and the data that they share. There is one in
// the process, like the database.

#pragma once

#include "db/values/db_cdbdatum.h"
#include "db/values/db_cdbnotify.h"

class CDbConfig;
class COsXmlTask;

class CDbSettingTable {
public:
    // Returns a setting object, or null if there is none.
    CDbDatum* Get(int a_window, int a_id, int a_bin) const
    {
        return a_window >= 0 && a_window < g_dbWindows && DbIsSettingId(a_id) && a_bin >= 0 &&
                       a_bin < DB_BIN_LAST
                   ? m_settings[a_window][a_id][a_bin]
                   : nullptr;
    }
    // Returns true if windows 1 to 10 have their own values for this setting.
    bool HasValuesPerWindow(int a_id) const
    {
        return Get(1, a_id, DB_BIN_BITONAL_FRONT) != nullptr;
    }
    void Enter(CDbDatum* a_setting)
    {
        m_settings[a_setting->GetWindow()][a_setting->GetId()][a_setting->GetBin()] = a_setting;
    }
    void Remove(const CDbDatum& a_setting)
    {
        m_settings[a_setting.GetWindow()][a_setting.GetId()][a_setting.GetBin()] = nullptr;
    }

    // Returns the first object in the base window whose setting the model supports, or null. The
    // objects are ordered by setting, then by camera. The search begins at the setting a_id and the
    // camera a_bin.
    CDbDatum* FindFirstSupportedFrom(int a_id, int a_bin) const
    {
        for (; a_id < DB_ID_LAST; ++a_id, a_bin = DB_BIN_MACHINE) {
            for (; a_bin < DB_BIN_LAST; ++a_bin) {
                CDbDatum* const datum = m_settings[0][a_id][a_bin];
                if (datum != nullptr && datum->IsSupported()) {
                    return datum;
                }
            }
        }
        return nullptr;
    }

    // Lets the settings that depend on a_changed react to its change. A setting can also react to
    // its own change. Changes that these reactions make cause no further reactions (see
    // CDbReactionPass).
    void FixCurrentAll(CDbDatum* a_changed);
    // Returns the settings that react to a change of a_changed.
    const DbReactingSettings& GetReactingSettings(const CDbDatum& a_changed) const
    {
        return (*reactions)[a_changed.GetId()][a_changed.GetBin()];
    }

    CDatabase* database = nullptr;
    CDbConfig* config = nullptr;                // the features that the model supports
    COsXmlTask* document = nullptr;             // current task of the scan setup, see MakeXml
    const DbReactionTable* reactions = nullptr; // see GetReactingSettings
    bool storesUnchangedValues = false;         // whether settings react to unchanged values, too
    int windowCount = g_dbWindows;              // number of windows that the model has
    // The cameras that the model has, and DB_BIN_MACHINE.
    std::bitset<DB_BIN_LAST> availableCameras = ~0;
    CDbNotify notify;

private:
    CDbDatum* m_settings[g_dbWindows][DB_ID_LAST][DB_BIN_LAST] = {};
};

inline CDbSettingTable g_dbSettingTable;

// Returns the database. Only call this function while the database exists, for example in a rule.
inline CDatabase& DbGetDatabase() { return *g_dbSettingTable.database; }
