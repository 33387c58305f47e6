/*
 * Tests how COsFile opens, reads, writes, positions and shares files. The fixture has one file
 * name in a temporary tree and one COsFile, and its Open always uses this name, so a test can
 * reopen the same file in another mode. Contents and permissions are checked with TemporaryRoot
 * rather than with the object under test, often while the file is still open. Later tests let
 * several objects or threads compete for the file, or change the configuration that determines its
 * permissions.
 */
#include "os/file/os_cosfile.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "os/config/os_coscfg.h"
#include "tests/support/installed_tree.h"

namespace {

class OpenFile : public testing::Test {
protected:
    OpenFile() : m_name(m_tree.Path("file.txt")) {}

    EOSSTS Open(EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                EOSFILESHARE a_share = OS_FILESHARE_READWRITE)
    {
        return m_file.Open(m_name.c_str(), a_open, a_access, a_share);
    }
    // Reads from the current position. The buffer isn't initialized, so the terminating NUL must
    // come from Read. The text has to be shorter than the buffer, because the element after the
    // last byte read is examined.
    std::string ReadText()
    {
        char buffer[64];
        size_t count = 0;
        EXPECT_EQ(OS_STS_SUCCESS, m_file.Read(buffer, sizeof(buffer), &count));
        EXPECT_EQ('\0', buffer[count]);
        return buffer;
    }

    TemporaryRoot m_tree;
    std::string m_name;
    COsFile m_file;
};

TEST_F(OpenFile, EachModeCreatesOrTruncatesFilesCorrectly)
{
    // Each row is tried twice: without the file, and with a file that contains "old". The last
    // column is the content after the second open. For example, OS_FILEOPEN_CREATE empties the
    // file when it is opened for writing, but with read access it neither creates nor empties it.
    // OS_FILEOPEN_ALWAYS creates a missing file for writing and keeps existing content.
    const struct {
        EOSFILEOPEN open;
        EOSFILEACCESS access;
        EOSSTS missing; // status if the file doesn't exist
        const char* content;
    } rows[] = {
        {OS_FILEOPEN_CREATE, OS_FILEACCESS_READ, OS_STS_FILENOTFOUND, "old"},
        {OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_STS_SUCCESS, ""},
        {OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE, OS_STS_SUCCESS, ""},
        {OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_STS_FILENOTFOUND, "old"},
        {OS_FILEOPEN_EXISTING, OS_FILEACCESS_WRITE, OS_STS_FILENOTFOUND, "old"},
        {OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_STS_FILENOTFOUND, "old"},
        {OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READ, OS_STS_FILENOTFOUND, "old"},
        {OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE, OS_STS_SUCCESS, "old"},
        {OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_STS_SUCCESS, "old"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.open << " " << row.access);
        unlink(m_name.c_str());
        EXPECT_EQ(row.missing, Open(row.open, row.access));
        EXPECT_EQ(row.missing == OS_STS_SUCCESS, m_file.IsOpen());
        EXPECT_EQ(row.missing == OS_STS_SUCCESS, COsFile::Exists(m_name.c_str()));
        // This also runs after a failed open, so closing a file that isn't open must succeed.
        EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
        TemporaryRoot::Write(m_name, "old");
        EXPECT_EQ(OS_STS_SUCCESS, Open(row.open, row.access));
        EXPECT_EQ(row.content, TemporaryRoot::Read(m_name));
        EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    }
    // The last row has left the file in place, so these calls don't fail because it is missing.
    EXPECT_EQ(OS_STS_FAILED, Open(OS_FILEOPEN_FOLDER, OS_FILEACCESS_READ));
    EXPECT_EQ(OS_STS_FAILED, Open(OS_FILEOPEN_EXISTING, OS_FILEACCESS_EXECUTE));
    EXPECT_EQ(OS_STS_BADARGUMENT, Open(static_cast<EOSFILEOPEN>(6), OS_FILEACCESS_READ));
}

TEST_F(OpenFile, WritesAreVisibleImmediately)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE));
    EXPECT_EQ(7, m_file.Printf("%s %d", "page", 12));
    EXPECT_EQ("page 12", TemporaryRoot::Read(m_name));
    EXPECT_EQ(-1, m_file.Printf("%s", ""));
    // Returns the previous size. With the new one, eight characters and their NUL need nine bytes,
    // so the next Printf fails and writes nothing.
    EXPECT_EQ(65536, m_file.SetPrintfBufferSize(8));
    EXPECT_EQ(-1, m_file.Printf("12345678"));

    // Moves back from the end, with negative offsets of 32 and 64 bits.
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SetFilePointer(OS_FILEPOINTER_END, static_cast<uint32_t>(-2)));
    EXPECT_EQ("12", ReadText());
    EXPECT_EQ(OS_STS_SUCCESS,
              m_file.SetFilePointer64(OS_FILEPOINTER_CURRENT, static_cast<uint64_t>(-3)));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SetEndOfFile());
    EXPECT_EQ("page", TemporaryRoot::Read(m_name));
    EXPECT_EQ("", ReadText());
}

