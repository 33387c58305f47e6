// Tests of the rules for settings: how they adapt to the model, and to changes of other settings.

#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/loaded_database.h"

#include <algorithm>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::HasSubstr;

class Capabilities : public testing::Test, public LoadedDatabase {
protected:
    Capabilities() : LoadedDatabase("tav900") {}

    CDbEnum& GetEnum(EDBID a_id, EDBBIN a_bin = DB_BIN_MACHINE)
    {
        return *static_cast<CDbEnum*>(CDbDatum::DbDatumFind(0, a_id, a_bin));
    }

    // Replaces the values of a_enum, then lets its rule determine the default again.
    void Fix(CDbEnum& a_enum, std::initializer_list<int> a_values)
    {
        a_enum.InitEnumLong(DB_ACCESS_READWRITE, DB_DEVICEDATA_FWADFFLATBEDMIREL,
                            *a_values.begin());
        for (const int value : a_values) {
            a_enum.AddDefaultItem(value);
            a_enum.AddCurrentItem(value);
        }
        a_enum.FixDefault();
    }

    std::string GetSentXml(CDbDatum& a_datum)
    {
        db.GetDbMakeXml()->StartTask(0, 0, nullptr);
        db.GetDbMakeXml()->StartCommand("setconfig", 1);
        a_datum.MakeXml(a_datum.GetCurrentLong(), DB_DEVICEDATA_FWADFFLATBED);
        db.GetDbMakeXml()->FinalizeCommand("setconfig");
        db.GetDbMakeXml()->FinalizeTask();
        return db.GetDbMakeXml()->GetTaskBuffer();
    }
};

TEST_F(Capabilities, PaperSourcesDependOnTheFlatbed)
{
    CDbEnum& source = GetEnum(DB_ID_PAPERSOURCE);
    for (const char* key : {"modeldirectoryflatbed", "inquiryflatbed"}) {
        db.Config().Delete(key);
    }
    const auto list = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13};
    Fix(source, list);
    for (int i = 0; i < source.GetDefaultItemCount(); ++i) {
        EXPECT_THAT(source.GetDefaultItem(i), testing::AnyOf(2, 4, 5, 6, 7, 12));
    }
    EXPECT_EQ(source.GetCurrentLong(), DB_ID_PAPERSOURCE_ENUM_ADF);

    db.Config().Add("modeldirectoryflatbed");
    Fix(source, list);
    EXPECT_TRUE(source.HasCurrentItem(DB_ID_PAPERSOURCE_ENUM_FLATBED));
    EXPECT_TRUE(source.HasCurrentItem(DB_ID_PAPERSOURCE_ENUM_ADFFLATBED));

    // Only the feeder detects patch codes, so it becomes a paper source in addition to the flatbed.
    ASSERT_EQ(DbSetting(&source).Set(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_TOGGLEPATCH).Set(DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES),
              DB_STS_SUCCESS);
    EXPECT_EQ(source.GetCurrentLong(), DB_ID_PAPERSOURCE_ENUM_ADFFLATBED);
    // The task for the feeder's device library doesn't mention the flatbed.
    EXPECT_THAT(GetSentXml(source), HasSubstr("<papersource>adf</papersource>"));
}

TEST_F(Capabilities, PatchTogglingIsTurnedOffByOtherSettings)
{
    CDbEnum& toggle = GetEnum(DB_ID_TOGGLEPATCH);
    CDbEnum& split = GetEnum(DB_ID_SPLITDOCUMENTCOUNT);
    split.SetAccess(DB_ACCESS_READWRITE);
    const auto start = [&] { toggle.StoreValue(DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES); };

    start();
    split.StoreValue(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE);
    g_dbSettingTable.FixCurrentAll(&split);
    EXPECT_EQ(toggle.GetCurrentLong(), DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES);
    split.StoreValue(2);
    split.SetAccess(DB_ACCESS_READONLY);
    g_dbSettingTable.FixCurrentAll(&split);
    EXPECT_EQ(toggle.GetCurrentLong(), DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES) << "split can't be set";
    split.SetAccess(DB_ACCESS_READWRITE);
    g_dbSettingTable.FixCurrentAll(&split);
    EXPECT_EQ(toggle.GetCurrentLong(), DB_ID_TOGGLEPATCH_ENUM_NONE);

    start();
    CDbEnum& cropping = GetEnum(DB_ID_CROPPINGMODE, DB_BIN_BITONAL_REAR);
    cropping.StoreValue(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS);
    g_dbSettingTable.FixCurrentAll(&cropping);
    EXPECT_EQ(toggle.GetCurrentLong(), DB_ID_TOGGLEPATCH_ENUM_NONE) << "any camera counts";

    start();
    EXPECT_THAT(GetSentXml(toggle), HasSubstr(">bothsides<"));
    GetEnum(DB_ID_PREVIEWMODE).StoreValue(DB_ID_PREVIEWMODE_ENUM_TRUE);
    EXPECT_THAT(GetSentXml(toggle), HasSubstr(">none<"));
}

