#include "os/file/os_cosfile.h"

#include <chrono>
#include <cstdlib>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"
#include "tests/support/installed_tree.h"

namespace {

TEST(FileNames, CreatesTemporaryNames)
{
    const TemporaryRoot tree;
    COsCfg configuration("test", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, "test");
    const std::string folder = tree.Path("log/tmp");
    EXPECT_EQ(OS_STS_SUCCESS,
              configuration.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_TMP_DIRECTORY, folder.c_str()));
    EXPECT_EQ(OS_STS_SUCCESS,
              configuration.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOG_DIRECTORY, folder.c_str()));
    char path[g_osPathSize];

    EXPECT_EQ(OS_STS_SUCCESS, COsFile::GetTempDir(path, sizeof(path)));
    EXPECT_EQ(folder, path);
    EXPECT_TRUE(COsFile::Exists(folder.c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::GetLogTempName("trace.txt", path, sizeof(path)));
    EXPECT_THAT(path, testing::MatchesRegex(folder + "/[0-9]{6}trace.txt"));

    for (const std::string& given : {folder, folder + "/"}) {
        EXPECT_EQ(OS_STS_SUCCESS, COsFile::GetTempName(given.c_str(), path, "job", sizeof(path)));
        EXPECT_THAT(path, testing::MatchesRegex(folder + "/job[^/]{6}"));
        EXPECT_FALSE(COsFile::Exists(path));
    }
    EXPECT_EQ(OS_STS_FAILED, COsFile::GetTempName("/missing", path, "job", sizeof(path)));
    EXPECT_EQ(OS_STS_FAILED, COsFile::GetTempName(folder.c_str(), path, "job", 8));

    setenv("TMPDIR", "", 1);
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::GetTempDirFromOs(path, sizeof(path)));
    EXPECT_STREQ("/tmp", path);

    // If the path doesn't fit into the buffer, nothing is returned: a part of the path would be a
    // different folder.
    char small[4] = "abc";
    EXPECT_EQ(OS_STS_NOROOM, COsFile::GetTempDirFromOs(small, sizeof(small)));
    EXPECT_STREQ("", small);
    EXPECT_EQ(OS_STS_NOROOM, COsFile::GetTempDir(small, sizeof(small)));
    EXPECT_EQ(OS_STS_NOROOM, COsFile::GetLogTempName("trace.txt", small, sizeof(small)));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::GetLogTempName(nullptr, path, sizeof(path)));
}

TEST(FileNames, InvalidCharactersAreReplaced)
{
    char name[9] = "before";
    COsFile::GetSafeFileName(name, sizeof(name), "a b.c/\xC3\xA4");
    EXPECT_STREQ("a_b_c___", name);
    COsFile::GetSafeFileName(name, 7, "1234567");
    EXPECT_STREQ("a_b_c___", name);
}

class WaitForFile : public testing::Test {
protected:
    EOSSTS Wait(const char* a_comparison, uint32_t a_value)
    {
        char* text = nullptr;
        uint32_t length = 0;
        const EOSSTS status = COsFile::WaitForFile(m_name.c_str(), 60, 20, &text, &length,
                                                   a_comparison, a_value, nullptr);
        m_text = text == nullptr ? "(null)" : text;
        EXPECT_EQ(text == nullptr ? 0 : m_text.size(), length);
        OsMemFree(text);
        return status;
    }

    COsMem m_memory{OS_MEM_METHOD_MALLOC, 1};
    TemporaryRoot m_tree;
    std::string m_name = m_tree.Path("handshake");
    std::string m_text;
};

TEST_F(WaitForFile, EndsWhenTheFileHasTheRequestedSize)
{
    EXPECT_EQ(OS_STS_SUCCESS, Wait("Empty-or-NotFound", 0));
    EXPECT_EQ("(null)", m_text);
    EXPECT_EQ(OS_STS_FILENOTFOUND, Wait("<=", 0));
    EXPECT_EQ(OS_STS_BADARGUMENT, Wait("==", 0));

    TemporaryRoot::Write(m_name, "abc");
    const struct {
        const char* comparison;
        uint32_t least; // smallest and largest value for which the comparison is true
        uint32_t most;
    } rows[] = {{"<=", 3, 4}, {"<", 4, 4}, {"=", 3, 3}, {">=", 2, 3}, {">", 2, 2}};
    for (const auto& row : rows) {
        for (uint32_t value = 2; value <= 4; ++value) {
            SCOPED_TRACE(testing::Message() << row.comparison << value);
            const bool isMet = row.least <= value && value <= row.most;
            EXPECT_EQ(isMet ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND, Wait(row.comparison, value));
            EXPECT_EQ(isMet ? "abc" : "(null)", m_text);
        }
    }
}

TEST_F(WaitForFile, EndsWhenItsThreadIsStopped)
{
    using Clock = std::chrono::steady_clock;
    const auto procedure = [](void* a_thread) -> void* {
        auto* const thread = static_cast<COsThread*>(a_thread);
        const auto* const name = static_cast<const char*>(thread->GetArg());
        thread->SetUserStatus(
            COsFile::WaitForFile(name, 60'000, 30'000, nullptr, nullptr, ">", 0, thread));
        return nullptr;
    };
    COsThread thread;
    const Clock::time_point start = Clock::now();
    ASSERT_EQ(OS_STS_SUCCESS, thread.Start("WaitForFile", procedure, m_name.data()));
    EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 10'000));
    EXPECT_EQ(OS_STS_CANCELLED, thread.GetUserStatus());
    EXPECT_GT(std::chrono::seconds(5), Clock::now() - start);
}

} // namespace
