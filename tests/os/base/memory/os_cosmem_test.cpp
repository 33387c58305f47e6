/*
 * Checks a memory manager through its return values, the state it reports for a block and the text
 * it writes to a log file. Each test gets a fresh temporary directory, log and manager from the
 * fixture, so log searches see only messages of that test. Some tests lower the debug level first,
 * because the normal messages for allocating and releasing would otherwise fill the log they
 * search. The last test covers read-only file mappings and needs just the temporary directory.
 */
#include "os/base/memory/os_cosmem.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <latch>
#include <random>
#include <thread>
#include <tuple>

#include "os/base/memory/os_mappedfile.h"
#include "tests/support/installed_tree.h"
#include "tests/support/wait_until.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class MemTest : public testing::Test {
protected:
    // The body runs after the members are built, so m_log already exists when its pointer is
    // published.
    MemTest() { g_poslog = m_log.get(); }

    std::string Log() const { return TemporaryRoot::Read(m_tree.Path("tav.log")); }
    // Returns the type the manager has recorded for the block. The tests rely on 1 for a heap
    // block in use and 0 for a released one.
    uint32_t GetBlockType(const void* a_block)
    {
        OsMemSettings settings;
        // GetSettings fails if the block was released. The type then remains 0.
        std::ignore = m_mem.GetSettings(a_block, &settings, 1);
        return settings.type;
    }

    // The order of these members matters: the log's path comes from m_tree, and destruction in
    // reverse order ends the manager before the log and the log before its directory.
    TemporaryRoot m_tree;
    std::unique_ptr<COsLog> m_log =
        std::make_unique<COsLog>("test", m_tree.Path("tav.log").c_str(), 1, nullptr);
    COsMem m_mem{OS_MEM_METHOD_MALLOC, 1};
};

TEST_F(MemTest, ABlockIsZeroFilledAndReleasedOnce)
{
    // The first round leaves 0xAA in the block, so if the second round gets the same memory again,
    // it must have been cleared anew.
    for (int round = 0; round < 2; round++) {
        auto* block = static_cast<unsigned char*>(m_mem.Alloc(5000, "one.cpp", 11));
        ASSERT_NE(nullptr, block);
        EXPECT_TRUE(std::all_of(block, block + 5000, [](unsigned char c) { return c == 0; }));
        std::fill(block, block + 5000, 0xAA);
        m_mem.Free(block, "two.cpp", 22);
    }
    // The log shows 65 bytes for this request of 1 byte, which means that the logged size includes
    // 64 extra bytes.
    void* block = m_mem.Alloc(1, "one.cpp", 11, OS_LOGFLAG_MEMORY, true, "name");
    EXPECT_THAT(Log(), ContainsRegex("one  *11 .*mem>>> m\\+   AD:0x[0-9a-f]+   SZ:65 .*FN:name"));
    m_mem.Free(block, "two.cpp", 22);
    EXPECT_THAT(Log(), ContainsRegex("two  *22 .*mem>>> m-   AD:0x[0-9a-f]+   SZ:65 .*CC:0 "));

    m_mem.Free(block, "three.cpp", 33);
    EXPECT_THAT(Log(), HasSubstr("mem>>> Can't find managed item..."));
    EXPECT_THAT(Log(), ContainsRegex("three  *33 .*mem>>> The error occurred here..."));
}

