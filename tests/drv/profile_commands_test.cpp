// Tests of the commands for profiles, as front ends use them.

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/document/os_xmlelement.h"
#include "tests/support/disk_faults.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class ProfileCommands : public testing::Test {
protected:
    ProfileCommands() { EXPECT_EQ(driver.Open().Status(), "success"); }

    DriverReply Create(const std::string& a_name)
    {
        return driver.SendCommands("<create><id>profile</id><profileitem><text><![CDATA[" + a_name +
                                   "]]></text></profileitem></create>");
    }
    DriverReply SelectProfile(const std::string& a_name)
    {
        return driver.SendCommands("<set><id>profile</id><profileitem><value>" + a_name +
                                   "</value></profileitem></set>");
    }
    std::string GetContrast() { return driver.Get("contrast").GetSettingValue(); }

    RunningDriver driver;
};

} // namespace

TEST_F(ProfileCommands, CreateSelectRenameAndDeleteProfiles)
{
    const std::string before = GetContrast();
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    EXPECT_THAT(driver.Get("profile").text, HasSubstr("<profilestate>modified</profilestate>"));
    EXPECT_EQ(Create("Invoices <both sides>").Status(), "success");
    EXPECT_EQ(
        driver
            .SendCommands("<create><id>profile</id><profileitem><text>a]]>b</text></profileitem>"
                          "</create>")
            .Status(),
        "badvalue");
    EXPECT_THAT(driver.Get("profilelist").text, HasSubstr("<![CDATA[Invoices <both sides>]]>"));

    const DriverReply reply = SelectProfile("Default");
    EXPECT_EQ(reply.Status(), "success");
    EXPECT_THAT(reply.text, HasSubstr("<reportprofilelist>"));
    EXPECT_THAT(reply.text, HasSubstr("<id>contrast</id>")) << "the front end shows it";
    EXPECT_EQ(GetContrast(), before);
    EXPECT_EQ(SelectProfile("nonsense").Status(), "fail");
    EXPECT_EQ(SelectProfile("<![CDATA[Invoices <both sides>]]>").Status(), "success");
    EXPECT_EQ(GetContrast(), "7");

    EXPECT_EQ(
        driver
            .SendCommands("<rename><id>profile</id><profileitem><text>Bills</text></profileitem>"
                          "</rename>")
            .Status(),
        "success");
    EXPECT_EQ(driver.SendCommands("<rename><id>window</id></rename>").Status(), "fail");
    EXPECT_THAT(driver.SendCommands("<sessionend/>").text, HasSubstr("<![CDATA[Bills]]>"));
    EXPECT_EQ(driver
                  .SendCommands("<sessionbegin><profileitem><value>Bills</value></profileitem>"
                                "</sessionbegin>")
                  .Status(),
              "success");
    EXPECT_EQ(GetContrast(), "7");
    driver.SendCommands("<sessionend/>");
    ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    EXPECT_EQ(GetContrast(), before) << "that was the last caller's wish";
    EXPECT_EQ(SelectProfile("Bills").Status(), "success");
    EXPECT_EQ(
        driver.SendCommands("<destroy><id>profile</id><text>Default</text></destroy>").Status(),
        "success");
    EXPECT_THAT(driver.Get("profilelist").text, Not(HasSubstr("Bills")));
    EXPECT_EQ(GetContrast(), before);
}

