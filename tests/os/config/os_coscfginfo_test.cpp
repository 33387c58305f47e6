/*
 * Compares what COsCfgInfo reports about the computer with the answers of uname, sysconf and
 * geteuid, and checks the defaults for unknown items and indexes.
 */
#include "os/config/os_coscfginfo.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <sys/utsname.h>
#include <unistd.h>

namespace {

TEST(CfgInfo, DescribesTheComputer)
{
    const COsCfgInfo info;
    utsname system{};
    uname(&system);
    int major = 0;
    int minor = 0;
    ASSERT_EQ(2, std::sscanf(system.release, "%d.%d", &major, &minor));

    const int64_t kernel = info.GetNumber(OS_CFGINFO_OS_KERNELNUMBER);
    // Release 6.8 gives 6 * 100 + 8 = 608, so the number must lie between 6080000 and 6089999. The
    // last four digits aren't compared.
    EXPECT_EQ(major * 100 + minor, kernel / 10'000);
    EXPECT_GT(kernel, 2063200); // minimum for the USB transport
    EXPECT_EQ(3, info.GetNumber(OS_CFGINFO_OS_PLATFORM));
    EXPECT_STREQ("3", info.GetString(OS_CFGINFO_OS_PLATFORM));
    EXPECT_STREQ(system.nodename, info.GetString(OS_CFGINFO_NET_HOSTNAME));
    EXPECT_EQ(sysconf(_SC_NPROCESSORS_ONLN), info.GetNumber(OS_CFGINFO_CPU_TOTAL));
    EXPECT_EQ(static_cast<int64_t>(8 * sizeof(void*)), info.GetNumber(OS_CFGINFO_PROCESS_BITS));
    if (geteuid() == 0) {
        EXPECT_STREQ("root", info.GetString(OS_CFGINFO_OS_USERNAME));
    }

    // Free memory changes from call to call, so only its bounds can be checked.
    const int64_t free = info.GetNumber(OS_CFGINFO_MEM_PHYSICALFREE);
    EXPECT_GT(free, 0);
    EXPECT_LT(free, info.GetNumber(OS_CFGINFO_MEM_PHYSICALTOTAL));
}

TEST(CfgInfo, ReturnsADefaultForUnknownValues)
{
    const COsCfgInfo info;
    // Both items have a single entry, so index 1 is already out of range.
    for (const int index : {-1, 1, 1 << 30}) {
        EXPECT_STREQ("(nodata)", info.GetString(OS_CFGINFO_OS_USERNAME, index));
        EXPECT_EQ(0, info.GetNumber(OS_CFGINFO_OS_PLATFORM, index));
    }
    EXPECT_STREQ("(nodata)", info.GetString(OS_CFGINFO_LAST));
    EXPECT_STREQ("(nodata)", info.GetString(static_cast<EOSCFGINFO>(-1)));
}

} // namespace
