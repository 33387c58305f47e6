// Tests of CDbConfig, which stores what a scanner supports. They check its keys, and how it reads
// them from the descriptions of models and the inquiries of devices, even if these are damaged.

#include <gtest/gtest.h>

#include <string>

#include "db/model/db_cdbconfig.h"
#include "db/model/db_cdbconfigreader.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"

namespace {

constexpr EDBCONFIGTARGET s_common = DB_CONFIGTARGET_COMMON;
constexpr EDBCONFIGTARGET s_adf = DB_CONFIGTARGET_ADF;
constexpr EDBCONFIGTARGET s_flatbed = DB_CONFIGTARGET_FLATBED;

class Config : public testing::Test {
protected:
    std::string ListEnumValues(const char* a_id, EDBCONFIGTARGET a_target = s_common) const
    {
        std::string all;
        for (const char* member = m_config.EnumGetFirst(a_id, a_target); member != nullptr;
             member = m_config.EnumGetNext(a_id, member, a_target)) {
            all += member + std::string(" ");
        }
        return all;
    }
    bool Load(const char* a_report, EDBID_FIRMWARE a_part = DB_ID_FIRMWARE_ENUM_ADF)
    {
        return m_config.LoadReportInquiry(a_report, false, false, a_part);
    }
    bool Process(const char* a_model, bool a_isOnline = true)
    {
        return m_config.ProcessReportInquiry(a_model, a_isOnline, nullptr);
    }

