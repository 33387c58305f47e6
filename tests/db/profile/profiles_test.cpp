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
        LoadModel(*m_database, a_model);
    }
    CDatabase& Db() { return *m_database; }

    static fs::path Folder()
    {
        return fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) / "profiles";
    }
    static fs::path InstalledFolder()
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
    static std::vector<std::string> Files()
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(Folder())) {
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
    static void Install(const std::string& a_name, const std::string& a_id, int a_contrast)
    {
        fs::create_directories(InstalledFolder());
        InstalledTree::Write(InstalledFolder() / (a_id + ".profile"),
                             Profile(a_name, a_id, Contrast(a_contrast)));
    }

    // Returns the names of all profiles in alphabetical order. The current profile has the suffix
    // "*", or "!" if settings were changed since it was saved.
    std::vector<std::string> List()
    {
        std::vector<std::string> names;
        const std::string list = Db().Profiles().ReportProfileList();
        for (OsXmlElements items(list, "profileitem"); items.Next();) {
            const std::string state = OsXmlElement(items.Content(), "profilestate");
            names.push_back(OsXmlElement(items.Content(), "text") + (state == "current"    ? "*"
                                                                     : state == "modified" ? "!"
                                                                                           : ""));
        }
        std::ranges::sort(names);
        return names;
    }

    static int Contrast() { return DbAt(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).Number(); }
    static void SetContrast(int a_value)
    {
        ASSERT_EQ(DbAt(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).Set(a_value), DB_STS_SUCCESS);
    }

    RunningServices m_services{DrvCfgTable().c_str()};
    std::optional<CDatabase> m_database;
};

// ---- All settings

using Values = std::map<std::string, std::string>;

Values Read()
{
    Values values;
    DbVisitSettings([&](CDbDatum& a_datum) {
        if (!DbIsInGroup(a_datum, g_dbProfileGroups) || a_datum.GetId() == DB_ID_WINDOWBIN ||
            *a_datum.GetLookup()->driverLexicon == '\0') {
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
void ChangeAll()
{
    std::vector<CDbDatum*> datums;
    DbVisitSettings([&](CDbDatum& a_datum) {
        if (DbIsInGroup(a_datum, g_dbProfileGroups) && a_datum.GetId() != DB_ID_WINDOWBIN) {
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
            const DbLimits limits = setting.Limits();
            std::ignore =
                setting.Set(setting.Number() == limits.min ? limits.min + limits.step : limits.min);
        } else {
            const std::span<const int> list = setting.List();
            if (!list.empty()) {
                std::ignore =
                    setting.Set(setting.Number() == list.back() ? list.front() : list.back());
            }
        }
    }
}

} // namespace

TEST_F(Profiles, KeepAllSettings)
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
        ChangeAll();
        const Values changed = Read();
        EXPECT_GT(differences(defaults, changed).size(), defaults.size() / 3);
        ASSERT_EQ(Db().Profiles().Create(model, ""), DB_STS_SUCCESS);
        EXPECT_THAT(differences(changed, Read()), IsEmpty()) << "saving changes nothing";
        EXPECT_THAT(List(), testing::Contains(std::string(model) + "*"));
        ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
        EXPECT_THAT(differences(defaults, Read()), IsEmpty());

        ASSERT_EQ(Db().Profiles().SetCurrent(model), DB_STS_SUCCESS);
        EXPECT_THAT(differences(changed, Read()), IsEmpty());
        EXPECT_THAT(List(), testing::Contains(std::string(model) + "*"));
    }
}

// Some settings turn off or disable others, so the order of changes matters. A file doesn't contain
// this order. The scan setup must still be the same after the file is loaded.
TEST_F(Profiles, HaveTheScannerToldTheSameAgain)
{
    Open("tav900");
    const auto told = [this] {
        std::string text;
        const auto take = [&] {
            text += Db().GetDbMakeXml()->GetTaskBuffer();
            return OS_STS_SUCCESS;
        };
        EXPECT_EQ(Db().MakeXmlAll(take, take), OS_STS_SUCCESS);
        return text;
    };
    std::minstd_rand random(1);
    const auto set = [&random] {
        std::vector<CDbDatum*> datums;
        DbVisitSettings([&](CDbDatum& a_datum) {
            if (DbIsInGroup(a_datum, g_dbProfileGroups) && DbSetting(&a_datum).List().size() > 1) {
                datums.push_back(&a_datum);
            }
        });
        const DbSetting setting = datums[random() % datums.size()];
        if (setting->IsModifiable()) {
            std::ignore = setting.Set(setting.List()[random() % setting.List().size()]);
        }
    };
    const auto turnOn = [this](const std::set<int>& a_cameras) {
        EXPECT_EQ(Db().SetCameras(a_cameras), DB_STS_SUCCESS);
    };
    const auto merge = [] {
        EXPECT_EQ(DbAt(DB_ID_IMAGEMERGE).Set(DB_ID_IMAGEMERGE_ENUM_FRONTONTOP), DB_STS_SUCCESS);
    };
    const auto split = [] {
        EXPECT_EQ(DbAt(DB_ID_SPLITDOCUMENTCOUNT).Set(DB_ID_SPLITDOCUMENTCOUNT_ENUM_INTOTWOIMAGES),
                  DB_STS_SUCCESS);
    };
    std::vector<std::function<void()>> ways = {
        [] {
            EXPECT_EQ(DbAt(DB_ID_CROPPINGMODE).Set(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS),
                      DB_STS_SUCCESS);
        },
        [&] {
            turnOn({DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_02, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00,
                    DB_ID_WINDOWBIN_ENUM_REARBITONAL_00});
            EXPECT_EQ(DbAt(DB_ID_AUTOCOLORCONTENT).Set(DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM),
                      DB_STS_SUCCESS);
        },
        [&] {
            EXPECT_EQ(DbAt(DB_ID_SLEEVEDOCUMENT).Set(DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED),
                      DB_STS_SUCCESS);
            turnOn({DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00});
        },
        [&] { merge(), split(); },
        [&] { split(), merge(); },
    };
    ways.insert(ways.end(), 40,
                [&] { std::ranges::for_each(std::array<int, 15>(), [&](int) { set(); }); });
    for (size_t i = 0; i < ways.size(); ++i) {
        ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ways[i]();
        std::ignore = DbAt(DB_ID_TRANSPORTTIMEOUT).Set(30); // all profiles share it; not saved yet
        const std::string before = told();
        for (const char* const part : {"profileiaprinter", "profilenoiaprinter"}) {
            const std::string file = OsXmlElement(Db().Profiles().ReportDataFile(part), "filename");
            ASSERT_EQ(Db().Profiles().SetCurrent(part, file.c_str(), 1'000'000), DB_STS_SUCCESS);
            EXPECT_EQ(told(), before) << part << " of " << i;
        }
        const std::string name = std::to_string(i);
        ASSERT_EQ(Db().Profiles().Create(name.c_str(), ""), DB_STS_SUCCESS);
        ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ASSERT_EQ(Db().Profiles().SetCurrent(name.c_str()), DB_STS_SUCCESS);
        EXPECT_EQ(told(), before) << i;
    }
}

// A new session must not be affected by anything that the last profile has left in this process.
TEST_F(Profiles, DoNotReachTheNextSession)
{
    fs::create_directories(Folder() / "stamps");
    for (const char* const name : {"a.png", "b.png"}) {
        InstalledTree::Write(
            Folder() / "stamps" / name,
            std::string("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR\0\0\0\1\0\0\0\1rest", 28));
    }
    Open("tav900");
    // This setting isn't reset when another profile is selected.
    const DbSetting graphic = DbAt(DB_ID_STAMPGRAPHICFILENAME);
    const int before = graphic.Number();
    ASSERT_EQ(graphic.List().size(), 2u);
    ASSERT_EQ(DbAt(DB_ID_STAMPGRAPHIC).Set(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_STS_SUCCESS);
    ASSERT_EQ(graphic.Set(graphic.List()[graphic.List()[0] == before]), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    Db().SetEncryptionProfile("<passwordUser>x</passwordUser>");
    Db().GetOverride()->ecdo = DB_ID_ECDO_ENUM_FILE01;
    Db().StartOver();
    Db().FixDefaultAll();
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(graphic.Number(), before);
    EXPECT_EQ(Db().GetEncryptionProfile(), "");
    EXPECT_EQ(Db().GetOverride()->ecdo, 0);
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Mine"));
}

TEST_F(Profiles, KeepSortingRules)
{
    Open("tav900");
    CDbSorter& sorter = *Db().GetDbSorter();
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_INQUIRY, "<sortmultifeed><sortpatch>"),
              OS_STS_SUCCESS);
    ASSERT_EQ(sorter.LoadSorterDbConfig(), OS_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    const std::string none = sorter.GetAll(false);
    std::string rules = none;
    const std::string off = "<sortmultifeedenable>false";
    ASSERT_THAT(rules, HasSubstr(off));
    rules.replace(rules.find(off), off.size(), "<sortmultifeedenable>true");
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings!"));
    ASSERT_EQ(Db().Profiles().Create("Sorted", ""), DB_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings", "Sorted*"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), none);
    ASSERT_EQ(Db().Profiles().SetCurrent("Sorted"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), rules);

    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTTIMEOUT).Set(30), DB_STS_SUCCESS); // shared by all profiles
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), rules);

    // If one of several settings in a task is refused, all are restored, including sorting rules
    // that weren't saved yet.
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, none.c_str()), OS_STS_SUCCESS);
    const std::string file = OsXmlElement(Db().Profiles().ReportDataFile("profileall"), "filename");
    ASSERT_EQ(sorter.Set(g_dbSorterAll, DB_SORTER_DATATYPE_CURRENT, rules.c_str()), OS_STS_SUCCESS);
    Db().RememberAll(DbMemory::TASK);
    ASSERT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000), DB_STS_SUCCESS);
    EXPECT_EQ(sorter.GetAll(false), none);
    Db().RestoreAll(DbMemory::TASK);
    EXPECT_EQ(sorter.GetAll(false), rules);
}

