// Tests of the database as its callers use it: values, lists and limits, and the effects of
// changes.

#include "db/core/db_cdatabase.h"

#include "db/profile/db_builtinvalues.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbtable.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/loaded_database.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <thread>

using testing::ElementsAre;
using testing::HasSubstr;

class Database : public testing::Test, public LoadedDatabase {
protected:
    Database() : LoadedDatabase("tav900") {}

    // Counts how often a value is exchanged with the device.
    struct CallCounter final : DbDeviceCallback {
        int count = 0;
        void Exchange(CDbDatum&) override { ++count; }
    };

    std::vector<std::string> GetMarkedSettings(EDBNOTIFY a_kind)
    {
        std::vector<std::string> names;
        for (DbSetting setting = db.NotifyGetFirst(a_kind); setting;
             setting = db.NotifyGetNext(a_kind, setting)) {
            names.push_back(setting->GetName() + std::to_string(setting->GetBin()));
        }
        return names;
    }
};

TEST_F(Database, ValidatesStoresAndSendsValues)
{
    const DbSetting batch = DbGetSetting(DB_ID_BATCHCOUNTENABLED);
    ASSERT_TRUE(batch);
    CallCounter calls;
    batch->RegisterCallback(DB_CALLBACK_SETLONG, &calls);

    EXPECT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(batch.GetNumber(), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    EXPECT_EQ(calls.count, 1);
    EXPECT_THAT(GetMarkedSettings(DB_NOTIFY_VALUE), testing::Contains("BATCHCOUNTENABLED1"));

    EXPECT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(calls.count, 1) << "an unchanged value isn't told again";
    CDatabase::SetDbState(DB_STATE_COMMAND);
    batch.SetFromScanner(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    CDatabase::ClearDbState(DB_STATE_COMMAND);
    EXPECT_EQ(calls.count, 2) << "unless a command wants it";

    EXPECT_EQ(batch.Set(77), DB_STS_BADVALUE);
    batch->SetAccess(DB_ACCESS_READONLY);
    EXPECT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_FALSE), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(batch.GetNumber(), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    batch.SetFromScanner(DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);
    EXPECT_EQ(batch.GetNumber(), DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);

    EXPECT_EQ(DbSetting().Set(1), DB_STS_FAILED);
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERDATE).Set(1), DB_STS_BADCONTAINER);
}

TEST_F(Database, LimitsTimeoutsAndReportsABadValue)
{
    const DbSetting timeout = DbGetSetting(DB_ID_POWEROFFTIMEOUT);
    ASSERT_TRUE(timeout);
    const int max = timeout.GetLimits().max;
    EXPECT_EQ(timeout.Set(max + 1000), DB_STS_BADVALUE);
    EXPECT_EQ(timeout.GetNumber(), max);
}

