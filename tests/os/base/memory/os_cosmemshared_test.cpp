#include "os/base/memory/os_cosmem.h"

#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "os/config/os_coscfg.h"
#include "tests/support/emulator.h"
#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

constexpr size_t s_whole = SIZE_MAX;

char* AllocateShared(EOSSHAREDALLOC a_kind, const std::string& a_path, size_t a_size,
                     size_t a_offset, size_t a_view, int a_options = 0,
                     EOSSHAREDLOCK a_lock = OS_SHAREDLOCK_NONE)
{
    return static_cast<char*>(g_posmem->SharedAlloc(a_kind, a_path.c_str(), a_size, a_offset,
                                                    a_view, a_lock, a_options, "test.cpp", 1));
}

char* RemapShared(char* a_block, size_t a_offset, size_t a_size, int64_t a_length = -1)
{
    return static_cast<char*>(g_posmem->SharedRemap(a_block, a_offset, a_size, "test.cpp", 1,
                                                    OS_SHAREDLOCK_NONE, a_length));
}

EOSSTS Lock(void* a_block) { return g_posmem->SharedLock(a_block, "test.cpp", 1); }

// Opens the shared file and prints its content. For each character of input, tries to lock the
// block and prints the status.
SECOND_PROCESS(Sharer)
{
    COsMem mem(OS_MEM_METHOD_MALLOC, 1);
    char* const block = AllocateShared(OS_SHAREDALLOC_OPEN, a_args[0], 0, 0, s_whole);
    std::printf("%s\n", block);
    while (std::getchar() != EOF) {
        std::printf("%d\n", Lock(block));
    }
    return 0;
}

class SharedTest : public testing::Test {
protected:
    size_t FileSize() const { return TemporaryRoot::Read(m_path).size(); }

    TemporaryRoot m_tree;
    std::string m_path = m_tree.Path("shared");
    COsMem m_mem{OS_MEM_METHOD_MALLOC, 1};
};

TEST_F(SharedTest, ProcessesShareContentAndLock)
{
    char* const block =
        AllocateShared(OS_SHAREDALLOC_CREATE, m_path, 100, 0, 100, 0, OS_SHAREDLOCK_TRY);
    ASSERT_NE(nullptr, block);
    std::strcpy(block, "hello");
    EXPECT_EQ(OS_STS_LOCKED, m_mem.SharedTestLock(block, "test.cpp", 1));

    SecondProcess other("Sharer", {m_path});
    EXPECT_EQ("hello", other.ReadLine());
    const auto tryLock = [&] {
        other.WriteLine("");
        return std::stoi(other.ReadLine());
    };
    EXPECT_EQ(OS_STS_UNLOCKED, tryLock());
    // Opening and closing the file a second time in this process must not release the lock.
    OsMemFree(AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 0, 0, s_whole));
    EXPECT_EQ(OS_STS_UNLOCKED, tryLock());
    EXPECT_EQ(OS_STS_UNLOCKED, m_mem.SharedUnlock(block, "test.cpp", 1));
    EXPECT_EQ(OS_STS_LOCKED, tryLock());
    EXPECT_EQ(OS_STS_UNLOCKED, Lock(block));
    other.Kill();
    other.WaitForExit();
    EXPECT_EQ(OS_STS_LOCKED, Lock(block));
    EXPECT_EQ(OS_STS_LOCKED, Lock(block));
    OsMemFree(block);
}

