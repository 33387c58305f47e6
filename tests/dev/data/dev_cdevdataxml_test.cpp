// Tests of DataEntry, through which front ends manage the data of scanners. The driver doesn't have
// to be open for this.

#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>
#include <thread>

#include "drv/driverentry.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "tests/support/damage.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"
#include "tests/support/xml_values.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace fs = std::filesystem;

class DataTasks : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(ExecuteCommands("<interfaceopen/>"), "success"); }
    void TearDown() override { ExecuteCommands("<interfaceclose/>"); }

    // Sends commands to DataEntry, and returns the status of the reply.
    std::string ExecuteCommands(const std::string& a_commands)
    {
        m_reply = DataEntry(("<task id='7'>" + a_commands + "</task>").c_str());
        return OsXmlReadElement(m_reply, "status");
    }
    std::string operator[](const char* a_element) const
    {
        return OsXmlReadElement(m_reply, a_element);
    }
    std::string ReadSettingsFile(const std::string& a_program) const
    {
        return TemporaryRoot::Read(GetSettingsPath(a_program));
    }
    std::string GetSettingsPath(const std::string& a_program) const
    {
        return m_driver.Tree().Path("var/morva/" + a_program + "/const.ini");
    }

    // Returns the programs that write debug logs, and the logging level. The last string is "true"
    // if the settings of the programs differ.
    std::vector<std::string> Debug()
    {
        EXPECT_EQ(ExecuteCommands("<debugget/>"), "success");
        std::vector<std::string> debug = GetXmlValues(m_reply, "value");
        debug.push_back((*this)["logginglevel"]);
        debug.push_back((*this)["mismatch"]);
        return debug;
    }

    RunningDriver m_driver; // opened only by some of the tests
    std::string m_reply;
};

// ---- Tasks

TEST_F(DataTasks, ExecuteOnlyTheFirstCommand)
{
    EXPECT_EQ(ExecuteCommands("<debuginquiry/><debugset><logginglevel>3</logginglevel></debugset>"),
              "success");
    EXPECT_THAT(GetXmlValues((*this)["enumitemlist"], "value"),
                ElementsAre("twain", "wia", "isis", "driver", "connection"));
    EXPECT_THAT(m_reply, HasSubstr("reply='00000000000000000007'"));
    EXPECT_EQ(ReadSettingsFile("tav100/twain"), "") << "the second one isn't done";
    EXPECT_EQ(ExecuteCommands("<set><username>somebody</username></set>"), "");
    EXPECT_EQ(m_reply, "");
    EXPECT_EQ(ExecuteCommands("<set><username/></set><debugget/><forceset/>"), "success")
        << "but for these";
    EXPECT_EQ(ExecuteCommands("<interfaceopen/><debugget/>"), "success");
    EXPECT_EQ(ExecuteCommands("<debugget/>"), "fail") << "that has ended the session";
}

// Returns a task that combines existing commands, elements and values at random.
static std::string CreateRandomTask(std::minstd_rand& a_random)
{
    using Words = std::vector<std::string>;
    static const Words commands = {
        "interfaceopen", "export",       "import",   "setaccumulators", "manageget",
        "manageclear",   "debuginquiry", "debugget", "debugset",        "forceset",
    };
    static const Words ids = {
        "devicelist", "profilelist", "qnlogprogress", "historytoxml", "historyforserialnumber",
        "other",
    };
    static const Words elements = {
        "action",       "filename",   "text",         "serialnumber",  "timedate",
        "username",     "debug",      "logging",      "force",         "debugtypes",
        "value",        "dll",        "section",      "tag",           "source",
        "destination",  "modeldir",   "callername",   "logginglevel",  "modelspecific",
        "skipcreation", "saveimages", "accumulators", "paperjamcount",
    };
    static const Words values = {
        "",
        "true",
        "on",
        "driver",
        "1",
        "-1",
        "twain",
        "A1",
        "a/b",
        "..",
        "*",
        "status",
        "none",
        "99999999999999999999",
        "-",
        "cancel",
        "2020/01/01 00:00:00",
    };
    const auto pick = [&](const Words& a_words) { return a_words[a_random() % a_words.size()]; };
    const auto make = [](const std::string& a_name, const std::string& a_content) {
        return "<" + a_name + ">" + a_content + "</" + a_name + ">";
    };
    const std::function<std::string(unsigned)> content = [&](unsigned a_depth) {
        std::string text;
        for (unsigned count = a_random() % (3 + 5 * a_depth); count > 0; --count) {
            const bool isDeep = a_depth > 0 && a_random() % 4 == 0;
            text += make(pick(elements), isDeep ? content(a_depth - 1) : pick(values));
        }
        return text;
    };
    return make(pick(commands), make("id", pick(ids)) + content(3));
}