TEST_F(Database, RefusesTextsThatAreTooLong)
{
    ASSERT_EQ(DbGetSetting(DB_ID_PRINTERENABLED).Set(DB_ID_PRINTERENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
    const DbSetting message = DbGetSetting(DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    ASSERT_TRUE(message);
    const std::string longest(static_cast<int>(message->GetSizetMaxString()), 'x');
    EXPECT_EQ(message.Set(longest), DB_STS_SUCCESS);
    EXPECT_EQ(message.Set((longest + "x")), DB_STS_BADVALUE);
    EXPECT_EQ(message.GetString(), longest);
    // This string is also one character too long. Its last character is "ä" in Latin-1.
    EXPECT_EQ(message.Set(longest + "\xE4"), DB_STS_BADVALUE);

    // The limit is in characters. There is another limit in bytes, because profiles can't store
    // longer strings.
    message->SetSizetMaxString(1000);
    std::string umlauts;
    for (int i = 0; i < 600; ++i) {
        umlauts += "ä";
    }
    EXPECT_EQ(message.Set(umlauts.substr(0, 1000)), DB_STS_SUCCESS);
    EXPECT_EQ(message.Set(umlauts), DB_STS_BADVALUE);

    message->SetAccess(DB_ACCESS_READONLY);
    EXPECT_EQ(message.Set("no"), DB_STS_SUCCESS);
    EXPECT_EQ(message.GetString(), umlauts.substr(0, 1000));
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERWRITESEQUENCEMESSAGE1).SetFromScanner("by the device"),
              DB_STS_SUCCESS);
    EXPECT_EQ(message.GetString(), "by the device");
}

TEST_F(Database, FindsMachineSettingsBeforeCameraSettings)
{
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE)->GetBin(), DB_BIN_MACHINE);
    EXPECT_EQ(DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT)->GetBin(), DB_BIN_COLOR_FRONT);
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE, DB_BIN_COLOR_REAR)->GetBin(), DB_BIN_MACHINE);
    for (const char* name : {"xresolution", "imageresolutionx"}) {
        const DbSetting found = db.FindFromName(DB_BIN_BITONAL_REAR, name);
        ASSERT_TRUE(found) << name;
        EXPECT_EQ(found->GetId(), DB_ID_XRESOLUTION);
        EXPECT_EQ(found->GetBin(), DB_BIN_BITONAL_REAR);
    }
    EXPECT_EQ(db.FindFromName(DB_BIN_MACHINE, "printer")->GetId(), DB_ID_PRINTER);
    EXPECT_EQ(db.FindFromName(DB_BIN_MACHINE, "nonsense"), nullptr);

    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    source->SetAccess(DB_ACCESS_HIDDEN);
    EXPECT_TRUE(db.IsIdSupported(DB_ID_PAPERSOURCE));
    EXPECT_FALSE(db.IsIdSupportedAndNotHidden(DB_ID_PAPERSOURCE));
    source->SetAccess(DB_ACCESS_UNDEFINED);
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE), nullptr);
    EXPECT_EQ(CDbDatum::DbDatumFind(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE),
              source.GetSettingObject());
    for (const int id : {-1, 0, 157, int(DB_ID_LAST), 5000}) {
        EXPECT_EQ(DbGetSetting(id), nullptr) << id;
        EXPECT_FALSE(db.IsIdSupported(id)) << id;
    }
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE, DB_BIN_SEARCH), nullptr);
}

TEST_F(Database, ListsAndTheirValuesStayConsistent)
{
    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    auto& sourceList = static_cast<CDbEnum&>(*source);
    sourceList.InitEnumLong(DB_ACCESS_READWRITE, DB_DEVICEDATA_NONE, 5);
    for (const int value : {5, 7, 7, 6}) {
        sourceList.AddDefaultItem(value);
        sourceList.AddCurrentItem(value);
    }
    EXPECT_THAT(sourceList.CurrentList(), ElementsAre(5, 7, 6));
    sourceList.DeleteCurrentItem(5);
    EXPECT_EQ(source.GetNumber(), 7);
    sourceList.DeleteDefaultItem(5);
    EXPECT_EQ(source.GetNumber(DbValueKind::DEFAULT), 7);
    EXPECT_EQ(sourceList.GetCurrentItem(2), 3) << "what callers get behind the end";
    EXPECT_TRUE(sourceList.Compare(5, 6));
    EXPECT_FALSE(sourceList.Compare(6, 5))
        << "a value that can't be chosen here makes no difference";

    EXPECT_EQ(source.Set(6), DB_STS_SUCCESS);
    EXPECT_EQ(source.SetList({7, 6, 9}), DB_STS_SUCCESS);
    EXPECT_EQ(source.Reset(), DB_STS_SUCCESS);
    EXPECT_EQ(source.GetNumber(), 7);
    EXPECT_THAT(sourceList.CurrentList(), ElementsAre(7, 6));
    EXPECT_EQ(DbGetSetting(DB_ID_POWEROFFTIMEOUT).SetList({1}), DB_STS_BADCONTAINER);
}

