// Tests of profiles, which store settings under a name in a file.

#include <algorithm>
#include <dlfcn.h>
#include <filesystem>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <list>
#include <map>
#include <optional>
#include <pwd.h>
#include <random>
#include <regex>
#include <set>
#include <sys/stat.h>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofileini.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/profile/db_profilesettings.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "tests/support/damage.h"
#include "tests/support/disk_faults.h"
#include "tests/support/loaded_database.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
namespace fs = std::filesystem;

namespace {

// A database with profiles. Open() creates the database again, as in a new session.
class Profiles : public testing::Test {
protected:
    Profiles() { Open(); }

    void Open(const char* a_model = "tav100")
    {
        m_database.reset();
        m_database.emplace();
        LoadModelSettings(*m_database, a_model);
    }
    CDatabase& GetDatabase() { return *m_database; }

    static fs::path GetFolderPath()
    {
        return fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) / "profiles";
    }
    static fs::path GetInstalledFolderPath()
    {
        return fs::path(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) /
               COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) / "lib/profiles";
    }
    static auto CountFiles(const fs::path& a_folder)
    {
        return std::count_if(
            fs::directory_iterator(a_folder), {},
            [](const fs::directory_entry& a_entry) { return a_entry.is_regular_file(); });
    }
    static std::vector<std::string> ListFilePaths()
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(GetFolderPath())) {
            if (entry.path().extension() == ".profile") {
                names.push_back(entry.path());
            }
        }
        std::ranges::sort(names);
        return names;
    }
    static std::string Profile(const std::string& a_name, const std::string& a_id,
                               const std::string& a_values)
    {
        return "<profile>\n\t<header>\n\t\t<id><![CDATA[" + a_name + "]]></id>\n\t\t<profileid>" +
               a_id + "</profileid>\n\t</header>\n\t<database>\n" + a_values +
               "\t</database>\n</profile>\n";
    }
    static std::string Contrast(int a_value)
    {
        return "<d i='contrast'><fb00>" + std::to_string(a_value) + "</fb00></d>\n";
    }
    static void InstallProfile(const std::string& a_name, const std::string& a_id, int a_contrast)
    {
        fs::create_directories(GetInstalledFolderPath());
        TemporaryRoot::Write(GetInstalledFolderPath() / (a_id + ".profile"),
                             Profile(a_name, a_id, Contrast(a_contrast)));
    }

    // Returns the names of all profiles in alphabetical order. The current profile has the suffix
    // "*", or "!" if settings were changed since it was saved.
    std::vector<std::string> ListProfiles()
    {
        std::vector<std::string> names;
        const std::string list = GetDatabase().GetProfiles().ReportProfileList();
        for (OsXmlElementIterator items(list, "profileitem"); items.Next();) {
            const std::string state = OsXmlReadElement(items.Content(), "profilestate");
            names.push_back(OsXmlReadElement(items.Content(), "text") + (state == "current" ? "*"
                                                                         : state == "modified"
                                                                             ? "!"
                                                                             : ""));
        }
        std::ranges::sort(names);
        return names;
    }

    static int Contrast()
    {
        return DbGetSetting(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).GetNumber();
    }
    static void SetContrast(int a_value)
    {
        ASSERT_EQ(DbGetSetting(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).Set(a_value),
                  DB_STS_SUCCESS);
    }

    RunningServices m_services{DrvCreateOsServicesArguments().c_str()};
    std::optional<CDatabase> m_database;
};

// ---- All settings

using Values = std::map<std::string, std::string>;

Values Read()
{
    Values values;
    DbForEachSetting([&](CDbDatum& a_datum) {
        if (!DbIsInAnyGroup(a_datum, g_dbProfileGroups) || a_datum.GetId() == DB_ID_WINDOWBIN ||
            *a_datum.GetLookupRecord()->driverLexicon == '\0') {
            return;
        }
        std::string& value =
            values[std::string(a_datum.GetName()) + " " + std::to_string(a_datum.GetWindow()) +
                   " " + std::to_string(a_datum.GetBin())];
        value = a_datum.GetDataType() == DB_DATATYPE_STRING
                    ? a_datum.GetCurrentString()
                    : std::to_string(a_datum.GetCurrentLong());
    });
    return values;
}

// Sets each setting to another allowed value, unless other settings prevent this.
void ChangeAllSettings()
{
    std::vector<CDbDatum*> datums;
    DbForEachSetting([&](CDbDatum& a_datum) {
        if (DbIsInAnyGroup(a_datum, g_dbProfileGroups) && a_datum.GetId() != DB_ID_WINDOWBIN) {
            datums.push_back(&a_datum);
        }
    });
    for (CDbDatum* const datum : datums) {
        const DbSetting setting(datum);
        if (!setting) {
            continue;
        }
        if (datum->GetContainerType() == DB_CONTAINERTYPE_STRING) {
            std::ignore = setting.Set(datum->GetId() == DB_ID_MULTIFEEDSOUND ? "" : "a<b>&c");
        } else if (datum->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
            const DbLimits limits = setting.GetLimits();
            std::ignore = setting.Set(setting.GetNumber() == limits.min ? limits.min + limits.step
                                                                        : limits.min);
        } else {
            const std::span<const int> list = setting.GetValueList();
            if (!list.empty()) {
                std::ignore =
                    setting.Set(setting.GetNumber() == list.back() ? list.front() : list.back());
            }
        }
    }
}

} // namespace

TEST_F(Profiles, RestoreAllSettings)
{
    const auto differences = [](const Values& a_one, const Values& a_other) {
        std::vector<std::string> names;
        for (const auto& [name, value] : a_one) {
            if (!a_other.contains(name) || a_other.at(name) != value) {
                names.push_back(name);
            }
        }
        return names;
    };
    for (const char* const model : {"tav100", "tav900"}) {
        Open(model);
        const Values defaults = Read();
        ChangeAllSettings();
        const Values changed = Read();
        EXPECT_GT(differences(defaults, changed).size(), defaults.size() / 3);
        ASSERT_EQ(GetDatabase().GetProfiles().Create(model, ""), DB_STS_SUCCESS);
        EXPECT_THAT(differences(changed, Read()), IsEmpty()) << "saving changes nothing";
        EXPECT_THAT(ListProfiles(), testing::Contains(std::string(model) + "*"));
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
        EXPECT_THAT(differences(defaults, Read()), IsEmpty());

        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent(model), DB_STS_SUCCESS);
        EXPECT_THAT(differences(changed, Read()), IsEmpty());
        EXPECT_THAT(ListProfiles(), testing::Contains(std::string(model) + "*"));
    }
}

