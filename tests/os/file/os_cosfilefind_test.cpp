#include "os/file/os_cosfile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "tests/support/installed_tree.h"

namespace {

using testing::UnorderedElementsAre;

class FindFiles : public testing::Test {
protected:
    FindFiles()
    {
        TemporaryRoot::Write(m_tree.Path("lists/Tav100.list"), "12345");
        TemporaryRoot::Write(m_tree.Path("lists/b.list"), "");
        TemporaryRoot::Write(m_tree.Path("lists/sub/c.txt"), "");
        EXPECT_EQ(0, symlink("nothing", m_tree.Path("lists/a.list").c_str()));
        EXPECT_EQ(0, symlink("sub", m_tree.Path("lists/link").c_str()));
        EXPECT_EQ(0, mkfifo(m_tree.Path("lists/pipe").c_str(), 0666));
    }

    std::vector<std::string> Find(const std::string& a_pattern)
    {
        std::vector<std::string> names;
        EOSSTS status = COsFile::FindFirst(m_tree.Path(a_pattern).c_str(), &m_info);
        for (; status == OS_STS_SUCCESS; status = COsFile::FindNext(&m_info)) {
            EXPECT_EQ(m_tree.Path("lists/") + m_info.name, m_info.fullPath);
            names.push_back(std::to_string(m_info.type) + m_info.name);
        }
        EXPECT_EQ(OS_STS_FILENOTFOUND, status);
        EXPECT_EQ(nullptr, m_info.folder);
        return names;
    }

    TemporaryRoot m_tree;
    OsFileInfo m_info;
};

// The order of the files depends on the system. A broken link must not end the search, wherever it
// is in the list.
TEST_F(FindFiles, ListsMatchingFilesAndIgnoresBrokenLinks)
{
    EXPECT_THAT(Find("lists/*.list"), UnorderedElementsAre("2Tav100.list", "2b.list"));
    EXPECT_THAT(Find("lists/?[a-z]*"), UnorderedElementsAre());
    EXPECT_THAT(Find("lists/[^.]*"), UnorderedElementsAre());
    EXPECT_THAT(Find("lists/*n*"), UnorderedElementsAre("1link"));
    EXPECT_THAT(Find("lists/p???"), UnorderedElementsAre("3pipe"));
    EXPECT_THAT(Find("missing/*"), UnorderedElementsAre());
    EXPECT_TRUE(COsFile::Exists(m_tree.Path("lists/b*").c_str()));
    EXPECT_FALSE(COsFile::Exists(m_tree.Path("lists/a*").c_str()));
}

TEST_F(FindFiles, DescribesOneFile)
{
    const std::string name = m_tree.Path("lists/Tav100.list");
    chmod(name.c_str(), 0444);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FindFirst(name.c_str(), &m_info));
    EXPECT_STREQ("Tav100.list", m_info.name);
    EXPECT_STREQ("tav100.list", m_info.lowerName);
    EXPECT_EQ(5u, m_info.size);
    EXPECT_EQ(OS_FILEACCESS_READ, m_info.access);
    EXPECT_LT(2000, m_info.modified.year);
    EXPECT_EQ(OS_STS_FILENOTFOUND, COsFile::FindNext(&m_info));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FindFirst(m_tree.Path("lists/link").c_str(), &m_info));
    EXPECT_STREQ("link", m_info.name);
    EXPECT_EQ(m_tree.Path("lists/sub"), m_info.fullPath);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FindFirst("/", &m_info));
    EXPECT_EQ(OS_FILETYPE_FOLDER, m_info.type);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FindFirst("/tm*", &m_info));
    EXPECT_EQ(std::string("/") + m_info.name, m_info.fullPath);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::FindClose(&m_info));
    EXPECT_EQ(OS_STS_FILENOTFOUND,
              COsFile::FindFirst(m_tree.Path("lists/a.list").c_str(), &m_info));
}

TEST_F(FindFiles, DeletesFoldersWithoutFollowingLinks)
{
    const std::string lists = m_tree.Path("lists");
    const std::string outside = m_tree.Path("outside/keep.txt");
    TemporaryRoot::Write(outside, "keep");
    TemporaryRoot::Write(m_tree.Path("lists/sub/a*b"), "");
    ASSERT_EQ(0, symlink("../outside", m_tree.Path("lists/out").c_str()));

    EXPECT_EQ(OS_STS_FAILED, COsFile::Delete(lists.c_str(), OS_FILETYPE_FILE));
    EXPECT_EQ(OS_STS_FAILED, COsFile::Delete(lists.c_str(), OS_FILETYPE_FOLDER));
    EXPECT_EQ(OS_STS_BADARGUMENT,
              COsFile::Delete(m_tree.Path("lists/*.list").c_str(), OS_FILETYPE_FILE));
    EXPECT_TRUE(COsFile::Exists(m_tree.Path("lists/b.list").c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Delete(m_tree.Path("lists/*.list").c_str(), OS_FILETYPE_FILE,
                                              OS_BOOL_FALSE, true));
    EXPECT_FALSE(COsFile::Exists(m_tree.Path("lists/*.list").c_str()));

    EXPECT_EQ(OS_STS_SUCCESS, COsFile::Delete(lists.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE));
    EXPECT_FALSE(COsFile::Exists(lists.c_str()));
    EXPECT_EQ(OS_STS_FAILED, COsFile::Delete(lists.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE));

    ASSERT_EQ(0, symlink("outside", m_tree.Path("link").c_str()));
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::Delete(m_tree.Path("link").c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE));
    EXPECT_EQ("keep", TemporaryRoot::Read(outside));
}

TEST_F(FindFiles, ChangesThePermissionsOfAFolderAndItsContent)
{
    const auto modes = [this] {
        std::vector<unsigned> found;
        for (const char* name : {"lists", "lists/sub", "lists/sub/c.txt"}) {
            found.push_back(TemporaryRoot::GetPermissions(m_tree.Path(name)));
        }
        return found;
    };
    const std::string lists = m_tree.Path("lists//");
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::SetFileAccess(lists.c_str(), OS_FILEACCESS_READ, true, 0));
    EXPECT_THAT(modes(), testing::ElementsAre(0555, 0555, 0444));
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::SetFileAccess(lists.c_str(), OS_FILEACCESS_READWRITE, true, 0));
    EXPECT_THAT(modes(), testing::ElementsAre(0770, 0770, 0770));
    EXPECT_EQ(OS_STS_BADARGUMENT,
              COsFile::SetFileAccess(lists.c_str(), OS_FILEACCESS_WRITE, true, 0));
    EXPECT_EQ(OS_STS_FILENOTFOUND,
              COsFile::SetFileAccess("/missing", OS_FILEACCESS_READ, false, 0));
}

} // namespace
