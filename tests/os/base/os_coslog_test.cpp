#include "os/base/os_coslog.h"

#include <cerrno>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/installed_tree.h"

namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

// A log in a folder of its own, in place from start to end of a test.
class LogTest : public testing::Test {
protected:
    void TearDown() override { delete g_poslog; }

    void Start(unsigned a_level, const char* a_filter = nullptr)
    {
        g_poslog = new COsLog("test", m_path.c_str(), a_level, a_filter);
    }
    // What stands in the file behind the lines that open it.
    std::string Lines() const
    {
        const std::string text = InstalledTree::Read(m_path);
        const size_t information = text.rfind(" ### ");
        return information == std::string::npos ? text
                                                : text.substr(text.find("\r\n", information) + 2);
    }

    InstalledTree m_tree;
    std::string m_path = m_tree.Path("tav.log");
};

TEST_F(LogTest, ALineShowsWhereItComesFromAndLeavesErrno)
{
    Start(0);
    errno = ENOENT;
    g_poslog->Message("/a/folder/OS_CosFile.cpp", 123, OS_LOGFLAG_ERROR, "failed...<%s>", "x");
    EXPECT_EQ(ENOENT, errno);
    const std::string name = "os_cosfile" + std::string(22, ' ');
    EXPECT_THAT(Lines(), MatchesRegex("0000[0-9] [0-9]{9} " + name +
                                      "   123     2 T[0-9]+ S9 VE failed...<x>\r\n"));
}

} // namespace