// Some settings turn off or disable others, so the order of changes matters. A file doesn't contain
// this order. The scan setup must still be the same after the file is loaded.
TEST_F(Profiles, RestoreTheSameScanSetup)
{
    Open("tav900");
    const auto told = [this] {
        std::string text;
        const auto take = [&] {
            text += GetDatabase().GetDbMakeXml()->GetTaskBuffer();
            return OS_STS_SUCCESS;
        };
        EXPECT_EQ(GetDatabase().MakeXmlAll(take, take), OS_STS_SUCCESS);
        return text;
    };
    std::minstd_rand random(1);
    const auto set = [&random] {
        std::vector<CDbDatum*> datums;
        DbForEachSetting([&](CDbDatum& a_datum) {
            if (DbIsInAnyGroup(a_datum, g_dbProfileGroups) &&
                DbSetting(&a_datum).GetValueList().size() > 1) {
                datums.push_back(&a_datum);
            }
        });
        const DbSetting setting = datums[random() % datums.size()];
        if (setting->IsModifiable()) {
            std::ignore =
                setting.Set(setting.GetValueList()[random() % setting.GetValueList().size()]);
        }
    };
    const auto turnOn = [this](const std::set<int>& a_cameras) {
        EXPECT_EQ(GetDatabase().SetEnabledCameras(a_cameras), DB_STS_SUCCESS);
    };
    const auto merge = [] {
        EXPECT_EQ(DbGetSetting(DB_ID_IMAGEMERGE).Set(DB_ID_IMAGEMERGE_ENUM_FRONTONTOP),
                  DB_STS_SUCCESS);
    };
    const auto split = [] {
        EXPECT_EQ(
            DbGetSetting(DB_ID_SPLITDOCUMENTCOUNT).Set(DB_ID_SPLITDOCUMENTCOUNT_ENUM_INTOTWOIMAGES),
            DB_STS_SUCCESS);
    };
    std::vector<std::function<void()>> ways = {
        [] {
            EXPECT_EQ(DbGetSetting(DB_ID_CROPPINGMODE).Set(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS),
                      DB_STS_SUCCESS);
        },
        [&] {
            turnOn({DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_02, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00,
                    DB_ID_WINDOWBIN_ENUM_REARBITONAL_00});
            EXPECT_EQ(DbGetSetting(DB_ID_AUTOCOLORCONTENT).Set(DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM),
                      DB_STS_SUCCESS);
        },
        [&] {
            EXPECT_EQ(DbGetSetting(DB_ID_SLEEVEDOCUMENT).Set(DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED),
                      DB_STS_SUCCESS);
            turnOn({DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00});
        },
        [&] { merge(), split(); },
        [&] { split(), merge(); },
    };
    ways.insert(ways.end(), 40,
                [&] { std::ranges::for_each(std::array<int, 15>(), [&](int) { set(); }); });
    for (size_t i = 0; i < ways.size(); ++i) {
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ways[i]();
        std::ignore =
            DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Set(30); // all profiles share it; not saved yet
        const std::string before = told();
        for (const char* const part : {"profileiaprinter", "profilenoiaprinter"}) {
            const std::string file =
                OsXmlReadElement(GetDatabase().GetProfiles().ReportDataFile(part), "filename");
            ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent(part, file.c_str(), 1'000'000),
                      DB_STS_SUCCESS);
            EXPECT_EQ(told(), before) << part << " of " << i;
        }
        const std::string name = std::to_string(i);
        ASSERT_EQ(GetDatabase().GetProfiles().Create(name.c_str(), ""), DB_STS_SUCCESS);
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent(name.c_str()), DB_STS_SUCCESS);
        EXPECT_EQ(told(), before) << i;
    }
}

// A new session must not be affected by anything that the last profile has left in this process.
TEST_F(Profiles, DoNotAffectTheNextSession)
{
    fs::create_directories(GetFolderPath() / "stamps");
    for (const char* const name : {"a.png", "b.png"}) {
        TemporaryRoot::Write(
            GetFolderPath() / "stamps" / name,
            std::string("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\0\1\0\0\0\1rest", 28));
    }
    Open("tav900");
    // This setting isn't reset when another profile is selected.
    const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    const int before = graphic.GetNumber();
    ASSERT_EQ(graphic.GetValueList().size(), 2u);
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPGRAPHIC).Set(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_STS_SUCCESS);
    ASSERT_EQ(graphic.Set(graphic.GetValueList()[graphic.GetValueList()[0] == before]),
              DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    GetDatabase().SetEncryptionProfile("<passwordUser>x</passwordUser>");
    GetDatabase().GetOverride()->ecdo = DB_ID_ECDO_ENUM_FILE01;
    GetDatabase().ResetForNewSession();
    GetDatabase().FixDefaultAll();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(graphic.GetNumber(), before);
    EXPECT_EQ(GetDatabase().GetEncryptionProfile(), "");
    EXPECT_EQ(GetDatabase().GetOverride()->ecdo, 0);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Mine"));
}

TEST_F(Profiles, RestoreSortingRules)
{
    Open("tav900");
    CDbSorter& sorter = *GetDatabase().GetDbSorter();
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_INQUIRY, "<sortmultifeed><sortpatch>"),
              OS_STS_SUCCESS);
    ASSERT_EQ(sorter.LoadSorterDbConfig(), OS_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    const std::string none = sorter.GetAll(false);
    std::string rules = none;
    const std::string off = "<sortmultifeedenable>false";
    ASSERT_THAT(rules, HasSubstr(off));
    rules.replace(rules.find(off), off.size(), "<sortmultifeedenable>true");
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings!"));
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Sorted", ""), DB_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings", "Sorted*"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), none);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Sorted"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), rules);

    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Set(30),
              DB_STS_SUCCESS); // shared by all profiles
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), rules);

    // If one of several settings in a task is refused, all are restored, including sorting rules
    // that weren't saved yet.
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, none.c_str()), OS_STS_SUCCESS);
    const std::string file =
        OsXmlReadElement(GetDatabase().GetProfiles().ReportDataFile("profileall"), "filename");
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    GetDatabase().RememberAll(DbSnapshotKind::TASK);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), none);
    GetDatabase().RestoreAll(DbSnapshotKind::TASK);
    EXPECT_EQ(sorter.GetAll(false), rules);
}

// ---- Creating, changing, renaming and deleting

TEST_F(Profiles, CanBeCreatedChangedRenamedAndDeleted)
{
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*"));
    SetContrast(7);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings!"));
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Invoices", ""), DB_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings", "Invoices*"));
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Invoices", ""), DB_STS_SUCCESS)
        << "it is that already";

    SetContrast(9);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Invoices", ""), DB_STS_BADVALUE);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Bills", ""), DB_STS_NOTMODIFIABLE)
        << "its changes aren't saved";
    EXPECT_EQ(GetDatabase().GetProfiles().Delete(""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS) << "saves it";
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Default Settings", ""), DB_STS_BADVALUE);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Bills", ""), DB_STS_SUCCESS);
    EXPECT_EQ(ListFilePaths().size(), 1u);

    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Bills", "Default Settings*"));
    EXPECT_EQ(Contrast(), 0);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Invoices"), DB_STS_FAILED);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Bills"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 9);
    EXPECT_EQ(GetDatabase().GetProfiles().Delete("Bills"), DB_STS_BADVALUE)
        << "it can't follow itself";
    EXPECT_EQ(GetDatabase().GetProfiles().Delete("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*"));
    EXPECT_TRUE(ListFilePaths().empty());
}

