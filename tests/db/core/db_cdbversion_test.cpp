// Tests of CDbVersion: versions that were set, and versions that are read from program files.

#include <gtest/gtest.h>

#include <filesystem>

#include "db/model/db_cdbversion.h"
#include "os/config/os_coscfg.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/running_services.h"

TEST(DbVersion, IsReadFromTheProgramUnlessItWasSet)
{
    RunningServices services;
    CDbVersion versions;
    EXPECT_EQ("", versions.GetVersionFirmwareAdf());
    versions.SetVersionFirmwareAdf("1.2");
    versions.SetVersionFirmwareAdf(std::string(512, 'x').c_str());
    versions.SetVersionFirmwareAdf(nullptr);
    EXPECT_EQ("1.2", versions.GetVersionFirmwareAdf());
    EXPECT_EQ("", versions.GetVersionFirmwareFlatbed());

    const std::string home = services.Tree().Path("home");
    ASSERT_EQ(OS_STS_SUCCESS,
              g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_HOME_DIRECTORY, home.c_str()));
    EXPECT_EQ("", versions.GetVersionUi());
    TemporaryRoot::Write(home + "/pellogui", "program");
    char version[] = "03020000";
    ASSERT_EQ(OS_STS_SUCCESS,
              COsResource::Update((home + "/pellogui").c_str(), "VERSION", OS_RESOURCETYPE_TEXT, 8,
                                  version, false, nullptr));
    EXPECT_EQ("3.2", versions.GetVersionUi());
    versions.SetVersionUi("4");
    EXPECT_EQ("4", versions.GetVersionUi());

    TemporaryRoot::Write(home + "/tollmerenui", "script that starts the program");
    std::filesystem::copy(home + "/pellogui", home + "/tollmerenui.exe");
    EXPECT_EQ("3.2", versions.GetVersionTollmerenUi());
}
