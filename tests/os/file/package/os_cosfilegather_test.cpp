#include <filesystem>
#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "tests/support/disk_faults.h"
#include "tests/support/package_list.h"
#include "tests/support/running_services.h"

namespace {

using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

class GatherPackages : public testing::Test {
protected:
    GatherPackages()
    {
        EXPECT_EQ(OS_STS_SUCCESS, COsFile::PackageBegin(&m_details, false, OnProgress, this));
    }
    ~GatherPackages() override { COsFile::PackageEnd(&m_details); }

    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    void Write(const std::string& a_name, const std::string& a_content) const
    {
        TemporaryRoot::Write(Path(a_name), a_content);
    }
    EOSSTS Add(const std::string& a_source, const char* a_folder = nullptr, bool a_delete = false)
    {
        return COsFile::PackageAdd(&m_details, Path(a_source).c_str(), a_folder, true, a_delete);
    }
    EOSSTS Create(bool a_overwrite = true)
    {
        return COsFile::PackageCreate(&m_details, m_package.c_str(), a_overwrite);
    }
    std::vector<std::string> CreateAndList()
    {
        EXPECT_EQ(OS_STS_SUCCESS, Create());
        std::vector<std::string> names;
        for (const OsPackageEntry& entry : ReadPackageEntries(m_package)) {
            names.push_back(entry.name);
        }
        return names;
    }
    static EOSSTS OnProgress(OsFilePackageProgress* a_progress)
    {
        auto* self = static_cast<GatherPackages*>(a_progress->argument);
        self->m_last = *a_progress;
        return self->m_onProgress(a_progress->currentFile);
    }

    RunningServices m_services;
    const std::string m_package = Path("logs.package");
    OsFilePackageDetails m_details;
    OsFilePackageProgress m_last;
    std::function<EOSSTS(const std::string&)> m_onProgress = [](const std::string&) {
        return OS_STS_SUCCESS;
    };
};

TEST_F(GatherPackages, AddsSourcesToTheGivenFolders)
{
    Write("logs/a.txt", "a");
    Write("logs/sub/b.txt", "b");
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs", "L"));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/*.txt"));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/sub"));
    EXPECT_EQ(OS_STS_FILENOTFOUND, Add("missing"));
    EXPECT_THAT(CreateAndList(), UnorderedElementsAre("L", "L/logs", "L/logs/a.txt", "L/logs/sub",
                                                      "L/logs/sub/b.txt", "L/logs/sub", "./a.txt",
                                                      "sub", "sub/b.txt"));
    EXPECT_EQ(OS_STS_ALREADYEXISTS, Create(false));
    EXPECT_EQ(9u, m_last.totalFiles);
    EXPECT_EQ(9u, m_last.filesDone);
    EXPECT_EQ(m_last.totalBytes, m_last.bytesDone);
}

TEST_F(GatherPackages, AcceptsFolderPathsInAnyForm)
{
    Write("logs/a", "a");
    Write("logs/sub/b", "b");
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/"));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/", "L"));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/sub/.."));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs/sub/.", "L"));
    EXPECT_THAT(CreateAndList(),
                UnorderedElementsAre("./a", "./sub", "./sub/b", "./sub", "L", "L/a", "L/sub",
                                     "L/sub/b", "L/sub", "logs", "logs/a", "logs/sub", "logs/sub/b",
                                     "logs/sub", "L", "L/sub", "L/sub/b"));
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), false, nullptr, false));
}

TEST_F(GatherPackages, DeletesThePackageOfACancelledThread)
{
    Write("logs/a", "a");
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs"));
    m_onProgress = [](const std::string&) {
        pthread_cancel(pthread_self());
        return OS_STS_CANCELLED;
    };
    std::thread([&] {
        const OsBlockCancelScope door; // prevents cancelling, as the library does for host threads
        EXPECT_EQ(OS_STS_CANCELLED, Create());
    }).join();
    EXPECT_FALSE(fs::exists(m_package));
}

TEST_F(GatherPackages, LeavesOutExcludedAndTemporaryFiles)
{
    for (const char* name : {"Data/x", "s/Data/x", "s/temp/x", "temp/x", "desktop.INI", "a.png",
                             "profiles/a.png", "profiles/more stamps/x", "mirel/tmp/x"}) {
        Write(std::string("logs/") + name, "1");
    }
    m_details.exclusions[1] = {OsFilePackageDetails::ms_everyLevel, "data"};
    m_details.exclusions[3] = {1, "temp"};
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs"));
    std::vector<std::string> names = CreateAndList();
    std::erase_if(names, [](const std::string& a_name) {
        return !a_name.ends_with("x") && a_name.find('.') == std::string::npos;
    });
    EXPECT_THAT(names, UnorderedElementsAre("logs/temp/x", "logs/profiles/a.png"));
}