TEST_F(ProfileCommands, CountResetTextsAndListsAsUnsavedChanges)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    ASSERT_EQ(driver.Set("stamptext", "on").Status(), "success");
    ASSERT_EQ(driver.Set("stamptextmessage1", "paid").Status(), "success");
    ASSERT_EQ(driver.Set("snaptosizeenabled", "true").Status(), "success");
    ASSERT_EQ(driver
                  .SendCommands("<set><id>snaptosize</id><valuecurrent>a4</valuecurrent><enum>"
                                "<value>a4</value></enum></set>")
                  .Status(),
              "success");
    ASSERT_EQ(Create("Bills").Status(), "success");
    for (const char* const id : {"stamptextmessage1", "snaptosize"}) {
        const std::string saved = driver.Get(id).GetSettingValue();
        EXPECT_EQ(driver.SendCommands("<reset><id>" + std::string(id) + "</id></reset>").Status(),
                  "success");
        EXPECT_NE(driver.Get(id).GetSettingValue(), saved);
        EXPECT_THAT(driver.Get("profile").text, HasSubstr("<profilestate>modified</profilestate>"));
        EXPECT_EQ(SelectProfile("Bills").Status(), "success");
        EXPECT_EQ(driver.Get(id).GetSettingValue(), saved);
    }
}

TEST_F(ProfileCommands, ExportAndApplyDataFiles)
{
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    const DriverReply file = driver.Get("profileall");
    ASSERT_EQ(driver.Set("contrast", "9").Status(), "success");
    const std::string datafile = "<set><id>profileall</id><datafile><filename>" + file["filename"] +
                                 "</filename><datasize>" + file["datasize"] +
                                 "</datasize><dataoffset>0</dataoffset></datafile></set>";
    EXPECT_EQ(driver.SendCommands(datafile).Status(), "success");
    EXPECT_EQ(GetContrast(), "7");

    // If one of the commands in <setmany> fails, none of them changes anything.
    ASSERT_EQ(driver.Set("contrast", "9").Status(), "success");
    EXPECT_EQ(
        driver
            .SendCommands("<setmany>" + datafile +
                          "<set><id>contrast</id><valuecurrent>nonsense</valuecurrent></set>"
                          "<set><id>nonsense</id><valuecurrent>1</valuecurrent></set></setmany>")
            .Status(),
        "badvalue");
    EXPECT_EQ(GetContrast(), "9");
}

TEST_F(ProfileCommands, ExportAndImportProfiles)
{
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    ASSERT_EQ(Create("Invoices").Status(), "success");
    const std::string package =
        "<id>profilelist</id><filename>" + driver.Tree().Path("all") + "</filename>";
    EXPECT_EQ(driver.SendCommands("<export>" + package + "</export>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<destroy><id>profile</id></destroy>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<import>" + package + "</import>").Status(), "success");
    EXPECT_EQ(SelectProfile("Invoices").Status(), "success");
    EXPECT_EQ(GetContrast(), "7");
    EXPECT_EQ(driver.SendCommands("<export><id>nonsense</id></export>").Status(), "fail");

    EXPECT_EQ(driver.SendCommands("<destroy><id>profile</id></destroy>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<destroy><id>profile</id></destroy>").Status(), "success");
    EXPECT_EQ(driver.Get("profilelist")["profileitem"], "");
    EXPECT_EQ(driver
                  .SendCommands(
                      "<reset><id>profilelist</id><sharedsettings>true</sharedsettings></reset>")
                  .Status(),
              "success");
    EXPECT_THAT(driver.Get("profilelist").text, HasSubstr("Default Settings"));
}

// If the folder of the profiles can't be read, for example because it belongs to another user, the
// export must fail. It must not create an empty package, because importing such a package would
// delete all profiles.
TEST_F(ProfileCommands, FailIfTheFolderCannotBeRead)
{
    const std::filesystem::path home = driver.Tree().Path("var/morva/tav100");
    const std::string package = driver.Tree().Path("all");
    ASSERT_EQ(Create("Bills").Status(), "success");
    DropCapabilities();
    std::filesystem::permissions(home, std::filesystem::perms::none);
    EXPECT_EQ(driver
                  .SendCommands("<export><id>profilelist</id><filename>" + package +
                                "</filename></export>")
                  .Status(),
              "fail");
    EXPECT_EQ(driver.SendCommands("<destroy><id>profile</id></destroy>").Status(), "fail");
    std::filesystem::permissions(home, std::filesystem::perms::all);
}
