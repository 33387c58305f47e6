/*
 * Tests the static path functions of COsFile, which write their results to buffers of the caller.
 * The first tests only handle text and compare it with tables of expected results. The
 * FileAbsolute test needs real folders and symbolic links, and it changes the current folder of
 * the whole process, because relative names are resolved from there.
 */
#include "os/file/os_cosfile.h"

#include <cstring>
#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/support/installed_tree.h"

namespace {

TEST(FilePath, NormalizesSlashes)
{
    // Backslashes become slashes and repeated ones are merged, except for two backslashes at the
    // beginning, which introduce a server name and are kept.
    const struct {
        const char* from;
        const char* to;
    } rows[] = {
        {"a//b\\\\c/", "a/b/c/"},
        {"\\\\server\\share//x", "\\\\server/share/x"},
        {"", ""},
        {"///", "/"},
    };
    for (const auto& row : rows) {
        char path[g_osPathSize];
        char* const end = COsFile::PathSet(path, sizeof(path), row.from);
        EXPECT_STREQ(row.to, path);
        // PathSet returns the position of the terminating NUL, so a caller can continue writing
        // there.
        EXPECT_EQ(path + std::strlen(row.to), end);
    }
}

TEST(FilePath, AppendReturnsAnEmptyPathIfTheResultDoesNotFit)
{
    const struct {
        const char* path;
        const char* component;
        const char* joined;
    } rows[] = {
        {"/tmp", "C:x", "/tmp/x"},
        {"a/", "b", "a/b"},
        {"", "x", "/x"}, // an empty path is the root folder
        {"/a/b", "/c//d", "/a/b/c/d"},
        // Fits exactly, with the NUL.
        {"/a/b/c/d/e/f", "ghi", "/a/b/c/d/e/f/ghi"},
        {"/a/b/c/d/e/f", "ghij", ""},
    };
    for (const auto& row : rows) {
        // The longest fitting row has 12 characters, a slash, 3 more characters and the NUL, which
        // makes 17 bytes. One more character gives an empty path instead of a truncated one. The
        // first row shows that a drive letter is dropped from the component.
        char path[17];
        COsFile::PathSet(path, sizeof(path), row.path);
        COsFile::PathAppend(path, sizeof(path), row.component);
        EXPECT_STREQ(row.joined, path);
    }
    char small[4];
    COsFile::PathSet(small, sizeof(small), "abcd");
    EXPECT_STREQ("", small);
}

TEST(FilePath, AddsTheSuffixOfLibraries)
{
    // An existing suffix is recognized in upper case too. It must follow a dot in the last
    // component, so "so" and "a.so/x" still get one.
    const char* const rows[][2] = {
        {"libx", "libx.so"}, {"libx.SO", "libx.SO"}, {"so", "so.so"}, {"a.so/x", "a.so/x.so"}};
    for (const auto& row : rows) {
        char path[32];
        COsFile::PathSet(path, sizeof(path), row[0]);
        COsFile::PathAppendDll(path, sizeof(path));
        EXPECT_STREQ(row[1], path);
    }
}

TEST(FilePath, SplitsAtTheLastSlash)
{
    // The path is normalized in its buffer before it is split. It becomes "/var/lists/a.list", so
    // the length of the folder is 10, without the slash that follows.
    char path[] = "/var//lists\\a.list";
    uint32_t length = 99;
    char* last = nullptr;
    COsFile::PathSplit(path, &length, &last);
    EXPECT_EQ(10u, length);
    EXPECT_STREQ("a.list", last);

    char bare[] = "a.list";
    COsFile::PathSplit(bare, &length, &last);
    EXPECT_EQ(0u, length);
    // Without a slash, the folder has the length 0 and the name starts at the beginning of the
    // buffer.
    EXPECT_EQ(bare, last);

    char root[] = "/";
    COsFile::PathRemoveTrailingSlash(root);
    EXPECT_STREQ("", root);
}

class FileAbsolute : public testing::Test {
protected:
    std::string GetAbsolutePath(const char* a_name)
    {
        // The initial text shows whether PathAbsolute has written to the buffer at all. The status
        // is kept for the test to check after the call.
        char path[g_osPathSize] = "unchanged";
        m_status = COsFile::PathAbsolute(path, sizeof(path), a_name);
        return path;
    }

    TemporaryRoot m_tree;
    EOSSTS m_status = OS_STS_FAILED;
};

TEST_F(FileAbsolute, ResolvesFoldersAndKeepsTheNamesOfFiles)
{
    TemporaryRoot::Write(m_tree.Path("real/file.txt"), "x");
    ASSERT_EQ(0, symlink("real", m_tree.Path("link").c_str()));
    ASSERT_EQ(0, symlink("file.txt", m_tree.Path("real/other.txt").c_str()));
    ASSERT_EQ(0, chdir(m_tree.Path("real").c_str()));

    EXPECT_EQ(m_tree.Path("real"), GetAbsolutePath("."));
    EXPECT_EQ(m_tree.RootPath(), GetAbsolutePath(".."));
    EXPECT_EQ(m_tree.Path("real"), GetAbsolutePath("../link/"));
    // A link to a folder is replaced by its target, but a link to a file keeps its own name.
    EXPECT_EQ(m_tree.Path("real/other.txt"), GetAbsolutePath("../link/other.txt"));
    EXPECT_EQ(m_tree.Path("real/file.txt"), GetAbsolutePath("file.txt"));
    EXPECT_EQ(OS_STS_SUCCESS, m_status);

    EXPECT_EQ("", GetAbsolutePath("missing"));
    EXPECT_EQ(OS_STS_FILENOTFOUND, m_status);
    EXPECT_EQ("unchanged", GetAbsolutePath(""));
    EXPECT_EQ(OS_STS_SUCCESS, m_status);

    char small[8];
    // The name alone has 8 characters, so there would be no room even for its NUL.
    EXPECT_EQ(OS_STS_FAILED, COsFile::PathAbsolute(small, sizeof(small), "file.txt"));

    // Also leaves the temporary tree before it is destroyed. In the root folder, ".." gives an
    // empty path, yet the status is success.
    ASSERT_EQ(0, chdir("/"));
    EXPECT_EQ("/", GetAbsolutePath("/"));
    EXPECT_EQ("/tmp", GetAbsolutePath("tmp"));
    EXPECT_EQ("", GetAbsolutePath(".."));
    EXPECT_EQ(OS_STS_SUCCESS, m_status);
}

} // namespace
