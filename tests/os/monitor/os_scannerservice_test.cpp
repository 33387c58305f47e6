// The scanner service, with a script in its place.

#include <gtest/gtest.h>

#include <sys/stat.h>

#include "os/config/os_coscfg.h"
#include "os/monitor/os_scannerservice.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace {

class ScannerServiceTest : public testing::Test {
protected:
    static std::string Install(const InstalledTree& a_tree)
    {
        const std::string program = COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY) +
                                    std::string("/vuscannerservice/vuscannerservice");
        InstalledTree::Write(program, "#!/bin/sh\necho \"$*\" >> " + a_tree.Path("starts") + "\n");
        chmod(program.c_str(), 0755);
        return a_tree.Path("starts");
    }
};

TEST_F(ScannerServiceTest, IsUsedByWhomItServes)
{
    setenv("TAV_FORCEPROBE", "3", 1);
    const RunningServices services;
    bool isNotExcluded = false;
    EXPECT_FALSE(OsUsesScannerService(&isNotExcluded));
    EXPECT_EQ(0u, COsUsb::IsVuScannerServiceAvailable(false, nullptr));
    Install(services.Tree());
    EXPECT_EQ(0u, COsUsb::IsVuScannerServiceAvailable(false, nullptr)) << "decided once";
}

TEST_F(ScannerServiceTest, IsStartedOnceWhereItIsMissing)
{
    setenv("TAV_FORCEPROBE", "1", 1);
    const RunningServices services;
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE_TIMEOUT, "500");
    EXPECT_EQ(1u, COsUsb::IsVuScannerServiceAvailable(false, nullptr));
    COsUsb::StartVuscannerserviceDesktop(); // nothing is installed
    const std::string starts = Install(services.Tree());
    std::thread other(COsUsb::StartVuscannerserviceDesktop);
    COsUsb::StartVuscannerserviceDesktop();
    other.join();
    EXPECT_EQ("-d\n", InstalledTree::Read(starts));
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE, "0");
    COsUsb::StartVuscannerserviceDesktop();
    EXPECT_EQ("-d\n", InstalledTree::Read(starts));
}

} // namespace