TEST_F(DataTasks, AlwaysReturnAStatus)
{
    ASSERT_EQ(m_driver.Open().Status(), "success"); // so that the OS services keep running
    const fs::path before = fs::current_path();
    fs::current_path(m_driver.Tree().Path("tmp")); // because some values are used as file names
    std::minstd_rand random(20);
    for (int i = 0; i < 300; ++i) {
        std::string task = CreateRandomTask(random);
        if (i % 4 == 0) {
            task = DamageText(task, random);
        }
        EXPECT_THAT(ExecuteCommands(task), Not(IsEmpty())) << i << ": " << task;
        ExecuteCommands("<interfaceopen/>"); // opens DataEntry again if the task has closed it
    }
    fs::current_path(before);
}

// ---- Switches

TEST_F(DataTasks, SetTheLogLevelOfEachProgram)
{
    EXPECT_THAT(Debug(), ElementsAre("0", "false"));
    for (const std::string type : {"twain", "wia", "isis", "driver", "connection"}) {
        EXPECT_EQ(ExecuteCommands("<debugset><debugtypes><value>" + type +
                                  "</value></debugtypes><logginglevel>3</logginglevel>"
                                  "<imagestoapp>on</imagestoapp></debugset>"),
                  "success");
        EXPECT_THAT(Debug(), ElementsAre(type, "3", "false"));
        EXPECT_EQ((*this)["imagestoapp"], "true");
        EXPECT_EQ((*this)["imagesfromscanner"], "false");
        const bool isOn = type == "driver";
        EXPECT_THAT(ReadSettingsFile("tav100/driver"), HasSubstr(isOn ? "Debug=3" : "Debug=0"));
        EXPECT_THAT(ReadSettingsFile("tav100/driver"),
                    HasSubstr(isOn ? "appsave=true" : "appsave=false"));
    }
    EXPECT_EQ(ExecuteCommands(
                  "<debugset><debugtypes><value>WIA</value><value>connection</value></debugtypes>"
                  "<logginglevel>4294967295</logginglevel></debugset>"),
              "success");
    EXPECT_THAT(Debug(), ElementsAre("wia", "connection", "4294967295", "false"));

    EXPECT_EQ(ExecuteCommands("<debugset><debugtypes><value>all</value></debugtypes></debugset>"),
              "fail");
    EXPECT_THAT(Debug(), ElementsAre("wia", "connection", "4294967295", "false"));
    EXPECT_EQ(ExecuteCommands("<debugset/>"), "success");
    EXPECT_THAT(Debug(), ElementsAre("0", "false"));
}

TEST_F(DataTasks, ReportDifferentLogLevels)
{
    const auto write = [&](const char* a_program, const char* a_level) {
        TemporaryRoot::Write(GetSettingsPath(a_program),
                             std::string("[dsidentity]\nDebug=") + a_level + "\n");
    };
    write("tav100/twain", "3");
    EXPECT_THAT(Debug(), ElementsAre("twain", "3", "false"));
    write("tav100/isis", "20");
    EXPECT_THAT(Debug(), ElementsAre("twain", "3", "true"));
    write("tav100/isis", "0");
    write("tav100/driver", "3");
    EXPECT_THAT(Debug(), ElementsAre("twain", "3", "true")) << "without the library beside it";
    write("tav100/lunefold", "3");
    EXPECT_THAT(Debug(), ElementsAre("twain", "driver", "3", "false"));
}