// ---- Creating, changing, renaming and deleting

TEST_F(Profiles, AreMadeChangedRenamedAndDeleted)
{
    EXPECT_THAT(List(), ElementsAre("Default Settings*"));
    SetContrast(7);
    EXPECT_THAT(List(), ElementsAre("Default Settings!"));
    ASSERT_EQ(Db().Profiles().Create("Invoices", ""), DB_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings", "Invoices*"));
    EXPECT_EQ(Db().Profiles().Create("Invoices", ""), DB_STS_SUCCESS) << "it is that already";

    SetContrast(9);
    EXPECT_EQ(Db().Profiles().Create("Invoices", ""), DB_STS_BADVALUE);
    EXPECT_EQ(Db().Profiles().Rename("Bills", ""), DB_STS_NOTMODIFIABLE)
        << "its changes aren't saved";
    EXPECT_EQ(Db().Profiles().Delete(""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS) << "saves it";
    EXPECT_EQ(Db().Profiles().Rename("Default Settings", ""), DB_STS_BADVALUE);
    EXPECT_EQ(Db().Profiles().Rename("Bills", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Files().size(), 1u);

    Open();
    EXPECT_THAT(List(), ElementsAre("Bills", "Default Settings*"));
    EXPECT_EQ(Contrast(), 0);
    EXPECT_EQ(Db().Profiles().SetCurrent("Invoices"), DB_STS_FAILED);
    ASSERT_EQ(Db().Profiles().SetCurrent("Bills"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 9);
    EXPECT_EQ(Db().Profiles().Delete("Bills"), DB_STS_BADVALUE) << "it can't follow itself";
    EXPECT_EQ(Db().Profiles().Delete("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0);
    EXPECT_THAT(List(), ElementsAre("Default Settings*"));
    EXPECT_TRUE(Files().empty());
}

TEST_F(Profiles, ThatCameWithTheDriverStayBehindTheUsersCopies)
{
    Install("Photos", "42", 5);
    Install("Texts", "43", 6);
    const std::string original = InstalledTree::Read(InstalledFolder() / "42.profile");
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Photos", "Texts"));

    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 5);
    EXPECT_EQ(Db().Profiles().Create(nullptr, nullptr), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(Folder() / "42.profile")) << "nothing was changed";
    SetContrast(8);
    EXPECT_EQ(Db().Profiles().Create(nullptr, nullptr), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().SetCurrent("Texts"), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Delete(""), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Rename("Mine", ""), DB_STS_SUCCESS);

    Open();
    EXPECT_THAT(List(), ElementsAre("Mine*", "Photos"));
    EXPECT_EQ(Db().Profiles().Create("Texts", ""), DB_STS_BADVALUE) << "it can come back";
    EXPECT_THAT(Db().Profiles().ReportProfileList(),
                HasSubstr("<suppliedmodified>true</suppliedmodified>"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 8);

    EXPECT_EQ(Db().Profiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Photos", "Texts"));
    EXPECT_TRUE(Files().empty());
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 5);
    EXPECT_EQ(InstalledTree::Read(InstalledFolder() / "42.profile"), original);
}

TEST_F(Profiles, ThatCameWithTheDriverLeaveFilesOfTheirNameAlone)
{
    Install("Photos", "42", 5);
    const std::string others = Profile("Others", "7", Contrast(9));
    fs::create_directories(Folder());
    InstalledTree::Write(Folder() / "42.profile", others);
    Open();
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(8);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(InstalledTree::Read(Folder() / "42.profile"), others);
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Others", "Photos"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 8);
}

// An administrator can add a profile for all users in the file "profile.shared". If a user changes
// this profile, the file stays the same.
TEST_F(Profiles, CanBeAddedForAll)
{
    fs::create_directories(Folder());
    const std::string common = Profile("Common", "44", Contrast(3));
    InstalledTree::Write(Folder() / "profile.shared", common);
    Open();
    ASSERT_EQ(Db().Profiles().SetCurrent("Common"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 3);
    SetContrast(4);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(List(), ElementsAre("Common", "Default Settings*"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Common"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);
    EXPECT_EQ(InstalledTree::Read(Folder() / "profile.shared"), common);
}

TEST_F(Profiles, CanAllBeDeleted)
{
    EXPECT_EQ(Db().Profiles().Delete(""), DB_STS_SUCCESS);
    EXPECT_TRUE(List().empty());
    Open();
    EXPECT_TRUE(List().empty());
    EXPECT_EQ(Db().Profiles().Delete(""), DB_STS_BADVALUE);
    SetContrast(3);
    EXPECT_EQ(Db().Profiles().Create("Default Settings", ""), DB_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings*"));
    EXPECT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS)
        << "as each session asks for it";
}

TEST_F(Profiles, SurviveOddNamesOrRefuseThem)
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
        EXPECT_EQ(Db().Profiles().Create(name.c_str(), ""), DB_STS_SUCCESS) << name;
    }
    const std::string bad[] = {umlauts + "x", std::string(200, 'x'), "a]]>b", "\xff\xfe", "a\1b",
                               "Default",     "Default Settings"};
    for (const std::string& name : bad) {
        EXPECT_EQ(Db().Profiles().Create(name.c_str(), ""), DB_STS_BADVALUE) << name;
    }
    Open();
    for (const std::string& name : good) {
        EXPECT_EQ(Db().Profiles().SetCurrent(name.c_str()), DB_STS_SUCCESS) << name;
    }
    EXPECT_EQ(List().size(), std::size(good) + 1);

    // Old files can contain profile names in other encodings. Programs may have stored these names,
    // so the names must still work.
    const char* const old = "Gr\xfc\xdf"
                            "e\1";
    InstalledTree::Write(Folder() / "old.profile", Profile(old, "old", ""));
    Open();
    for (const char* const name : {"Gr\u00fc\u00dfe", old}) {
        EXPECT_EQ(Db().Profiles().SetCurrent(name), DB_STS_SUCCESS) << name;
    }

    // Profiles for other kinds of scanners are ignored, so their names can be used.
    std::string other = Profile("Other", "other", "");
    other.insert(other.find("\t</header>"), "<type>velbrook</type>");
    InstalledTree::Write(Folder() / "other.profile", other);
    Open();
    Db().Profiles().FilterProfilesByType("velbrook");
    EXPECT_EQ(Db().Profiles().SetCurrent("Other"), DB_STS_FAILED);
    EXPECT_EQ(Db().Profiles().Create("Other", ""), DB_STS_SUCCESS);
}

TEST_F(Profiles, HavePicturesOfTheirOwn)
{
    const fs::path first = fs::path(m_services.Tree().Path("a")) / "logo.png";
    const fs::path second = fs::path(m_services.Tree().Path("b")) / "logo.png";
    for (const fs::path& picture : {first, second}) {
        fs::create_directories(picture.parent_path());
        InstalledTree::Write(picture, picture);
    }
    const auto picture = [this] {
        return InstalledTree::Read(OsXmlElement(Db().Profiles().ProfileItem(1), "graphicfilename"));
    };
    EXPECT_EQ(Db().Profiles().Create("None", "/nowhere/logo.png"), DB_STS_BADVALUE);
    EXPECT_EQ(Db().Profiles().Create("First", first.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Create("Second", second.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), second);
    EXPECT_EQ(Db().Profiles().SetCurrent("First"), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);

    // If the new path leads to the picture that the profile already has, the picture isn't lost.
    const fs::path kept = OsXmlElement(Db().Profiles().ProfileItem(1), "graphicfilename");
    const fs::path detour = kept.parent_path() / "../graphics" / kept.filename();
    EXPECT_EQ(Db().Profiles().Rename("", detour.c_str()), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);
    EXPECT_EQ(Db().Profiles().Rename("Renamed", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(Db().Profiles().SetCurrent("Renamed"), DB_STS_SUCCESS);
    EXPECT_EQ(picture(), first);
}

TEST_F(Profiles, ObeyTheInstallation)
{
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const auto forbid = [](const char* a_bits) {
        std::ignore =
            g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_PROFILE_CONFIG, a_bits);
    };
    forbid("030"); // forbids all changes, and the export
    SetContrast(3);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS) << "nobody is bothered";
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0) << "but it wasn't saved";
    EXPECT_EQ(Db().Profiles().Create("New", ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(Db().Profiles().Rename("New", ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(Db().Profiles().Delete(""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(Db().Profiles().Export(package.c_str(), ""), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(Db().Profiles().Import(package.c_str(), false, ""), DB_STS_NOTMODIFIABLE);

    forbid("1"); // forbids the built-in profile
    Open();
    EXPECT_THAT(List(), ElementsAre("Mine*"));
    forbid("0");

    const std::string elsewhere = m_services.Tree().Path("elsewhere");
    std::ignore = COsCfg::SetEnv("TAV_PROFILESDIR", elsewhere.c_str());
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*"));
    ASSERT_EQ(Db().Profiles().Create("There", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Folders().user, elsewhere);
    EXPECT_EQ(CountFiles(elsewhere), 1);
}

// ---- Unreadable files

TEST_F(Profiles, ThatCantBeReadHideNoOtherAndStay)
{
    for (const char* const name : {"One", "Two", "Three"}) {
        SetContrast(Contrast() + 1);
        ASSERT_EQ(Db().Profiles().Create(name, ""), DB_STS_SUCCESS);
    }
    const std::vector<std::string> files = Files();
    const std::string whole = InstalledTree::Read(files[1]);
    InstalledTree::Write(files[1], whole.substr(0, whole.size() / 2));
    InstalledTree::Write(Folder() / "profile.share", "<profile><header></header><dat");
    InstalledTree::Write(Folder() / "empty.profile", "");
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "One", "Three"));
    EXPECT_EQ(InstalledTree::Read(files[1]).size(), whole.size() / 2);

    // If a file is damaged after it was listed, its profile can't be selected, and the file isn't
    // overwritten.
    ASSERT_EQ(Db().Profiles().SetCurrent("One"), DB_STS_SUCCESS);
    InstalledTree::Write(files[2], "<profile>");
    EXPECT_EQ(Db().Profiles().SetCurrent("Three"), DB_STS_FAILED);
    EXPECT_EQ(Contrast(), 1);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(InstalledTree::Read(files[2]), "<profile>");
    EXPECT_THAT(List(), testing::Contains("One*"));
}

TEST_F(Profiles, TakeNoHarmFromDamagedFiles)
{
    ChangeAll();
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const std::string packed = InstalledTree::Read(package);
    const std::string texts[] = {
        InstalledTree::Read(Files()[0]),
        "[Header]\nl_en_usa=Old\n[ICAP_CONTRAST]\na=1\nb=2\n[ICAP_FRAMES]\na=1 2 3 4\n"};
    const std::string file = m_services.Tree().Path("damaged");
    std::minstd_rand random(1);
    for (int i = 0; i < 50; ++i) {
        for (const std::string& text : texts) {
            InstalledTree::Write(file, Damage(text, random));
            std::ignore = Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000);
            const DbLimits limits = DbAt(DB_ID_CONTRAST).Limits();
            EXPECT_GE(Contrast(), limits.min);
            EXPECT_LE(Contrast(), limits.max);
        }
        InstalledTree::Write(package, Damage(packed, random));
        ASSERT_EQ(Db().Profiles().SetCurrent(""), DB_STS_SUCCESS);
        std::ignore = Db().Profiles().Import(package.c_str(), false, "");
        EXPECT_THAT(List(), testing::Contains(testing::StartsWith("Default Settings")));
    }
}

// ---- Data files with settings for the current profile

TEST_F(Profiles, TakeSettingsFromFiles)
{
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    SetContrast(4);
    const std::string report = Db().Profiles().ReportDataFile("profileall");
    const std::string file = OsXmlElement(report, "filename");
    const std::string text = InstalledTree::Read(file);
    EXPECT_EQ(OsXmlElement(report, "datasize"), std::to_string(text.size()));
    EXPECT_TRUE(text.ends_with(std::string("</profile>\n\0", 12)));
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 0);

    for (const int size : {static_cast<int>(text.size()), 1'000'000, -1}) {
        EXPECT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), size), DB_STS_SUCCESS);
        EXPECT_EQ(Contrast(), 4);
        EXPECT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS) << "choosing it applies it";
        EXPECT_EQ(Contrast(), 0);
    }
    EXPECT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 100), DB_STS_FAILED);
    EXPECT_EQ(Contrast(), 0);
    EXPECT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Rename("Yours", ""), DB_STS_NOTMODIFIABLE)
        << "it would take the values";
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);

    // When a profile is saved, it gets the values that were loaded from a data file, even if the
    // only later change was to a setting that all profiles share.
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000), DB_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTTIMEOUT).Set(30), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 4);

    // If a data file contains only some of the settings, loading it doesn't change the others,
    // except those that can't be combined with the new values.
    Open("tav900");
    const DbSetting batch = DbAt(DB_ID_BATCHCOUNTENABLED);
    ASSERT_EQ(batch.Set(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), DB_STS_SUCCESS);
    const std::string part =
        OsXmlElement(Db().Profiles().ReportDataFile("profileiaprinter"), "filename");
    EXPECT_THAT(InstalledTree::Read(part), HasSubstr("batchcount"));
    EXPECT_THAT(InstalledTree::Read(part), Not(HasSubstr("contrast")));
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    SetContrast(2);
    ASSERT_EQ(DbAt(DB_ID_XFERCOUNT).Set(3), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("profileiaprinter", part.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(batch.Number(), DB_ID_BATCHCOUNTENABLED_ENUM_TRUE);
    EXPECT_EQ(DbAt(DB_ID_XFERCOUNT).Number(), 0) << "batches count otherwise";
    EXPECT_EQ(Contrast(), 2);
    const std::string letters =
        OsXmlElement(Db().Profiles().ReportDataFile("profilenoiaprinter"), "filename");
    const DbSetting frame = DbAt(DB_ID_FRAMEHEIGHT, DB_BIN_COLOR_FRONT);
    const int height = frame.Number();
    ASSERT_EQ(DbAt(DB_ID_PHYSICALHEIGHTADJUST).Set(6000), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("profilenoiaprinter", letters.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(frame.Number(), height) << "its sheets are longer";

    // Settings that depend on the selected cameras aren't in the data file. They must be correct
    // after the file is loaded.
    for (const char* const group : {"profileall", "profilenoiaprinter"}) {
        ASSERT_EQ(Db().SetCameras(
                      {DB_ID_WINDOWBIN_ENUM_REARBITONAL_00, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00}),
                  DB_STS_SUCCESS);
        const std::string rear = OsXmlElement(Db().Profiles().ReportDataFile(group), "filename");
        ASSERT_EQ(Db().SetCameras({DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00}), DB_STS_SUCCESS);
        EXPECT_EQ(Db().Profiles().SetCurrent(group, rear.c_str(), 1'000'000), DB_STS_SUCCESS);
        EXPECT_EQ(Db().GetWindowBin(), DB_ID_WINDOWBIN_ENUM_REARBITONAL_00) << group;
        EXPECT_EQ(DbAt(DB_ID_IMAGESDIFFERENT).Number(), DB_ID_IMAGESDIFFERENT_ENUM_TRUE) << group;
    }
}

// A profile may come from a scanner with more accessories, or from a time when these were turned
// on.
TEST_F(Profiles, ServeScannersWithFewerParts)
{
    Open("tav900");
    ASSERT_EQ(Db().SetCameras({DB_ID_WINDOWBIN_ENUM_REARCOLOR_00}), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("Rear", ""), DB_STS_SUCCESS);
    Db().Config().Add("inquiryflatbed");
    Db().FixDefaultAll();
    ASSERT_EQ(DbAt(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_STS_SUCCESS);
    const DbSetting left = DbAt(DB_ID_FRAMEXOFFSET, DB_BIN_COLOR_FRONT);
    ASSERT_EQ(DbAt(DB_ID_CROPPINGMODE).Set(DB_ID_CROPPINGMODE_ENUM_TRANSPORT), DB_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_SUPPORTEDSIZES).Set(DB_ID_SUPPORTEDSIZES_ENUM_A4), DB_STS_SUCCESS);
    EXPECT_EQ(left.Number(), 0);
    ASSERT_EQ(Db().Profiles().Create("Glass", ""), DB_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_ELEVATOR250FLATBED),
              DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("Stack", ""), DB_STS_SUCCESS);

    Db().Config().Delete("inquiryflatbed");
    Db().Config().Delete("duplex");
    Db().FixDefaultAll();
    EXPECT_EQ(Db().Profiles().SetCurrent("Rear"), DB_STS_SUCCESS);
    EXPECT_EQ(Db().GetWindowBin(), DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    EXPECT_EQ(Db().Profiles().SetCurrent("Glass"), DB_STS_SUCCESS);
    EXPECT_EQ(left.Number(), 2244) << "in the middle of the feeder";
    EXPECT_EQ(Db().Profiles().SetCurrent("Stack"), DB_STS_SUCCESS);
    EXPECT_EQ(DbAt(DB_ID_PAPERSOURCE).Number(), DB_ID_PAPERSOURCE_ENUM_ELEVATOR250);

    // In other models, the center of the feeder is at another position, so the frame is moved.
    const std::string file = OsXmlElement(Db().Profiles().ReportDataFile("profileall"), "filename");
    const std::string text = InstalledTree::Read(file);
    InstalledTree::Write(
        file, std::regex_replace(std::regex_replace(text, std::regex("<family>"), "<family>x"),
                                 std::regex(">2244<"), ">192<"));
    EXPECT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000), DB_STS_SUCCESS);
    EXPECT_EQ(left.Number(), 2244);
    const std::string printer =
        OsXmlElement(Db().Profiles().ReportDataFile("profileiaprinter"), "filename");
    InstalledTree::Write(printer, std::regex_replace(InstalledTree::Read(printer),
                                                     std::regex("<family>"), "<family>x"));
    ASSERT_EQ(left.Set(600), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("profileiaprinter", printer.c_str(), 1'000'000),
              DB_STS_SUCCESS);
    EXPECT_EQ(left.Number(), 600) << "it has no frames";
}

TEST_F(Profiles, ShareWhatTheyWantTo)
{
    const auto timeout = [] { return DbAt(DB_ID_TRANSPORTTIMEOUT).Number(); };
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(Folder() / "profile.share"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);

    const int common = timeout() + 5;
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTTIMEOUT).Set(common), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Files().size(), 1u) << "what all share needs no copy";
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Mine"));
    for (const char* const name : {"Mine", "Default"}) {
        EXPECT_EQ(Db().Profiles().SetCurrent(name), DB_STS_SUCCESS);
        EXPECT_EQ(timeout(), common) << name;
    }
    Open();
    EXPECT_EQ(timeout(), common) << "also at the next start";

    // Values that another process has saved in the meantime are kept.
    const std::string share = InstalledTree::Read(Folder() / "profile.share");
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTTIMEOUT).Reset(), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(Folder() / "profile.share")) << "all have their defaults";
    InstalledTree::Write(Folder() / "profile.share", share);
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTAUTOSTART).Set(DB_ID_TRANSPORTAUTOSTART_ENUM_FALSE),
              DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_EQ(timeout(), common);
    EXPECT_EQ(DbAt(DB_ID_TRANSPORTAUTOSTART).Number(), DB_ID_TRANSPORTAUTOSTART_ENUM_FALSE);

    // If ADFUNIQUE is on, the profile has its own values for these settings.
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_ADFUNIQUE).Set(DB_ID_ADFUNIQUE_ENUM_TRUE), DB_STS_SUCCESS);
    ASSERT_EQ(DbAt(DB_ID_TRANSPORTTIMEOUT).Set(common + 1), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common);
    EXPECT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common + 1);
    EXPECT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    EXPECT_EQ(timeout(), common - 5);
    EXPECT_FALSE(fs::exists(Folder() / "profile.share"));
}