TEST_F(MemTest, ManagesThousandsOfBlocks)
{
    m_log->SetDebugLevel(0);
    std::vector<void*> blocks(10'000);
    // The fixed seed repeats the same sizes, 1 to 100 bytes, and the same release order in each
    // run.
    std::mt19937 random(1);
    for (int round = 0; round < 3; round++) {
        for (void*& block : blocks) {
            block = OsMemAlloc(1 + random() % 100);
            ASSERT_NE(nullptr, block);
        }
        std::shuffle(blocks.begin(), blocks.end(), random);
        for (void* block : blocks) {
            ASSERT_EQ(1U, GetBlockType(block));
            OsMemFree(block);
        }
    }
    EXPECT_EQ(0U, GetBlockType(blocks.front()));
    // So many allocated blocks look like a memory leak. The log contains a single message about
    // this, not one for each block.
    const std::string log = Log();
    const size_t first = log.find("mem>>> No free slots...");
    EXPECT_NE(std::string::npos, first);
    // Starting at first + 1 skips the message already found, so any other manager message fails
    // the test.
    EXPECT_EQ(std::string::npos, log.find("mem>>>", first + 1));
}

TEST_F(MemTest, ReturnsNullForTooLargeBlocks)
{
    // Adding the 64 extra bytes to SIZE_MAX would wrap around to 63, so the size must be rejected
    // before such a sum is used.
    EXPECT_EQ(nullptr, m_mem.Alloc(SIZE_MAX, "one.cpp", 11));
    EXPECT_EQ(nullptr, m_mem.Alloc(SIZE_MAX, "one.cpp", 11, OS_LOGFLAG_PAGES));
    EXPECT_THAT(Log(), ContainsRegex("one  *11 .*mem>>> Error occurred here..."));
}

// When an allocation fails, debug messages are usually turned off on that computer. The log must
// therefore list the allocated blocks even without debug messages.
TEST_F(MemTest, AFailureLogsTheTableOfBlocks)
{
    m_log->SetDebugLevel(0);
    void* const block = m_mem.Alloc(5000, "one.cpp", 11);
    EXPECT_THAT(Log(), Not(HasSubstr("OsMemDump")));
    EXPECT_EQ(nullptr, m_mem.Alloc(SIZE_MAX, "two.cpp", 22));
    char address[32];
    std::snprintf(address, sizeof address, "%p", block);
    EXPECT_THAT(Log(), ContainsRegex(std::string("mem>>> [0-9]+ .*") + address));
    m_mem.Free(block, "one.cpp", 11);
}

TEST_F(MemTest, OnlyPageMappingsChangeTheirAccess)
{
    auto* pages = static_cast<char*>(m_mem.Alloc(5000, "one.cpp", 11, OS_LOGFLAG_PAGES));
    ASSERT_NE(nullptr, pages);
    EXPECT_EQ(0U, reinterpret_cast<uintptr_t>(pages) % COsMem::GetPageSize());
    EXPECT_EQ(OS_STS_SUCCESS, m_mem.SetAccess(pages, OS_MEM_ACCESS_READONLY));
    // The write happens in a child process, so its crash leaves this process and the mapping
    // intact for the next steps.
    EXPECT_DEATH(*pages = 1, "");
    EXPECT_EQ(OS_STS_SUCCESS, m_mem.SetAccess(pages, OS_MEM_ACCESS_READWRITE));
    *pages = 1;

    void* heap = OsMemAlloc(5000);
    EXPECT_EQ(OS_STS_FAILED, m_mem.SetAccess(heap, OS_MEM_ACCESS_READONLY));
    // This is the address of a local variable, which the manager never handed out.
    EXPECT_EQ(OS_STS_FAILED, m_mem.SetAccess(&heap, OS_MEM_ACCESS_READONLY));
    OsMemFree(heap);
    OsMemFree(pages);
}

TEST_F(MemTest, NamedBlocksAreSeparateForEachThread)
{
    const auto take = [&](size_t a_size, unsigned a_flag = OS_LOGFLAG_MEMORY) {
        return static_cast<char*>(m_mem.ThreadSafeAlloc("task", a_size, "one.cpp", 11, a_flag));
    };
    char* const mine = take(4096, OS_LOGFLAG_PAGES);
    EXPECT_EQ(mine, take(4096, OS_LOGFLAG_PAGES));
    std::fill(mine, mine + 4096, 'x');
    // Growing moves the content to a new block and releases the old one. The byte after the 4096
    // copied ones must be zero.
    char* const grown = take(100'000);
    EXPECT_EQ(std::string(4096, 'x') + '\0', std::string(grown, 4097));
    EXPECT_EQ(0U, GetBlockType(mine));
    // A smaller request keeps the larger block.
    EXPECT_EQ(grown, take(10));

    char* others = nullptr;
    std::thread([&] { others = take(10); }).join();
    EXPECT_NE(grown, others);
    // The system still shows the ended thread for a moment.
    EXPECT_TRUE(WaitUntil([&] {
        // Without a name, the call releases blocks of ended threads. The block of this running
        // thread must survive it.
        m_mem.ThreadSafeFree(nullptr, "one.cpp", 11);
        return GetBlockType(others) == 0;
    }));
    EXPECT_EQ(1U, GetBlockType(grown));
    // A mere prefix of the name must not match.
    m_mem.ThreadSafeFree("tas", "one.cpp", 11);
    EXPECT_EQ(1U, GetBlockType(grown));
    m_mem.ThreadSafeFree("task", "one.cpp", 11);
    EXPECT_EQ(0U, GetBlockType(grown));

    EXPECT_EQ(nullptr, m_mem.ThreadSafeAlloc("a:b", 10, "one.cpp", 11));
    EXPECT_EQ(nullptr, m_mem.ThreadSafeAlloc("", 10, "one.cpp", 11));
    EXPECT_EQ(nullptr, take(0));
}

TEST_F(MemTest, SeveralThreadsCanFreeNamedBlocksAtTheSameTime)
{
    m_log->SetDebugLevel(0);
    // The blocks belong to a thread that has ended, which makes them candidates for the calls
    // without a name below.
    std::thread([&] {
        for (int i = 0; i < 2000; i++) {
            m_mem.ThreadSafeAlloc(std::to_string(i).c_str(), 10, "one.cpp", 11);
        }
    }).join();
    // The latch holds the four threads until all have arrived, so that their calls overlap as much
    // as possible.
    std::latch start(4);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            start.arrive_and_wait();
            m_mem.ThreadSafeFree(nullptr, "one.cpp", 11);
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // This message would appear if two threads released the same block.
    EXPECT_THAT(Log(), Not(HasSubstr("mem>>> Can't find managed item...")));
}

TEST_F(MemTest, GlobalsAreReleasedOnceAtTheStop)
{
    int released = 0;
    int other = 0;
    const auto release = [](void* a_value) { ++*static_cast<int*>(a_value); };
    EXPECT_FALSE(m_mem.GlobalSet("early", &released, release));
    m_mem.GlobalStart();
    EXPECT_TRUE(m_mem.GlobalSet("name", &released, release));
    // A name that is already taken keeps its first value, and the rejected value's callback must
    // not run either.
    EXPECT_FALSE(m_mem.GlobalSet("name", &other, release));
    EXPECT_TRUE(m_mem.GlobalSet("plain", &other, nullptr));
    EXPECT_EQ(&released, m_mem.GlobalGet("name"));
    EXPECT_EQ(nullptr, m_mem.GlobalGet("Name"));
    m_mem.GlobalStop();
    // The second stop must find nothing left to release, so the counter stays at 1.
    m_mem.GlobalStop();
    EXPECT_EQ(1, released);
    EXPECT_EQ(0, other);
    EXPECT_EQ(nullptr, m_mem.GlobalGet("name"));
}

TEST_F(MemTest, AWholeFileIsMappedForReading)
{
    const std::string path = m_tree.Path("file");
    EXPECT_FALSE(OsMappedFile(path.c_str()));
    EXPECT_FALSE(OsMappedFile(m_tree.RootPath().c_str()));
    TemporaryRoot::Write(path, "");
    // POSIX mmap refuses a length of zero, so an empty file is a special case that must still
    // count as opened.
    EXPECT_TRUE(OsMappedFile(path.c_str()));
    TemporaryRoot::Write(path, "content");
    EXPECT_EQ("content", OsMappedFile(path.c_str()).GetContent());
}

} // namespace