TEST_F(DataTasks, SetAnyKeyOfAProgram)
{
    const std::string key = "<section>one</section><tag>key</tag>";
    EXPECT_EQ(ExecuteCommands("<forceset><dll>twain</dll><modelspecific>true</modelspecific>" +
                              key + "<text>a</text></forceset>"),
              "success");
    EXPECT_THAT(ReadSettingsFile("tav100/twain"), HasSubstr("[one]\nkey=a"));
    EXPECT_EQ(ExecuteCommands("<forceset><dll>twain</dll><modelspecific>true</modelspecific>" +
                              key + "</forceset>"),
              "success");
    EXPECT_THAT(ReadSettingsFile("tav100/twain"), Not(HasSubstr("key")));
    for (const std::string odd : {"..", "../../x", "/tmp"}) {
        EXPECT_EQ(ExecuteCommands("<forceset><dll>" + odd + "</dll>" + key + "</forceset>"),
                  "fail");
    }
    EXPECT_EQ(ExecuteCommands(
                  "<set><username>nobody of that name</username></set><forceset><dll>twain</dll>" +
                  key + "</forceset>"),
              "fail");

    std::string keys;
    for (int i = 1; i <= 9; ++i) {
        keys += "<force><dll>tool</dll><section>s</section></force><force><dll>tool</dll>"
                "<section>s</section><tag>k" +
                std::to_string(i) + "</tag><text>1</text></force>";
    }
    EXPECT_EQ(ExecuteCommands("<interfaceopen><debug><logginglevel>3</logginglevel>" + keys +
                              "</debug></interfaceopen>"),
              "success");
    EXPECT_THAT(ReadSettingsFile("tool/tool"), HasSubstr("k8=1"));
    EXPECT_THAT(ReadSettingsFile("tool/tool"), Not(HasSubstr("k9")));
    EXPECT_THAT(ReadSettingsFile("tav100/driver"), HasSubstr("Debug=0")) << "<logging> isn't on";
}

TEST_F(DataTasks, TurnIsisLogsOnAndOffIfInstalled)
{
    const std::string root = m_driver.Tree().Path("windows");
    setenv("APPDATA", root.c_str(), 1);
    setenv("PROGRAMDATA", root.c_str(), 1);
    const std::string set =
        "<debugset><debugtypes><value>isis</value></debugtypes><logginglevel>1</logginglevel>"
        "<imagestoapp>true</imagestoapp></debugset>";
    EXPECT_EQ(ExecuteCommands(set), "success");
    EXPECT_FALSE(fs::exists(root)) << "it isn't installed";

    const std::string toolkit = root + "/ISIS Drivers/setscan.ini";
    const std::string before = "[Scanner]\nOther=1\n";
    TemporaryRoot::Write(toolkit, before);
    EXPECT_THAT(Debug(), ElementsAre("1", "true"));
    EXPECT_EQ(ExecuteCommands(set), "success");
    EXPECT_THAT(Debug(), ElementsAre("isis", "1", "false"));
    EXPECT_THAT(TemporaryRoot::Read(toolkit), HasSubstr("SDKDebug=-1"));

    const std::string driver = root + "/ISIS Drivers/morva/configsettings.xml";
    const std::string other = "<settings driver=\"other\">\n<logging>true</logging></settings>";
    TemporaryRoot::Write(driver, "<config>\n" + other + "\n</config>\n");
    EXPECT_THAT(Debug(), ElementsAre("1", "true"));
    // The first <debugset> adds the elements to the file, the second one changes them.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(ExecuteCommands(set), "success");
        EXPECT_THAT(Debug(), ElementsAre("isis", "1", "false"));
    }
    const std::string text = TemporaryRoot::Read(driver);
    EXPECT_THAT(text, HasSubstr(other));
    EXPECT_THAT(GetXmlValues(text, "logmagetoapp"), ElementsAre("true"));
    EXPECT_EQ(ExecuteCommands("<debugset/>"), "success");
    EXPECT_THAT(GetXmlValues(TemporaryRoot::Read(driver), "logging"), ElementsAre("true", "false"));
    EXPECT_EQ(TemporaryRoot::Read(toolkit), before);
}

TEST(DataUser, IsTheLastUserUnlessTheTaskNamesAnother)
{
    setenv("TAV_USEUSERSFOLDER", "1", 1);
    const RunningDriver driver;
    TemporaryRoot::Write(driver.Tree().Path("var/morva/common/lastuser.txt"), "nobody of it\n");
    EXPECT_THAT(DataEntry("<task><interfaceopen/></task>"), HasSubstr("success"));
    EXPECT_THAT(DataEntry("<task><debugget/></task>"), HasSubstr("fail")) << "who is that?";
    EXPECT_THAT(DataEntry("<task><interfaceopen><username>root</username></interfaceopen></task>"),
                HasSubstr("success"));
    EXPECT_THAT(DataEntry("<task><debugget/></task>"), HasSubstr("success"));
    EXPECT_THAT(DataEntry("<task><interfaceclose/></task>"), HasSubstr("success"));
}

