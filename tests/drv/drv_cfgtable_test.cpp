// Tests of the configuration values that the driver adds to those of the OS services.

#include <gtest/gtest.h>

#include "db/model/db_cfgtags.h"
#include "drv/drv_cfgtable.h"
#include "os/config/os_coscfg.h"
#include "os/start/os_services.h"
#include "tests/support/installed_tree.h"

TEST(DrvCfgTable, ValuesCanBeChangedByConstantsFiles)
{
    TemporaryRoot tree;
    setenv("TAV_OSCFGDIR", tree.RootPath().c_str(), 1);
    for (const bool isChanged : {true, false}) {
        tree.Write(tree.Path("var/morva/tav100/driver/const.ini"),
                   isChanged ? "[dsIdentity]\nForceRemoveBw=1\n"
                               "[EncryptionProfiles]\nEncryptionProfile03=last\n"
                             : "");
        OsServicesStart(DrvCreateOsServicesArguments().c_str());
        const struct {
            unsigned section;
            unsigned tag;
            const char* value;
        } cases[] = {
            {1001, DB_CFGTAG_FORCE_INDICATORS, "2"},
            {1001, DB_CFGTAG_FORCE_SHEET_COUNT, "-1"},
            {1001, DB_CFGTAG_FORCE_UNITS, ""},
            {1001, DB_CFGTAG_FORCE_REMOVE_BW, isChanged ? "1" : "0"},
            {1002, DB_CFGTAG_DEVSAVE, "false"},
            {1001, DB_CFGTAG_DEVSAVE, ""},
            {1003, DB_CFGTAG_ENCRYPTION_PROFILE_03, isChanged ? "last" : ""},
        };
        for (const auto& [section, tag, value] : cases) {
            EXPECT_STREQ(value, COsCfg::GetText(section, tag)) << section << " " << tag;
        }
        EXPECT_STREQ("1", g_poscfg->Get("dsIdentity", "ForcePatchCodeDetectionEnabled"));
        g_poscfg->Dump("test");
        EXPECT_EQ(tree.Read(tree.Path("tavoscfg_test.txt")).find("<last>"), std::string::npos)
            << "profiles have passwords";
        OsServicesStop();
    }
}