TEST_F(Capabilities, DependentSettingsAreEnabledBySwitches)
{
    CDbDatum* const thickness =
        CDbDatum::DbDatumFind(0, DB_ID_STAMPBORDERTHICKNESS, DB_BIN_MACHINE);
    CDbEnum& border = GetEnum(DB_ID_STAMPBORDER);
    thickness->SetAccess(DB_ACCESS_READWRITE);
    border.SetAccess(DB_ACCESS_READWRITE);
    for (const auto& [value, access] :
         {std::pair(DB_ID_STAMPBORDER_ENUM_OFF, DB_ACCESS_DISABLED),
          std::pair(DB_ID_STAMPBORDER_ENUM_ON, DB_ACCESS_READWRITE)}) {
        border.StoreValue(value);
        g_dbSettingTable.FixCurrentAll(&border);
        EXPECT_EQ(thickness->GetAccess(), access);
    }
    db.Config().Delete("stamp");
    thickness->FixDefault();
    EXPECT_FALSE(thickness->IsSupported());
}

TEST_F(Capabilities, TheLogContainsWhichChangeDisabledASetting)
{
    const std::string path = Tree().Path("tav.log");
    g_poslog->Setup(path.c_str(), 1, nullptr, nullptr);
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPBORDER).Set(DB_ID_STAMPBORDER_ENUM_ON), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPBORDER).Set(DB_ID_STAMPBORDER_ENUM_OFF), DB_STS_SUCCESS);
    EXPECT_THAT(TemporaryRoot::Read(path),
                HasSubstr("=== STAMPBORDERTHICKNESS(0,1) access:disabled "
                          "was:readwrite by:STAMPBORDER"));
}

// Settings for diagnostics and meters are available if the selected device (DB_ID_FIRMWARE) has
// them.
TEST_F(Capabilities, ServiceSettingsDependOnTheSelectedDevice)
{
    const auto ask = [&](EDBID a_id) {
        return CDbDatum::DbDatumFind(0, a_id, DB_BIN_MACHINE)->GetAccess();
    };
    db.Config().EnumAdd("diagnostictype", "diagflatbed", DB_CONFIGTARGET_FLATBED);
    db.Config().EnumDelete("diagnostictype", "diagflatbed", DB_CONFIGTARGET_ADF);
    db.Config().Delete("metertypeenabled", DB_CONFIGTARGET_FLATBED);
    GetEnum(DB_ID_FIRMWARE).AddCurrentItem(DB_ID_FIRMWARE_ENUM_FLATBED);

    ASSERT_EQ(DbGetSetting(DB_ID_FIRMWARE).Set(DB_ID_FIRMWARE_ENUM_ADF), DB_STS_SUCCESS);
    db.FixAccessAll();
    EXPECT_EQ(ask(DB_ID_DIAGFLATBED), DB_ACCESS_HIDDEN);
    ASSERT_EQ(DbGetSetting(DB_ID_FIRMWARE).Set(DB_ID_FIRMWARE_ENUM_FLATBED), DB_STS_SUCCESS);
    EXPECT_EQ(ask(DB_ID_DIAGFLATBED), DB_ACCESS_READWRITE);
    EXPECT_EQ(ask(DB_ID_METERPOWER), DB_ACCESS_HIDDEN);
    EXPECT_EQ(ask(DB_ID_METERPAGECOUNT), DB_ACCESS_READWRITE);
    EXPECT_EQ(ask(DB_ID_MAGNIFICATIONREARX), DB_ACCESS_DISABLED);
}