TEST_F(GatherPackages, DeletesSourcesOnlyAfterThePackageIsComplete)
{
    Write("temp/a", "a");
    Write("keep/b", "b");
    EXPECT_EQ(OS_STS_SUCCESS, Add("temp", nullptr, true));
    EXPECT_EQ(OS_STS_SUCCESS, Add("keep"));
    m_onProgress = [&](const std::string& a_file) {
        return a_file == Path("keep/b") ? OS_STS_CANCELLED : OS_STS_SUCCESS;
    };
    Write("logs.package", "the only copy of other logs");
    EXPECT_EQ(OS_STS_CANCELLED, Create());
    EXPECT_EQ("the only copy of other logs", TemporaryRoot::Read(m_package));
    EXPECT_TRUE(fs::exists(Path("temp/a")));
    m_onProgress = [](const std::string&) { return OS_STS_SUCCESS; };
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_FALSE(fs::exists(Path("temp/a")));
    EXPECT_TRUE(fs::exists(Path("keep/b")));
}

TEST_F(GatherPackages, MasksPasswordsInIniFiles)
{
    const std::string plain = "[dsIdentity]\r\nForceDebug=1\r\n";
    Write("driver/local.INI", plain);
    Write("driver/const.ini", "[EncryptionProfiles]\nPfxFile=a.pfx\nPfxPassword=open sesame\n"
                              ";pdfrasterpfxpassword00=open sesame\n"
                              "EncryptionProfile00=<passwordUser>open sesame</passwordUser>\n[x]");
    for (const char* copy : {"driver/const.ini.txt", "driver/const.ini~"}) {
        Write(copy, "PfxPassword=open sesame\n");
    }
    EXPECT_EQ(OS_STS_SUCCESS, Add("driver", nullptr, true));
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_FALSE(fs::exists(Path("driver/const.ini"))) << "as the caller wants it";
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), false, nullptr, false));
    EXPECT_EQ(plain, TemporaryRoot::Read(Path("back/driver/local.INI")));
    EXPECT_EQ("[EncryptionProfiles]\nPfxFile=a.pfx\nPfxPassword=********\n"
              ";pdfrasterpfxpassword00=********\nEncryptionProfile00=********\n[x]\n",
              TemporaryRoot::Read(Path("back/driver/const.ini")));
    for (const char* copy : {"back/driver/const.ini.txt", "back/driver/const.ini~"}) {
        EXPECT_EQ("PfxPassword=********\n", TemporaryRoot::Read(Path(copy)));
    }
}

TEST_F(GatherPackages, ShowNoCopyOfAnIniFileToOtherUsers)
{
    Write("logs/const.ini", "PdfrasterPfxPassword00=open sesame\n; for other people: secret");
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs"));
    bool hasCopy = false;
    m_onProgress = [&hasCopy](const std::string&) {
        for (const auto& file : fs::directory_iterator(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY))) {
            hasCopy = hasCopy || file.path().filename().string().starts_with("package");
        }
        return OS_STS_SUCCESS;
    };
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_FALSE(hasCopy);
}

// Files in the shared folder usually become readable for all users when they are opened.
TEST_F(GatherPackages, DontOpenAFileWithPasswordsToAllUsers)
{
    const std::string file = COsCfg::GetText(OS_CFGTAG_ROOT_PATH) + std::string("/const.ini");
    TemporaryRoot::Write(file, "PfxPassword=open sesame\n");
    chmod(file.c_str(), 0640);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::PackageAdd(&m_details, file.c_str(), nullptr, true, false));
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_EQ(0640u, TemporaryRoot::GetPermissions(file));
}

TEST_F(GatherPackages, DontBelongToTheOwnerOfAnOldFile)
{
    const uid_t other = getpwnam("daemon")->pw_uid;
    Write("logs/a", "a");
    Write("logs.package", "an old file that all users can read");
    fs::permissions(m_package, fs::perms::all);
    ASSERT_EQ(0, chown(m_package.c_str(), other, other));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs"));
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    struct stat state = {};
    ASSERT_EQ(0, stat(m_package.c_str(), &state));
    EXPECT_EQ(0u, state.st_uid);
    EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(m_package));
}

TEST_F(GatherPackages, LetOnlyTheOwnerReadImages)
{
    const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
    const std::string image = root + "/images/page.tif";
    const std::string package = root + "/package";
    TemporaryRoot::Write(image, "page");
    chmod(image.c_str(), 0600);
    TemporaryRoot::Write(package, "an old package that all users can read");
    chmod(package.c_str(), 0777);
    COsFile::PackageEnd(&m_details);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::PackageBegin(&m_details, true, OnProgress, this));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::PackageAdd(&m_details, image.c_str(), "", true, false));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::PackageCreate(&m_details, package.c_str(), true));
    EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(package));
    EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(image));

    fs::permissions(Path(""), fs::perms::all);
    ASSERT_EQ(0, seteuid(getpwnam("daemon")->pw_uid));
    EXPECT_EQ(OS_STS_SUCCESS, Create()) << "without the image";
    ASSERT_EQ(0, seteuid(0));
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), false, nullptr, false));
    EXPECT_THAT(TemporaryRoot::Read(Path("back/page.tif")), testing::StartsWith("Unable"));
}

