#include "os/config/os_coscfg.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

const OsCfgNamedId s_sections[] = {
    {"dsIdentity", 1001}, {"Images", 1002}, {"EncryptionProfiles", 1003}, {nullptr, 1000}};
const OsCfgNamedId s_tags[] = {{"ForceUnits", 1001}, {"Debug", 1002}, {nullptr, 1000}};
const char* s_values[4 * 3] = {};

// A configuration as the OS services create it, with additional keys of a caller.
class Configuration : public testing::Test {
protected:
    Configuration()
    {
        std::snprintf(m_table, sizeof m_table,
                      "<arguments>\n\t<cfgsectionptr>%p</cfgsectionptr>\n"
                      "\t<cfgtagptr>%p</cfgtagptr>\n\t<cfgdataptr>%p</cfgdataptr>\n</arguments>",
                      static_cast<const void*>(s_sections), static_cast<const void*>(s_tags),
                      static_cast<const void*>(s_values));
        m_config = std::make_unique<COsCfg>("tav", OS_CFGENTITY_APPLICATION, m_table, nullptr,
                                            false, nullptr);
    }
    void Set(unsigned a_section, unsigned a_tag, const char* a_value)
    {
        EXPECT_EQ(OS_STS_SUCCESS, m_config->Set(a_section, a_tag, a_value));
    }

    TemporaryRoot m_tree;
    char m_table[256];
    std::unique_ptr<COsCfg> m_config;
};

TEST_F(Configuration, RefusesUnknownSectionsAndTags)
{
    const struct {
        unsigned section;
        unsigned tag;
        bool exists;
    } cases[] = {
        {1, 1, true},       {5, 405, true},      {1, 0, false},       {0, 1, false},
        {6, 1, false},      {1, 406, false},     {1, 1001, false},    {1001, 1, false},
        {1003, 1002, true}, {1004, 1001, false}, {1001, 1003, false}, {~0U, ~0U, false},
    };
    for (const auto& [section, tag, exists] : cases) {
        SCOPED_TRACE(testing::Message() << section << " " << tag);
        const char* value = "value";
        EXPECT_EQ(exists ? OS_STS_SUCCESS : OS_STS_BADARGUMENT, m_config->Set(section, tag, value));
        EXPECT_STREQ(exists ? value : "", m_config->Get(section, tag));
    }
}

TEST_F(Configuration, ReadsValuesByNumberAndByName)
{
    EXPECT_STREQ("511", m_config->Get("DSIDENTITY", "forcefilecreationmask"));
    EXPECT_STREQ("", m_config->Get("dsIdentity", "NoSuchKey"));
    EXPECT_STREQ("Morva", m_config->Get(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT));

    // If both the library and the caller have defined a key, the key of the caller is used.
    Set(1001, 1002, "mine");
    EXPECT_STREQ("mine", m_config->Get("dsIdentity", "Debug"));

    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_MONITOR_MASK, "0x10");
    EXPECT_EQ(16, COsCfg::GetLong(OS_CFGTAG_FORCE_MONITOR_MASK, 7));
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_MONITOR_MASK, "");
    EXPECT_EQ(7, COsCfg::GetLong(OS_CFGTAG_FORCE_MONITOR_MASK, 7));
}