TEST_F(Database, RefusesInconsistentLimits)
{
    const DbSetting range = DbGetSetting(DB_ID_POWEROFFTIMEOUT);
    static_cast<CDbRange&>(*range).SetDefault(0, 0, 100, 1);
    const struct {
        int value, min, max, step;
        EDBSTS status;
        int storedStep;
    } cases[] = {
        {5, 0, 10, 0, DB_STS_SUCCESS, 1},      {5, 5, 5, 3, DB_STS_SUCCESS, 0},
        {0, 0, 10, 20, DB_STS_BADARGUMENT, 0}, {0, 0, 0, 20, DB_STS_SUCCESS, 0},
        {0, -1, 10, 1, DB_STS_BADARGUMENT, 0}, {5, 10, 0, 1, DB_STS_BADARGUMENT, 0},
        {11, 0, 10, 1, DB_STS_BADARGUMENT, 0}, {5, 0, 101, 1, DB_STS_BADARGUMENT, 0},
        {3, 0, 10, 3, DB_STS_SUCCESS, 3},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(range.SetValueAndLimits(row.value, {row.min, row.max, row.step}), row.status)
            << row.value << " " << row.min << " " << row.max << " " << row.step;
        EXPECT_EQ(range.GetLimits().step, row.storedStep);
    }
    for (const int value : {0, 6, 9, 10}) { // 10 isn't a multiple of the step, but the maximum
        EXPECT_EQ(range->Validate({}, value), DB_STS_SUCCESS) << value;
    }
    for (const int value : {-3, 4, 11}) {
        EXPECT_EQ(range->Validate({}, value), DB_STS_BADVALUE) << value;
    }
}

// ---- Windows and sides

TEST_F(Database, WindowsUseTheBaseWindowForSharedSettings)
{
    CDbDatum* const base = CDbDatum::DbDatumFind(0, DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT);
    CDbDatum* const third = CDbDatum::DbDatumFind(3, DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT);
    ASSERT_NE(base, third);
    EXPECT_EQ(CDbDatum::DbDatumFind(3, DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT)->GetWindow(), 0);
    EXPECT_EQ(DbSetting(third).GetNumber(), DB_ID_CAMERAENABLE_ENUM_FALSE);
    EXPECT_EQ(third->GetAccess(), base->GetAccess());
    third->SetAccess(DB_ACCESS_READONLY);
    EXPECT_EQ(third->GetAccess(), DB_ACCESS_READONLY);
    EXPECT_NE(base->GetAccess(), DB_ACCESS_READONLY);

    const int before = DbSetting(base).GetNumber();
    EXPECT_EQ(DbSetting(third).Set(DB_ID_CAMERAENABLE_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(DbSetting(base).GetNumber(), before);
    EXPECT_EQ(DbSetting(third).GetValueList().size(), DbSetting(base).GetValueList().size());
    EXPECT_EQ(DbSetting(third).Reset(), DB_STS_SUCCESS);
    EXPECT_EQ(DbSetting(third).GetNumber(), DB_ID_CAMERAENABLE_ENUM_FALSE);

    db.Config().EnumAdd("app_imageformat_action", "remove");
    db.Config().EnumAdd("app_imageformat", "rgb_24");
    db.FixDefaultAll();
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEFORMAT, DB_BIN_COLOR_FRONT, 3).GetNumber(),
              DB_ID_IMAGEFORMAT_ENUM_GRAY_8);
}

TEST_F(Database, DifferencesBetweenSidesAndImagesAreCounted)
{
    const DbSetting front = DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT);
    const DbSetting rear = DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_REAR);
    const int sides = g_dbSettingTable.notify.GetSidesCount();
    ASSERT_EQ(front.Set(DB_ID_XRESOLUTION_ENUM_300_DPI), DB_STS_SUCCESS);
    EXPECT_EQ(g_dbSettingTable.notify.GetSidesCount(), sides + 1);
    EXPECT_THAT(GetMarkedSettings(DB_NOTIFY_IMAGES), testing::Contains("XRESOLUTION4"));
    ASSERT_EQ(rear.Set(DB_ID_XRESOLUTION_ENUM_300_DPI), DB_STS_SUCCESS);
    EXPECT_EQ(g_dbSettingTable.notify.GetSidesCount(), sides);
}

TEST_F(Database, MissingCamerasHaveNoSettings)
{
    EXPECT_TRUE(db.IsIdColor(DB_ID_XRESOLUTION));
    ASSERT_NE(DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_BITONAL_REAR), nullptr);
    db.Config().Delete("duplex");
    db.Config().EnumDelete("imageformat", "rgb_24");
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdColor(DB_ID_XRESOLUTION));
    EXPECT_EQ(DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_BITONAL_REAR), nullptr);
    EXPECT_NE(DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_BITONAL_FRONT), nullptr);
}