// In a folder that all users can write, a link of another user could lead to private files.
TEST_F(GatherPackages, LeavesOutFilesThatOtherUsersHaveLinked)
{
    const uid_t other = getpwnam("daemon")->pw_uid;
    Write("private/key", "secret");
    fs::create_directories(Path("logs"));
    fs::permissions(Path("logs"), fs::perms::all);
    fs::permissions(Path(""), fs::perms::all);
    for (const char* const link : {"logs/link", "more"}) {
        fs::create_directory_symlink(Path("private"), Path(link));
        ASSERT_EQ(0, lchown(Path(link).c_str(), other, other));
    }
    std::ignore = Add("logs"); // returns an error, but adds everything else
    EXPECT_EQ(OS_STS_ACCESSDENIED, Add("more"));
    EXPECT_THAT(CreateAndList(), testing::Not(testing::Contains(testing::EndsWith("key"))));
}

TEST_F(GatherPackages, SkipsAFileThatCannotBeRead)
{
    Write("logs/a", std::string(100'000, 'a'));
    Write("logs/broken", std::string(100'000, 'b'));
    Write("logs/c", std::string(100'000, 'c'));
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs", nullptr, true));
    MakeFileUnreadable(Path("logs/broken"));
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_EQ(m_last.totalBytes, m_last.bytesDone);
    EXPECT_TRUE(fs::exists(Path("logs/broken")));
    EXPECT_FALSE(fs::exists(Path("logs/c")));
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), false, nullptr, false));
    EXPECT_EQ("Unable to package file: eossts=0x103\r\n",
              TemporaryRoot::Read(Path("back/logs/broken")));
    EXPECT_EQ(std::string(100'000, 'c'), TemporaryRoot::Read(Path("back/logs/c")));
}

// Other programs may append to their logs, shorten or delete them while the package is being
// created.
TEST_F(GatherPackages, LogsCanChangeWhileTheyArePacked)
{
    const std::string text(200'000, 't');
    for (const char* name : {"grows", "shrinks", "ends", "vanishes", "folder/vanishes", "stays"}) {
        Write(std::string("logs/") + name + ".log", text);
    }
    EXPECT_EQ(OS_STS_SUCCESS, Add("logs"));
    fs::remove_all(Path("logs/folder"));
    fs::remove(Path("logs/vanishes.log"));
    m_onProgress = [&](const std::string& a_file) {
        if (a_file == Path("logs/grows.log")) {
            fs::resize_file(a_file, fs::file_size(a_file) + 1000);
        } else if (a_file == Path("logs/shrinks.log")) {
            fs::resize_file(a_file, 100'000);
        } else if (a_file == Path("logs/ends.log")) {
            fs::resize_file(a_file, 0);
        }
        return OS_STS_SUCCESS;
    };
    EXPECT_EQ(OS_STS_SUCCESS, Create());
    EXPECT_EQ(m_last.totalBytes, m_last.bytesDone);
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), false, nullptr, false));
    const auto read = [&](const std::string& a_name) {
        return TemporaryRoot::Read(Path("back/logs/" + a_name + ".log"));
    };
    EXPECT_TRUE(text == read("stays"));
    EXPECT_TRUE(read("grows").starts_with(text));
    EXPECT_EQ(text.substr(0, 100'000), read("shrinks"));
    EXPECT_EQ("", read("ends"));
    EXPECT_EQ("Unable to package file: eossts=0x101\r\n", read("vanishes"));
    EXPECT_EQ("Unable to package file: eossts=0x101\r\n", read("folder/vanishes"));
}

TEST(GatherPackagesBadly, RefusesDetailsWithoutPackageBegin)
{
    OsFilePackageDetails details;
    EXPECT_EQ(OS_STS_BADARGUMENT, COsFile::PackageAdd(&details, "/tmp", nullptr, true, false));
    EXPECT_EQ(OS_STS_BADARGUMENT, COsFile::PackageCreate(&details, "/tmp/x", true));
    details.size = 0;
    EXPECT_EQ(OS_STS_BADARGUMENT, COsFile::PackageBegin(&details, true, nullptr, nullptr));
    COsFile::PackageEnd(&details);
    COsFile::PackageEnd(nullptr);
}

} // namespace