// Tests how a constants file is read. Spaces are ignored only if they are directly before a value.
// If both the library and the caller have defined a key, the value in the file is set for both. The
// destructor of COsCfg restores the original values in the caller's array.
TEST_F(Configuration, ReadsConstantsFiles)
{
    TemporaryRoot::Write(m_config->Get("dsIdentity", "CONST.INI.SHARED"), "ForceTiffVersion=1\r\n"
                                                                          "[dsIdentity]\r\n"
                                                                          ";ForceTiffVersion=2\r\n"
                                                                          " ForceTiffVersion=3\r\n"
                                                                          "ForceTiffVersion\r\n"
                                                                          "debug= \t 4 \n"
                                                                          "ForceProductName=a=b\n"
                                                                          "\n"
                                                                          "[SupportedSizes]\n"
                                                                          "N0=first\n"
                                                                          "N0=last\n"
                                                                          "[Unknown]\n"
                                                                          "ForceProductName=lost\n"
                                                                          "[Images]\n"
                                                                          "ForceUnits=none");
    s_values[1 * 3 + 2] = "default";
    m_config->Load();
    EXPECT_STREQ("7", m_config->Get("dsIdentity", "ForceTiffVersion"));
    EXPECT_STREQ("4 ", m_config->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG));
    EXPECT_STREQ("4 ", m_config->Get(1001, 1002));
    EXPECT_STREQ("a=b", m_config->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PRODUCT_NAME));
    EXPECT_STREQ("last", m_config->Get(OS_CFGSECTION_SUPPORTEDSIZES, OS_CFGTAG_N0));
    EXPECT_STREQ("none", m_config->Get(1002, 1001));

    m_config.reset();
    EXPECT_STREQ("default", s_values[1 * 3 + 2]);
    EXPECT_EQ(nullptr, s_values[2 * 3 + 1]);
}

// Prints the program that the file const.ini names for the user a_args[1]. a_args[0] is the INI
// file that specifies the folders of the test. With a third argument, the user first changes
// const.ini.
SECOND_PROCESS(ProgramUser)
{
    setenv("TAV_OVERRIDEINI", a_args[0].c_str(), 1);
    const bool isUser = setuid(static_cast<uid_t>(std::stoul(a_args[1]))) == 0;
    COsCfg config("tav", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, nullptr);
    if (a_args.size() > 2) {
        EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniSet("dsIdentity", "Debug", "0"));
        EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniFlush());
    }
    config.Load();
    std::puts(isUser ? COsCfg::GetText(OS_CFGTAG_FORCE_GUI) : "?");
    return 0;
}

TEST_F(Configuration, IgnoresProgramsOfOtherUsers)
{
    const std::string file = m_config->Get("dsIdentity", "CONST.INI.SHARED");
    m_tree.SetFolderPermissions(file, 0755);
    const auto read = [&](uid_t a_owner, const char* a_program) {
        TemporaryRoot::Write(file, std::string("[dsIdentity]\nForceGUI=") + a_program + "\n");
        EXPECT_EQ(0, chown(file.c_str(), a_owner, a_owner));
        return SecondProcess("ProgramUser", {m_tree.Path("override.ini"), "2"}).ReadLine();
    };
    EXPECT_EQ("/bin/his", read(2, "/bin/his"));
    EXPECT_EQ("/bin/roots", read(0, "/bin/roots"));
    EXPECT_EQ("", read(3, "/bin/other"));
    EXPECT_EQ("None", read(3, "None")) << "this only turns off the window";

    // If the user changes the file, it becomes his own, but the program is still the other user's.
    // Because of the password, the file keeps its permissions.
    m_tree.SetFolderPermissions(file, 0777);
    TemporaryRoot::Write(file, "[dsIdentity]\nForceGUI=/bin/other\nPfxPassword=x\n");
    EXPECT_EQ(0, chown(file.c_str(), 3, 0));
    chmod(file.c_str(), 0640);
    EXPECT_EQ(
        "", SecondProcess("ProgramUser", {m_tree.Path("override.ini"), "2", "change"}).ReadLine());
    EXPECT_EQ(0640u, TemporaryRoot::GetPermissions(file));
}