// After any change, the access of every setting is correct, even if it depends on the change only
// indirectly.
TEST_F(Capabilities, EachChangeUpdatesTheAccessOfAllSettings)
{
    for (const char* key :
         {"inquiryflatbed", "flatbedmultidoclocate", "sleevemultidoclocate", "dualstacking"}) {
        db.Config().Add(key);
    }
    db.FixDefaultAll();
    std::vector<CDbDatum*> all;
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum != nullptr;
         datum = CDbDatum::DbDatumFindNext(datum)) {
        all.push_back(datum);
    }
    std::minstd_rand random;
    for (int turn = 0; turn < 3000 && !HasFailure(); ++turn) {
        const DbSetting setting = all[random() % all.size()];
        const std::span<const int> values = setting.GetValueList();
        if (values.size() > 1 && setting->GetId() != DB_ID_LANGUAGE &&
            setting.Set(values[random() % values.size()]) == DB_STS_SUCCESS) {
            std::vector<EDBACCESS> accesses;
            std::ranges::transform(all, std::back_inserter(accesses), &CDbDatum::GetAccess);
            db.FixAccessAll();
            for (size_t i = 0; i < all.size(); ++i) {
                EXPECT_EQ(all[i]->GetAccess(), accesses[i])
                    << setting->GetName() << " " << setting.GetNumber() << ": "
                    << all[i]->GetName();
            }
        }
    }
}

