// Tests of how the settings of a database are adapted to the connected model.

#include <gtest/gtest.h>

#include <string>

#include "db/values/db_cdbenum.h"
#include "tests/support/loaded_database.h"

namespace {

std::string GetDefaultKeywords(const DbSetting& a_setting)
{
    std::string words;
    for (const int item : a_setting.GetValueList(DbValueKind::DEFAULT)) {
        words += a_setting.FindValueNames(item)->lexicon + std::string(" ");
    }
    return words;
}

TEST(Models, HaveTheirLimitsWithoutADevice)
{
    const struct {
        const char* model;
        const char* sources;
        int longest;
    } cases[] = {{"tav100", "adf ", 16'800},
                 {"tav900", "adf elevator100 elevator250 elevator500 ", 40'800}};
    for (const auto& [model, sources, longest] : cases) {
        LoadedDatabase loaded(model);
        EXPECT_EQ(sources, GetDefaultKeywords(DbGetSetting(DB_ID_PAPERSOURCE)));
        EXPECT_EQ(longest,
                  DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetLimits(DbValueKind::DEFAULT).max);
    }
}

class Model : public testing::Test {
protected:
    CDbDatum* GetSettingObject(int a_id) { return CDbDatum::DbDatumFind(0, a_id, DB_BIN_MACHINE); }
    static CDbEnum& GetEnum(int a_id, int a_bin = DB_BIN_MACHINE)
    {
        return static_cast<CDbEnum&>(*CDbDatum::DbDatumFind(0, a_id, a_bin));
    }
    static std::string GetKeywords(CDbEnum& a_enum) { return GetDefaultKeywords(&a_enum); }

    LoadedDatabase m_loaded{"tav900"};
    CDatabase& m_database = m_loaded.db;
};

TEST_F(Model, ListsContainOnlySupportedValues)
{
    CDbEnum& destination = GetEnum(DB_ID_PAPERDESTINATION);
    m_database.BuildOrderedListFromDbConfig(GetEnum(DB_ID_ADFACTIVEFEED), 1, 4, "adfactivefeed",
                                            DB_CONFIGTARGET_COMMON);
    EXPECT_EQ("none gentle normal ", GetKeywords(GetEnum(DB_ID_ADFACTIVEFEED)));

    m_database.Config().EnumDelete("paperdestination", "lowertray");
    m_database.FixDefaultEnumFromDbConfig(destination, DB_CONFIGTARGET_COMMON);
    EXPECT_EQ("uppertray rearexit ", GetKeywords(destination));

    // The device reads no barcodes, so the list contains the types that the imaging component
    // reads.
    CDbEnum& barcodes = GetEnum(DB_ID_BARCODETYPE, DB_BIN_BITONAL_FRONT);
    ASSERT_TRUE(m_database.Config().ProcessReportInquiryXml(
        "mirel",
        "<reportinquiry><enum><id>barcodetype</id><value>none</value><value>ean8</value>"
        "<value>nosuch</value><value>code128</value></enum></reportinquiry>",
        DB_ID_FIRMWARE_ENUM_ADF));
    m_database.BuildDefaultEnumFromDbConfig(barcodes, "mirel", true);
    EXPECT_EQ("code128 ean8 ", GetKeywords(barcodes));
    EXPECT_EQ(DB_ACCESS_READWRITE, barcodes.GetAccess());
    EXPECT_TRUE(barcodes.HasCurrentItem(barcodes.GetCurrentLong()));

    // With a flatbed, the imaging components of both devices must support a type.
    m_database.Config().Add("modeldirectoryflatbed");
    m_database.Config().EnumAdd("mirel_barcodetype", "ean8", DB_CONFIGTARGET_FLATBED);
    m_database.BuildDefaultEnumFromDbConfig(barcodes, "mirel", true);
    EXPECT_EQ("ean8 ", GetKeywords(barcodes));
    m_database.BuildDefaultEnumFromDbConfig(barcodes, "nosuch", true);
    EXPECT_FALSE(barcodes.IsSupported());
}

TEST_F(Model, SettingsAndValuesHaveLabels)
{
    const DbLookup2* const record = m_database.LookupEdbid(DB_ID_ADFACTIVEFEED);
    EXPECT_STREQ("Active Feed:", record->label);
    EXPECT_EQ(m_database.LabelGet("enum_adfactivefeed_gentle", "?"), record->values[1].label);
    EXPECT_EQ("none", m_database.LabelGet("nosuch", "none"));
    EXPECT_EQ(std::string("DB_ID_COLORSHARPEN_RANGE_0\0(none)", 33),
              m_database.LabelGet(nullptr, "", 0));
    EXPECT_EQ("end", m_database.LabelGet(nullptr, "end", 1'000'000));
}

TEST_F(Model, KnowsWhetherTheFlatbedIsUsed)
{
    EXPECT_FALSE(m_database.NeedScanFromFlatbed(false));
    m_database.SetEdbidFirmwareForceDownload(DB_ID_FIRMWARE_ENUM_FLATBED);
    EXPECT_TRUE(m_database.NeedScanFromFlatbed(false));
    m_database.SetEdbidFirmwareForceDownload({});

    CDbDatum* const source = GetSettingObject(DB_ID_PAPERSOURCE);
    source->ForceCurrentLong(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_FALSE(m_database.NeedScanFromFlatbed(false)); // there is no flatbed
    EXPECT_TRUE(m_database.NeedScanFromFlatbed(true));
    m_database.Config().Add("modeldirectoryflatbed");
    EXPECT_TRUE(m_database.NeedScanFromFlatbed(false));
    EXPECT_FALSE(m_database.IsPapersourceADFSpecific());
    source->ForceCurrentLong(DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_FALSE(m_database.NeedScanFromFlatbed(false));
    EXPECT_TRUE(m_database.IsPapersourceADFSpecific());
    m_database.SetDbState(DB_STATE_FLATBEDSCAN);
    EXPECT_TRUE(m_database.NeedScanFromFlatbed(false));
    m_database.ClearDbState(DB_STATE_FLATBEDSCAN);

    // A preview without a new scan shows the last scan, which was made on the flatbed here.
    GetSettingObject(DB_ID_PREVIEWMODE)->ForceCurrentLong(DB_ID_PREVIEWMODE_ENUM_TRUE);
    GetSettingObject(DB_ID_PREVIEWIMAGEACQUIRE)
        ->ForceCurrentLong(DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
    m_database.SetScanSource(DB_SCANSOURCE_FLATBED);
    EXPECT_TRUE(m_database.NeedScanFromFlatbed(false));
}

TEST_F(Model, OffersOnlyTheMetersOfTheDevice)
{
    m_database.Config().EnumDelete("metertype", "metertray", DB_CONFIGTARGET_ADF);
    m_database.Config().Delete("metertypeenabled", DB_CONFIGTARGET_FLATBED);
    const auto access = [this](int a_part, int a_id, const char* a_word, bool a_isFeederOnly) {
        GetSettingObject(DB_ID_FIRMWARE)->ForceCurrentLong(a_part);
        m_database.SetAccessMeters(*GetSettingObject(a_id), a_word, a_isFeederOnly);
        return GetSettingObject(a_id)->GetAccess();
    };
    EXPECT_EQ(DB_ACCESS_READWRITE, access(1, DB_ID_METERPOWER, "meterpower", true));
    EXPECT_EQ(DB_ACCESS_HIDDEN, access(1, DB_ID_METERTRAY, "metertray", true));
    // Without a list of meters, the flatbed has only the meters that aren't restricted to feeders.
    EXPECT_EQ(DB_ACCESS_HIDDEN, access(2, DB_ID_METERPOWER, "meterpower", true));
    EXPECT_EQ(DB_ACCESS_READWRITE, access(2, DB_ID_METERFIRSTSCAN, "meterfirstscan", false));
}

} // namespace