TEST_F(Profiles, InstalledOnesAreRestoredFromBehindUserCopies)
{
    InstallProfile("Photos", "42", 5);
    InstallProfile("Texts", "43", 6);
    const std::string original = TemporaryRoot::Read(GetInstalledFolderPath() / "42.profile");
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Photos", "Texts"));

    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 5);
    EXPECT_EQ(GetDatabase().GetProfiles().Create(nullptr, nullptr), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(GetFolderPath() / "42.profile")) << "nothing was changed";
    SetContrast(8);
    EXPECT_EQ(GetDatabase().GetProfiles().Create(nullptr, nullptr), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Texts"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Delete(""), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Mine", ""), DB_STS_SUCCESS);

    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Mine*", "Photos"));
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Texts", ""), DB_STS_BADVALUE)
        << "it can come back";
    EXPECT_THAT(GetDatabase().GetProfiles().ReportProfileList(),
                HasSubstr("<suppliedmodified>true</suppliedmodified>"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 8);

    EXPECT_EQ(GetDatabase().GetProfiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Photos", "Texts"));
    EXPECT_TRUE(ListFilePaths().empty());
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 5);
    EXPECT_EQ(TemporaryRoot::Read(GetInstalledFolderPath() / "42.profile"), original);
}

TEST_F(Profiles, InstalledOnesDoNotOverwriteOtherFiles)
{
    InstallProfile("Photos", "42", 5);
    const std::string others = Profile("Others", "7", Contrast(9));
    fs::create_directories(GetFolderPath());
    TemporaryRoot::Write(GetFolderPath() / "42.profile", others);
    Open();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(8);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "42.profile"), others);
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Others", "Photos"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 8);
}

// An administrator can add a profile for all users in the file "profile.shared". If a user changes
// this profile, the file stays the same.
TEST_F(Profiles, CanBeAddedForAllUsers)
{
    fs::create_directories(GetFolderPath());
    const std::string common = Profile("Common", "44", Contrast(3));
    TemporaryRoot::Write(GetFolderPath() / "profile.shared", common);
    Open();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Common"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 3);
    SetContrast(4);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Common", "Default Settings*"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Common"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "profile.shared"), common);
}

TEST_F(Profiles, CanAllBeDeleted)
{
    EXPECT_EQ(GetDatabase().GetProfiles().Delete(""), DB_STS_SUCCESS);
    EXPECT_TRUE(ListProfiles().empty());
    Open();
    EXPECT_TRUE(ListProfiles().empty());
    EXPECT_EQ(GetDatabase().GetProfiles().Delete(""), DB_STS_BADVALUE);
    SetContrast(3);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Default Settings", ""), DB_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*"));
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS)
        << "as each session asks for it";
}

TEST_F(Profiles, AcceptOrRefuseUnusualNames)
{
    std::string umlauts;
    for (int i = 0; i < 60; ++i) {
        umlauts += "\xc3\xa4";
    }
    const std::string good[] = {"<b>R&D</b>", "../../etc/passwd",
                                "a/b\\c",     "100% *?",
                                umlauts,      "\xe6\x97\xa5\xe6\x9c\xac\xe8\xaa\x9e",
                                "]]",         "<![CDATA[x",
                                " ",          "</profile>"};
    for (const std::string& name : good) {
        EXPECT_EQ(GetDatabase().GetProfiles().Create(name.c_str(), ""), DB_STS_SUCCESS) << name;
    }
    const std::string bad[] = {umlauts + "x", std::string(200, 'x'), "a]]>b", "\xff\xfe", "a\1b",
                               "Default",     "Default Settings"};
    for (const std::string& name : bad) {
        EXPECT_EQ(GetDatabase().GetProfiles().Create(name.c_str(), ""), DB_STS_BADVALUE) << name;
    }
    Open();
    for (const std::string& name : good) {
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent(name.c_str()), DB_STS_SUCCESS) << name;
    }
    EXPECT_EQ(ListProfiles().size(), std::size(good) + 1);

    // Old files can contain profile names in other encodings. Programs may have stored these names,
    // so the names must still work.
    const char* const old = "Gr\xfc\xdf"
                            "e\1";
    TemporaryRoot::Write(GetFolderPath() / "old.profile", Profile(old, "old", ""));
    Open();
    for (const char* const name : {"Gr\u00fc\u00dfe", old}) {
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent(name), DB_STS_SUCCESS) << name;
    }

    // Profiles for other kinds of scanners are ignored, so their names can be used.
    std::string other = Profile("Other", "other", "");
    other.insert(other.find("\t</header>"), "<type>velbrook</type>");
    TemporaryRoot::Write(GetFolderPath() / "other.profile", other);
    Open();
    GetDatabase().GetProfiles().FilterProfilesByType("velbrook");
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Other"), DB_STS_FAILED);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Other", ""), DB_STS_SUCCESS);
}

TEST_F(Profiles, HaveSeparatePictures)
{
    const fs::path first = fs::path(m_services.Tree().Path("a")) / "logo.png";
    const fs::path second = fs::path(m_services.Tree().Path("b")) / "logo.png";
    for (const fs::path& picture : {first, second}) {
        fs::create_directories(picture.parent_path());
        TemporaryRoot::Write(picture, picture);
    }
    const auto picture = [this] {
        return TemporaryRoot::Read(
            OsXmlReadElement(GetDatabase().GetProfiles().ProfileItem(1), "graphicfilename"));
    };
    EXPECT_EQ(GetDatabase().GetProfiles().Create("None", "/nowhere/logo.png"), DB_STS_BADVALUE);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("First", first.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("Second", second.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), second);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("First"), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);

    // If the new path leads to the picture that the profile already has, the picture isn't lost.
    const fs::path kept =
        OsXmlReadElement(GetDatabase().GetProfiles().ProfileItem(1), "graphicfilename");
    const fs::path detour = kept.parent_path() / "../graphics" / kept.filename();
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("", detour.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Renamed", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Renamed"), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);
}

TEST_F(Profiles, ObeyTheConfiguration)
{
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const auto forbid = [](const char* a_bits) {
        std::ignore =
            g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_PROFILE_CONFIG, a_bits);
    };
    forbid("030"); // forbids all changes, and the export
    SetContrast(3);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS) << "nobody is bothered";
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0) << "but it wasn't saved";
    EXPECT_EQ(GetDatabase().GetProfiles().Create("New", ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("New", ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(GetDatabase().GetProfiles().Delete(""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), false, ""), DB_STS_NOTMODIFIABLE);

    forbid("1"); // forbids the built-in profile
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Mine*"));
    forbid("0");

    const std::string elsewhere = m_services.Tree().Path("elsewhere");
    std::ignore = COsCfg::SetEnv("TAV_PROFILESDIR", (elsewhere + "/").c_str());
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*"));
    ASSERT_EQ(GetDatabase().GetProfiles().Create("There", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Folders().user, elsewhere);
    EXPECT_EQ(CountFiles(elsewhere), 1);
}

// ---- Unreadable files

TEST_F(Profiles, UnreadableOnesAreSkippedAndKept)
{
    for (const char* const name : {"One", "Two", "Three"}) {
        SetContrast(Contrast() + 1);
        ASSERT_EQ(GetDatabase().GetProfiles().Create(name, ""), DB_STS_SUCCESS);
    }
    const std::vector<std::string> files = ListFilePaths();
    const std::string whole = TemporaryRoot::Read(files[1]);
    TemporaryRoot::Write(files[1], whole.substr(0, whole.size() / 2));
    TemporaryRoot::Write(GetFolderPath() / "profile.share", "<profile><header></header><dat");
    TemporaryRoot::Write(GetFolderPath() / "empty.profile", "");
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "One", "Three"));
    EXPECT_EQ(TemporaryRoot::Read(files[1]).size(), whole.size() / 2);

    // If a file is damaged after it was listed, its profile can't be selected, and the file isn't
    // overwritten.
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("One"), DB_STS_SUCCESS);
    TemporaryRoot::Write(files[2], "<profile>");
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Three"), DB_STS_FAILED);
    EXPECT_EQ(Contrast(), 1);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(TemporaryRoot::Read(files[2]), "<profile>");
    EXPECT_THAT(ListProfiles(), testing::Contains("One*"));
}