// ---- All settings

TEST_F(Database, SnapshotsAreRestoredCompletely)
{
    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    const DbSetting range = DbGetSetting(DB_ID_POWEROFFTIMEOUT);
    CDbDatum* const window = CDbDatum::DbDatumFind(2, DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT);
    const std::vector<int> list(source.GetValueList().begin(), source.GetValueList().end());
    const int values[] = {source.GetNumber(), range.GetNumber(), DbSetting(window).GetNumber()};
    const int max = range.GetLimits().max;
    // These two settings can't be used together. If both are set, the one that was set first
    // remains available, and the other one is disabled. RestoreAll must not change this.
    const DbSetting merge = DbGetSetting(DB_ID_IMAGEMERGE);
    ASSERT_EQ(merge.Set(DB_ID_IMAGEMERGE_ENUM_FRONTONTOP), DB_STS_SUCCESS);
    ASSERT_EQ(
        DbGetSetting(DB_ID_SPLITDOCUMENTCOUNT).Set(DB_ID_SPLITDOCUMENTCOUNT_ENUM_INTOTWOIMAGES),
        DB_STS_SUCCESS);
    ASSERT_EQ(merge.GetAccess(), DB_ACCESS_READWRITE);
    db.RememberAll(DbSnapshotKind::TASK);

    ASSERT_EQ(source.SetList({12}), DB_STS_SUCCESS);
    ASSERT_EQ(source.Set(12), DB_STS_SUCCESS);
    const int min = range.GetLimits().min;
    ASSERT_EQ(range.SetValueAndLimits(min, {min, min + 1, 1}), DB_STS_SUCCESS);
    window->StoreValue(values[2] + 1);
    {
        const CDbStateScope exchange(DB_STATE_DEVICEEXCHANGE);
        // The scanner reports the value that was just sent to it. This must not replace the value
        // in the snapshot.
        window->ForceCurrentLong(values[2] + 1);
    }
    ASSERT_EQ(DbGetSetting(DB_ID_SLEEVEDOCUMENT).Set(DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED),
              DB_STS_SUCCESS);
    db.RestoreAll(DbSnapshotKind::TASK);

    EXPECT_THAT(source.GetValueList(), testing::ElementsAreArray(list));
    EXPECT_EQ(source.GetNumber(), values[0]);
    EXPECT_EQ(range.GetNumber(), values[1]);
    EXPECT_EQ(range.GetLimits().max, max);
    EXPECT_EQ(DbSetting(window).GetNumber(), values[2]);
    EXPECT_EQ(merge.GetAccess(), DB_ACCESS_READWRITE);
}

TEST_F(Database, TheStatusReplyContainsTheIdsOfTaskAndReply)
{
    db.SetTaskId(5);
    db.SetReplyId(12);
    db.CreateTaskReportStatus("success", nullptr, true);
    EXPECT_THAT(db.GetXmlTask()->GetTaskBuffer(),
                testing::AllOf(HasSubstr("5' reply="), HasSubstr("12'>"),
                               HasSubstr("<status>success</status>"), HasSubstr("</task>")));
}

TEST_F(Database, TheDumpContainsChangedValues)
{
    const DbSetting timeout = DbGetSetting(DB_ID_POWEROFFTIMEOUT);
    const int value = timeout.GetLimits().max;
    ASSERT_EQ(timeout.Set(value), DB_STS_SUCCESS);
    db.Dump("Changed.txt");
    std::string dump;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Tree().RootPath())) {
        if (entry.path().filename().string().starts_with("Changed_")) {
            dump = TemporaryRoot::Read(entry.path());
        }
    }
    EXPECT_THAT(dump, HasSubstr(" 212 POWEROFFTIMEOUT                  range(readwrite,long,"));
    EXPECT_THAT(dump, HasSubstr(": " + std::to_string(value) + " "));
    EXPECT_THAT(dump, HasSubstr("(DB_NOTIFY_VALUE,DB_NOTIFY_PROFILES)\r\n"));
}