    RunningServices m_services;
    CDbConfig m_config;
};

TEST_F(Config, StoresStringsNumbersAndFlags)
{
    EXPECT_FALSE(m_config.Exists("flag", s_adf));
    EXPECT_EQ(UINT64_MAX, m_config.GetNumber("flag", s_adf));
    m_config.Add("flag", s_adf);
    EXPECT_TRUE(m_config.Exists("flag", s_adf));
    EXPECT_TRUE(m_config.Exists("flag_adf", s_common));
    EXPECT_FALSE(m_config.Exists("flag", s_flatbed));
    EXPECT_EQ(nullptr, m_config.GetString("flag", s_adf));
    EXPECT_EQ(0u, m_config.GetNumber("flag", s_adf));

    const struct {
        const char* text;
        uint64_t number;
    } cases[] = {{"0010", 10}, {"12ab", 12}, {"-5", 0}, {"word", 0}, {"", 0}};
    for (const auto& [text, number] : cases) {
        m_config.SetNumber("key", 77, s_common);
        m_config.SetString("key", text, s_common);
        m_config.Add("key", s_common); // doesn't change the value
        EXPECT_STREQ(text, m_config.GetString("key", s_common));
        EXPECT_EQ(number, m_config.GetNumber("key", s_common)) << text;
    }
    m_config.Delete("key", s_common);
    EXPECT_EQ(nullptr, m_config.GetString("key", s_common));

    const std::string longest(63, 'k');
    m_config.Add(longest, s_common);
    EXPECT_TRUE(m_config.Exists(longest, s_common));
    for (const size_t length : {0, 64, 300}) {
        const std::string key(length, 'k');
        m_config.SetNumber(key, 1, s_common);
        EXPECT_FALSE(m_config.Exists(key, s_common)) << length;
    }
}

TEST_F(Config, ListsAreSortedAlphabetically)
{
    for (const char* member : {"rear", "front", "both", "front"}) {
        m_config.EnumAdd("side", member, s_common);
    }
    m_config.EnumAdd("side", "other", s_adf);
    m_config.EnumAdd("sidecar", "no", s_common);
    EXPECT_EQ("both front rear ", ListEnumValues("side"));
    EXPECT_EQ("other ", ListEnumValues("side", s_adf));
    EXPECT_EQ("", ListEnumValues("nosuch"));
    EXPECT_EQ(nullptr, m_config.EnumGetNext("side", "nosuch", s_common));
    m_config.EnumDelete("side", "front", s_common);
    EXPECT_EQ("both rear ", ListEnumValues("side"));
    EXPECT_FALSE(m_config.EnumExists("side", "", s_common));
}

TEST_F(Config, StoresTheValuesOfReports)
{
    ASSERT_TRUE(DbReadConfigDocument(m_config, R"(<reportinquiry>
        <range><id>sheetwidth</id><rangemin>5</rangemin><rangemax>10</rangemax></range>
        <range><id>thinthickenamount</id><rangemin>-5</rangemin></range>
        <enum><comment>x</comment><id>language</id><value>en_usa</value><value>de_deu</value></enum>
        <string><id>serialnumber</id><value>A1</value></string>
        <string><id>name</id><value><![CDATA[<R&D>]]></value></string>
        <supported><id>ia</id><id></id><id>ecdo</id><id>paperdetectable</id></supported>
        <sortpatch><x>1</x></sortpatch>
        <stamp><supported><id>stampcount</id></supported></stamp>
        <inquiryflatbed>
            <enum><id>language</id><value>fr_fra</value></enum>
            <supported><id>paperdetectable</id></supported>
            <sortsize>not here</sortsize>
        </inquiryflatbed>
        <enum><id>metertype</id><value>meterpower</value></enum>
        <devdevicelist><flatbedviaadf><device><devicefriendlyname>Glass</devicefriendlyname>
            </device></flatbedviaadf></devdevicelist>
        <unknown><range>x</range></unknown>
        </reportinquiry>)",
                                     {}));
    EXPECT_EQ(5u, m_config.RangeGetMin("sheetwidth", s_adf));
    EXPECT_EQ(10u, m_config.RangeGetMax("sheetwidth", s_adf));
    EXPECT_EQ(-5, static_cast<int>(m_config.RangeGetMin("thinthickenamount", s_common)));
    EXPECT_EQ("de_deu en_usa ", ListEnumValues("language", s_adf));
    EXPECT_EQ("fr_fra ", ListEnumValues("language", s_flatbed));
    EXPECT_EQ("A1 ", ListEnumValues("serialnumber", s_adf));
    EXPECT_STREQ("<R&D>", m_config.GetString("name", s_common));
    EXPECT_EQ("imageaddress none ", ListEnumValues("indexingformat"));
    EXPECT_STREQ("\t\t<sortpatch><x>1</x></sortpatch>\n",
                 m_config.GetString("sortpatch", s_common));
    EXPECT_EQ("meterpower ", ListEnumValues("metertype", s_adf));
    EXPECT_STREQ("Glass", m_config.GetString("devicefriendlyname", s_flatbed));

    const struct {
        const char* key;
        bool exists;
    } flags[] = {
        {"ecdo_adf", true},        {"ecdo", false},          {"ia", false},
        {"paperdetectable", true}, {"stamp", true},          {"paperdetectable_flatbed", true},
        {"stampcount", true},      {"inquiryflatbed", true}, {"metertypeenabled_flatbed", true},
        {"sortsize", false},
    };
    for (const auto& [key, exists] : flags) {
        EXPECT_EQ(exists, m_config.Exists(key, s_common)) << key;
    }

    // Keys from an inquiry of the imaging component get a prefix. The prefix is "mirel" if the
    // inquiry is in the reply to <interfaceopen>, and "mirel_" if it is in the reply to
    // <querysupport>.
    const char* list = "<reportinquiry><enum><id>language</id><value>x</value></enum>"
                       "<range><id>a</id><rangemax>7</rangemax></range></reportinquiry>";
    ASSERT_TRUE(DbReadConfigDocument(m_config, list, {.isImaging = true}));
    EXPECT_EQ("x ", ListEnumValues("mirellanguage", s_adf));
    ASSERT_TRUE(m_config.ProcessReportInquiryXml("mirel", std::string("<task>") + list + "</task>",
                                                 DB_ID_FIRMWARE_ENUM_FLATBED));
    EXPECT_EQ("x ", ListEnumValues("mirel_language", s_flatbed));
    EXPECT_EQ(7u, m_config.RangeGetMax("mirel_a", s_common));
}