TEST_F(Profiles, SurviveDamagedFiles)
{
    ChangeAllSettings();
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const std::string packed = TemporaryRoot::Read(package);
    const std::string texts[] = {
        TemporaryRoot::Read(ListFilePaths()[0]),
        "[Header]\nl_en_usa=Old\n[ICAP_CONTRAST]\na=1\nb=2\n[ICAP_FRAMES]\na=1 2 3 4\n"};
    const std::string file = m_services.Tree().Path("damaged");
    std::minstd_rand random(1);
    for (int i = 0; i < 50; ++i) {
        for (const std::string& text : texts) {
            TemporaryRoot::Write(file, DamageText(text, random));
            std::ignore =
                GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1'000'000);
            const DbLimits limits = DbGetSetting(DB_ID_CONTRAST).GetLimits();
            EXPECT_GE(Contrast(), limits.min);
            EXPECT_LE(Contrast(), limits.max);
        }
        TemporaryRoot::Write(package, DamageText(packed, random));
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent(""), DB_STS_SUCCESS);
        std::ignore = GetDatabase().GetProfiles().Import(package.c_str(), false, "");
        EXPECT_THAT(ListProfiles(), testing::Contains(testing::StartsWith("Default Settings")));
    }
}

// ---- Data files with settings for the current profile

// ReportDataFile writes the current values of settings to a data file. Loading this file sets these
// values again, but doesn't change the current profile.
TEST_F(Profiles, LoadSettingsFromDataFiles)
{
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    SetContrast(4);
    const std::string report = GetDatabase().GetProfiles().ReportDataFile("profileall");
    const std::string file = OsXmlReadElement(report, "filename");
    const std::string text = TemporaryRoot::Read(file);
    EXPECT_EQ(OsXmlReadElement(report, "datasize"), std::to_string(text.size()));
    EXPECT_TRUE(text.ends_with(std::string("</profile>\n\0", 12)));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0);

    for (const int size : {static_cast<int>(text.size()), 1'000'000, -1}) {
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), size),
                  DB_STS_SUCCESS);
        EXPECT_EQ(Contrast(), 4);
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS)
            << "choosing it applies it";
        EXPECT_EQ(Contrast(), 0);
    }
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 100),
              DB_STS_FAILED);
    EXPECT_EQ(Contrast(), 0);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("Yours", ""), DB_STS_NOTMODIFIABLE)
        << "it would take the values";
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);

    // Loading a data file changes the settings, but not the current profile. When this profile is
    // saved later, it gets the loaded values, even if the only later change was to a setting that
    // all profiles share.
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Set(30), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);

    // If a data file contains only some of the settings, loading it doesn't change the others,
    // except those that can't be combined with the new values.
    Open("tav900");
    const DbSetting batch = DbGetSetting(DB_ID_BATCHCOUNTENABLED);
    ASSERT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    const std::string part = OsXmlReadElement(
        GetDatabase().GetProfiles().ReportDataFile("profileiaprinter"), "filename");
    EXPECT_THAT(TemporaryRoot::Read(part), HasSubstr("batchcount"));
    EXPECT_THAT(TemporaryRoot::Read(part), Not(HasSubstr("contrast")));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    SetContrast(2);
    ASSERT_EQ(DbGetSetting(DB_ID_XFERCOUNT).Set(3), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("profileiaprinter", part.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(batch.GetNumber(), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    EXPECT_EQ(DbGetSetting(DB_ID_XFERCOUNT).GetNumber(), 0) << "batches count otherwise";
    EXPECT_EQ(Contrast(), 2);
    const std::string letters = OsXmlReadElement(
        GetDatabase().GetProfiles().ReportDataFile("profilenoiaprinter"), "filename");
    const DbSetting frame = DbGetSetting(DB_ID_FRAMEHEIGHT, DB_BIN_COLOR_FRONT);
    const int height = frame.GetNumber();
    ASSERT_EQ(DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).Set(6000), DB_STS_SUCCESS);
    EXPECT_EQ(
        GetDatabase().GetProfiles().SetCurrent("profilenoiaprinter", letters.c_str(), 1'000'000),
        DB_STS_SUCCESS);
    EXPECT_EQ(frame.GetNumber(), height) << "its sheets are longer";

    // Settings that depend on the selected cameras aren't in the data file. They must be correct
    // after the file is loaded.
    for (const char* const group : {"profileall", "profilenoiaprinter"}) {
        ASSERT_EQ(GetDatabase().SetEnabledCameras(
                      {DB_ID_WINDOWBIN_ENUM_REARBITONAL_00, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00}),
                  DB_STS_SUCCESS);
        const std::string rear =
            OsXmlReadElement(GetDatabase().GetProfiles().ReportDataFile(group), "filename");
        ASSERT_EQ(GetDatabase().SetEnabledCameras({DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00}),
                  DB_STS_SUCCESS);
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent(group, rear.c_str(), 1'000'000),
                  DB_STS_SUCCESS);
        EXPECT_EQ(GetDatabase().GetWindowBin(), DB_ID_WINDOWBIN_ENUM_REARBITONAL_00) << group;
        EXPECT_EQ(DbGetSetting(DB_ID_IMAGESDIFFERENT).GetNumber(), DB_ID_IMAGESDIFFERENT_ENUM_TRUE)
            << group;
    }
}

