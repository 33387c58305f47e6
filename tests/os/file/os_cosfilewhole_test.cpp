#include "os/file/os_cosfile.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/file/os_cosfilesuccessor.h"
#include "tests/support/disk_faults.h"
#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

namespace fs = std::filesystem;

class WholeFile : public testing::Test {
protected:
    WholeFile() : m_name(m_tree.Path("file.txt")) {}

    std::set<std::string> ListFileNames() const
    {
        std::set<std::string> names;
        OsForEachEntry(m_tree.RootPath(), [&names](const OsFolderEntry& a_entry) {
            return names.insert(a_entry.name).second;
        });
        return names;
    }

    TemporaryRoot m_tree;
    std::string m_name;
};

TEST_F(WholeFile, ReplacesAFileOnlyWithACompleteCopy)
{
    const std::string source = m_tree.Path("source");
    TemporaryRoot::Write(source, std::string(9000, 'x'));
    TemporaryRoot::Write(m_name, "kept");
    EXPECT_EQ(OS_STS_FILENOTFOUND, OsCopyFileAtomically(m_tree.Path("missing"), m_name));
    const std::set<std::string> files = ListFileNames();
    LimitFileSize(8192);
    EXPECT_EQ(OS_STS_FAILED, OsCopyFileAtomically(source, m_name));
    EXPECT_EQ("kept", TemporaryRoot::Read(m_name));
    EXPECT_EQ(files, ListFileNames());
    TemporaryRoot::Write(source, "new");
    EXPECT_EQ(OS_STS_SUCCESS, OsCopyFileAtomically(source, m_name));
    EXPECT_EQ("new", TemporaryRoot::Read(m_name));
}

TEST_F(WholeFile, ReadsIntoItsOwnBufferOrTheCallers)
{
    const std::string content(300, 'x');
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(m_name.c_str(), content.c_str()));

    char buffer[256];
    char* text = buffer;
    uint32_t length = 0;
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::ReadFile(m_name.c_str(), &text, true, sizeof(buffer), &length));
    EXPECT_EQ(content.substr(0, 255), buffer);
    EXPECT_EQ(255u, length);

    EXPECT_EQ(OS_STS_FILENOTFOUND,
              COsFile::ReadFile(m_tree.Path("missing").c_str(), &text, true, 0, &length));
    EXPECT_EQ(nullptr, text);
    EXPECT_EQ(0u, length);
}

TEST_F(WholeFile, ReplaceKeepsLinksAndPermissions)
{
    TemporaryRoot::Write(m_name, "old");
    chmod(m_name.c_str(), 0640);
    const std::string link = m_tree.Path("link.txt");
    ASSERT_EQ(0, symlink("file.txt", link.c_str()));

    for (const std::string content : {"new", "published"}) {
        EXPECT_EQ(OS_STS_SUCCESS, content == "new" ? COsFile::ReplaceFile(link.c_str(), "new", 3)
                                                   : OsWriteFileAtomicallyUnsynced(link, content));
        EXPECT_EQ(content, TemporaryRoot::Read(m_name));
        EXPECT_EQ(0640u, TemporaryRoot::GetPermissions(m_name));
        EXPECT_EQ("file.txt", fs::read_symlink(link));
        EXPECT_EQ((std::set<std::string>{"file.txt", "link.txt", "override.ini"}), ListFileNames());
    }

    // A pipe isn't replaced by a file.
    ASSERT_EQ(0, mkfifo(m_tree.Path("pipe").c_str(), 0600));
    EXPECT_EQ(OS_STS_FAILED, COsFile::ReplaceFile(m_tree.Path("pipe").c_str(), "new", 3));
    EXPECT_TRUE(fs::is_fifo(m_tree.Path("pipe")));

    const std::string longName = m_tree.Path(std::string(255, 'n'));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(longName.c_str(), "new", 3));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(longName.c_str(), "again", 5));
    EXPECT_EQ("again", TemporaryRoot::Read(longName));
}

TEST_F(WholeFile, CanBeReplacedWherePermissionsCannotBeChanged)
{
    TemporaryRoot::Write(m_name, "old");
    chmod(m_name.c_str(), 0600); // the permissions that a new version has before they are copied
    RefusePermissionChanges();
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(m_name.c_str(), "new", 3));
    EXPECT_EQ("new", TemporaryRoot::Read(m_name));
    chmod(m_name.c_str(), 0640);
    EXPECT_NE(OS_STS_SUCCESS, COsFile::ReplaceFile(m_name.c_str(), "newer", 5));
    EXPECT_EQ("new", TemporaryRoot::Read(m_name));
}