// If other users can change the file or move another file to its place, they must not be able to
// take over this process with it.
TEST_F(Configuration, IgnoresDangerousKeysInFilesThatOthersCanReplace)
{
    const std::string file = m_config->Get("dsIdentity", "CONST.INI.SHARED");
    TemporaryRoot::Write(file, "[dsIdentity]\nForceGUI=/bin/other\nForceLibcurl=/lib/other.so\n"
                               "ForceGuiSockets=5\nForceProgramName=vuscannerservice\n"
                               "DebugDisplayLength=99\nForcePortGui=wX;rY\nForcePortTwain=wX;rY\n"
                               "ForceUsbEventDump=1\nForceTiffVersion=6\n");
    const struct {
        mode_t file;
        mode_t folder;
        unsigned parents; // permissions of the folders above
        bool isIgnored;
    } cases[] = {{0666, 0755, 0755, true}, {0644, 0777, 0755, true},   {0644, 01777, 0755, true},
                 {0644, 0755, 0777, true}, {0644, 0755, 01777, false}, {0644, 0755, 0755, false}};
    for (const auto& [mode, folder, parents, isIgnored] : cases) {
        m_tree.SetFolderPermissions(file, parents);
        chmod(std::filesystem::path(file).parent_path().c_str(), folder);
        chmod(file.c_str(), mode);
        m_config->Load();
        EXPECT_STREQ("6", COsCfg::GetText(OS_CFGTAG_FORCE_TIFF_VERSION));
        EXPECT_STREQ(isIgnored ? "" : "/bin/other", COsCfg::GetText(OS_CFGTAG_FORCE_GUI));
        EXPECT_STREQ(isIgnored ? "" : "/lib/other.so", COsCfg::GetText(OS_CFGTAG_FORCE_LIBCURL));
        EXPECT_STREQ(isIgnored ? "0" : "5", COsCfg::GetText(OS_CFGTAG_FORCE_GUI_SOCKETS));
        for (const EOSCFGTAG port : {OS_CFGTAG_FORCE_PORT_GUI, OS_CFGTAG_FORCE_PORT_TWAIN}) {
            EXPECT_STREQ(isIgnored ? "0" : "wX;rY", COsCfg::GetText(port));
        }
        EXPECT_EQ(!isIgnored, OsIsRunningInScannerService());
        EXPECT_STREQ(isIgnored ? "512" : "99", COsCfg::GetText(OS_CFGTAG_DEBUG_DISPLAY_LENGTH));
        EXPECT_STREQ(isIgnored ? "0" : "1", COsCfg::GetText(OS_CFGTAG_FORCE_USB_EVENT_DUMP));
    }
}

TEST_F(Configuration, TakesItsVersionFromAConstantsFile)
{
    EXPECT_STREQ("3.2", m_config->GetVersion()); // version of the library
    TemporaryRoot::Write(m_config->Get("dsIdentity", "CONST.INI.SHARED"),
                         "[dsIdentity]\nVersion.MinorNum=09\n");
    m_config->Load();
    EXPECT_STREQ("0.9", m_config->GetVersion());
}

// If the start arguments are invalid, the configuration has no folders, but the keys of a caller
// still work.
TEST_F(Configuration, AcceptsACallersTableWithoutFolders)
{
    COsCfg config("tav", OS_CFGENTITY_UNDEFINED, nullptr, nullptr, false, nullptr);
    config.AddCallerTable(m_table);
    EXPECT_EQ(OS_STS_SUCCESS, config.Set(1001, 1001, "mine"));
    EXPECT_STREQ("mine", config.Get("dsIdentity", "ForceUnits"));
}

TEST_F(Configuration, DumpsNoPasswords)
{
    setenv("TAV_OSCFGDIR", m_tree.RootPath().c_str(), 1);
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_PDFRASTER_PFX_PASSWORD00, "secret");
    Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_PDFRASTER_PFX_FILE00, "file");
    m_config->Dump("test");
    const std::string dump = TemporaryRoot::Read(m_tree.Path("tavoscfg_test.txt"));
    EXPECT_THAT(dump, testing::HasSubstr("PdfrasterPfxFile00=<file>"));
    EXPECT_THAT(dump, testing::HasSubstr("PdfrasterPfxPassword00=<"));
    EXPECT_THAT(dump, testing::Not(testing::HasSubstr("secret")));
}

TEST(NoConfiguration, ReturnsTheDefault)
{
    EXPECT_STREQ("", COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
    EXPECT_EQ(511, COsCfg::GetLong(OS_CFGTAG_FORCE_FILE_CREATION_MASK, 511));
}

} // namespace
