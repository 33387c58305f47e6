// Tests of how the scanner service is started. A script replaces the service.

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <thread>

#include "drv/drv_services.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/monitor/os_scannerservice.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

// Installs the script. Returns the path of a file to which the script adds a line at each start.
// The script also writes its open files, its folder and its session to the file "inherited".
std::string InstallFakeService(const TemporaryRoot& a_tree)
{
    const std::string program = a_tree.Path("opt/morva/vuscannerservice/vuscannerservice");
    TemporaryRoot::Write(program, "#!/bin/sh\n"
                                  "cd /proc/$$ && echo $(readlink fd/0 fd/1 fd/2) \"$OLDPWD\" "
                                  "$(($(cut -d ' ' -f 6 stat) - $$)) > " +
                                      a_tree.Path("inherited") + "\necho \"$*\" >> " +
                                      a_tree.Path("starts") + "\n");
    chmod(program.c_str(), 0755);
    return a_tree.Path("starts");
}

TEST(ScannerService, IsUsedOnlyByModelsThatSupportIt)
{
    setenv("TAV_FORCEPROBE", "3", 1);
    const RunningServices services;
    bool isNotExcluded = false;
    EXPECT_FALSE(OsUsesScannerService(&isNotExcluded));
    EXPECT_EQ(0u, COsUsb::IsVuScannerServiceAvailable(false, nullptr));
    InstallFakeService(services.Tree());
    EXPECT_EQ(0u, COsUsb::IsVuScannerServiceAvailable(false, nullptr)) << "decided once";
}

TEST(ScannerService, IsStartedWithTheDriver)
{
    setenv("TAV_FORCEPROBE", "1", 1);
    const TemporaryRoot tree;
    const std::string starts = InstallFakeService(tree);
    ASSERT_TRUE(DrvOsServicesStart("<task></task>"));
    EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(starts) == "-d\n"; }));
    DrvOsServicesStop();
}

TEST(ScannerService, IsStartedOnceIfItIsNotRunning)
{
    setenv("TAV_FORCEPROBE", "1", 1);
    const RunningServices services;
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE_TIMEOUT, "2000");
    EXPECT_EQ(1u, COsUsb::IsVuScannerServiceAvailable(false, nullptr));
    // This has no effect, because the service isn't installed.
    COsUsb::StartVuscannerserviceDesktop();
    const std::string starts = InstallFakeService(services.Tree());
    std::thread starter(COsUsb::StartVuscannerserviceDesktop);
    EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(starts) == "-d\n"; }));
    COsFile lock;
    ASSERT_EQ(OS_STS_SUCCESS,
              lock.Open(OsScannerServiceFilePath("", "startvus.lock").c_str(), OS_FILEOPEN_EXISTING,
                        OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE));
    EXPECT_EQ(OS_STS_BUSY, lock.TestLock(0, 1)) << "until it is up";
    EXPECT_EQ("/dev/null /dev/null /dev/null / 0\n",
              TemporaryRoot::Read(services.Tree().Path("inherited")))
        << "its files, its folder, and a session of its own";
    starter.join();
    EXPECT_EQ(OS_STS_SUCCESS, lock.Lock(0, 1, 0, "", false, false));
    // This has no effect, because another process is starting the service.
    COsUsb::StartVuscannerserviceDesktop();
    EXPECT_EQ(OS_STS_SUCCESS, lock.Close());
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_START_DESKTOP_VUSCANNER_SERVICE, "0");
    COsUsb::StartVuscannerserviceDesktop();
    EXPECT_EQ("-d\n", TemporaryRoot::Read(starts));
}

} // namespace