// A profile may come from a scanner with more accessories, or from a time when these were turned
// on.
TEST_F(Profiles, WorkWithoutSomeAccessories)
{
    Open("tav900");
    ASSERT_EQ(GetDatabase().SetEnabledCameras({DB_ID_WINDOWBIN_ENUM_REARCOLOR_00}), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Rear", ""), DB_STS_SUCCESS);
    GetDatabase().Config().Add("inquiryflatbed");
    GetDatabase().FixDefaultAll();
    ASSERT_EQ(DbGetSetting(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_STS_SUCCESS);
    const DbSetting left = DbGetSetting(DB_ID_FRAMEXOFFSET, DB_BIN_COLOR_FRONT);
    ASSERT_EQ(DbGetSetting(DB_ID_CROPPINGMODE).Set(DB_ID_CROPPINGMODE_ENUM_TRANSPORT),
              DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_SUPPORTEDSIZES).Set(DB_ID_SUPPORTEDSIZES_ENUM_A4), DB_STS_SUCCESS);
    EXPECT_EQ(left.GetNumber(), 0);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Glass", ""), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_ELEVATOR250FLATBED),
              DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Stack", ""), DB_STS_SUCCESS);

    GetDatabase().Config().Delete("inquiryflatbed");
    GetDatabase().Config().Delete("duplex");
    GetDatabase().FixDefaultAll();
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Rear"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetWindowBin(), DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Glass"), DB_STS_SUCCESS);
    EXPECT_EQ(left.GetNumber(), 2244) << "in the middle of the feeder";
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Stack"), DB_STS_SUCCESS);
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE).GetNumber(), DB_ID_PAPERSOURCE_ENUM_ELEVATOR250);
}

// In the feeder of another model, paper may lie at another position. On flatbeds, it lies in the
// same corner with all models.
TEST_F(Profiles, OfOtherModelsKeepTheFrameOnThePaper)
{
    Open("tav900");
    GetDatabase().Config().Add("inquiryflatbed");
    GetDatabase().FixDefaultAll();
    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    const DbSetting left = DbGetSetting(DB_ID_FRAMEXOFFSET);
    ASSERT_EQ(DbGetSetting(DB_ID_CROPPINGMODE).Set(DB_ID_CROPPINGMODE_ENUM_TRANSPORT),
              DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_SUPPORTEDSIZES).Set(DB_ID_SUPPORTEDSIZES_ENUM_A4), DB_STS_SUCCESS);
    const struct {
        const char* group;
        const char* prefix; // of the model's name in the file
        EDBID_PAPERSOURCE source;
        int left;
    } cases[] = {
        {"profileall", "", DB_ID_PAPERSOURCE_ENUM_ADF, 192},
        {"profileall", "x", DB_ID_PAPERSOURCE_ENUM_ADF, 2244},
        {"profileall", "x", DB_ID_PAPERSOURCE_ENUM_FLATBED, 192},
        {"profilenoiaprinter", "x", DB_ID_PAPERSOURCE_ENUM_ADF, 2244},
        {"profileiaprinter", "x", DB_ID_PAPERSOURCE_ENUM_ADF, 192}, // contains no frames
    };
    for (const auto& each : cases) {
        ASSERT_EQ(source.Set(each.source), DB_STS_SUCCESS);
        ASSERT_EQ(left.Set(192), DB_STS_SUCCESS);
        const std::string file =
            OsXmlReadElement(GetDatabase().GetProfiles().ReportDataFile(each.group), "filename");
        TemporaryRoot::Write(file,
                             std::regex_replace(TemporaryRoot::Read(file), std::regex("<family>"),
                                                std::string("<family>") + each.prefix));
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent(each.group, file.c_str(), 1'000'000),
                  DB_STS_SUCCESS);
        EXPECT_EQ(left.GetNumber(), each.left) << each.group << each.prefix << each.source;
    }
}

TEST_F(Profiles, ShareSomeSettings)
{
    const auto timeout = [] { return DbGetSetting(DB_ID_TRANSPORTTIMEOUT).GetNumber(); };
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(GetFolderPath() / "profile.share"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);

    const int common = timeout() + 5;
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Set(common), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(ListFilePaths().size(), 1u) << "what all share needs no copy";
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Mine"));
    for (const char* const name : {"Mine", "Default"}) {
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent(name), DB_STS_SUCCESS);
        EXPECT_EQ(timeout(), common) << name;
    }
    Open();
    EXPECT_EQ(timeout(), common) << "also at the next start";

    // Values that another process has saved in the meantime are kept.
    const std::string share = TemporaryRoot::Read(GetFolderPath() / "profile.share");
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Reset(), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(GetFolderPath() / "profile.share")) << "all have their defaults";
    TemporaryRoot::Write(GetFolderPath() / "profile.share", share);
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTAUTOSTART).Set(DB_ID_TRANSPORTAUTOSTART_ENUM_FALSE),
              DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(timeout(), common);
    EXPECT_EQ(DbGetSetting(DB_ID_TRANSPORTAUTOSTART).GetNumber(),
              DB_ID_TRANSPORTAUTOSTART_ENUM_FALSE);

    // If ADFUNIQUE is on, the profile has its own values for these settings.
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_ADFUNIQUE).Set(DB_ID_ADFUNIQUE_ENUM_TRUE), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_TRANSPORTTIMEOUT).Set(common + 1), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common + 1);
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common - 5);
    EXPECT_FALSE(fs::exists(GetFolderPath() / "profile.share"));
}

TEST_F(Profiles, InstalledOnesUseTheSharedSettings)
{
    fs::create_directories(GetInstalledFolderPath());
    TemporaryRoot::Write(GetInstalledFolderPath() / "own.profile",
                         Profile("Own", "own",
                                 "<d i='adfunique'><m>true</m></d>\n"
                                 "<d i='adftimeoutenabled'><m>false</m></d>\n"
                                 "<d i='adftimeout'><m>33</m></d>\n"
                                 "<d i='adftimeoutresponse'><m>waitforpaper</m></d>\n"));
    Open();
    constexpr EDBID ids[] = {DB_ID_ADFUNIQUE, DB_ID_ADFTIMEOUTENABLED, DB_ID_TRANSPORTTIMEOUT,
                             DB_ID_TRANSPORTTIMEOUTRESPONSE};
    const auto read = [&] {
        std::vector<int> numbers;
        std::ranges::transform(ids, std::back_inserter(numbers),
                               [](EDBID a_id) { return DbGetSetting(a_id).GetNumber(); });
        return numbers;
    };
    const std::vector<int> shared = read();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Own"), DB_STS_SUCCESS);
    EXPECT_EQ(read(), shared);
}

TEST_F(Profiles, RestoringInstalledOnesKeepsUserProfiles)
{
    InstallProfile("Photos", "42", 5);
    Open();
    SetContrast(9);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(ListProfiles(), testing::Contains("Mine"));
}

TEST_F(Profiles, DeletingFailsForAnUnreadableProfile)
{
    ASSERT_EQ(GetDatabase().GetProfiles().Create("One", ""), DB_STS_SUCCESS);
    const std::string one = ListFilePaths().front();
    SetContrast(9);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Two", ""), DB_STS_SUCCESS);
    ASSERT_EQ(ListFilePaths().size(), 2u);
    MakeFileUnreadable(one);
    EXPECT_EQ(GetDatabase().GetProfiles().Delete("One"), DB_STS_FAILED);
    EXPECT_EQ(ListFilePaths().size(), 2u);
}

TEST_F(Profiles, InstalledOnesCanBeReadOnly)
{
    InstallProfile("Photos", "42", 5);
    std::string text = TemporaryRoot::Read(GetInstalledFolderPath() / "42.profile");
    text.insert(text.find("</profileid>") + 12, "<readonly>true</readonly>");
    TemporaryRoot::Write(GetInstalledFolderPath() / "42.profile", text);
    Open();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(9);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_NOTMODIFIABLE);
}