TEST_F(OpenFile, LargeFilesNeedThe64BitFunctions)
{
    // More than 4,294,967,295, the largest value of 32 bits.
    constexpr uint64_t large = 5'000'000'000;
    uint64_t size = 0;
    uint32_t narrow = 0;
    ASSERT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SetFilePointer64(OS_FILEPOINTER_START, large));
    // SetEndOfFile also extends a file up to the current position. Nothing is written, so file
    // systems with sparse files need hardly any space for it.
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SetEndOfFile());
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Size64(&size));
    EXPECT_EQ(large, size);
    EXPECT_EQ(OS_STS_SUCCESS, m_file.GetFilePointer64(&size));
    EXPECT_EQ(large, size);
    // The 32-bit functions must fail rather than return the lower bits of the size, which would be
    // 705,032,704.
    EXPECT_EQ(OS_STS_FAILED, m_file.Size(&narrow));
    EXPECT_EQ(OS_STS_FAILED, m_file.GetFilePointer(&narrow));
}

TEST_F(OpenFile, FileTimesCanBeSet)
{
    // The day of the week (0) is wrong on purpose for the comparison below: it is ignored when the
    // time is set, and reading returns 4, a Thursday. The 7 milliseconds are lost.
    const OsTimeRecord wanted = {2024, 2, 0, 29, 23, 59, 58, 7};
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
    uint64_t ticks = 0;
    ASSERT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE));
    m_file.Printf("text");
    // The time is set after the text was written, since writing would update it again. The null
    // pointer leaves the access time as it is, so its year is still that of the test run.
    EXPECT_EQ(OS_STS_SUCCESS, m_file.SetFileTimes(nullptr, &wanted));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());

    ASSERT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.GetFileTimes(&accessed, &modified));
    EXPECT_EQ(2024, modified.year);
    EXPECT_EQ(29, modified.day);
    EXPECT_EQ(4, modified.dayOfWeek);
    EXPECT_EQ(58, modified.second);
    EXPECT_EQ(0, modified.milliseconds);
    EXPECT_LT(2024, accessed.year);
    EXPECT_EQ(OS_STS_SUCCESS, m_file.GetFileTimes(nullptr, &ticks));
    // Ticks of 100 ns since 1970: the time is 1,709,251,198 seconds after the start of that year
    // in UTC, multiplied by 10,000,000.
    EXPECT_EQ(17'092'511'980'000'000u, ticks);
}

// m_file is never opened here. The status isn't uniform: GetFilePointer reports a bad argument,
// whereas GetFilePointer64, GetName and Lock report a failure.
TEST_F(OpenFile, AClosedFileRefusesEverything)
{
    char buffer[8];
    size_t count = 0;
    uint32_t narrow = 0;
    uint64_t wide = 0;
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    EXPECT_EQ(OS_STS_BADARGUMENT, m_file.Read(buffer, sizeof(buffer), &count));
    EXPECT_EQ(OS_STS_BADARGUMENT, m_file.Write(buffer, sizeof(buffer), &count));
    EXPECT_EQ(OS_STS_BADARGUMENT, m_file.Size(&narrow));
    EXPECT_EQ(OS_STS_BADARGUMENT, m_file.GetFilePointer(&narrow));
    EXPECT_EQ(OS_STS_FAILED, m_file.GetFilePointer64(&wide));
    EXPECT_EQ(OS_STS_BADARGUMENT, m_file.Flush());
    EXPECT_EQ(OS_STS_FAILED, m_file.GetName(buffer, sizeof(buffer)));
    EXPECT_EQ(OS_STS_FAILED, m_file.Lock(0, 1, 0, nullptr, true, false));
    EXPECT_EQ(-1, m_file.Printf("text"));
}