TEST_F(Profiles, OfTheDriverShareWhatTheScannerDoesInAnotherWay)
{
    fs::create_directories(InstalledFolder());
    InstalledTree::Write(InstalledFolder() / "own.profile",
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
                               [](EDBID a_id) { return DbAt(a_id).Number(); });
        return numbers;
    };
    const std::vector<int> shared = read();
    ASSERT_EQ(Db().Profiles().SetCurrent("Own"), DB_STS_SUCCESS);
    EXPECT_EQ(read(), shared);
}

TEST_F(Profiles, OfTheUserOutliveARestore)
{
    Install("Photos", "42", 5);
    Open();
    SetContrast(9);
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().RestoreInstalledProfiles(true), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(List(), testing::Contains("Mine"));
}

TEST_F(Profiles, StayWhereTheNextOneCantBeRead)
{
    ASSERT_EQ(Db().Profiles().Create("One", ""), DB_STS_SUCCESS);
    const std::string one = Files().front();
    SetContrast(9);
    ASSERT_EQ(Db().Profiles().Create("Two", ""), DB_STS_SUCCESS);
    ASSERT_EQ(Files().size(), 2u);
    BreakFile(one);
    EXPECT_EQ(Db().Profiles().Delete("One"), DB_STS_FAILED);
    EXPECT_EQ(Files().size(), 2u);
}

