#include "os/config/os_services.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/base/os_coslocale.h"
#include "os/base/os_coslog.h"
#include "os/base/os_cosmem.h"
#include "os/base/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "tests/support/installed_tree.h"
#include "tests/support/running_services.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

int CountThreads()
{
    return static_cast<int>(std::distance(fs::directory_iterator("/proc/self/task"), {}));
}

// The driver's own start: a utility, which logs below its model's folder.
TEST(Services, StartInAnInstalledTreeAndStopAgain)
{
    InstalledTree tree;
    const std::string root = tree.Path("var/morva");
    const std::string log = root + "/tav100/isis/log/driver/driver_tav100.log";
    tree.Write(root + "/tav100/driver/const.ini", "[dsIdentity]\nForceTiffVersion=6\n"
                                                  "RootPath=/elsewhere\n");
    const int threads = CountThreads();
    for (int start = 0; start < 2; ++start) {
        OsServicesStart(nullptr);
        ASSERT_NE(nullptr, g_poscfg);
        EXPECT_EQ(root, COsCfg::GetText(OS_CFGTAG_ROOT_PATH));
        EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY));
        EXPECT_STREQ("tav100", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL));
        EXPECT_EQ(tree.Path("opt/morva"), COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY));
        EXPECT_EQ(fs::path(log).parent_path(), COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
        EXPECT_EQ(log, COsCfg::GetText(OS_CFGTAG_TAV_LOG));
        EXPECT_EQ(6, COsCfg::GetLong(OS_CFGTAG_FORCE_TIFF_VERSION, 0));

        OS_LOG_ERROR("start %d", start);
        EXPECT_THAT(InstalledTree::Read(log), HasSubstr("start " + std::to_string(start)));

        OsServicesStop();
        EXPECT_EQ(nullptr, g_poscfg);
        EXPECT_EQ(nullptr, g_poslog);
        EXPECT_EQ(nullptr, g_posmem);
        EXPECT_EQ(nullptr, g_poslocale);
        EXPECT_EQ(nullptr, g_posstring);
        EXPECT_EQ(threads, CountThreads());
    }
}

} // namespace
