// Tests of files and links in a shared folder. Because every user can write there, a link of
// another user must not lead the library to other files.

#include "os/base/os_openfile.h"

#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#include "os/base/os_fileactions.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"
#include "os/process/os_cossync.h"
#include "tests/support/disk_faults.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"

namespace fs = std::filesystem;

namespace {

class SharedFolder : public testing::Test {
protected:
    // Creates a link in the shared folder and returns its path. The link belongs to a_user and
    // points to m_secret, a file of root.
    std::string CreateLinkOf(uid_t a_user)
    {
        TemporaryRoot::Write(m_secret, "secret");
        const std::string link = OsScannerServiceFilePath("lists", "link");
        fs::remove(link);
        fs::create_symlink(m_secret, link);
        EXPECT_EQ(0, lchown(link.c_str(), a_user, a_user));
        return link;
    }
    static std::string Read(const std::string& a_path)
    {
        char buffer[16];
        char* text = buffer;
        std::ignore = COsFile::ReadFile(a_path.c_str(), &text, true, sizeof buffer);
        return text;
    }

    const RunningServices m_services;
    const std::string m_secret = m_services.Tree().Path("secret");
    const uid_t m_other = getpwnam("daemon")->pw_uid;
};

TEST_F(SharedFolder, DoesNotFollowLinksOfOtherUsers)
{
    EXPECT_EQ("", Read(CreateLinkOf(m_other)));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(CreateLinkOf(m_other).c_str(), "new", 3));
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));
    EXPECT_EQ("new", Read(OsScannerServiceFilePath("lists", "link")));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(CreateLinkOf(m_other).c_str(), "new"));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Copy("/etc/hostname", CreateLinkOf(m_other).c_str()));
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));

    // Everybody could read the copy.
    const std::string copy = OsScannerServiceFilePath("lists", "copy");
    EXPECT_NE(OS_STS_SUCCESS, COsFile::Copy(CreateLinkOf(m_other).c_str(), copy.c_str()));
    EXPECT_NE(OS_STS_SUCCESS, OsCopyFileAtomically(CreateLinkOf(m_other), copy));

    // The log file is opened with the same check.
    char log[512];
    ASSERT_EQ(0, g_poslog->GetFilename(log, sizeof log));
    fs::rename(CreateLinkOf(m_other), log);
    OS_LOG_ERROR("hello");
    g_poslog->Flush();
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));
    EXPECT_NE(std::string::npos, TemporaryRoot::Read(log).find("hello"));

    // A link of this user to a link of another user isn't followed either.
    const std::string theirs = CreateLinkOf(m_other);
    const std::string ours = OsScannerServiceFilePath("lists", "ours");
    fs::create_symlink("link", ours);
    EXPECT_EQ("", Read(ours));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(ours.c_str(), "new"));
    EXPECT_EQ("new", Read(theirs)) << "a file now";
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));

    // A link in place of the lock file for named events isn't followed either.
    const std::string common = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY);
    fs::remove(common + "/ossync.lock");
    fs::rename(CreateLinkOf(m_other), common + "/ossync.lock");
    EXPECT_EQ(OS_STS_SUCCESS, COsSync().EventCreate("event"));
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));
}

// Users may have moved a folder to another disk and replaced it by a link. If the link belongs to
// another user, the library doesn't follow the link, but it must not delete or replace it either.
TEST_F(SharedFolder, DoesNotFollowFolderLinksOfOtherUsers)
{
    const std::string common = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY);
    const std::string moved = m_services.Tree().Path("moved");
    const std::string file = OsScannerServiceFilePath("lists", "file");
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(file.c_str(), "kept"));
    fs::rename(common, moved);
    fs::create_directory_symlink(moved, common);
    ASSERT_EQ(0, lchown(common.c_str(), m_other, m_other));

    EXPECT_EQ(OS_STS_ACCESSDENIED, COsFile::Create(common.c_str()));
    EXPECT_EQ(file, OsScannerServiceFilePath("lists", "file"));
    EXPECT_EQ("", Read(file));
    EXPECT_NE(OS_STS_SUCCESS, COsFile::WriteFile(file.c_str(), "new"));
    EXPECT_EQ(OS_STS_ACCESSDENIED, COsFile::ReplaceFile(file.c_str(), "new", 3));
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(OS_STS_ACCESSDENIED, OsWriteFileAtomicallyUnsynced(file, "new"));
    }
    EXPECT_NE(OS_STS_SUCCESS, COsSync().EventCreate("event"));
    OsDeleteFiles(fs::path(file).parent_path() / "f*");
    EXPECT_EQ("kept", TemporaryRoot::Read(file));
    EXPECT_TRUE(fs::is_symlink(common));
    EXPECT_FALSE(fs::exists(moved + "/event_event"));
    char log[512];
    ASSERT_EQ(0, g_poslog->GetFilename(log, sizeof log));
    EXPECT_NE(std::string::npos, TemporaryRoot::Read(log).find("isn't followed...<" + common));
}