TEST_F(Profiles, OfTheAdministratorCanBeReadOnly)
{
    Install("Photos", "42", 5);
    std::string text = InstalledTree::Read(InstalledFolder() / "42.profile");
    text.insert(text.find("</profileid>") + 12, "<readonly>true</readonly>");
    InstalledTree::Write(InstalledFolder() / "42.profile", text);
    Open();
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(9);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_NOTMODIFIABLE);
}

// ---- Profiles of earlier versions

TEST_F(Profiles, OfEarlierDriversAreConvertedAndKept)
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
    fs::create_directories(Folder());
    InstalledTree::Write(Folder() / "old.profile", old);
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Old <one>"));
    EXPECT_EQ(InstalledTree::Read(Folder() / "old.profile.bck"), old);
    const std::string now = InstalledTree::Read(Folder() / "old.profile");
    for (const char* const part :
         {"<profileid>4711</profileid>", "<d i='contrast'>\n\t\t\t<fb00>-1</fb00>",
          "<fc00>1</fc00>", "<rb00>90_degrees</rb00>", "<fb00>0_degrees</fb00>",
          "<d i='imageheight'>\n\t\t\t<fb00>400</fb00>", "<m>bothsides</m>", "<m>122x177</m>",
          "<m>extraboldcine</m>", "<m><![CDATA[a<b>&c]]></m>", "<fb00>\?\?\?</fb00>",
          "<v>frontbitonal_00</v>"}) {
        EXPECT_THAT(now, HasSubstr(part));
    }
    EXPECT_EQ(Db().Profiles().SetCurrent("Old <one>"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), -1);
    Open();
    EXPECT_EQ(InstalledTree::Read(Folder() / "old.profile"), now) << "once is enough";

    // These profiles contain no sound, or a sound file that doesn't exist, so the default sound is
    // used.
    InstalledTree::Write(Folder() / "sounds/multifeed.wav", "ding");
    for (const char* const sound : {"", "gone.wav"}) {
        const std::string value = std::string("<d i='multifeedsound'><m>") + sound + "</m></d>\n";
        InstalledTree::Write(Folder() / "mute.profile", Profile("Mute", "mute", value));
        Open("tav900");
        EXPECT_EQ(Db().Profiles().SetCurrent("Mute"), DB_STS_SUCCESS);
        EXPECT_THAT(DbAt(DB_ID_MULTIFEEDSOUND).Text(), HasSubstr("multifeed.wav"));
    }

    // Other programs compare converted profiles, so the conversion must always return this text.
    EXPECT_EQ(
        DbConvertProfileIni("[Header]\nfamily=old\nid=1\nl_en_usa=Old\n[ICAP_GRAYSCALE]\na=TRUE"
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
    const int length = DbAt(DB_ID_PAGESIZELIMIT).Number();
    InstalledTree::Write(file, "[ICAP_CONTRAST]\na=60\n");
    EXPECT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1000), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 3);
    EXPECT_EQ(DbAt(DB_ID_PAGESIZELIMIT).Number(), length) << "it says nothing of it";
}