TEST_F(Config, RefusesInvalidReports)
{
    const std::string longId(64, 'i');
    const std::string bodies[] = {
        "<range><rangemin>1</rangemin><id>a</id></range>",
        "<range><id>a</id><id>b</id></range>",
        "<enum><value>1</value></enum>",
        "<string><id></id><value>1</value></string>",
        "<stamp><enum><value>1</value></enum></stamp>",
        "<enum><id>" + longId + "</id><value>1</value></enum>",
        "<enum>",
    };
    for (const std::string& body : bodies) {
        const std::string report = "<reportinquiry>" + body + "</reportinquiry>";
        EXPECT_FALSE(DbReadConfigDocument(m_config, report, {})) << body;
        EXPECT_FALSE(m_config.ProcessReportInquiryXml("", report, DB_ID_FIRMWARE_ENUM_ADF)) << body;
    }
    for (const char* text : {"", "<a></a>", "<reportinquiry>", "</reportinquiry>"}) {
        EXPECT_FALSE(m_config.ProcessReportInquiryXml("", text, DB_ID_FIRMWARE_ENUM_ADF)) << text;
    }
}

TEST_F(Config, LoadsModelsWithoutADevice)
{
    EXPECT_EQ(17700u, m_config.RangeGetMax("zoomtofitwidth", s_common)); // the same for all models
    EXPECT_FALSE(Process("tav900")); // the device hasn't reported anything yet
    ASSERT_TRUE(Load("<string><id>vendor</id><value>Morva</value></string>"));
    EXPECT_FALSE(Load("<string><id>vendor</id><value>Other</value></string>"));
    EXPECT_FALSE(Process("nosuch"));
    EXPECT_FALSE(Process(nullptr)); // the device hasn't reported its model

    ASSERT_TRUE(Process("tav900"));
    EXPECT_STREQ("Morva", m_config.GetString("vendor", s_common));
    EXPECT_EQ(14400u, m_config.RangeGetMax("sheetwidth", s_common));
    EXPECT_EQ(40800u, m_config.RangeGetMax("sheetheight", s_common));
    EXPECT_EQ("adf ", ListEnumValues("papersource"));
    EXPECT_FALSE(m_config.Exists("printer", s_common)) << "which a scanner can lack";
    EXPECT_FALSE(m_config.Exists("duplex", s_common));
    EXPECT_EQ(0u, m_config.GetNumber("multifeedcount", s_common));

    // Begin the next session with the same scanner.
    m_config.SetNumber("multifeedcount", 3, s_common);
    ASSERT_TRUE(Load("<string><id>vendor</id><value>Other</value></string>"));
    EXPECT_TRUE(Process(nullptr));
    EXPECT_TRUE(Process(nullptr));
    EXPECT_STREQ("Morva", m_config.GetString("vendor", s_common));
    EXPECT_EQ(3u, m_config.GetNumber("multifeedcount", s_common));
}

