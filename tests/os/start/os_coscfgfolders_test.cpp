#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_services.h"
#include "tests/support/installed_tree.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/second_process.h"

namespace {

// Runs the OS services as a program of the kind "application".
class Application {
public:
    Application()
    {
        g_szOsXml = "<arguments>\n\t<uniquename>tav</uniquename>\n"
                    "\t<entity>application</entity>\n</arguments>";
        OsServicesStart(nullptr);
    }
    ~Application() { OsServicesStop(); }
};

std::string GetFolderPath(EOSCFGTAG a_tag) { return COsCfg::GetText(a_tag); }

TEST(Folders, AreBelowTheConfiguredRoot)
{
    TemporaryRoot tree;
    const std::string override = tree.Path("override.ini");
    const struct {
        const char* variable;
        std::string value;
        std::string root;
        std::string system;
    } cases[] = {
        {"TAV_OVERRIDEINI", override, tree.RootPath(), tree.RootPath()},
        {"TAV_OVERRIDEINI", tree.RootPath() + "/", tree.RootPath(), tree.RootPath()},
        {"TAV_SHGETFOLDERPATH", tree.RootPath(), tree.RootPath(), ""},
    };
    for (const auto& [variable, value, root, system] : cases) {
        SCOPED_TRACE(variable + ("=" + value));
        unsetenv("TAV_OVERRIDEINI");
        setenv(variable, value.c_str(), 1);
        Application application;
        EXPECT_EQ(root + "/var/morva", GetFolderPath(OS_CFGTAG_ROOT_PATH));
        EXPECT_EQ(system + "/opt/morva", GetFolderPath(OS_CFGTAG_SYSTEM_DIRECTORY));
    }
}

TEST(Folders, CanBeInTheUsersHome)
{
    TemporaryRoot tree;
    unsetenv("TAV_OVERRIDEINI");
    setenv("TAV_USEUSERSFOLDER", "1", 1);
    Application application;
    EXPECT_EQ(tree.Path(".scannerlogs/morva"), GetFolderPath(OS_CFGTAG_ROOT_PATH));
    EXPECT_EQ(1, COsCfg::UseUsersFolder());
    EXPECT_EQ(tree.Path("Desktop"), GetFolderPath(OS_CFGTAG_DESKTOP_DIRECTORY));
    // The library must not create this folder.
    EXPECT_FALSE(COsFile::Exists(tree.Path("Desktop").c_str()));

    char folder[g_osPathSize];
    EXPECT_TRUE(COsCfg::GetUsersFolder(nullptr, folder, sizeof folder, false));
    EXPECT_EQ(GetFolderPath(OS_CFGTAG_ROOT_PATH), folder);

    const passwd* user = getpwuid(getuid());
    COsCfg::GetUsersFolder(user->pw_name, folder, sizeof folder, true);
    EXPECT_EQ(user->pw_dir + std::string("/.scannerlogs/morva/tav"), folder);
    EXPECT_FALSE(COsCfg::GetUsersFolder("nobody of that name", folder, sizeof folder, true));
    EXPECT_STREQ("", folder);
}

TEST(Folders, AreSharedWithTheScannerService)
{
    TemporaryRoot tree;
    Application application;
    const std::string path = tree.Path("var/morva/common/vuscannerservice/lists");
    EXPECT_EQ(path + "/tav100.pnp.list", OsScannerServiceFilePath("lists", "tav100.pnp.list"));
    EXPECT_TRUE(std::filesystem::is_directory(path));
}

TEST(Folders, UserFoldersAreIgnoredInAService)
{
    TemporaryRoot tree;
    unsetenv("TERM");
    tree.Write(tree.Path("opt/morva/common/const.ini"),
               "[dsIdentity]\r\nUseUsersFolder=1\r\nUseLocal=1\r\nTlsSecurityLevel=2\r\n");
    int useLocal = 0;
    EXPECT_EQ(3, COsCfg::UseUsersFolder(true, &useLocal));
    EXPECT_EQ(0, COsCfg::UseUsersFolder());
    EXPECT_EQ(1, useLocal);
    int good = 0;
    do {
        const FailingAllocations scarce(good++, 1);
        EXPECT_EQ(2, COsCfg::TlsSecurityLevel());
    } while (FailingAllocations::HasFailed());
}

TEST(Folders, OfAUserCanBeFoundByAService)
{
    TemporaryRoot tree;
    unsetenv("TAV_OVERRIDEINI");
    setenv("TAV_USEUSERSFOLDER", "1", 1);
    unsetenv("TERM");
    const passwd* user = getpwuid(getuid());
    char folder[g_osPathSize];
    COsCfg::GetUsersFolder(user->pw_name, folder, sizeof folder, false);
    EXPECT_EQ(user->pw_dir + std::string("/.scannerlogs/morva"), folder);
    COsCfg::GetUsersFolder(nullptr, folder, sizeof folder, false);
    EXPECT_STREQ("/var/morva", folder);
}

// The path of the log folder is converted to lower case. A start must not change the logs of
// earlier starts, or folders of other programs.
TEST(Folders, LogFolderCanBeConfigured)
{
    TemporaryRoot tree;
    const std::string root = OsToLower(tree.RootPath());
    const auto othersFolder = [&](int a_year) { return root + "/log." + std::to_string(a_year); };
    for (int year = 2010; year <= 2024; ++year) {
        std::filesystem::create_directories(othersFolder(year));
        std::filesystem::last_write_time(othersFolder(year), {});
    }
    setenv("TAV_LOGDIR", (tree.RootPath() + "/Log.2024/@@@BRAND@@@").c_str(), 1);
    setenv("TAV_COMPANYNAMESHORT", "Acme", 1);
    std::string before;
    {
        Application application;
        before = GetFolderPath(OS_CFGTAG_TAV_LOG);
        OS_LOG_ERROR("the first start");
    }
    {
        Application application;
        const std::string log = GetFolderPath(OS_CFGTAG_LOG_DIRECTORY);
        EXPECT_THAT(log, testing::StartsWith(root + "/log.2024/acme/log.2"));
        EXPECT_EQ(tree.Path("var/acme"), GetFolderPath(OS_CFGTAG_ROOT_PATH));

        // A driver that this program starts logs to the same folder, and still uses the name of its
        // own model.
        SecondProcess driver("StartedDriver");
        EXPECT_EQ(tree.Path("var/acme"), driver.ReadLine());
        EXPECT_EQ("tav100", driver.ReadLine());
        EXPECT_EQ(log + "/driver/driver_tav100.log", driver.ReadLine());
    }
    EXPECT_THAT(TemporaryRoot::Read(before), testing::HasSubstr("the first start"));
    for (int year = 2010; year <= 2024; ++year) {
        EXPECT_TRUE(std::filesystem::exists(othersFolder(year))) << year;
    }
    std::filesystem::remove_all(root);
}

TEST(Access, SetsPermissionsOfFilesAndFolders)
{
    TemporaryRoot tree;
    const std::string file = tree.Path("file");
    tree.Write(file, "x");
    const struct {
        mode_t before;
        EOSFILEACCESS access;
        mode_t after;
    } cases[] = {{0666, OS_FILEACCESS_READ, 0446},
                 {0644, OS_FILEACCESS_WRITE, 0224},
                 {0400, OS_FILEACCESS_READWRITE, 0660},
                 {0644, OS_FILEACCESS_EXECUTE, 0754}};
    for (const auto& [before, access, after] : cases) {
        chmod(file.c_str(), before);
        EXPECT_EQ(OS_STS_SUCCESS, COsCfg::SetAccess(file.c_str(), access));
        EXPECT_EQ(after, TemporaryRoot::GetPermissions(file)) << access;
    }
    const std::string folder = tree.Path("folder");
    mkdir(folder.c_str(), 0700);
    EXPECT_EQ(OS_STS_SUCCESS, COsCfg::SetAccess(folder.c_str(), OS_FILEACCESS_READWRITE));
    EXPECT_EQ(0777U, TemporaryRoot::GetPermissions(folder));
    EXPECT_EQ(OS_STS_FAILED, COsCfg::SetAccess(tree.Path("missing").c_str(), OS_FILEACCESS_READ));
    EXPECT_EQ(OS_STS_FAILED, COsCfg::SetAccess(file.c_str(), 5));
}

} // namespace
