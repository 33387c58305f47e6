// ModelSettings: a fixture that changes settings as a user does, and returns their values for all
// cameras and the elements that are sent to the device library.

#pragma once

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/placed_values.h"
#include "tests/support/xml_values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

class ModelSettings : public testing::Test, public DirectAccessDatabase {
protected:
    explicit ModelSettings(const char* a_model = "tav900") : DirectAccessDatabase(a_model) {}

    static void Set(EDBID a_id, int a_value, int a_bin = DB_BIN_MACHINE, int a_window = 0)
    {
        const DbSetting setting = DbGetSetting(a_id, a_bin, a_window);
        EXPECT_EQ(setting.Set(a_value), DB_STS_SUCCESS) << setting->GetName() << " " << a_value;
    }

    static int GetNumber(EDBID a_id) { return DbGetSetting(a_id).GetNumber(); }
    static EDBACCESS GetAccess(EDBID a_id) { return DbGetSetting(a_id).GetAccess(); }

    // GetCameraValues and GetCameraAccesses return one number per camera, in this order: bitonal
    // front, bitonal rear, color front, color rear.
    static std::vector<int> GetCameraValues(EDBID a_id, int a_window = 0)
    {
        return CollectFromCameras(
            [&](int a_bin) { return DbGetSetting(a_id, a_bin, a_window).GetNumber(); });
    }
    static std::vector<int> GetCameraAccesses(EDBID a_id, int a_window = 0)
    {
        return CollectFromCameras(
            [&](int a_bin) { return int{DbGetSetting(a_id, a_bin, a_window).GetAccess()}; });
    }

    // Returns the values that an element has in all tasks of the scan setup.
    std::vector<std::string> GetSentValues(const char* a_element)
    {
        return GetXmlValues(GetSetupTasks(), a_element);
    }
    const std::string& GetSetupTasks()
    {
        m_setupTasks.clear();
        EXPECT_EQ(db.MakeXmlAll(nullptr, [this] { return AppendTask(); }), OS_STS_SUCCESS);
        return m_setupTasks;
    }

private:
    template <class Function>
    static std::vector<int> CollectFromCameras(Function a_function)
    {
        return {a_function(DB_BIN_BITONAL_FRONT), a_function(DB_BIN_BITONAL_REAR),
                a_function(DB_BIN_COLOR_FRONT), a_function(DB_BIN_COLOR_REAR)};
    }
    EOSSTS AppendTask()
    {
        m_setupTasks += db.GetDbMakeXml()->GetTaskBuffer();
        return OS_STS_SUCCESS;
    }

    std::string m_setupTasks;
};
