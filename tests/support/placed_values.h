// DirectAccessDatabase: the database of a model, in which tests set values directly. Rules don't
// react to these changes.

#pragma once

#include <algorithm>

#include "db/values/db_cdbenum.h"
#include "tests/support/loaded_database.h"

class DirectAccessDatabase : public LoadedDatabase {
public:
    using LoadedDatabase::LoadedDatabase;

    static CDbDatum& GetSettingObject(int a_id, int a_bin = DB_BIN_MACHINE, int a_window = 0)
    {
        return CDbDatum::DbDatumFindQuick(a_window, a_id, a_bin);
    }
    static void SetNumberDirectly(int a_id, int a_value, int a_bin = DB_BIN_MACHINE,
                                  int a_window = 0)
    {
        GetSettingObject(a_id, a_bin, a_window).CopyCurrentLong(a_value);
    }
    static void SetTextDirectly(int a_id, const char* a_text)
    {
        GetSettingObject(a_id).CopyCurrentString(a_text);
    }
    static void SetListDirectly(int a_id, std::initializer_list<int> a_values,
                                int a_bin = DB_BIN_MACHINE)
    {
        auto& list = static_cast<CDbEnum&>(GetSettingObject(a_id, a_bin));
        list.DeleteAllCurrentItems();
        list.DeleteAllDefaultItems();
        for (const int value : a_values) {
            list.AddCurrentItem(value);
            list.AddDefaultItem(value);
        }
    }
    // Turns on the given cameras of a window, and turns off its other cameras.
    static void TurnOnCameras(std::initializer_list<int> a_bins, int a_window = 0)
    {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool isOn = std::ranges::count(a_bins, bin) > 0;
            SetNumberDirectly(DB_ID_CAMERAENABLE,
                              isOn ? DB_ID_CAMERAENABLE_ENUM_TRUE : DB_ID_CAMERAENABLE_ENUM_FALSE,
                              bin, a_window);
        }
    }
};