TEST_F(Config, ReportsOfTheDeviceOverrideTheModel)
{
    m_config.SetString("model", "tav100", s_adf);
    m_config.Add("modeldirectoryflatbed", s_common);
    ASSERT_TRUE(Load("<reportinquiry><range><id>sheetheight</id><rangemax>14000</rangemax></range>"
                     "<enum><id>imageformat</id><value>new</value></enum>"
                     "<enum><id>printer</id><value>none</value><value>preimagefront</value></enum>"
                     "<enum><id>cameratype</id><value>rear</value></enum></reportinquiry>"));
    const char* flatbed = "<range><id>sheetwidth</id><rangemax>11700</rangemax></range>"
                          "<enum><id>language</id><value>fr_fra</value></enum>";
    ASSERT_TRUE(m_config.LoadReportInquiry(flatbed, true, false, DB_ID_FIRMWARE_ENUM_FLATBED));
    ASSERT_TRUE(Process(nullptr));
    EXPECT_EQ(14000u, m_config.RangeGetMax("sheetheight", s_common));
    EXPECT_EQ(11700u, m_config.RangeGetMax("sheetwidth", s_common));
    EXPECT_EQ("bw gray_8 new rgb_24 ", ListEnumValues("imageformat"));
    EXPECT_STREQ("preimagefront", m_config.GetString("printer", s_common));
    EXPECT_TRUE(m_config.Exists("duplex", s_common));
    EXPECT_EQ("fr_fra ", ListEnumValues("language", s_flatbed));

    // If the flatbed is disconnected while the scanner is being opened, its limits aren't used.
    CDbConfig without;
    without.Add("modeldirectoryflatbed", s_common);
    without.LoadReportInquiry("<a></a>", false, false, DB_ID_FIRMWARE_ENUM_ADF);
    without.LoadReportInquiry(flatbed, true, false, DB_ID_FIRMWARE_ENUM_FLATBED);
    ASSERT_TRUE(without.ProcessReportInquiry("tav100", false, nullptr));
    EXPECT_EQ(10300u, without.RangeGetMax("sheetwidth", s_common));
}

TEST_F(Config, UsesALanguageThatTheDeviceSupports)
{
    const auto use = [this](const char* a_language) {
        return m_config.UseLanguage(a_language, true, DB_ID_FIRMWARE_ENUM_ADF);
    };
    EXPECT_STREQ("fr_fra", use("fr_fra"));
    EXPECT_STREQ("en_usa", use("sv_swe"));
    m_config.LoadReportInquiry("<enum><id>language</id><value>sv_swe</value></enum>", true, false,
                               DB_ID_FIRMWARE_ENUM_ADF);
    EXPECT_STREQ("sv_swe", use("sv_swe"));
    EXPECT_STREQ("en_usa", use("fr_fra"));
    m_config.EnumAdd("language", "en_usa", s_adf);
    m_config.EnumAdd("language", "de_deu", s_adf);
    EXPECT_STREQ("de_deu", use("de_deu"));
    EXPECT_STREQ("en_usa", use("sv_swe"));
}

TEST_F(Config, SurvivesDamagedTexts)
{
    COsResource resource;
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(g_osResourceLocal, "DBCONFIG"));
    const std::string whole(resource.GetText());
    const size_t model = whole.find("<tav900>");
    const std::string report = whole.substr(whole.find("<reportinquiry>", model), 9000);

    const std::string library = m_services.Tree().Path("library.so");
    TemporaryRoot::Write(library, "library");
    ASSERT_EQ(OS_STS_SUCCESS,
              g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DRIVER_PATH, library.c_str()));
    std::minstd_rand random(1);
    for (int round = 0; round < 1000; ++round) {
        // Damage the descriptions of the models only in some rounds, because it is slow to write
        // them into the library file.
        if (round % 50 == 0) {
            std::string damaged = DamageText(whole, random) + " ";
            ASSERT_EQ(OS_STS_SUCCESS,
                      COsResource::Update(library.c_str(), "DBCONFIG", OS_RESOURCETYPE_TEXT,
                                          damaged.size(), damaged.data(), false, nullptr));
        }
        g_poslog->SetHopeless(round % 50 != 0);
        CDbConfig config;
        config.LoadReportInquiry(DamageText(report, random), round % 2 == 0, false,
                                 DB_ID_FIRMWARE_ENUM_FLATBED);
        config.LoadReportInquiry(DamageText(report, random), false, false, DB_ID_FIRMWARE_ENUM_ADF);
        if (!config.ProcessReportInquiry("tav900", true, nullptr)) {
            EXPECT_FALSE(config.Exists("processreportinquirydone", s_common));
        }
        config.ProcessReportInquiryXml("mirel", DamageText(report, random),
                                       DB_ID_FIRMWARE_ENUM_ADF);
    }
}

} // namespace
