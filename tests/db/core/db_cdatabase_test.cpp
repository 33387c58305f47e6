// The database as its callers see it: values, lists and limits, and what a change brings about.

#include "db/core/db_cdatabase.h"

#include "db/core/db_cdbenum.h"
#include "db/profile/db_builtinvalues.h"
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

    // How often the device would have been told a value.
    struct Calls {
        int count = 0;
        static EOSSTS Count(void* a_callback)
        {
            ++static_cast<Calls*>(static_cast<DbCallback*>(a_callback)->context)->count;
            return OS_STS_SUCCESS;
        }
    };

    std::vector<std::string> Marked(EDBNOTIFY a_kind)
    {
        std::vector<std::string> names;
        for (CDbDatum* datum = db.NotifyGetFirst(a_kind); datum != nullptr;
             datum = db.NotifyGetNext(a_kind, datum)) {
            names.push_back(datum->GetName() + std::to_string(datum->GetBin()));
        }
        return names;
    }
};

TEST_F(Database, AValueIsCheckedStoredAndTold)
{
    CDbDatum* const batch = db.Find(DB_ID_BATCHCOUNTENABLED);
    ASSERT_NE(batch, nullptr);
    Calls calls;
    ASSERT_EQ(batch->RegisterCallback(DB_CALLBACK_SETLONG, Calls::Count, &calls), DB_STS_SUCCESS);

    EXPECT_EQ(db.SetCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentLong(batch), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    EXPECT_EQ(calls.count, 1);
    EXPECT_THAT(Marked(DB_NOTIFY_VALUE), testing::Contains("BATCHCOUNTENABLED1"));

    EXPECT_EQ(db.SetCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(calls.count, 1) << "an unchanged value isn't told again";
    CDatabase::SetDbState(DB_STATE_COMMAND);
    EXPECT_EQ(db.ForceCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    CDatabase::ClearDbState(DB_STATE_COMMAND);
    EXPECT_EQ(calls.count, 2) << "unless a command wants it";

    EXPECT_EQ(db.SetCurrentLong(batch, 77), DB_STS_BADVALUE);
    ASSERT_EQ(db.SetAccess(batch, DB_ACCESS_READONLY), DB_STS_SUCCESS);
    EXPECT_EQ(db.SetCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_FALSE), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(db.GetCurrentLong(batch), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    EXPECT_EQ(db.ForceCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_FALSE), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(db.GetCurrentLong(batch), DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);

    EXPECT_EQ(db.SetCurrentLong(nullptr, 1), DB_STS_FAILED);
    EXPECT_EQ(db.SetCurrentLong(db.Find(DB_ID_PRINTERDATE), 1), DB_STS_BADCONTAINER);
}

TEST_F(Database, ATimeOutTakesTheNearestValueAndSaysSo)
{
    CDbDatum* const timeout = db.Find(DB_ID_POWEROFFTIMEOUT);
    ASSERT_NE(timeout, nullptr);
    const int max = db.RangeGetCurrentMax(timeout);
    EXPECT_EQ(db.SetCurrentLong(timeout, max + 1000), DB_STS_BADVALUE);
    EXPECT_EQ(db.GetCurrentLong(timeout), max);
}

TEST_F(Database, TextsAreLimited)
{
    CDbDatum* const message = db.Find(DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    ASSERT_NE(message, nullptr);
    const std::string longest(db.StringGetMaxLength(message), 'x');
    EXPECT_EQ(db.SetCurrentString(message, longest.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(db.SetCurrentString(message, (longest + "x").c_str()), DB_STS_BADVALUE);
    EXPECT_EQ(db.GetCurrentString(message), longest);

    // Characters count, and the bytes that a profile can hold.
    message->SetSizetMaxString(1000);
    std::string umlauts;
    for (int i = 0; i < 600; ++i) {
        umlauts += "ä";
    }
    EXPECT_EQ(db.SetCurrentString(message, umlauts.substr(0, 1000).c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(db.SetCurrentString(message, umlauts.c_str()), DB_STS_BADVALUE);

    ASSERT_EQ(db.SetAccess(message, DB_ACCESS_READONLY), DB_STS_SUCCESS);
    EXPECT_EQ(db.SetCurrentString(message, "no"), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentString(message), umlauts.substr(0, 1000));
    EXPECT_EQ(db.SetCurrentStringFromId(DB_ID_PRINTERWRITESEQUENCEMESSAGE1, "by the device"),
              DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentString(message), "by the device");
}

TEST_F(Database, FindsTheMachinesCapabilityBeforeTheCameras)
{
    EXPECT_EQ(db.Find(DB_ID_PAPERSOURCE)->GetBin(), DB_BIN_MACHINE);
    EXPECT_EQ(db.FindInBin(DB_BIN_COLOR_FRONT, DB_ID_XRESOLUTION)->GetBin(), DB_BIN_COLOR_FRONT);
    EXPECT_EQ(db.FindMachineOrBin(DB_BIN_COLOR_REAR, DB_ID_PAPERSOURCE)->GetBin(), DB_BIN_MACHINE);
    for (const char* name : {"xresolution", "imageresolutionx"}) {
        CDbDatum* const found = db.FindFromName(DB_BIN_BITONAL_REAR, name);
        ASSERT_NE(found, nullptr) << name;
        EXPECT_EQ(found->GetId(), DB_ID_XRESOLUTION);
        EXPECT_EQ(found->GetBin(), DB_BIN_BITONAL_REAR);
    }
    EXPECT_EQ(db.FindFromName(DB_BIN_MACHINE, "printer")->GetId(), DB_ID_PRINTER);
    EXPECT_EQ(db.FindFromName(DB_BIN_MACHINE, "nonsense"), nullptr);

    CDbDatum* const source = db.Find(DB_ID_PAPERSOURCE);
    ASSERT_EQ(db.SetAccess(source, DB_ACCESS_HIDDEN), DB_STS_SUCCESS);
    EXPECT_TRUE(db.IsIdSupported(DB_ID_PAPERSOURCE));
    EXPECT_FALSE(db.IsIdSupportedAndNotHidden(DB_ID_PAPERSOURCE));
    ASSERT_EQ(db.SetAccess(source, DB_ACCESS_UNDEFINED), DB_STS_SUCCESS);
    EXPECT_EQ(db.Find(DB_ID_PAPERSOURCE), nullptr);
    EXPECT_EQ(db.FindDirect(DB_BIN_MACHINE, DB_ID_PAPERSOURCE), source);
    for (const int id : {-1, 0, 157, int(DB_ID_LAST), 5000}) {
        EXPECT_EQ(db.Find(id), nullptr) << id;
        EXPECT_FALSE(db.IsIdSupported(id)) << id;
    }
    EXPECT_EQ(db.FindInBin(DB_BIN_SEARCH, DB_ID_PAPERSOURCE), nullptr);
}

TEST_F(Database, ListsFollowTheirValuesAndDefaults)
{
    auto* const source = static_cast<CDbEnum*>(db.Find(DB_ID_PAPERSOURCE));
    source->InitEnumLong(DB_ACCESS_READWRITE, DB_DEVICEDATA_NONE, 5);
    for (const int value : {5, 7, 7, 6}) {
        source->AddDefaultItem(value);
        source->AddCurrentItem(value);
    }
    EXPECT_THAT(source->CurrentList(), ElementsAre(5, 7, 6));
    EXPECT_EQ(db.EnumDeleteItem(source, 5), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentLong(source), 7);
    EXPECT_EQ(db.EnumDeleteDefaultItem(source, 5), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetDefaultLong(source), 7);
    EXPECT_EQ(db.EnumGetItem(source, 2), 3) << "what callers get behind the end";
    EXPECT_TRUE(source->Compare(5, 6));
    EXPECT_FALSE(source->Compare(6, 5)) << "a value that can't be chosen here makes no difference";

    EXPECT_EQ(db.SetCurrentLong(source, 6), DB_STS_SUCCESS);
    EXPECT_EQ(db.EnumAddItem(source, 9), DB_STS_SUCCESS);
    EXPECT_EQ(db.ResetCurrent(source), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentLong(source), 7);
    EXPECT_THAT(source->CurrentList(), ElementsAre(7, 6));
    EXPECT_EQ(db.EnumAddItem(db.Find(DB_ID_POWEROFFTIMEOUT), 1), DB_STS_BADCONTAINER);
}

TEST_F(Database, LimitsAreKeptConsistent)
{
    CDbDatum* const range = db.Find(DB_ID_POWEROFFTIMEOUT);
    ASSERT_EQ(db.RangeSetDefault(range, 0, 0, 100, 1), DB_STS_SUCCESS);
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
        EXPECT_EQ(db.RangeSetCurrent(range, row.value, row.min, row.max, row.step), row.status)
            << row.value << " " << row.min << " " << row.max << " " << row.step;
        EXPECT_EQ(db.RangeGetCurrentStep(range), row.storedStep);
    }
    for (const int value : {0, 6, 9, 10}) { // the maximum lies off the steps
        EXPECT_EQ(range->Validate({}, value), DB_STS_SUCCESS) << value;
    }
    for (const int value : {-3, 4, 11}) {
        EXPECT_EQ(range->Validate({}, value), DB_STS_BADVALUE) << value;
    }
}

// ---- Windows and sides

TEST_F(Database, AWindowHasValuesOfItsOwnAndTheRestFromTheBase)
{
    CDbDatum* const base = CDbDatum::DbDatumFind(0, DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT);
    CDbDatum* const third = CDbDatum::DbDatumFind(3, DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT);
    ASSERT_NE(base, third);
    EXPECT_EQ(CDbDatum::DbDatumFind(3, DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT)->GetWindow(), 0);
    EXPECT_EQ(db.GetCurrentLong(third), DB_ID_CAMERAENABLE_ENUM_FALSE);
    EXPECT_EQ(third->GetAccess(), base->GetAccess());
    ASSERT_EQ(db.SetAccess(third, DB_ACCESS_READONLY), DB_STS_SUCCESS);
    EXPECT_EQ(third->GetAccess(), DB_ACCESS_READONLY);
    EXPECT_NE(base->GetAccess(), DB_ACCESS_READONLY);

    const int before = db.GetCurrentLong(base);
    EXPECT_EQ(db.SetCurrentLong(third, DB_ID_CAMERAENABLE_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentLong(base), before);
    EXPECT_EQ(db.EnumGetItemCount(third), db.EnumGetItemCount(base));
    EXPECT_EQ(db.ResetCurrent(third), DB_STS_SUCCESS);
    EXPECT_EQ(db.GetCurrentLong(third), DB_ID_CAMERAENABLE_ENUM_FALSE);
}

TEST_F(Database, DifferencesBetweenSidesAndImagesAreCounted)
{
    CDbDatum* const front = db.FindInBin(DB_BIN_COLOR_FRONT, DB_ID_XRESOLUTION);
    CDbDatum* const rear = db.FindInBin(DB_BIN_COLOR_REAR, DB_ID_XRESOLUTION);
    const int sides = db.NotifyGetSidesCount();
    ASSERT_EQ(db.SetCurrentLong(front, DB_ID_XRESOLUTION_ENUM_300_DPI), DB_STS_SUCCESS);
    EXPECT_EQ(db.NotifyGetSidesCount(), sides + 1);
    EXPECT_EQ(db.NotifyGet(DB_NOTIFY_IMAGES, {}, {}, DB_ID_XRESOLUTION), front);
    ASSERT_EQ(db.SetCurrentLong(rear, DB_ID_XRESOLUTION_ENUM_300_DPI), DB_STS_SUCCESS);
    EXPECT_EQ(db.NotifyGetSidesCount(), sides);
}

TEST_F(Database, ACameraThatTheModelLacksTakesItsCapabilitiesAway)
{
    EXPECT_TRUE(db.IsIdColor(DB_ID_XRESOLUTION));
    ASSERT_NE(db.FindInBin(DB_BIN_BITONAL_REAR, DB_ID_XRESOLUTION), nullptr);
    db.ConfigDelete("duplex", DB_CONFIGTARGET_COMMON);
    db.ConfigEnumDelete("imageformat", "rgb_24", DB_CONFIGTARGET_COMMON);
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdColor(DB_ID_XRESOLUTION));
    EXPECT_EQ(db.FindInBin(DB_BIN_BITONAL_REAR, DB_ID_XRESOLUTION), nullptr);
    EXPECT_NE(db.FindInBin(DB_BIN_BITONAL_FRONT, DB_ID_XRESOLUTION), nullptr);
}

// ---- The whole

TEST_F(Database, WhatWasRememberedComesBackWithListsAndLimits)
{
    auto* const source = static_cast<CDbEnum*>(db.Find(DB_ID_PAPERSOURCE));
    CDbDatum* const range = db.Find(DB_ID_POWEROFFTIMEOUT);
    CDbDatum* const window = CDbDatum::DbDatumFind(2, DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT);
    const std::vector<int> list = source->CurrentList();
    const int values[] = {db.GetCurrentLong(source), db.GetCurrentLong(range),
                          db.GetCurrentLong(window)};
    const int max = db.RangeGetCurrentMax(range);
    db.RememberAll();

    ASSERT_EQ(db.EnumDeleteAllItems(source), DB_STS_SUCCESS);
    ASSERT_EQ(db.EnumAddItem(source, 12), DB_STS_SUCCESS);
    ASSERT_EQ(db.SetCurrentLong(source, 12), DB_STS_SUCCESS);
    const int min = db.RangeGetCurrentMin(range);
    ASSERT_EQ(db.RangeSetCurrent(range, min, min, min + 1, 1), DB_STS_SUCCESS);
    window->SetCurrentLong(values[2] + 1);
    db.RestoreAll();

    EXPECT_EQ(source->CurrentList(), list);
    EXPECT_EQ(db.GetCurrentLong(source), values[0]);
    EXPECT_EQ(db.GetCurrentLong(range), values[1]);
    EXPECT_EQ(db.RangeGetCurrentMax(range), max);
    EXPECT_EQ(db.GetCurrentLong(window), values[2]);
}

TEST_F(Database, TheStatusReplyCarriesTheTasksNumbers)
{
    db.SetTaskId(5);
    db.SetReplyId(12);
    db.CreateTaskReportStatus("success", nullptr, true);
    EXPECT_THAT(db.GetXmlTask()->GetTaskBuffer(),
                testing::AllOf(HasSubstr("5' reply="), HasSubstr("12'>"),
                               HasSubstr("<status>success</status>"), HasSubstr("</task>")));
}

TEST_F(Database, TheDumpShowsWhatChanged)
{
    CDbDatum* const timeout = db.Find(DB_ID_POWEROFFTIMEOUT);
    const int value = db.RangeGetCurrentMax(timeout);
    ASSERT_EQ(db.SetCurrentLong(timeout, value), DB_STS_SUCCESS);
    ASSERT_EQ(db.Dump("Changed.txt"), DB_STS_SUCCESS);
    std::string dump;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Tree().Root())) {
        if (entry.path().filename().string().starts_with("Changed_")) {
            dump = InstalledTree::Read(entry.path());
        }
    }
    EXPECT_THAT(dump, HasSubstr(" 212 POWEROFFTIMEOUT                  range(readwrite,long,"));
    EXPECT_THAT(dump, HasSubstr(": " + std::to_string(value) + " "));
    EXPECT_THAT(dump, HasSubstr("(DB_NOTIFY_VALUE,DB_NOTIFY_PROFILES)\r\n"));
}

TEST_F(Database, OneLivesAtATime)
{
    {
        CDatabase second;
        EXPECT_EQ(second.Find(DB_ID_PAPERSOURCE), db.Find(DB_ID_PAPERSOURCE));
    }
    EXPECT_EQ(db.SetCurrentLongFromId(DB_ID_BATCHCOUNTENABLED, DB_ID_BATCHCOUNTENABLED_ENUM_TRUE),
              DB_STS_SUCCESS);
}

// ---- Threads

// Another thread's change reaches everybody, also while the first one waits for the device.
TEST_F(Database, NobodyWaitsForAnothersDevice)
{
    struct Device {
        CDatabase& db;
        std::atomic<bool> isDone = false;
        static EOSSTS Ask(void* a_callback)
        {
            auto* const device =
                static_cast<Device*>(static_cast<DbCallback*>(a_callback)->context);
            std::thread([=] {
                std::ignore = device->db.SetCurrentLongFromId(DB_ID_PAPERSOURCE,
                                                              DB_ID_PAPERSOURCE_ENUM_FLATBED);
                device->isDone = true;
            }).join();
            return OS_STS_SUCCESS;
        }
    } device = {db};
    auto* const toggle = static_cast<CDbEnum*>(db.Find(DB_ID_TOGGLEPATCH));
    ASSERT_NE(toggle, nullptr);
    static_cast<CDbEnum*>(db.Find(DB_ID_PAPERSOURCE))
        ->AddCurrentItem(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    ASSERT_EQ(db.SetCurrentLong(toggle, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES), DB_STS_SUCCESS);

    CDbDatum* const batch = db.Find(DB_ID_BATCHCOUNTENABLED);
    ASSERT_EQ(db.RegisterCallback(DB_CALLBACK_SETLONG, DB_ID_BATCHCOUNTENABLED, DB_BIN_MACHINE,
                                  Device::Ask, &device),
              DB_STS_SUCCESS);
    EXPECT_EQ(db.SetCurrentLong(batch, DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    EXPECT_TRUE(device.isDone);
    EXPECT_EQ(db.GetCurrentLong(toggle), DB_ID_TOGGLEPATCH_ENUM_NONE);
}

TEST_F(Database, ThreadsSetReadAndWriteDocumentsAtOnce)
{
    std::atomic<int> faults = 0;
    std::vector<std::thread> threads;
    for (int number = 1; number <= 4; ++number) {
        threads.emplace_back([&, number] {
            const std::string mine = "thread" + std::to_string(number);
            CDbDatum* const camera = db.FindInBin(number + 1, DB_ID_XRESOLUTION);
            for (int i = 0; i < 300; ++i) {
                const int value =
                    i % 2 == 0 ? DB_ID_XRESOLUTION_ENUM_200_DPI : DB_ID_XRESOLUTION_ENUM_300_DPI;
                faults += db.SetCurrentLong(camera, value) != DB_STS_SUCCESS;
                faults += db.GetCurrentLong(camera) != value;
                std::ignore =
                    db.SetCurrentStringFromId(DB_ID_PRINTERWRITESEQUENCEMESSAGE1, mine.c_str());
                faults += !db.GetCurrentStringFromId(DB_ID_PRINTERWRITESEQUENCEMESSAGE1)
                               .starts_with("thread");
                db.CreateTaskReportStatus(mine.c_str(), nullptr, true);
                faults += std::string_view(db.GetXmlTask()->GetTaskBuffer()).find(mine) ==
                          std::string_view::npos;
                db.NotifyResetAll();
                if (i % 50 == 0) { // a scan that somebody starts meanwhile
                    faults += db.MakeXmlAll(nullptr, nullptr, nullptr) != OS_STS_SUCCESS;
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

TEST_F(Database, BrokenResourcesFail)
{
    COsResource resource;
    for (const char* name : {"LOOKUP", "DATABASE"}) {
        ASSERT_EQ(resource.Open(g_osResourceLocal, name), OS_STS_SUCCESS);
        const std::string whole(resource.GetText());
        resource.Close();
        const auto load = [&](const std::string& a_text) {
            return name == std::string("LOOKUP") ? CDbLookup().Open2(DB_API_1, nullptr, a_text)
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
            std::ignore = load(spoiled); // may be a text that still reads
        }
    }
}