// ---- Packages

TEST_F(Profiles, TravelInPackages)
{
    const std::string package = m_services.Tree().Path("all.package");
    EXPECT_EQ(Db().Profiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS)
        << "also when empty";
    SetContrast(6);
    EXPECT_EQ(Db().Profiles().Export(package.c_str(), nullptr), DB_STS_NOTMODIFIABLE);
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    fs::create_directories(Folder() / "stamps");
    InstalledTree::Write(Folder() / "stamps/<packagelist>", "seal");
    InstalledTree::Write(Folder() / "empty", "");
    InstalledTree::Write(Folder() / ".x.profile.12.3.new", "half");
    // An import that was killed has left the profiles in this folder.
    fs::rename(Folder(), Folder().parent_path() / ".profiles.1.1.old");
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    EXPECT_THAT(InstalledTree::Read(package), testing::StartsWith("*PROFILEPACKAGE*"));

    // After an import, all users can still write to the folders.
    fs::remove_all(Folder());
    ASSERT_EQ(COsFile::Create(Folder().c_str()), OS_STS_SUCCESS);
    InstalledTree::Write(Folder() / "other", "gone");
    umask(022);
    ASSERT_EQ(Db().Profiles().Import(package.c_str(), false, nullptr), DB_STS_SUCCESS);
    EXPECT_EQ(InstalledTree::Mode(Folder()), 0777u);
    EXPECT_EQ(InstalledTree::Mode(Folder() / "stamps"), 0777u);
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Mine"));
    EXPECT_EQ(InstalledTree::Read(Folder() / "stamps/<packagelist>"), "seal");
    EXPECT_TRUE(fs::exists(Folder() / "empty"));
    EXPECT_FALSE(fs::exists(Folder() / "other"));
    EXPECT_FALSE(fs::exists(Folder() / ".x.profile.12.3.new"));
    EXPECT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 6);

    // A package that is incomplete, or contains paths to other folders, changes nothing.
    const std::string whole = InstalledTree::Read(package);
    const auto list = [](const std::string& a_path, const char* a_bytes) {
        return "*PROFILEPACKAGE*data<packagelist><packageitem><type>file</type><offset>16</offset>"
               "<bytes>" +
               std::string(a_bytes) + "</bytes><path><![CDATA[" + a_path +
               "]]></path></packageitem></packagelist>";
    };
    std::string tags; // each tag could be the start of the list
    while (tags.size() < 1'600'000) {
        tags += "<packagelist>";
    }
    for (const std::string& text : {whole.substr(0, 20), whole.substr(0, whole.size() / 2),
                                    list("../x", "4"), list("a/../../x", "4"), list("/tmp/x", "4"),
                                    list("x", "5000"), list("x", "-1"), list("", "4"), tags}) {
        InstalledTree::Write(package, text);
        EXPECT_EQ(Db().Profiles().Import(package.c_str(), false, nullptr), DB_STS_FAILED)
            << text.substr(0, 1000);
    }
    EXPECT_EQ(Db().Profiles().Import("/nowhere", false, nullptr), DB_STS_BADVALUE);
    EXPECT_EQ(Db().Profiles().Import(package.c_str(), true, "../x"), DB_STS_FAILED);
    EXPECT_THAT(List(), ElementsAre("Default Settings", "Mine*"));
    EXPECT_TRUE(fs::exists(Folder() / "empty"));
}