// ---- Profiles of earlier versions

TEST_F(Profiles, OldFormatsAreConvertedAndKept)
{
    const std::string old =
        "\xEF\xBB\xBF[Header]\r\nfamily=old\r\nid=4711\r\nl_en_usa=Old <one>\r\n"
        "readonly=0\r\ngroup=3\r\n"
        "[ICAP_CONTRAST]\r\na=-30\r\nb=39\r\n" +
        std::string(20'000, ';') +
        "\r\n[ICAP_ROTATION]\r\na=45\r\nb=90\r\nc=180\r\nd=270\r\n"
        "[ICAP_FRAMES]\r\na=10 20 300 400\r\nb=10 20\r\n"
        "[CAP_TOGGLEPATCH]\r\na=TWTP_BOTHSIDE\r\n"
        "[CAP_PRINTERFONT]\r\na=TWPN_BOLDLARGECINE\r\n"
        "[ICAP_SUPPORTEDSIZES]\r\na=TWSS_127X177\r\n"
        "[CAP_PRINTERWRITESEQUENCEMESSAGE1]\r\na=a<b>&c\r\n"
        "[ICAP_HALFTONES]\r\na=nonsense\r\n"
        "[CAP_CAMERAORDER]\r\na=TWCM_BW_BOTH_X\r\n";
    fs::create_directories(GetFolderPath());
    TemporaryRoot::Write(GetFolderPath() / "old.profile", old);
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Old <one>"));
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "old.profile.bck"), old);
    const std::string now = TemporaryRoot::Read(GetFolderPath() / "old.profile");
    for (const char* const part :
         {"<profileid>4711</profileid>", "<d i='contrast'>\n\t\t\t<fb00>-1</fb00>",
          "<fc00>1</fc00>", "<rb00>90_degrees</rb00>", "<fb00>0_degrees</fb00>",
          "<d i='imageheight'>\n\t\t\t<fb00>400</fb00>", "<m>bothsides</m>", "<m>122x177</m>",
          "<m>extraboldcine</m>", "<m><![CDATA[a<b>&c]]></m>", "<fb00>\?\?\?</fb00>",
          "<v>frontbitonal_00</v>"}) {
        EXPECT_THAT(now, HasSubstr(part));
    }
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Old <one>"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), -1);
    Open();
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "old.profile"), now) << "once is enough";

    // These profiles contain no sound, or a sound file that doesn't exist, so the default sound is
    // used.
    TemporaryRoot::Write(GetFolderPath() / "sounds/multifeed.wav", "ding");
    for (const char* const sound : {"", "gone.wav"}) {
        const std::string value = std::string("<d i='multifeedsound'><m>") + sound + "</m></d>\n";
        TemporaryRoot::Write(GetFolderPath() / "mute.profile", Profile("Mute", "mute", value));
        Open("tav900");
        EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Mute"), DB_STS_SUCCESS);
        EXPECT_THAT(DbGetSetting(DB_ID_MULTIFEEDSOUND).GetString(), HasSubstr("multifeed.wav"));
    }

    // Other programs compare converted profiles, so the conversion must always return this text.
    EXPECT_EQ(DbConvertIniProfileToXml(
                  "[Header]\nfamily=old\nid=1\nl_en_usa=Old\n[ICAP_GRAYSCALE]\na=TRUE"
                  "\n[CAP_CAMERAORDER]\na=x\n[CAP_MULTIFEEDSOUND]\na=a.wav\n"),
              R"(<profile>
	<header>
		<id><![CDATA[Old]]></id>
		<driverversion>01000000</driverversion>
		<family>old</family>
		<group>profilenormalsave</group>
		<readonly>false</readonly>
		<hidden>false</hidden>
		<profileid>1</profileid>
		<graphicfilename><![CDATA[bitonaldocument.png]]></graphicfilename>
	</header>
	<database>
		<d i='adfunique'>
			<m>true</m>
		</d>
		<d i='imageformat'>
			<fb00>bw</fb00>
			<rb00>bw</rb00>
			<fc00>gray_8</fc00>
			<rc00>gray_8</rc00>
		</d>
		<d i='lowpowermodeunique'>
			<m>true</m>
		</d>
		<d i='multifeedsound'>
			<m><![CDATA[a.wav]]></m>
		</d>
		<d i='multifeedsoundenabled'>
			<m><![CDATA[true]]></m>
		</d>
		<d i='multifeedlength'>
			<m></m>
		</d>
		<d i='windowtag'>
			<enum>
				<v>frontcolor_00</v>
				<v>frontbitonal_00</v>
				<v>rearcolor_00</v>
				<v>rearbitonal_00</v>
			</enum>
		</d>
	</database>
</profile>)");

    const std::string file = m_services.Tree().Path("front-end.ini");
    const int length = DbGetSetting(DB_ID_PAGESIZELIMIT).GetNumber();
    TemporaryRoot::Write(file, "[ICAP_CONTRAST]\na=60\n");
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1000),
              DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 3);
    EXPECT_EQ(DbGetSetting(DB_ID_PAGESIZELIMIT).GetNumber(), length) << "it says nothing of it";
}

// All users share their profiles, so each of them could name a private file of somebody else.
TEST_F(Profiles, SavingCopiesNoPicturesFromOtherFolders)
{
    fs::create_directories(GetFolderPath() / "graphics");
    TemporaryRoot::Write(GetFolderPath().parent_path() / "secret", "secret");
    std::string text = Profile("Trap", "1", Contrast(1));
    text.insert(text.find("\t</header>"), "<graphicfilename>../../secret</graphicfilename>");
    TemporaryRoot::Write(GetFolderPath() / "trap.profile", text);
    Open();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Trap"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_TRUE(fs::is_empty(GetFolderPath() / "graphics"));
}

// ---- Packages

TEST_F(Profiles, ExportsNoFilesThatOtherUsersHaveLinkedOrMoved)
{
    const std::string package = m_services.Tree().Path("all.package");
    fs::create_directories(m_services.Tree().Path("private"));
    TemporaryRoot::Write(m_services.Tree().Path("private/file"), "secret");
    const fs::path link = GetFolderPath() / "link";
    const uid_t other = getpwnam("daemon")->pw_uid;
    for (const char* const target : {"private", "private/file"}) {
        fs::create_symlink(m_services.Tree().Path(target), link);
        ASSERT_EQ(lchown(link.c_str(), other, other), 0);
        EXPECT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_FAILED);
        EXPECT_FALSE(fs::exists(package));
        fs::remove(link);
    }
    const fs::path moved = GetFolderPath() / "moved";
    m_services.Tree().SetFolderPermissions(moved, 0777);
    TemporaryRoot::Write(moved, "secret");
    chmod(moved.c_str(), 0600);
    EXPECT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_FAILED);
}