TEST_F(Capabilities, DisabledSettingsAreTurnedOff)
{
    db.Config().Add("flatbedmultidoclocate");
    CDbEnum& locate = GetEnum(DB_ID_FLATBEDMULTIDOCLOCATE);
    CDbEnum& source = GetEnum(DB_ID_PAPERSOURCE);
    locate.SetAccess(DB_ACCESS_READWRITE);
    locate.StoreValue(DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_ON);
    source.StoreValue(DB_ID_PAPERSOURCE_ENUM_ADF);
    g_dbSettingTable.FixCurrentAll(&source);
    EXPECT_EQ(locate.GetAccess(), DB_ACCESS_DISABLED);
    EXPECT_EQ(locate.GetCurrentLong(), DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_OFF);
    source.StoreValue(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    g_dbSettingTable.FixCurrentAll(&source);
    EXPECT_EQ(locate.GetAccess(), DB_ACCESS_READWRITE);
    EXPECT_EQ(locate.GetCurrentLong(), DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_OFF);
}

TEST_F(Capabilities, ListsContainOnlySupportedValues)
{
    CDbEnum& guardian = GetEnum(DB_ID_FEEDGUARDIAN);
    const auto setWords = [&](std::initializer_list<const char*> a_words) {
        for (const DbValueNames& value : guardian.GetLookupRecord()->values) {
            db.Config().EnumDelete("feedguardian", value.lexicon);
        }
        for (const char* word : a_words) {
            db.Config().EnumAdd("feedguardian", word);
        }
        Fix(guardian, {1, 2});
    };
    const auto& values = guardian.GetLookupRecord()->values;
    setWords({values[0].lexicon, values[1].lexicon});
    EXPECT_EQ(guardian.GetAccess(), DB_ACCESS_READWRITE);
    setWords({values[1].lexicon});
    EXPECT_EQ(guardian.GetAccess(), DB_ACCESS_READONLY) << "there is no choice";
    EXPECT_THAT(guardian.CurrentList(), ElementsAre(values[1].value));
    setWords({});
    EXPECT_FALSE(guardian.IsSupported());

    const DbSetting feed = DbGetSetting(DB_ID_ADFACTIVEFEED);
    ASSERT_EQ(feed.GetNumber(DbValueKind::DEFAULT), DB_ID_ADFACTIVEFEED_ENUM_NORMAL);
    db.Config().EnumDelete("adfactivefeed", "normal");
    db.FixDefaultAll();
    EXPECT_EQ(feed.GetNumber(DbValueKind::DEFAULT), DB_ID_ADFACTIVEFEED_ENUM_NONE);
    EXPECT_EQ(feed.GetNumber(), DB_ID_ADFACTIVEFEED_ENUM_NONE);
}

TEST_F(Capabilities, FrontEndsCanRestrictListsForASession)
{
    const auto listOf = [](int a_id, DbValueKind a_which) {
        const OsGuard guard(g_dbLock);
        const std::span<const int> list = DbGetSetting(a_id).GetValueList(a_which);
        return std::vector<int>(list.begin(), list.end());
    };
    const std::vector<int> all = listOf(DB_ID_COMPRESSION, DbValueKind::CURRENT);
    ASSERT_LT(1u, all.size());
    db.Config().EnumAdd("app_compressionmode_action", "remove");
    db.Config().EnumAdd("app_compressionmode", "group4");
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_FALSE(DbGetSetting(DB_ID_COMPRESSION).ListContains(DB_ID_COMPRESSION_ENUM_GROUP4));
    EXPECT_EQ(all.size() - 1, listOf(DB_ID_COMPRESSION, DbValueKind::CURRENT).size());

    for (const DbValueNames& value : DbGetSetting(DB_ID_COMPRESSION)->GetLookupRecord()->values) {
        db.Config().EnumAdd("app_compressionmode", value.lexicon);
    }
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_EQ(all, listOf(DB_ID_COMPRESSION, DbValueKind::CURRENT)) << "nothing would be left";
    EXPECT_TRUE(
        DbGetSetting(DB_ID_COMPRESSION).ListContains(DbGetSetting(DB_ID_COMPRESSION).GetNumber()));

    const std::vector<int> languages = listOf(DB_ID_LANGUAGE, DbValueKind::DEFAULT);
    db.Config().EnumDelete("app_compressionmode_action", "remove");
    std::ignore = DbGetSetting(DB_ID_XFERCOUNT).Set(3);
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_EQ(all, listOf(DB_ID_COMPRESSION, DbValueKind::CURRENT));
    EXPECT_EQ(languages, listOf(DB_ID_LANGUAGE, DbValueKind::DEFAULT));
    EXPECT_EQ(0, DbGetSetting(DB_ID_XFERCOUNT).GetNumber());
    EXPECT_EQ(3u, listOf(DB_ID_INDICATORSMODE, DbValueKind::CURRENT).size())
        << "neither info nor error";
    EXPECT_EQ(5u, listOf(DB_ID_INDICATORSMODE, DbValueKind::DEFAULT).size());
}

TEST_F(Capabilities, StackingLengthsKeepTheirOrder)
{
    db.Config().Add("dualstacking");
    db.Config().Delete("dualstackingpatchtype10thru15");
    db.FixDefaultAll();
    const DbSetting first = DbGetSetting(DB_ID_DUALSTACKINGLENGTH1);
    const DbSetting second = DbGetSetting(DB_ID_DUALSTACKINGLENGTH2);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->GetAccess(), DB_ACCESS_DISABLED);
    EXPECT_EQ(second->GetAccess(), DB_ACCESS_HIDDEN);
    ASSERT_EQ(DbGetSetting(DB_ID_DUALSTACKINGENABLED).Set(DB_ID_DUALSTACKINGENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
    ASSERT_EQ(
        DbGetSetting(DB_ID_DUALSTACKINGLENGTHMODE).Set(DB_ID_DUALSTACKINGLENGTHMODE_ENUM_BETWEEN),
        DB_STS_SUCCESS);
    ASSERT_EQ(first.Set(5000), DB_STS_SUCCESS);
    EXPECT_EQ(second.GetNumber(), 5000);
    ASSERT_EQ(second.Set(4000), DB_STS_SUCCESS);
    EXPECT_EQ(first.GetNumber(), 4000);
    EXPECT_EQ(DbGetSetting(DB_ID_DUALSTACKINGPATCHTYPE12, DB_BIN_MACHINE), nullptr)
        << "only some models have these";

    db.Config().Delete("dualstacking");
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdSupported(DB_ID_DUALSTACKINGLENGTH1));
    EXPECT_FALSE(db.IsIdSupported(DB_ID_DUALSTACKINGSTACK));
}

TEST_F(Capabilities, LongPaperModeAppliesToAllCameras)
{
    const auto set = [](EDBID a_id, int a_value, EDBBIN a_bin = DB_BIN_MACHINE) {
        EXPECT_EQ(DbGetSetting(a_id, a_bin, 0).Set(a_value), DB_STS_SUCCESS) << a_id;
    };
    const auto modes = [] {
        std::vector<int> all;
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            all.push_back(DbGetSetting(DB_ID_CROPPINGMODE, bin, 0).GetNumber());
        }
        return all;
    };
    constexpr int longPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    constexpr int fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    constexpr int relative = DB_ID_CROPPINGMODE_ENUM_DOCUMENT;
    constexpr int automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;

    set(DB_ID_CROPPINGMODE, longPaper, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(modes(), testing::Each(longPaper));
    set(DB_ID_CROPPINGMODE, relative, DB_BIN_BITONAL_REAR);
    EXPECT_THAT(modes(), testing::Each(relative));
    set(DB_ID_IMAGEEDGEFILL, DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(modes(), ElementsAre(relative, relative, automatic, relative));

    set(DB_ID_CROPPINGMODE, longPaper, DB_BIN_COLOR_FRONT);
    set(DB_ID_PAGECOUNT, 64);
    EXPECT_THAT(modes(), testing::Each(fixed)) << "any number of sheets ends it";
}

TEST_F(Capabilities, BothImageTypesOfASideDetectColorInTheSameWay)
{
    const auto read = [](EDBID a_id) {
        std::vector<int> all;
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            all.push_back(DbGetSetting(a_id, bin, 0).GetNumber());
        }
        return all;
    };
    const auto set = [](EDBID a_id, int a_value) {
        EXPECT_EQ(DbGetSetting(a_id, DB_BIN_COLOR_FRONT, 0).Set(a_value), DB_STS_SUCCESS) << a_id;
    };
    set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM);
    EXPECT_THAT(read(DB_ID_AUTOCOLORAMOUNT), ElementsAre(47, 1, 47, 1));
    EXPECT_EQ(DbGetSetting(DB_ID_AUTOCOLORAMOUNT, DB_BIN_COLOR_FRONT, 0)->GetAccess(),
              DB_ACCESS_DISABLED);
    set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM);
    set(DB_ID_AUTOCOLORAMOUNT, 150);
    EXPECT_THAT(read(DB_ID_AUTOCOLORAMOUNT), ElementsAre(150, 1, 150, 1));
    set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_NONE);
    EXPECT_THAT(read(DB_ID_AUTOCOLORAMOUNT), ElementsAre(1, 1, 1, 1));
}