TEST_F(Profiles, BringTheirStampsAlong)
{
    const fs::path stamps = Folder() / "stamps";
    const auto openWith = [&](const char* a_one, const char* a_other) {
        fs::remove_all(stamps);
        for (const char* const name : {a_one, a_other}) { // the header of a PNG file is sufficient
            const std::string head(
                "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x10\0\0\0\x10\x08\x06\0\0\0", 29);
            InstalledTree::Write(stamps / name, head + std::string(8, '\0'));
        }
        Open("tav900");
    };
    const auto stamped = [] {
        const DbSetting graphic = DbAt(DB_ID_STAMPGRAPHICFILENAME);
        const DbLookupEnum* const word = graphic.Word(graphic.Number());
        return fs::path(word == nullptr ? "" : word->lexicon).filename().string();
    };
    openWith("a.png", "b.png");
    ASSERT_EQ(DbAt(DB_ID_STAMPGRAPHIC).Set(DB_ID_STAMPGRAPHIC_ENUM_ON), DB_STS_SUCCESS);
    const DbSetting graphic = DbAt(DB_ID_STAMPGRAPHICFILENAME);
    ASSERT_EQ(graphic.Set(graphic.Word(stamps / "b.png")->value), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS);

    // A profile from another computer contains the path of a graphic on that computer. The graphic
    // with the same name on this computer is used.
    const std::string file = m_services.Tree().Path("brought");
    InstalledTree::Write(file, Profile("Brought", "1",
                                       "<d i='stampgraphicfilename'><m>/elsewhere/stamps/a.png</m>"
                                       "</d>"));
    ASSERT_EQ(Db().Profiles().SetCurrent("profileall", file.c_str(), 1'000'000), DB_STS_SUCCESS);
    EXPECT_EQ(stamped(), "a.png");
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);

    openWith("x.png", "y.png"); // the same number of graphics, with other names
    ASSERT_EQ(Db().Profiles().Import(package.c_str(), false, nullptr), DB_STS_SUCCESS);
    EXPECT_THAT(stamped(), testing::AnyOf("a.png", "b.png")) << "the others have gone";
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
    EXPECT_EQ(stamped(), "b.png");

    // Another program may have changed the name of the graphic in the profile.
    std::string profile = InstalledTree::Read(Files()[0]);
    profile.replace(profile.find("b.png"), 5, "c.png");
    InstalledTree::Write(Files()[0], profile);
    fs::rename(stamps / "b.png", stamps / "c.png");
    ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().SetCurrent("Mine"), DB_STS_SUCCESS);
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