// ---- Files

TEST_F(DataTasks, ExportProfilesAndLogsWithoutADriver)
{
    const std::string file = m_driver.Tree().Path("profiles");
    const std::string profiles = "<id>profilelist</id><filename>" + file + "</filename>";
    EXPECT_EQ(ExecuteCommands("<export><id>profilelist</id></export>"), "fail") << "where?";
    EXPECT_EQ(ExecuteCommands("<export>" + profiles + "</export>"), "success");
    EXPECT_TRUE(fs::exists(file));
    EXPECT_EQ(ExecuteCommands("<import>" + profiles + "</import>"), "success");
    EXPECT_EQ(ExecuteCommands("<import><id>qnlog</id><filename>" + file + "</filename></import>"),
              "fail");

    EXPECT_EQ(ExecuteCommands("<export><id>devicelist</id></export>"), "success");
    EXPECT_THAT(TemporaryRoot::Read((*this)["filename"]), HasSubstr("<devicelist>"));

    EXPECT_EQ(m_driver.Open().Status(), "fail") << "a process has one database";
    EXPECT_EQ(ExecuteCommands("<export><id>qnlog</id><text>It hums.</text></export>"), "success");
    EXPECT_EQ((*this)["size"], std::to_string(fs::file_size((*this)["filename"])));
    EXPECT_THAT((*this)["filename"], HasSubstr("/tmp/exp"));
    EXPECT_THAT(TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_TAV_LOG)),
                AllOf(HasSubstr("Unable to get log"), Not(HasSubstr("a_lDocumentLength")),
                      Not(HasSubstr("cfg>>> getstr"))))
        << "there is no scanner to ask, which is no fault of ours";
    const std::string first = (*this)["filename"];
    EXPECT_EQ(ExecuteCommands("<export><id>qnlog</id></export>"), "success");
    const std::string folder = m_driver.Tree().Path("unpacked");
    ASSERT_EQ(
        COsFile::Unpackage(folder.c_str(), (*this)["filename"].c_str(), false, nullptr, false),
        OS_STS_SUCCESS);
    bool isWhole = false;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        isWhole |= entry.path().filename() == "text.log";
        EXPECT_NE(entry.path().filename(), fs::path(first).filename())
            << "each package would hold all earlier ones";
    }
    EXPECT_TRUE(isWhole);

    EXPECT_EQ(ExecuteCommands("<export><id>qnlogprogress</id><action>begin</action></export>"),
              "success");
    EXPECT_TRUE(WaitUntil([&] {
        ExecuteCommands("<export><id>qnlogprogress</id><action>status</action></export>");
        return !(*this)["reportdatafile"].empty();
    }));
}

TEST_F(DataTasks, WorkWhileTheDriverIsOpen)
{
    ASSERT_EQ(m_driver.Open().Status(), "success");
    const std::string file = m_driver.Tree().Path("profiles");
    EXPECT_EQ(
        ExecuteCommands("<export><id>profilelist</id><filename>" + file + "</filename></export>"),
        "success");
    EXPECT_EQ(ExecuteCommands("<export><id>qnlogprogress</id><action>begin</action></export>"),
              "success");
    EXPECT_EQ(m_driver.SendCommands("<export><id>qnlogprogress</id><action>begin</action></export>")
                  .Status(),
              "busy");
    EXPECT_EQ(m_driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_EQ(
        ExecuteCommands("<export><id>profilelist</id><filename>" + file + "</filename></export>"),
        "success");
}

TEST_F(DataTasks, AreStoppedWhenTheDriverIsClosed)
{
    ASSERT_EQ(m_driver.Open().Status(), "success");
    m_driver.ControlSimulator("on getlog delay 200");
    std::string status;
    std::thread support([&] { status = ExecuteCommands("<export><id>qnlog</id></export>"); });
    EXPECT_TRUE(WaitUntil([&] { return m_driver.Log().find("getlog") != std::string::npos; }));
    EXPECT_EQ(m_driver.SendCommands("<interfaceclose/>").Status(), "success");
    support.join();
    EXPECT_EQ(status, "fail") << "half of the logs are missing";
}
