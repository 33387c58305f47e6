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

class ModelSettings : public testing::Test, public PlacedValues {
protected:
    explicit ModelSettings(const char* a_model = "tav900") : PlacedValues(a_model) {}

    static void Set(EDBID a_id, int a_value, int a_bin = DB_BIN_MACHINE, int a_window = 0)
    {
        const DbSetting setting = DbAt(a_id, a_bin, a_window);
        EXPECT_EQ(setting.Set(a_value), DB_STS_SUCCESS) << setting->GetName() << " " << a_value;
    }

    static int Number(EDBID a_id) { return DbAt(a_id).Number(); }
    static EDBACCESS Access(EDBID a_id) { return DbAt(a_id).Access(); }

    // Values and Accesses return one number per camera, in this order: bitonal front, bitonal rear,
    // color front, color rear.
    static std::vector<int> Values(EDBID a_id, int a_window = 0)
    {
        return OfCameras([&](int a_bin) { return DbAt(a_id, a_bin, a_window).Number(); });
    }
    static std::vector<int> Accesses(EDBID a_id, int a_window = 0)
    {
        return OfCameras([&](int a_bin) { return int{DbAt(a_id, a_bin, a_window).Access()}; });
    }

    // Returns the values that an element has in all tasks of the scan setup.
    std::vector<std::string> Sent(const char* a_element)
    {
        return XmlValues(Documents(), a_element);
    }
    const std::string& Documents()
    {
        m_documents.clear();
        EXPECT_EQ(db.MakeXmlAll(nullptr, [this] { return Keep(); }), OS_STS_SUCCESS);
        return m_documents;
    }

private:
    template <class Function>
    static std::vector<int> OfCameras(Function a_function)
    {
        return {a_function(DB_BIN_BITONAL_FRONT), a_function(DB_BIN_BITONAL_REAR),
                a_function(DB_BIN_COLOR_FRONT), a_function(DB_BIN_COLOR_REAR)};
    }
    EOSSTS Keep()
    {
        m_documents += db.GetDbMakeXml()->GetTaskBuffer();
        return OS_STS_SUCCESS;
    }

    std::string m_documents;
};