// Both sides can be merged into one image only if each of them has a single image, and if no other
// setting adds or removes images.
TEST_F(Capabilities, MergingRequiresOneImagePerSide)
{
    const auto put = [](EDBID a_id, int a_bin, int a_value) {
        const DbSetting setting = DbGetSetting(a_id, a_bin, 0);
        setting->StoreValue(a_value);
        g_dbSettingTable.FixCurrentAll(setting.GetSettingObject());
    };
    const auto turn = [&](int a_bin, int a_value) { put(DB_ID_CAMERAENABLE, a_bin, a_value); };
    const auto turnAll = [&] {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            turn(bin,
                 DbIsColorBin(bin) ? DB_ID_CAMERAENABLE_ENUM_FALSE : DB_ID_CAMERAENABLE_ENUM_TRUE);
        }
    };
    turnAll();
    CDbEnum& merge = GetEnum(DB_ID_IMAGEMERGE);
    ASSERT_EQ(DbSetting(&merge).Set(DB_ID_IMAGEMERGE_ENUM_FRONTONTOP), DB_STS_SUCCESS);
    EXPECT_EQ(merge.GetAccess(), DB_ACCESS_READWRITE);
    EXPECT_THAT(GetSentXml(merge), HasSubstr(">frontontop<"));

    const struct {
        EDBID id;
        int bin;
        int value;
    } causes[] = {
        {DB_ID_INPUTDOCUMENT, DB_BIN_MACHINE, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT},
        {DB_ID_PAPERSOURCE, DB_BIN_MACHINE, DB_ID_PAPERSOURCE_ENUM_FLATBED},
        {DB_ID_SIDESDIFFERENT, DB_BIN_MACHINE, DB_ID_SIDESDIFFERENT_ENUM_TRUE},
        {DB_ID_AUTOCOLORCONTENT, DB_BIN_COLOR_REAR, DB_ID_AUTOCOLORCONTENT_ENUM_LOW},
        {DB_ID_CAMERAENABLE, DB_BIN_COLOR_REAR, DB_ID_CAMERAENABLE_ENUM_TRUE},
    };
    for (const auto& [id, bin, value] : causes) {
        const int before = DbGetSetting(id, bin, 0).GetNumber();
        put(id, bin, value);
        EXPECT_EQ(merge.GetAccess(), DB_ACCESS_READWRITEDISABLED) << id;
        EXPECT_THAT(GetSentXml(merge), HasSubstr(">none<")) << id;
        put(id, bin, before);
        turnAll(); // some of the settings turn cameras off
        EXPECT_EQ(merge.GetAccess(), DB_ACCESS_READWRITE) << id;
    }
}