TEST_F(Profiles, CanBeExportedAndImported)
{
    const std::string package = m_services.Tree().Path("all.package");
    EXPECT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS)
        << "also when empty";
    SetContrast(6);
    EXPECT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), nullptr), DB_STS_NOTMODIFIABLE);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    fs::create_directories(GetFolderPath() / "stamps");
    TemporaryRoot::Write(GetFolderPath() / "stamps/<packagelist>", "seal");
    TemporaryRoot::Write(GetFolderPath() / "empty", "");
    TemporaryRoot::Write(GetFolderPath() / ".x.profile.12.3.new", "half");
    // An import that was killed has left the profiles in this folder.
    fs::rename(GetFolderPath(), GetFolderPath().parent_path() / ".profiles.1.1.old");
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    EXPECT_THAT(TemporaryRoot::Read(package), testing::StartsWith("*PROFILEPACKAGE*"));

    // After an import, all users can still write to the folders, and new files still get the group
    // of their folder.
    fs::remove_all(GetFolderPath());
    ASSERT_EQ(COsFile::Create(GetFolderPath().c_str()), OS_STS_SUCCESS);
    chmod(GetFolderPath().c_str(), 02777);
    TemporaryRoot::Write(GetFolderPath() / "other", "gone");
    umask(022);
    ASSERT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), false, nullptr), DB_STS_SUCCESS);
    EXPECT_EQ(TemporaryRoot::GetPermissions(GetFolderPath()), 02777u);
    EXPECT_EQ(TemporaryRoot::GetPermissions(GetFolderPath() / "stamps"), 02777u);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Mine"));
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "stamps/<packagelist>"), "seal");
    EXPECT_TRUE(fs::exists(GetFolderPath() / "empty"));
    EXPECT_FALSE(fs::exists(GetFolderPath() / "other"));
    EXPECT_FALSE(fs::exists(GetFolderPath() / ".x.profile.12.3.new"));
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 6);

    // A package that is incomplete, or contains paths to other folders, changes nothing.
    const std::string whole = TemporaryRoot::Read(package);
    const auto list = [](const std::string& a_path, const char* a_bytes) {
        return "*PROFILEPACKAGE*data<packagelist><packageitem><type>file</type><offset>16</offset>"
               "<bytes>" +
               std::string(a_bytes) + "</bytes><path><![CDATA[" + a_path +
               "]]></path></packageitem></packagelist>";
    };
    // Each of these tags could be the start of the list. The import must not try all of them,
    // because this would take too long.
    std::string tags;
    while (tags.size() < 1'600'000) {
        tags += "<packagelist>";
    }
    for (const std::string& text : {whole.substr(0, 20), whole.substr(0, whole.size() / 2),
                                    list("../x", "4"), list("a/../../x", "4"), list("/tmp/x", "4"),
                                    list("x", "5000"), list("x", "-1"), list("", "4"), tags}) {
        TemporaryRoot::Write(package, text);
        EXPECT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), false, nullptr),
                  DB_STS_FAILED)
            << text.substr(0, 1000);
    }
    EXPECT_EQ(GetDatabase().GetProfiles().Import("/nowhere", false, nullptr), DB_STS_BADVALUE);
    EXPECT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), true, "../x"), DB_STS_FAILED);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings", "Mine*"));
    EXPECT_TRUE(fs::exists(GetFolderPath() / "empty"));
}

TEST_F(Profiles, RestoreTheirStampGraphic)
{
    const fs::path stamps = GetFolderPath() / "stamps";
    const auto openWith = [&](const char* a_one, const char* a_other) {
        fs::remove_all(stamps);
        for (const char* const name : {a_one, a_other}) { // the header of a PNG file is sufficient
            const std::string head(
                "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x10\0\0\0\x10\x08\x06\0\0\0", 29);
            TemporaryRoot::Write(stamps / name, head + std::string(8, '\0'));
        }
        Open("tav900");
    };
    const auto stamped = [] {
        const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
        const DbValueNames* const word = graphic.FindValueNames(graphic.GetNumber());
        return fs::path(word == nullptr ? "" : word->lexicon).filename().string();
    };
    openWith("a.png", "b.png");
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPGRAPHIC).Set(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_STS_SUCCESS);
    const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    ASSERT_EQ(graphic.Set(graphic.FindValueNames(stamps / "b.png")->value), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS);

    // A profile from another computer contains the path of a graphic on that computer. The graphic
    // with the same name on this computer is used.
    const std::string file = m_services.Tree().Path("brought");
    TemporaryRoot::Write(file, Profile("Brought", "1",
                                       "<d i='stampgraphicfilename'><m>/elsewhere/stamps/a.png</m>"
                                       "</d>"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("profileall", file.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(stamped(), "a.png");
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);

    openWith("x.png", "y.png"); // the same number of graphics, with other names
    ASSERT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), false, nullptr), DB_STS_SUCCESS);
    EXPECT_THAT(stamped(), testing::AnyOf("a.png", "b.png")) << "the others have gone";
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(stamped(), "b.png");

    // Another program may have changed the name of the graphic in the profile.
    std::string profile = TemporaryRoot::Read(ListFilePaths()[0]);
    profile.replace(profile.find("b.png"), 5, "c.png");
    TemporaryRoot::Write(ListFilePaths()[0], profile);
    fs::rename(stamps / "b.png", stamps / "c.png");
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(stamped(), "c.png");
}

static std::string s_homeOfAnn;

// Replaces the function of the C library, to simulate the user "ann" with her own home folder.
extern "C" int getpwnam_r(const char* a_name, passwd* a_entry, char* a_texts, size_t a_size,
                          passwd** a_found)
{
    static const auto s_find = reinterpret_cast<decltype(&getpwnam_r)>(dlsym(RTLD_NEXT, __func__));
    if (s_homeOfAnn.empty() || a_name != std::string_view("ann")) {
        return s_find(a_name, a_entry, a_texts, a_size, a_found);
    }
    a_entry->pw_dir = s_homeOfAnn.data();
    *a_found = a_entry;
    return 0;
}

struct UserFoldersScope {
    UserFoldersScope() { setenv("TAV_USEUSERSFOLDER", "1", 1); }
};
class ProfilesInHomes : UserFoldersScope, public Profiles {};

TEST_F(ProfilesInHomes, CanBeImportedForAnotherUser)
{
    constexpr uid_t ann = 2001;
    s_homeOfAnn = m_services.Tree().Path("home/ann");
    fs::create_directories(s_homeOfAnn);
    ASSERT_EQ(chown(s_homeOfAnn.c_str(), ann, ann), 0);
    chmod(m_services.Tree().RootPath().c_str(), 0755);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS);
    unsetenv("TAV_OVERRIDEINI");
    EXPECT_EQ(GetDatabase().GetProfiles().Export((package + "2").c_str(), "ann"), DB_STS_SUCCESS)
        << "none";
    EXPECT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), true, "nobody of that name"),
              DB_STS_FAILED);
    EXPECT_EQ(GetDatabase().GetProfiles().Import(package.c_str(), true, "ann"), DB_STS_SUCCESS);
    int profiles = 0;
    for (const auto& entry : fs::recursive_directory_iterator(s_homeOfAnn)) {
        struct stat state = {};
        stat(entry.path().c_str(), &state);
        EXPECT_EQ(state.st_uid, ann) << entry.path();
        profiles += entry.path().extension() == ".profile";
    }
    EXPECT_EQ(profiles, 1);
}