TEST_F(SharedTest, TheMappedPartOfAFileCanBeMoved)
{
    std::string content;
    for (int i = 0; content.size() < 200'000; i++) {
        content += std::to_string(i) + " ";
    }
    TemporaryRoot::Write(m_path, content);
    char* block = AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 0, 5, 2048, OS_SHAREDOPTION_READONLY);
    ASSERT_NE(nullptr, block);
    EXPECT_EQ(content.substr(5, 2048), std::string(block, 2048));
    const struct {
        size_t offset;
        size_t size;
        size_t view;
    } moves[] = {{0, 10, 10}, {70'001, 100'000, 100'000}, {content.size() - 3, 4096, 3}};
    for (const auto& move : moves) {
        block = RemapShared(block, move.offset, move.size);
        ASSERT_NE(nullptr, block);
        OsMemSettings settings;
        EXPECT_EQ(OS_STS_SUCCESS, m_mem.GetSettings(static_cast<void*>(block), &settings, 0));
        EXPECT_EQ(content.size(), settings.size);
        EXPECT_EQ(move.offset, settings.offset);
        EXPECT_EQ(move.view, settings.view);
        EXPECT_EQ(content.substr(move.offset, move.view), std::string(block, move.view));
    }
    EXPECT_EQ(nullptr, RemapShared(block, content.size(), 1));
    // After the failure, the previous view of the file is still mapped.
    EXPECT_EQ(content.back(), block[2]);
    OsMemFree(block);
    EXPECT_EQ(content, TemporaryRoot::Read(m_path));
}

TEST_F(SharedTest, TheFileHasTheSizeOfItsBlock)
{
    char* block = AllocateShared(OS_SHAREDALLOC_CREATE, m_path, 300'000, 0, 1024,
                                 OS_SHAREDOPTION_CUTATRELEASE);
    ASSERT_NE(nullptr, block);
    // RemapShared fails, because the view would extend beyond the new length. The file isn't
    // shortened.
    EXPECT_EQ(nullptr, RemapShared(block, 100'000, 0, 100'000));
    EXPECT_EQ(300'000U, FileSize());
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // they need address space
    if (!IsEmulated()) { // the emulator ignores RLIMIT_AS
        // The same if there is no address space for the new view.
        rlimit limit;
        ASSERT_EQ(0, getrlimit(RLIMIT_AS, &limit));
        const rlimit none = {0, limit.rlim_max};
        ASSERT_EQ(0, setrlimit(RLIMIT_AS, &none));
        EXPECT_EQ(nullptr, RemapShared(block, 0, 0, 100'000));
        ASSERT_EQ(0, setrlimit(RLIMIT_AS, &limit));
        EXPECT_EQ(300'000U, FileSize());
    }
#endif
    block = RemapShared(block, 0, 0, 100'000);
    ASSERT_NE(nullptr, block);
    EXPECT_EQ(131'072U, FileSize());
    OsMemSettings settings;
    EXPECT_EQ(OS_STS_SUCCESS, m_mem.GetSettings(m_path.c_str(), &settings, 0));
    EXPECT_EQ(100'000U, settings.size);
    OsMemFree(block);
    EXPECT_EQ(100'000U, FileSize());
    EXPECT_EQ(OS_STS_FAILED, m_mem.GetSettings(m_path.c_str(), &settings, 1));

    // This view begins beyond the end of the file. If the file is opened for writing, it grows.
    // Otherwise, the view is refused.
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 200'000, 150'000, 10,
                                      OS_SHAREDOPTION_READONLY));
    block = AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 200'000, 150'000, 10);
    ASSERT_NE(nullptr, block);
    block[9] = 'x';
    OsMemFree(block);
    EXPECT_EQ(150'010U, FileSize());
    for (const off_t length : {150'010, 0}) {
        ASSERT_EQ(0, truncate(m_path.c_str(), length));
        OsMemFree(
            AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 1000, 0, 10, OS_SHAREDOPTION_SETLENGTH));
        EXPECT_EQ(1000U, FileSize());
    }
}

TEST_F(SharedTest, EachKindOfAllocationHandlesAnExistingFile)
{
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 0, 0, s_whole));
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_CREATE, m_path, 10, 0, 0));
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_CREATE, m_tree.Path("no/folder"), 10, 0, 10));

    const struct {
        EOSSHAREDALLOC kind;
        int options;
        const char* after;
    } kinds[] = {
        {OS_SHAREDALLOC_OPEN, 0, "Xld"},
        {OS_SHAREDALLOC_OPEN, OS_SHAREDOPTION_PRIVATE, "old"},
        {OS_SHAREDALLOC_KEEP, 0, "Xld"},
        {OS_SHAREDALLOC_CREATE, 0, "X"},
        {OS_SHAREDALLOC_TEMPORARY, OS_SHAREDOPTION_KEEPFILE, "X"},
        {OS_SHAREDALLOC_TEMPORARY, 0, ""},
    };
    for (const auto& row : kinds) {
        TemporaryRoot::Write(m_path, "old");
        char* const block = AllocateShared(row.kind, m_path, 3, 0, 3, row.options);
        ASSERT_NE(nullptr, block);
        *block = 'X';
        OsMemFree(block);
        EXPECT_STREQ(row.after, TemporaryRoot::Read(m_path).c_str()) << row.kind;
    }
    OsMemFree(AllocateShared(OS_SHAREDALLOC_KEEP, m_path, 10, 0, 10)); // creates the missing file
    EXPECT_EQ(10U, FileSize());
}

TEST_F(SharedTest, AFailureWritesAMemoryMapUnlessTheFileIsMissing)
{
    const COsCfg config("test", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, nullptr);
    const std::string logs = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    std::filesystem::create_directories(logs);
    const auto picture = [&] {
        std::string text;
        for (const auto& entry : std::filesystem::directory_iterator(logs)) {
            if (entry.path().filename().string().starts_with("TavMemCrash_")) {
                text = TemporaryRoot::Read(entry.path());
            }
        }
        return text;
    };
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_OPEN, m_path, 0, 0, s_whole));
    EXPECT_EQ("", picture());
    EXPECT_EQ(nullptr, AllocateShared(OS_SHAREDALLOC_CREATE, "/proc/nowhere", 10, 0, 10));
    EXPECT_NE(std::string::npos, picture().find("scancore")) << logs;
}

} // namespace