SECOND_PROCESS(KilledReplacer)
{
    const std::string large(100'000, 'x');
    KillWhenFileExceeds(50'000);
    return COsFile::ReplaceFile(a_args[0].c_str(), large.data(), large.size());
}

TEST_F(WholeFile, DeletesTemporaryFilesOfKilledReplacements)
{
    TemporaryRoot::Write(m_name, "old");
    TemporaryRoot::Write(m_tree.Path(".file.txt.new"), "somebody's own");
    TemporaryRoot::Write(m_tree.Path("file.txt.2024.1"), "somebody's own");
    const std::set<std::string> before = ListFileNames();
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(128 + SIGXFSZ, SecondProcess("KilledReplacer", {m_name}).WaitForExit());
    }
    EXPECT_EQ("old", TemporaryRoot::Read(m_name));
    OsFileReplacer other;
    EXPECT_EQ(OS_STS_SUCCESS, other.CreateTemporary(m_name, OS_FILETYPE_FILE));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::ReplaceFile(m_name.c_str(), "new", 3));
    EXPECT_EQ(OS_STS_SUCCESS, other.Commit()) << "somebody was still at work on it";
    EXPECT_EQ(before, ListFileNames());
}

static EOSSTS ReplaceFolder(const std::string& a_folder, const char* a_content)
{
    OsFileReplacer folder;
    EXPECT_EQ(OS_STS_SUCCESS, folder.CreateTemporary(a_folder, OS_FILETYPE_FOLDER));
    TemporaryRoot::Write(folder.GetTemporaryPath() + "/file", a_content);
    return folder.CopyPermissions() ? folder.Commit() : OS_STS_FAILED;
}

SECOND_PROCESS(KilledFolderReplacer)
{
    DisableNameExchange(std::stoi(a_args[1]));
    return ReplaceFolder(a_args[0], "new");
}

TEST_F(WholeFile, ReplacesAFolderCompletelyOrNotAtAll)
{
    const std::string folder = m_tree.Path("folder");
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Create(folder.c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, ReplaceFolder(folder, "old"));
    const std::set<std::string> files = ListFileNames();
    for (const auto& [renames, content] : {std::pair(0, "old"), {1, "old"}, {9, "new"}}) {
        EXPECT_EQ(
            0,
            SecondProcess("KilledFolderReplacer", {folder, std::to_string(renames)}).WaitForExit());
        OsUndoInterruptedFolderReplacement(folder);
        EXPECT_EQ(content, TemporaryRoot::Read(folder + "/file")) << renames;
        EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(folder));
    }
    const auto missIt = [&folder] {
        fs::create_directory(folder);
        TemporaryRoot::Write(folder + "/new", "");
    };
    DisableNameExchange(1, missIt);
    EXPECT_EQ(OS_STS_SUCCESS, ReplaceFolder(folder, "last"));
    EXPECT_EQ("last", TemporaryRoot::Read(folder + "/file"));
    DisableNameExchange(1, [&] {
        missIt();
        OsForEachEntry(m_tree.RootPath(), [](const OsFolderEntry& a_entry) {
            return !OsIsTemporaryFileName(a_entry.name) || fs::remove_all(a_entry.path) > 0;
        });
    });
    EXPECT_NE(OS_STS_SUCCESS, ReplaceFolder(folder, "lost"));
    EXPECT_EQ("last", TemporaryRoot::Read(folder + "/file")) << "it is back";
    EXPECT_EQ(files, ListFileNames());
}

TEST_F(WholeFile, AFullDiskKeepsTheOldContent)
{
    const std::string large(100'000, 'x');
    const std::string other = m_tree.Path("other.txt");
    TemporaryRoot::Write(m_name, "old");
    TemporaryRoot::Write(m_tree.Path("large.txt"), large);
    LimitFileSize(50'000);

    EXPECT_EQ(OS_STS_FAILED, COsFile::ReplaceFile(m_name.c_str(), large.data(), large.size()));
    EXPECT_EQ("old", TemporaryRoot::Read(m_name));
    EXPECT_EQ(OS_STS_FAILED, COsFile::WriteFile(other.c_str(), large.c_str()));
    EXPECT_EQ(OS_STS_FAILED, COsFile::Copy(m_tree.Path("large.txt").c_str(), other.c_str()));
}

TEST_F(WholeFile, CreatesFoldersWithParentsForAllUsers)
{
    umask(077);
    const std::string folder = m_tree.Path("a/b/c");
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Create(folder.c_str()));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(m_tree.Path("a")));
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(folder));
    EXPECT_EQ(OS_STS_ALREADYEXISTS, COsFile::Create(folder.c_str()));
    EXPECT_EQ(OS_STS_ALREADYEXISTS, COsFile::Create("./"));

    // Creating a folder fails if its path contains a broken link or a file.
    ASSERT_EQ(0, symlink("nothing", m_tree.Path("dead").c_str()));
    EXPECT_EQ(OS_STS_FAILED, COsFile::Create(m_tree.Path("dead").c_str()));
    EXPECT_EQ(OS_STS_FAILED, COsFile::Create(m_tree.Path("override.ini/x").c_str()));

    // Wildcards in a name have no special meaning.
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Create(m_tree.Path("What1").c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Create(m_tree.Path("What?").c_str()));
    EXPECT_TRUE(fs::exists(m_tree.Path("What?")));
}

} // namespace