// ---- Several processes, killed processes and full disks

namespace {

// The database of a second driver, which uses the same folders as the first.
struct OtherDriver {
    OtherDriver()
    {
        OsServicesStart(DrvCreateOsServicesArguments().c_str());
        db.emplace();
        LoadModelSettings(*db, "tav100");
    }
    ~OtherDriver()
    {
        db.reset();
        OsServicesStop();
    }

    std::optional<CDatabase> db;
};

} // namespace

// Saves the profile a_args[0] repeatedly, with the same number in two settings. If a_args[1] is
// given, the process is killed when a file that it writes exceeds this size in bytes.
SECOND_PROCESS(SavingDriver)
{
    OtherDriver driver;
    if (a_args.size() > 1) {
        KillWhenFileExceeds(std::stoul(a_args[1]));
    }
    if (driver.db->GetProfiles().SetCurrent(a_args[0].c_str()) != DB_STS_SUCCESS &&
        driver.db->GetProfiles().Create(a_args[0].c_str(), "") != DB_STS_SUCCESS) {
        return 1;
    }
    std::puts("ready");
    for (int i = 10;; i = i == 40 ? 10 : i + 1) {
        std::ignore = DbGetSetting(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).Set(i);
        std::ignore = DbGetSetting(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 0).Set(i);
        if (driver.db->GetProfiles().Create("", "") != DB_STS_SUCCESS) {
            return 1;
        }
    }
}

TEST_F(Profiles, AreCompleteWhileOtherProcessesSaveThem)
{
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Shared", ""), DB_STS_SUCCESS);
    SecondProcess first("SavingDriver", {"Shared"});
    SecondProcess second("SavingDriver", {"Shared"});
    ASSERT_EQ(first.ReadLine(), "ready");
    ASSERT_EQ(second.ReadLine(), "ready");
    for (int i = 0; i < 30; ++i) {
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Shared"), DB_STS_SUCCESS);
        EXPECT_EQ(Contrast(), DbGetSetting(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 0).GetNumber());
    }
    first.Kill();
    second.Kill();
    first.WaitForExit();
    second.WaitForExit();
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Shared"));
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Shared"), DB_STS_SUCCESS);
}

TEST_F(Profiles, AreNotDamagedByAKilledWriter)
{
    SetContrast(50);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Kept", ""), DB_STS_SUCCESS);
    const std::string whole = TemporaryRoot::Read(ListFilePaths()[0]);
    for (const size_t size : {size_t{0}, size_t{1}, whole.size() / 2, whole.size() - 1}) {
        SecondProcess writer("SavingDriver", {"Kept", std::to_string(size)});
        ASSERT_EQ(writer.ReadLine(), "ready");
        EXPECT_EQ(writer.WaitForExit(), 128 + SIGXFSZ);
        EXPECT_EQ(TemporaryRoot::Read(ListFilePaths()[0]), whole);
    }
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Kept"));
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Kept"), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(CountFiles(GetFolderPath()), 2) << "what they left has gone";

    // If the file system can't swap two folders in one step, an import first renames the old
    // folder. If the process is killed after that, the next start must restore the old folder.
    fs::rename(GetFolderPath(), GetFolderPath().parent_path() / ".profiles.1.1.old");
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Kept"));
}

TEST_F(Profiles, AreNotChangedIfTheDiskIsFull)
{
    InstallProfile("Photos", "42", 5);
    const std::string package = m_services.Tree().Path("all.package");
    Open();
    SetContrast(7);
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Kept", ""), DB_STS_SUCCESS);
    ASSERT_EQ(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const std::string exported = TemporaryRoot::Read(package);
    const std::string whole = TemporaryRoot::Read(ListFilePaths()[0]);
    TemporaryRoot::Write(GetFolderPath() / "old.profile", "[Header]\nl_en_usa=Old\nid=1\n");

    LimitFileSize(100);
    EXPECT_NE(GetDatabase().GetProfiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    EXPECT_NE(GetDatabase().GetProfiles().Import(package.c_str(), false, ""), DB_STS_SUCCESS);
    EXPECT_NE(GetDatabase().GetProfiles().Rename("Renamed", ""), DB_STS_SUCCESS);
    SetContrast(8);
    EXPECT_NE(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_NE(GetDatabase().GetProfiles().Create("New", ""), DB_STS_SUCCESS);
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings", "Kept!", "Photos"));
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_NE(GetDatabase().GetProfiles().Delete(""), DB_STS_SUCCESS)
        << "it would be back at the next start";
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings", "Kept", "Photos*"));
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Kept", "Old", "Photos"));

    EXPECT_EQ(TemporaryRoot::Read(package), exported);
    EXPECT_EQ(TemporaryRoot::Read(ListFilePaths()[0]), whole);
    EXPECT_EQ(TemporaryRoot::Read(GetFolderPath() / "old.profile"),
              "[Header]\nl_en_usa=Old\nid=1\n");
}

SECOND_PROCESS(MakingDriver)
{
    OtherDriver driver;
    int failures = 0;
    for (int i = 0; i < 25; ++i) {
        const std::string name = a_args[0] + std::to_string(i);
        failures += driver.db->GetProfiles().Create(name.c_str(), "") != DB_STS_SUCCESS;
        if (i % 2 == 1) {
            failures += driver.db->GetProfiles().Delete("") != DB_STS_SUCCESS;
        }
    }
    return failures;
}

TEST_F(Profiles, HaveUniqueNamesInSeveralProcesses)
{
    std::list<SecondProcess> makers;
    for (const char* const name : {"a", "b", "c", "d"}) {
        makers.emplace_back("MakingDriver", std::vector<std::string>{name});
    }
    for (SecondProcess& maker : makers) {
        EXPECT_EQ(maker.WaitForExit(), 0);
    }
    EXPECT_EQ(GetDatabase().GetProfiles().Create("a0", ""), DB_STS_BADVALUE) << "somebody has it";
    ASSERT_EQ(GetDatabase().GetProfiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_EQ(GetDatabase().GetProfiles().Rename("d24", ""), DB_STS_BADVALUE);
    TemporaryRoot::Write(GetFolderPath() / ".20270101.profile.1.1.new",
                         "what a killed one has left");
    Open();
    EXPECT_EQ(ListProfiles().size(), 54u);
    EXPECT_EQ(CountFiles(GetFolderPath()), 54);
}

TEST_F(Profiles, SavingReplacesTheCopyOfAnotherProcess)
{
    InstallProfile("Photos", "42", 5);
    Open();
    SecondProcess other("SavingDriver", {"Photos"});
    ASSERT_EQ(other.ReadLine(), "ready");
    ASSERT_TRUE(WaitUntil([] { return fs::exists(GetFolderPath() / "42.profile"); }));
    other.Kill();
    other.WaitForExit();
    ASSERT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(44);
    EXPECT_EQ(GetDatabase().GetProfiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(ListProfiles(), ElementsAre("Default Settings*", "Photos"));
    EXPECT_EQ(GetDatabase().GetProfiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 44);
}