TEST_F(Database, OnlyTheFirstDatabaseIsUsed)
{
    {
        CDatabase second;
        EXPECT_TRUE(DbGetSetting(DB_ID_PAPERSOURCE));
    }
    EXPECT_EQ(DbGetSetting(DB_ID_BATCHCOUNTENABLED).Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
}

// ---- Threads

// While a thread waits for the device, other threads can change settings. The waiting thread then
// uses their changes.
TEST_F(Database, ReleasesItsLockDuringDeviceCalls)
{
    struct Device final : DbDeviceCallback {
        std::atomic<bool> isDone = false;
        void Exchange(CDbDatum&) override
        {
            std::thread([this] {
                std::ignore = DbGetSetting(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_FLATBED);
                isDone = true;
            }).join();
        }
    } device;
    const DbSetting toggle = DbGetSetting(DB_ID_TOGGLEPATCH);
    ASSERT_TRUE(toggle);
    static_cast<CDbEnum&>(*DbGetSetting(DB_ID_PAPERSOURCE).GetSettingObject())
        .AddCurrentItem(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    ASSERT_EQ(toggle.Set(DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES), DB_STS_SUCCESS);

    const DbSetting batch = DbGetSetting(DB_ID_BATCHCOUNTENABLED);
    db.RegisterCallback(DB_CALLBACK_SETLONG, DB_ID_BATCHCOUNTENABLED, DB_BIN_MACHINE, &device);
    EXPECT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_TRUE(device.isDone);
    EXPECT_EQ(toggle.GetNumber(), DB_ID_TOGGLEPATCH_ENUM_NONE);
}

TEST_F(Database, SupportsSeveralThreads)
{
    std::atomic<int> faults = 0;
    std::vector<std::thread> threads;
    for (int number = 1; number <= 4; ++number) {
        threads.emplace_back([&, number] {
            const std::string mine = "thread" + std::to_string(number);
            const DbSetting camera = DbGetSetting(DB_ID_XRESOLUTION, number + 1);
            for (int i = 0; i < 300; ++i) {
                const int value =
                    i % 2 == 0 ? DB_ID_XRESOLUTION_ENUM_200_DPI : DB_ID_XRESOLUTION_ENUM_300_DPI;
                faults += camera.Set(value) != DB_STS_SUCCESS;
                faults += camera.GetNumber() != value;
                std::ignore = DbGetSetting(DB_ID_PRINTERWRITESEQUENCEMESSAGE1).SetFromScanner(mine);
                faults += !DbGetSetting(DB_ID_PRINTERWRITESEQUENCEMESSAGE1)
                               .GetString()
                               .starts_with("thread");
                db.CreateTaskReportStatus(mine.c_str(), nullptr, true);
                faults += std::string_view(db.GetXmlTask()->GetTaskBuffer()).find(mine) ==
                          std::string_view::npos;
                db.NotifyResetAll();
                if (i % 50 == 0) { // also create the tasks of a scan setup
                    faults += db.MakeXmlAll(nullptr, nullptr) != OS_STS_SUCCESS;
                    faults += std::string_view(db.GetDbMakeXml()->GetTaskBuffer())
                                  .find("<setwindoworder>") == std::string_view::npos;
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(faults, 0);
}

// ---- Resources

TEST_F(Database, RefusesDamagedResources)
{
    COsResource resource;
    for (const char* name : {"LOOKUP", "DATABASE"}) {
        ASSERT_EQ(resource.Open(g_osResourceLocal, name), OS_STS_SUCCESS);
        const std::string whole(resource.GetText());
        resource.Close();
        const auto load = [&](const std::string& a_text) {
            return name == std::string("LOOKUP") ? CDbLookup().Open(a_text)
                                                 : DbLoadBuiltInValues(a_text);
        };
        EXPECT_EQ(load(whole), DB_STS_SUCCESS) << name;
        unsigned random = 1;
        for (int i = 0; i < 60; ++i) {
            random = random * 1103515245 + 12345;
            const size_t place = random % whole.size();
            EXPECT_NE(load(whole.substr(0, place)), DB_STS_SUCCESS) << name << " cut at " << place;
            std::string spoiled = whole;
            for (size_t at = place; at < spoiled.size(); at += 997) {
                spoiled[at] = static_cast<char>(random >> at % 23);
            }
            std::ignore = load(spoiled); // some damaged texts are still valid
        }
    }
}
