#include "os/channel/os_cossocket.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "tests/support/installed_tree.h"

TEST(Ping, ReachesThisComputer)
{
    if (geteuid() != 0) {
        GTEST_SKIP() << "raw sockets are for root";
    }
    EXPECT_EQ(OS_STS_SUCCESS, COsSocket::Ping("localhost", 3, 1000));
    EXPECT_EQ(OS_STS_TIMEOUT, COsSocket::Ping("127.0.0.1", 0, 1000)) << "nothing was sent";
}

TEST(Ping, ResolvesAddressesToNames)
{
    char name[256] = {};
    EXPECT_EQ(OS_STS_SUCCESS, COsSocket::GetDnsName("127.0.0.1", name, sizeof name));
    EXPECT_STRNE("", name);
    EXPECT_EQ(OS_STS_FAILED, COsSocket::GetDnsName("localhost", name, sizeof name));
}

TEST(PreferredSocketType, DependsOnTheConfiguration)
{
    EXPECT_EQ(OS_SOCKETTYPE_MESSAGEQUEUE, COsSocket::GetPreferredSocketType()) << "without one";
    const TemporaryRoot tree;
    COsCfg cfg("tav", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, nullptr);
    for (const auto& [value, type] : {std::pair{"1", 1},
                                      {"3", 5},
                                      {"0x4", 5},
                                      {"5", 5},
                                      {"2", 8},
                                      {"0", 8},
                                      {"99", 8},
                                      {"", 8}}) {
        EXPECT_EQ(OS_STS_SUCCESS,
                  cfg.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_GUI_SOCKETS, value));
        EXPECT_EQ(type, COsSocket::GetPreferredSocketType()) << value;
    }
}