TEST_F(OpenFile, ARefusedOpenDoesNotChangeTheFile)
{
    ASSERT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_NONE));
    m_file.Printf("mine");
    // The access must be refused before the mode takes effect. Otherwise, OS_FILEOPEN_CREATE would
    // empty the file, and OS_FILEOPEN_TEMPORARY would delete it when the other object is
    // destroyed.
    for (const EOSFILEOPEN mode : {OS_FILEOPEN_CREATE, OS_FILEOPEN_TEMPORARY, OS_FILEOPEN_ALWAYS}) {
        COsFile other;
        EXPECT_EQ(OS_STS_FILEINUSE,
                  other.Open(m_name.c_str(), mode, OS_FILEACCESS_WRITE, OS_FILESHARE_NONE));
        EXPECT_FALSE(other.IsOpen());
    }
    EXPECT_EQ("mine", TemporaryRoot::Read(m_name));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    // The mode also accepts an existing file, and closing it deletes the file.
    EXPECT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE, OS_FILESHARE_NONE));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    EXPECT_FALSE(COsFile::Exists(m_name.c_str()));
}

// A temporary lock file is deleted when its owner closes it. A process that opens the file at this
// moment must not get the deleted file, because other processes would then create a new file.
TEST_F(OpenFile, ALockFileHasOneOwnerAtATime)
{
    std::atomic<int> owners{0};
    std::atomic<int> conflicts{0};
    const auto work = [&] {
        // Only successful opens count, so each thread repeats its attempts until it has owned the
        // file 300 times.
        for (int taken = 0; taken < 300;) {
            COsFile file;
            if (file.Open(m_name.c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE,
                          OS_FILESHARE_NONE) == OS_STS_SUCCESS) {
                // The postfix increment yields the number of owners before this one. It is 0 for a
                // sole owner, so conflicts grows only if another thread holds the file at the same
                // time.
                conflicts += owners++;
                // Gives the other threads an opportunity to try while the file is held.
                std::this_thread::yield();
                // The count is lowered before the file object is destroyed at the end of the
                // round. In the opposite order, the next owner could be counted as a conflict.
                owners--;
                ++taken;
            }
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back(work);
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(0, conflicts);
    EXPECT_FALSE(COsFile::Exists(m_name.c_str()));
}

TEST_F(OpenFile, OnlyFilesBelowTheRootGetSharedPermissions)
{
    const auto modeAfterOpen = [this](const char* a_root, const char* a_mask) {
        COsCfg configuration("test", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, "test");
        EXPECT_EQ(OS_STS_SUCCESS,
                  configuration.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOT_PATH, a_root));
        EXPECT_EQ(OS_STS_SUCCESS, configuration.Set(OS_CFGSECTION_DSIDENTITY,
                                                    OS_CFGTAG_FORCE_FILE_CREATION_MASK, a_mask));
        TemporaryRoot::Write(m_name, "");
        // Sets a known starting point that doesn't depend on the umask. A result of 0600 then
        // means that Open has left the permissions alone.
        chmod(m_name.c_str(), 0600);
        EXPECT_EQ(OS_STS_SUCCESS, Open(OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ));
        return TemporaryRoot::GetPermissions(m_name);
    };
    // The mask is decimal unless it begins with a zero: 511 is 0777, while 0660 is read as octal.
    // Bits above 0777 are dropped.
    EXPECT_EQ(0777u, modeAfterOpen(m_tree.RootPath().c_str(), "511"));
    EXPECT_EQ(0660u, modeAfterOpen(m_tree.RootPath().c_str(), "0660"));
    EXPECT_EQ(0777u, modeAfterOpen(m_tree.RootPath().c_str(), "06777")) << "no set-user-ID bit";
    // Until the defaults of the configuration are loaded, the mask is empty. Files then get the
    // permissions 0777.
    EXPECT_EQ(0777u, modeAfterOpen(m_tree.RootPath().c_str(), ""));
    EXPECT_EQ(0600u, modeAfterOpen("", "511"));
    EXPECT_EQ(0600u, modeAfterOpen("/elsewhere", "511"));
    // Removes the first component, so "/tmp/abc" becomes "/abc". This text occurs in the path of
    // the file, but not at its beginning.
    const std::string root = m_tree.RootPath();
    EXPECT_EQ(0600u, modeAfterOpen(root.substr(root.find('/', 1)).c_str(), "511")) << "a copy";
    // Removes the last character: "/tmp/ab" is a prefix of the text "/tmp/abc/file.txt", but not a
    // folder above the file. The comparison must therefore end at a slash.
    EXPECT_EQ(0600u, modeAfterOpen(root.substr(0, root.size() - 1).c_str(), "511"))
        << "a folder whose name begins like the root";
}

} // namespace