struct HomesInUse {
    HomesInUse() { setenv("TAV_USEUSERSFOLDER", "1", 1); }
};
class ProfilesInHomes : HomesInUse, public Profiles {};

TEST_F(ProfilesInHomes, AreBroughtToWhoNeverScanned)
{
    constexpr uid_t ann = 2001;
    s_homeOfAnn = m_services.Tree().Path("home/ann");
    fs::create_directories(s_homeOfAnn);
    ASSERT_EQ(chown(s_homeOfAnn.c_str(), ann, ann), 0);
    chmod(m_services.Tree().Root().c_str(), 0755);
    const std::string package = m_services.Tree().Path("all.package");
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), nullptr), DB_STS_SUCCESS);
    unsetenv("TAV_OVERRIDEINI");
    EXPECT_EQ(Db().Profiles().Export((package + "2").c_str(), "ann"), DB_STS_SUCCESS) << "none";
    EXPECT_EQ(Db().Profiles().Import(package.c_str(), true, "nobody of that name"), DB_STS_FAILED);
    EXPECT_EQ(Db().Profiles().Import(package.c_str(), true, "ann"), DB_STS_SUCCESS);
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
        OsServicesStart(DrvCfgTable().c_str());
        db.emplace();
        LoadModel(*db, "tav100");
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
        DieWhenWriting(std::stoul(a_args[1]));
    }
    if (driver.db->Profiles().SetCurrent(a_args[0].c_str()) != DB_STS_SUCCESS &&
        driver.db->Profiles().Create(a_args[0].c_str(), "") != DB_STS_SUCCESS) {
        return 1;
    }
    std::puts("ready");
    for (int i = 10;; i = i == 40 ? 10 : i + 1) {
        std::ignore = DbAt(DB_ID_CONTRAST, DB_BIN_BITONAL_FRONT, 0).Set(i);
        std::ignore = DbAt(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 0).Set(i);
        if (driver.db->Profiles().Create("", "") != DB_STS_SUCCESS) {
            return 1;
        }
    }
}