// Each user can create folders in the shared folder, and could put links to files of others there.
TEST_F(SharedFolder, DoesNotFollowLinksInFoldersOfOtherUsers)
{
    const std::string link = CreateLinkOf(m_other);
    const std::string folder = fs::path(link).parent_path();
    const struct {
        uid_t owner;
        unsigned mode;
        unsigned parents; // permissions of the folders above
    } cases[] = {{m_other, 0777, 0777},
                 {m_other, 0755, 0777},
                 {m_other, 0755, 01777},
                 {0, 0775, 0755}}; // in the last case, m_other can be a member of the group
    for (const auto& [owner, mode, parents] : cases) {
        m_services.Tree().SetFolderPermissions(folder, parents);
        ASSERT_EQ(0, chown(folder.c_str(), owner, owner));
        ASSERT_EQ(0, chmod(folder.c_str(), mode));
        EXPECT_EQ("", Read(link));
        EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(CreateLinkOf(m_other).c_str(), "new"));
        EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));
        CreateLinkOf(m_other);
    }
}

// Other users can move links of this user to the shared folder. Such a link must not let them do
// more than they can do without it.
TEST_F(SharedFolder, DoesNotFollowMovedLinksToPrivateFiles)
{
    const std::string link = CreateLinkOf(0);
    const std::string folder = OsScannerServiceFilePath("lists", "folder");
    m_services.Tree().SetFolderPermissions(link, 0777);
    for (const mode_t mode : {0600, 0644, 0666}) {
        ASSERT_EQ(0, chmod(m_secret.c_str(), mode));
        EXPECT_EQ(mode == 0600 ? "" : "secret", Read(link));
        EXPECT_EQ(mode == 0666, static_cast<bool>(OsOpenFile(link, O_WRONLY | O_CREAT, 0666)));
        EXPECT_EQ("secret", TemporaryRoot::Read(m_secret));
    }
    // Root can move folders to another disk.
    const std::string disk = m_services.Tree().Path("disk");
    TemporaryRoot::Write(disk + "/file", "secret");
    fs::create_symlink(disk, folder);
    for (const mode_t mode : {0755, 0777}) {
        ASSERT_EQ(0, chmod(disk.c_str(), mode));
        OsUnlink(folder + "/file");
        EXPECT_EQ(mode == 0755, fs::exists(disk + "/file"));
    }
    // Only the target of the link must be open to all, not everything in this folder.
    TemporaryRoot::Write(disk + "/own/file", "own");
    ASSERT_EQ(0, chmod((disk + "/own").c_str(), 0700));
    EXPECT_TRUE(OsUnlink(folder + "/own/file"));
}

// Another process may replace a folder by a link at any moment, even after the folder was checked.
TEST_F(SharedFolder, DoesNotFollowLinksThatReplaceAFolder)
{
    const std::string folder = OsScannerServiceFilePath("lists", "folder");
    const std::string link = OsScannerServiceFilePath("lists", "link");
    fs::create_directory(folder);
    TemporaryRoot::Write(m_secret + "/letter", "secret");
    TemporaryRoot::Write(m_secret + "/letters/letter", "secret");
    fs::create_symlink(m_secret + "/letters",
                       m_secret + "/own"); // must not be followed from the shared folder
    fs::create_directory_symlink(m_secret, link);
    ASSERT_EQ(0, lchown(link.c_str(), m_other, m_other));
    const std::jthread other([&](const std::stop_token& a_stop) {
        while (!a_stop.stop_requested()) {
            renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
        }
    });
    for (int i = 0; i < 1000; ++i) {
        const std::string file = folder + "/" + std::to_string(i);
        OsOpenFile(file, O_WRONLY | O_CREAT, 0666);
        std::ignore = COsFile::ReplaceFile(file.c_str(), "new", 3);
        OsCreateFolderIfMissing(file + "/new/folder");
        OsDeleteFile(folder + "/letter");
        OsUnlink(folder + "/own/letter");
        OsDeleteFiles(folder + "/l*");
        OsDeleteFolder(folder + "/letters");
        std::ignore = COsFile::Move((folder + "/letter").c_str(), file.c_str());
        std::ignore = COsFile::SetAccess((folder + "/letter").c_str(), OS_FILEACCESS_READ);
    }
    EXPECT_EQ(3, std::distance(fs::directory_iterator(m_secret), {}));
    EXPECT_EQ("secret", TemporaryRoot::Read(m_secret + "/letters/letter"));
    EXPECT_EQ(0644u, TemporaryRoot::GetPermissions(m_secret + "/letter"));
}