TEST_F(Capabilities, PositionsAreLimitedToTheSheet)
{
    const DbSetting sheet = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST);
    const DbSetting position = DbGetSetting(DB_ID_PRINTERPOSITION);
    const int longest = position.GetLimits(DbValueKind::DEFAULT).max;
    position->StoreValue(20000);
    ASSERT_EQ(sheet.Set(14000), DB_STS_SUCCESS);
    EXPECT_EQ(position.GetNumber(), 14000);
    EXPECT_EQ(position.GetLimits().max, 14000);
    ASSERT_EQ(sheet.Set(sheet.GetLimits().max), DB_STS_SUCCESS);
    EXPECT_EQ(position.GetLimits().max, longest);
}

TEST_F(Capabilities, RefusesATimeFormatThatMakesThePrintedTextTooLong)
{
    const DbSetting time = DbGetSetting(DB_ID_PRINTERTIMEFORMAT);
    EXPECT_EQ(time->GetAccess(), DB_ACCESS_DISABLED) << "nothing is printed";
    ASSERT_EQ(DbGetSetting(DB_ID_PRINTERENABLED).Set(DB_ID_PRINTERENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
    EXPECT_EQ(time.Set(DB_ID_PRINTERTIMEFORMAT_ENUM_HHMMSS24), DB_STS_SUCCESS);

    const DbSetting sequence = DbGetSetting(DB_ID_PRINTERWRITESEQUENCESTRING);
    const std::string times(sequence->GetSizetMaxString() / 8, 'T');
    ASSERT_EQ(sequence->ForceCurrentString(times.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(time.Set(DB_ID_PRINTERTIMEFORMAT_ENUM_HHMMSSXX24), DB_STS_BADVALUE);
    EXPECT_EQ(time.GetNumber(), DB_ID_PRINTERTIMEFORMAT_ENUM_HHMMSS24);
}

TEST_F(Capabilities, APatchActionIsAssignedToOnePatchTypeOnly)
{
    const DbSetting first = DbGetSetting(DB_ID_PATCHTYPE10);
    const DbSetting second = DbGetSetting(DB_ID_PATCHTYPE12);
    ASSERT_EQ(first.Set(DB_ID_PATCHTYPE10_ENUM_ENDJOB), DB_STS_SUCCESS);
    ASSERT_EQ(second.Set(DB_ID_PATCHTYPE12_ENUM_ENDJOB), DB_STS_SUCCESS);
    EXPECT_EQ(first.GetNumber(), DB_ID_PATCHTYPE10_ENUM_NONE);
    EXPECT_EQ(second.GetNumber(), DB_ID_PATCHTYPE12_ENUM_ENDJOB);

    for (const char* word : {"none", "multifeedoffonesheet", "multifeedoffbetween", "endjob"}) {
        db.Config().EnumDelete("patchtypeaction", word);
    }
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdSupported(DB_ID_PATCHTYPE10));
}

TEST_F(Capabilities, CurrentWindowAndCameraStayConsistent)
{
    const auto set = [&](EDBID a_id, int a_value) {
        EXPECT_EQ(DbGetSetting(a_id).Set(a_value), DB_STS_SUCCESS) << a_id << " " << a_value;
    };
    set(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    set(DB_ID_WINDOW, DB_ID_WINDOW_ENUM_3);
    EXPECT_EQ(db.GetWindowBin(), DB_ID_WINDOWBIN_ENUM_REARCOLOR_03);
    set(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_02);
    EXPECT_EQ(db.GetWindow(), DB_ID_WINDOW_ENUM_2);
    set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    EXPECT_EQ(db.GetWindowBin(), DB_ID_WINDOWBIN_ENUM_REARBITONAL_02);
    set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    EXPECT_EQ(db.GetWindowBin(), DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_02);

    db.Config().Delete("duplex");
    db.FixDefaultAll();
    EXPECT_FALSE(DbGetSetting(DB_ID_WINDOWBIN).ListContains(DB_ID_WINDOWBIN_ENUM_REARCOLOR_00));
    EXPECT_TRUE(DbGetSetting(DB_ID_WINDOWBIN).ListContains(DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00));
}

TEST_F(Capabilities, SettingAnImageAddressTurnsThemOn)
{
    for (const char* format : {"none", "singlepage", "imageaddress"}) {
        db.Config().EnumAdd("indexingformat", format);
    }
    db.FixDefaultAll();
    CDbEnum& format = GetEnum(DB_ID_INDEXINGFORMAT);
    const auto start = [&] {
        ASSERT_EQ(DbSetting(&format).Set(DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE), DB_STS_SUCCESS);
    };
    start();
    EXPECT_EQ(CDbDatum::DbDatumFind(0, DB_ID_PATCHLEVEL2, DB_BIN_MACHINE)->GetAccess(),
              DB_ACCESS_READWRITEDISABLED);
    ASSERT_EQ(DbGetSetting(DB_ID_BATCHCOUNTENABLED).Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
    EXPECT_EQ(format.GetCurrentLong(), DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEADDRESS_B).SetFromScanner(""), DB_STS_SUCCESS);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEADDRESS_B).Set("12"), DB_STS_BADVALUE);

    for (const char* word : {"none", "singlepage", "imageaddress"}) {
        db.Config().EnumDelete("indexingformat", word);
    }
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdSupported(DB_ID_BATCHCOUNT));
    EXPECT_FALSE(db.IsIdSupported(DB_ID_IMAGEADDRESS_A));
}

TEST_F(Capabilities, CompressionIsTranslatedForTheOtherImageType)
{
    CDbEnum& bitonal = GetEnum(DB_ID_COMPRESSION, DB_BIN_BITONAL_REAR);
    CDbEnum& color = GetEnum(DB_ID_COMPRESSION, DB_BIN_COLOR_FRONT);
    EXPECT_FALSE(color.Compare(DB_ID_COMPRESSION_ENUM_GROUP4, DB_ID_COMPRESSION_ENUM_JPEG));
    EXPECT_TRUE(color.Compare(DB_ID_COMPRESSION_ENUM_NONE, DB_ID_COMPRESSION_ENUM_GROUP4));
    color.Copy(DB_ID_COMPRESSION_ENUM_GROUP4);
    EXPECT_EQ(color.GetCurrentLong(), DB_ID_COMPRESSION_ENUM_JPEG);
    bitonal.Copy(DB_ID_COMPRESSION_ENUM_JPEG);
    EXPECT_EQ(bitonal.GetCurrentLong(), DB_ID_COMPRESSION_ENUM_GROUP4);

    db.Config().EnumAdd("compressionallowed", "false");
    color.FixDefault();
    EXPECT_THAT(color.CurrentList(), ElementsAre(DB_ID_COMPRESSION_ENUM_NONE));
}

TEST_F(Capabilities, PreviewsHaveALowResolution)
{
    CDbEnum& resolution = GetEnum(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT);
    resolution.StoreValue(DB_ID_XRESOLUTION_ENUM_600_DPI);
    EXPECT_THAT(GetSentXml(resolution), HasSubstr(">600_dpi<"));
    GetEnum(DB_ID_PREVIEWMODE).StoreValue(DB_ID_PREVIEWMODE_ENUM_TRUE);
    GetEnum(DB_ID_PREVIEWQUALITY).StoreValue(DB_ID_PREVIEWQUALITY_ENUM_NORMAL);
    EXPECT_THAT(GetSentXml(resolution), HasSubstr(">150_dpi<"));
    GetEnum(DB_ID_PREVIEWQUALITY).StoreValue(DB_ID_PREVIEWQUALITY_ENUM_HIGH);
    EXPECT_THAT(GetSentXml(resolution), HasSubstr(">600_dpi<"));
}

TEST_F(Capabilities, TheLanguageSettingChangesTheLocale)
{
    const DbSetting language = DbGetSetting(DB_ID_LANGUAGE);
    ASSERT_EQ(language.Set(DB_ID_LANGUAGE_ENUM_DE_DEU), DB_STS_SUCCESS);
    EXPECT_STREQ(g_poslocale->GetLanguageName(), "de_deu");
    ASSERT_EQ(language.Set(DB_ID_LANGUAGE_ENUM_AUTO), DB_STS_SUCCESS);
    EXPECT_EQ(language.GetNumber(), g_poslocale->GetLanguageId(nullptr));
}