TEST_F(Profiles, AreWholeWhateverOtherProcessesDo)
{
    ASSERT_EQ(Db().Profiles().Create("Shared", ""), DB_STS_SUCCESS);
    SecondProcess first("SavingDriver", {"Shared"});
    SecondProcess second("SavingDriver", {"Shared"});
    ASSERT_EQ(first.ReadLine(), "ready");
    ASSERT_EQ(second.ReadLine(), "ready");
    for (int i = 0; i < 30; ++i) {
        ASSERT_EQ(Db().Profiles().SetCurrent("Default"), DB_STS_SUCCESS);
        ASSERT_EQ(Db().Profiles().SetCurrent("Shared"), DB_STS_SUCCESS);
        EXPECT_EQ(Contrast(), DbAt(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 0).Number());
    }
    first.Kill();
    second.Kill();
    first.Wait();
    second.Wait();
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Shared"));
    EXPECT_EQ(Db().Profiles().SetCurrent("Shared"), DB_STS_SUCCESS);
}

TEST_F(Profiles, SurviveAWriterThatDiesHalfWay)
{
    SetContrast(50);
    ASSERT_EQ(Db().Profiles().Create("Kept", ""), DB_STS_SUCCESS);
    const std::string whole = InstalledTree::Read(Files()[0]);
    for (const size_t size : {size_t{0}, size_t{1}, whole.size() / 2, whole.size() - 1}) {
        SecondProcess writer("SavingDriver", {"Kept", std::to_string(size)});
        ASSERT_EQ(writer.ReadLine(), "ready");
        EXPECT_EQ(writer.Wait(), 128 + SIGXFSZ);
        EXPECT_EQ(InstalledTree::Read(Files()[0]), whole);
    }
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Kept"));
    EXPECT_EQ(Db().Profiles().SetCurrent("Kept"), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_EQ(CountFiles(Folder()), 2) << "what they left has gone";

    // If two folders can't be exchanged, an import first renames the old one. It may be killed
    // after that.
    fs::rename(Folder(), Folder().parent_path() / ".profiles.1.1.old");
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Kept"));
}

TEST_F(Profiles, StayAsTheyAreOnAFullDisk)
{
    Install("Photos", "42", 5);
    const std::string package = m_services.Tree().Path("all.package");
    Open();
    SetContrast(7);
    ASSERT_EQ(Db().Profiles().Create("Kept", ""), DB_STS_SUCCESS);
    ASSERT_EQ(Db().Profiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    const std::string exported = InstalledTree::Read(package);
    const std::string whole = InstalledTree::Read(Files()[0]);
    InstalledTree::Write(Folder() / "old.profile", "[Header]\nl_en_usa=Old\nid=1\n");

    FillDisk(100);
    EXPECT_NE(Db().Profiles().Export(package.c_str(), ""), DB_STS_SUCCESS);
    EXPECT_NE(Db().Profiles().Import(package.c_str(), false, ""), DB_STS_SUCCESS);
    EXPECT_NE(Db().Profiles().Rename("Renamed", ""), DB_STS_SUCCESS);
    SetContrast(8);
    EXPECT_NE(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    EXPECT_NE(Db().Profiles().Create("New", ""), DB_STS_SUCCESS);
    EXPECT_THAT(List(), ElementsAre("Default Settings", "Kept!", "Photos"));
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_NE(Db().Profiles().Delete(""), DB_STS_SUCCESS) << "it would be back at the next start";
    EXPECT_THAT(List(), ElementsAre("Default Settings", "Kept", "Photos*"));
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Kept", "Old", "Photos"));

    EXPECT_EQ(InstalledTree::Read(package), exported);
    EXPECT_EQ(InstalledTree::Read(Files()[0]), whole);
    EXPECT_EQ(InstalledTree::Read(Folder() / "old.profile"), "[Header]\nl_en_usa=Old\nid=1\n");
}

SECOND_PROCESS(MakingDriver)
{
    OtherDriver driver;
    int failures = 0;
    for (int i = 0; i < 25; ++i) {
        const std::string name = a_args[0] + std::to_string(i);
        failures += driver.db->Profiles().Create(name.c_str(), "") != DB_STS_SUCCESS;
        if (i % 2 == 1) {
            failures += driver.db->Profiles().Delete("") != DB_STS_SUCCESS;
        }
    }
    return failures;
}

TEST_F(Profiles, OfSeveralProcessesAllHaveNamesOfTheirOwn)
{
    std::list<SecondProcess> makers;
    for (const char* const name : {"a", "b", "c", "d"}) {
        makers.emplace_back("MakingDriver", std::vector<std::string>{name});
    }
    for (SecondProcess& maker : makers) {
        EXPECT_EQ(maker.Wait(), 0);
    }
    EXPECT_EQ(Db().Profiles().Create("a0", ""), DB_STS_BADVALUE) << "somebody has it";
    ASSERT_EQ(Db().Profiles().Create("Mine", ""), DB_STS_SUCCESS);
    EXPECT_EQ(Db().Profiles().Rename("d24", ""), DB_STS_BADVALUE);
    InstalledTree::Write(Folder() / ".20270101.profile.1.1.new", "what a killed one has left");
    Open();
    EXPECT_EQ(List().size(), 54u);
    EXPECT_EQ(CountFiles(Folder()), 54);
}

TEST_F(Profiles, OfTwoProcessesReplaceEachOthersCopies)
{
    Install("Photos", "42", 5);
    Open();
    SecondProcess other("SavingDriver", {"Photos"});
    ASSERT_EQ(other.ReadLine(), "ready");
    ASSERT_TRUE(WaitUntil([] { return fs::exists(Folder() / "42.profile"); }));
    other.Kill();
    other.Wait();
    ASSERT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    SetContrast(44);
    EXPECT_EQ(Db().Profiles().Create("", ""), DB_STS_SUCCESS);
    Open();
    EXPECT_THAT(List(), ElementsAre("Default Settings*", "Photos"));
    EXPECT_EQ(Db().Profiles().SetCurrent("Photos"), DB_STS_SUCCESS);
    EXPECT_EQ(Contrast(), 44);
}