// Another process may also replace a new file or folder before it gets its permissions.
TEST_F(SharedFolder, ChangesNoPermissionsThroughLinks)
{
    const fs::path folder = fs::path(CreateLinkOf(m_other)).parent_path();
    const auto replaceByLinks = [&] {
        for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
            fs::remove(entry);
            fs::create_symlink(m_secret, entry);
        }
    };
    chmod(m_secret.c_str(), 0600);
    CallBeforePermissionChange(replaceByLinks);
    std::ignore = COsFile::Create((folder / "folder").c_str());
    EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(m_secret));
}

// In the shared folder, another user can move a private file, such as a const.ini with passwords,
// to the path of a file that all users share.
TEST_F(SharedFolder, KeepsFilesClosedThatOtherUsersHaveMoved)
{
    const std::string list = OsScannerServiceFilePath("lists", "list");
    TemporaryRoot::Write(list, "secret");
    ASSERT_EQ(0, chmod(list.c_str(), 0640));
    EXPECT_EQ("secret", Read(list));
    for (const EOSFILEOPEN mode : {OS_FILEOPEN_ALWAYS, OS_FILEOPEN_CREATE}) { // CREATE empties it
        COsFile file;
        EXPECT_EQ(OS_STS_SUCCESS,
                  file.Open(list.c_str(), mode, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE));
        EXPECT_EQ(0640u, TemporaryRoot::GetPermissions(list));
    }
}

SECOND_PROCESS(KilledMaker)
{
    OsServicesStart(nullptr);
    CallBeforePermissionChange([] { _exit(0); });
    return a_args[0] == "folder" ? COsFile::Create(a_args[1].c_str())
                                 : COsFile::WriteFile(a_args[1].c_str(), "");
}

// Other users can open a new file or folder as soon as it has its name, so it must have its
// permissions before that. If the process is killed before it sets the permissions, nothing must
// exist under the name.
TEST_F(SharedFolder, CreatesFilesWithTheirFinalPermissions)
{
    umask(077);
    for (const char* const kind : {"folder", "file"}) {
        const std::string path = OsScannerServiceFilePath("lists", kind);
        EXPECT_EQ(0, SecondProcess("KilledMaker", {kind, path}).WaitForExit());
        EXPECT_FALSE(fs::exists(path)) << kind;
    }
    const std::string list = OsScannerServiceFilePath("lists", "list");
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(list.c_str(), "new", 3));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(list));

    // The old file may belong to another user, who must not get a program that runs as this user.
    ASSERT_EQ(0, chmod(list.c_str(), 06777));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(list.c_str(), "new", 3));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(list));

    // The permissions are also set if root has moved the folder to another disk.
    const std::string common = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY);
    const std::string moved = m_services.Tree().Path("moved");
    fs::remove(list);
    fs::rename(common, moved);
    fs::create_directory_symlink(moved, common);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(list.c_str(), "new", 3));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(list));
}

TEST_F(SharedFolder, FollowsLinksOfTheSameUser)
{
    EXPECT_EQ("secret", Read(CreateLinkOf(0)));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(CreateLinkOf(0).c_str(), "new", 3));
    EXPECT_EQ("new", TemporaryRoot::Read(m_secret));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(CreateLinkOf(0).c_str(), "newer"));
    EXPECT_EQ("newer", TemporaryRoot::Read(m_secret));

    // In a folder that only this user can write, links of all users are followed.
    const std::string own = m_services.Tree().Path("link");
    fs::create_symlink(m_secret, own);
    ASSERT_EQ(0, lchown(own.c_str(), m_other, m_other));
    EXPECT_EQ("newer", Read(own));

    // A link to itself can't be opened. Unlike a link of another user, it isn't replaced by a file.
    const std::string loop = m_services.Tree().Path("loop");
    fs::create_symlink(loop, loop);
    EXPECT_FALSE(OsOpenFile(loop, O_WRONLY | O_CREAT, 0666));
    EXPECT_EQ(ELOOP, errno);
    EXPECT_TRUE(fs::is_symlink(loop));

    // Links to objects without a name, such as a pipe, can be opened.
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    EXPECT_TRUE(OsOpenFile("/dev/fd/" + std::to_string(ends[0]), O_RDONLY));
}

} // namespace
