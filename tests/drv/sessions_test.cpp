// Tests that a session or a refused command doesn't affect later sessions and commands.

#include <cerrno>
#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include "drv/driverentry.h"
#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"
#include "os/start/os_coscfgroots.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"

using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAreArray;

// Returns the driver's own log.
static std::string ReadDriverLog(const RunningDriver& a_driver)
{
    return TemporaryRoot::Read(
        a_driver.Tree().Path("var/morva/tav100/isis/log/driver/driver_tav100.log"));
}

static std::string CreateWindowListCommand(const std::string& a_first, const std::string& a_second)
{
    return "<set><id>windowenabledlist</id><list><value>" + a_first + "</value><value>" + a_second +
           "</value></list></set>";
}

TEST(Sessions, SettingsApplyToTheCamerasThatAreOn)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(
        driver.SendCommands(CreateWindowListCommand("frontcolor_00", "rearcolor_00")).Status(),
        "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "frontcolor_00");
    EXPECT_EQ(driver.Set("compressionmode", "jpeg").Status(), "success");
    EXPECT_EQ(driver.Set("imagecroppingmode", "fixed").Status(), "success");
    EXPECT_EQ(driver
                  .SendCommands(
                      "<set><id>imagecroppingregion</id><region><imageoffsetx>0</imageoffsetx>"
                      "<imageoffsety>0</imageoffsety><imagewidth>4800</imagewidth>"
                      "<imageheight>3600</imageheight><imageskewangle>0</imageskewangle></region>"
                      "</set>")
                  .Status(),
              "success");
    const std::vector<DriverReply> replies = driver.RunScan();
    ASSERT_EQ(replies.size(), 3u);
    for (const DriverReply& image : {replies[0], replies[1]}) {
        EXPECT_EQ(image["compressionmode"], "jpeg");
        EXPECT_EQ(image["imagewidth"] + " x " + image["imageheight"], "4800 x 3600");
    }
    EXPECT_EQ(
        driver.SendCommands(CreateWindowListCommand("frontbitonal_00", "rearbitonal_00")).Status(),
        "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "frontbitonal_00");
}

TEST(Sessions, RestrictionsOfFrontEndsEndWithTheSession)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    const std::string constrained =
        "<setsupport><enum><id>imageresolutionx</id><action>constrain</action>"
        "<value>200_dpi</value></enum></setsupport>";
    ASSERT_EQ(driver
                  .SendCommands("<sessionbegin><compressionallowed>false</compressionallowed>" +
                                constrained + "</sessionbegin>")
                  .Status(),
              "success");
    EXPECT_THAT(driver.Get("compressionmode").text, Not(HasSubstr("<value>group4</value>")));
    EXPECT_THAT(driver.Get("imageresolutionx").text, Not(HasSubstr("<value>300_dpi</value>")));
    EXPECT_EQ(driver.Set("imagecount", "1").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");

    const size_t before = driver.Log().size();
    ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    const std::string tasks = driver.Log().substr(before);
    EXPECT_THAT(tasks, Not(HasSubstr("setconfig"))) << "the scanner has its settings with a scan";
    EXPECT_THAT(driver.Get("compressionmode").text, HasSubstr("<value>group4</value>"));
    EXPECT_THAT(driver.Get("imageresolutionx").text, HasSubstr("<value>300_dpi</value>"));
    EXPECT_EQ(driver.Set("compressionmode", "group4").Status(), "success");
    EXPECT_EQ(driver.RunScan().size(), 7u) << "three sheets, and the end";
}

TEST(Sessions, FrontEndsCanRequestHiddenValues)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    ASSERT_EQ(driver
                  .SendCommands("<sessionbegin><setsupport><enum><id>binarizationmode</id>"
                                "<action>support</action><value>stavemarkwithqualitycheck</value>"
                                "<id>inputdocument</id><action>constrain</action>"
                                "<value>onesidedrear</value></enum></setsupport></sessionbegin>")
                  .Status(),
              "success");
    EXPECT_EQ(driver.Set("binarizationmode", "stavemarkwithqualitycheck").Status(), "success");
    EXPECT_EQ(driver.Set("inputdocument", "onesidedfront").Status(), "badvalue");
    EXPECT_EQ(driver.Set("inputdocument", "onesidedrear").Status(), "success");
    EXPECT_EQ(driver.RunScan().size(), 4u) << "the rears of three sheets, and the end";
}

class CallersOf : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(EachModel, CallersOf, testing::Values("tav100", "tav900"));

TEST_P(CallersOf, FrontEndsRestrictOnlySupportedValues)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    const struct {
        std::string setting;
        std::string known;
        std::vector<std::string> during;
        std::vector<std::string> after;
    } cases[] = {
        {"multifeeduddssensitivity",
         "<value>low</value><value>medium</value>",
         {"none"}, // the model has no such sensors
         {"none"}},
        {"binarizationmode",
         "<value>atp</value><value>fixed</value>",
         {"atp", "fixed"},
         {"stavemark", "atp", "fixed", "stavemarkwithqualitycheck", "stavemarkbasic"}},
    };
    const auto& [setting, known, during, after] = cases[GetParam() == std::string("tav900")];
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string action : {"constrain", "support", ""}) {
        const std::string wish = "<setsupport><enum><id>" + setting + "</id><action>" + action +
                                 "</action>" + known + "</enum></setsupport>";
        ASSERT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
        ASSERT_EQ(
            driver.SendCommands("<sessionbegin>" + (action.empty() ? "" : wish) + "</sessionbegin>")
                .Status(),
            "success");
        const std::string reply = driver.Get(setting)["reportenum"];
        std::vector<std::string> offered;
        for (OsXmlElementIterator values(reply, "value"); values.Next();) {
            offered.emplace_back(values.Content());
        }
        EXPECT_THAT(offered, UnorderedElementsAreArray(action == "constrain" ? during : after))
            << action;
    }
}

TEST(Sessions, ReleaseTheScannerAtTheirEnd)
{
    RunningDriver driver({"sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [begin, end] : {
             std::pair{"<scanbegin/>", "<uiend/>"},
             std::pair{"<resourcebegin/>", "<sessionbounce/>"},
             std::pair{"<resourcelock/>", "<sessionbounce/>"},
             std::pair{"<resourcelock/>", "<sessionend/>"},
         }) {
        SCOPED_TRACE(std::string(begin) + end);
        EXPECT_EQ(driver.SendCommands(begin).Status(), "success");
        EXPECT_EQ(driver.SendCommands(end).Status(), "success");
        driver.SendCommands("<sessionbegin/>"); // fails if the session is still open
        driver.ControlSimulator("on resourcelock 1 answer busy");
        EXPECT_EQ(driver.Get("contrast").Status(), "busy") << "another program has it";
        driver.ControlSimulator("sheets 3");
        EXPECT_EQ(driver.RunScan().size(), 7u) << "three sheets, and the end";
        const std::string log = driver.Log();
        EXPECT_THAT(log.substr(log.rfind("locks=")), HasSubstr("locks=0 resourceunlock"));
    }
    driver.ControlSimulator("offline");
    EXPECT_TRUE(WaitUntil([&] { return driver.Get("contrast").Status() == "disconnected"; }));
    EXPECT_EQ(driver.SendCommands("<resourcelock/>").Status(), "disconnected");
}

// ---- Refused commands

TEST(RefusedCommands, ChangeNoSettings)
{
    RunningDriver driver({"sheets 3"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto set = [](const std::string& a_id, const std::string& a_value) {
        return "<set><id>" + a_id + "</id><valuecurrent>" + a_value + "</valuecurrent></set>";
    };
    const char* const ids[] = {"imagecount", "paperondemand", "uiprogress", "uimessage"};
    std::vector<std::string> before;
    for (const char* const id : ids) {
        before.push_back(driver.Get(id).GetSettingValue());
    }
    EXPECT_EQ(driver
                  .SendCommands("<setmany>" + set("imagecount", "1") +
                                set("paperondemand", "true") + set("uiprogress", "true") +
                                set("uimessage", "true") + set("contrast", "9999") + "</setmany>")
                  .Status(),
              "badvalue");
    for (size_t i = 0; i < std::size(ids); ++i) {
        EXPECT_EQ(driver.Get(ids[i]).GetSettingValue(), before[i]) << ids[i];
    }
    EXPECT_EQ(driver.RunScan().size(), 7u) << "three sheets, and the end";

    EXPECT_EQ(driver.SendCommands("<uibegin/>").Status(), "fail") << "there is no window";
    EXPECT_EQ(driver.Set("contrast", "5").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<resourcebegin/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<resourceend/>").Status(), "success");

    driver.ControlSimulator("on resourcelock answer busy");
    EXPECT_EQ(driver.SendCommands("<resourcelock/>").Status(), "fail");
    EXPECT_EQ(driver.Set("contrast", "6").Status(), "busy") << "another program has the scanner";
    EXPECT_EQ(driver.Get("contrast").Status(), "busy");
}

TEST(RefusedCommands, RefuseInvalidNumbers)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    EXPECT_EQ(driver.Set("imagecroppingmode", "fixed").Status(), "success");
    const auto region = [](const std::string& a_x) {
        return "<set><id>imagecroppingregion</id><region><imageoffsetx>" + a_x +
               "</imageoffsetx><imageoffsety>0</imageoffsety><imagewidth>2400</imagewidth>"
               "<imageheight>2400</imageheight><imageskewangle>0</imageskewangle></region></set>";
    };
    const auto range = [](const std::string& a_min) {
        return "<set><id>contrast</id><valuecurrent>7</valuecurrent><range><rangemin>" + a_min +
               "</rangemin><rangemax>50</rangemax><rangestep>1</rangestep></range></set>";
    };
    const auto firmware = [](const std::string& a_size) {
        return "<downloadbegin><datafile><filename>/tmp/f</filename><datasize>" + a_size +
               "</datasize></datafile></downloadbegin>";
    };
    // Some of these numbers would be 7 if they were cut to 32 bits.
    for (const char* const value : {"", "0x5", "seven", "-", "5-3", "5 3", "4294967303",
                                    "-4294967289", "99999999999999999999"}) {
        EXPECT_EQ(driver.Set("contrast", value).Status(), "badvalue") << value;
        EXPECT_EQ(driver.SendCommands(region(value)).Status(), "badvalue") << value;
        EXPECT_EQ(driver.SendCommands(range(value)).Status(), "badvalue") << value;
        EXPECT_EQ(driver.SendCommands(firmware(value)).Status(), "badvalue") << value;
    }
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), "7");
    EXPECT_EQ(driver.SendCommands(region(" 1200.9 ")).Status(), "success");
    EXPECT_EQ(driver.Get("imageoffsetx").GetSettingValue(), "1200");
    EXPECT_EQ(driver.SendCommands(range("+0")).Status(), "success");
    EXPECT_EQ(driver.Set("contrast", "-1").Status(), "badvalue") << "less than that";
    // The list of settings contains only those that can be queried, so "printer" isn't in it.
    const std::string list = driver.Get("idlist").text;
    EXPECT_THAT(list, Not(HasSubstr("<id>printer</id>")));
    EXPECT_EQ(driver.Get("edgefillallsize")["id"], "edgefillallsize");
    EXPECT_EQ(driver.Get("edgefillallsides")["id"], "edgefillallsides");
}

TEST(RefusedCommands, LogTheReason)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string list = "<list><value>frontcolor_00</value></list>";
    const std::string range = "<range><rangemin>0</rangemin><rangemax>1</rangemax>"
                              "<rangestep>1</rangestep></range>";
    const struct {
        std::string set;
        const char* reason;
    } cases[] = {
        {"<id>duplex</id><valuecurrent>off</valuecurrent>", "<duplex>"},
        {"<id>outputimagecount</id><valuecurrent>1</valuecurrent>", "<outputimagecount>"},
        {"<id>papersource</id><valuecurrent>adf</valuecurrent>" + range, "Wrong container"},
        {"<id>papersource</id>" + list, "Unrecognized id papersource"},
    };
    for (const auto& [set, reason] : cases) {
        const size_t before = ReadDriverLog(driver).size();
        EXPECT_EQ(driver.SendCommands("<set>" + set + "</set>").Status(), "fail") << set;
        EXPECT_THAT(ReadDriverLog(driver).substr(before), HasSubstr(reason)) << set;
    }
}

TEST(RefusedCommands, LogWhyTheDeviceLibraryCannotBeLoaded)
{
    RunningDriver driver;
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    const std::string library = driver.Tree().Path("opt/morva/tav100/lib/device.so");
    std::filesystem::remove(driver.Tree().Path("opt")); // only removes a symbolic link
    for (const auto& [content, reason] : {std::pair("", "can't be loaded...<" + library + ">"),
                                          std::pair("rubbish", "<" + library + ": ")}) {
        if (*content != '\0') {
            TemporaryRoot::Write(library, content);
        }
        EXPECT_EQ(driver.Open().Status(), "fail");
        EXPECT_THAT(ReadDriverLog(driver), HasSubstr(reason));
    }
}

// ---- Sides, and events between sessions

TEST(Settings, ApplyToBothSidesUnlessTheSidesDiffer)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    ASSERT_EQ(driver.Get("sidesdifferent").GetSettingValue(), "false");
    const auto contrasts = [&] {
        std::string values;
        for (const char* const window :
             {"frontbitonal_00", "rearbitonal_00", "frontcolor_00", "rearcolor_00"}) {
            driver.Set("windowtag", window);
            values += driver.Get("contrast").GetSettingValue() + " ";
        }
        return values;
    };
    struct Case {
        const char* camera;
        const char* window;
        const char* value;
        const char* expected;
    };
    for (const auto& [camera, window, value, expected] : {
             Case{"rear", "color", "1", "0 0 1 1 "},
             Case{"rear", "all", "2", "2 2 2 2 "},
             Case{"front", "all", "3", "3 3 3 3 "},
             Case{"front", "bitonal", "4", "4 4 3 3 "},
         }) {
        EXPECT_EQ(driver
                      .SendCommands(std::string("<set><id>contrast</id><cameratype>") + camera +
                                    "</cameratype><windowtype>" + window +
                                    "</windowtype><valuecurrent>" + value + "</valuecurrent></set>")
                      .Status(),
                  "success");
        EXPECT_EQ(contrasts(), expected) << camera << " " << window;
    }
}

TEST(Sessions, DeviceChangesAreNotReportedBetweenSessions)
{
    RunningDriver driver;
    const std::string change = driver.Tree().Path("change.xml");
    TemporaryRoot::Write(change, "<device><pnp>added</pnp><model>tav100</model><devicetype>adf"
                                 "</devicetype><devicefilename>x</devicefilename></device>");
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto events = [] {
        return std::string(
            DriverEntry("<task id='1' reply='1'><get><id>eventlist</id></get></task>"));
    };
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    driver.ControlSimulator("pnp " + change + "\nbutton 1");
    std::string seen;
    EXPECT_TRUE(WaitUntil([&] {
        seen += events();
        return seen.find("devicebutton") != seen.npos;
    }));
    EXPECT_THAT(seen, Not(HasSubstr("pnpchange")));
    EXPECT_EQ(driver.SendCommands("<interfaceclose/><sessionend/>").Status(), "success");
}

// The driver starts the process of the imaging component before it knows whether it can open the
// scanner. When the driver is closed, it must end this process, even if it couldn't open the
// scanner.
TEST(Sessions, EndTheProcessOfTheImagingComponent)
{
    const auto hasChild = [] { return waitpid(-1, nullptr, WNOHANG) >= 0 || errno != ECHILD; };
    RunningDriver driver({"on sessionbegin answer fail"}, "");
    EXPECT_TRUE(RunningDriver::KeepServicesRunning());
    EXPECT_EQ(driver.Open().Status(), "fail");
    EXPECT_TRUE(hasChild()); // still running, because the next session may succeed
    EXPECT_EQ(driver.SendCommands("<interfaceclose/>").Status(), "success");
    EXPECT_FALSE(hasChild());
    void* const device =
        dlopen(driver.Tree().Path("opt/morva/tav100/lib/device.so").c_str(), RTLD_LAZY);
    driver.ControlSimulator(
        "on interfaceopen answer fail"); // possible only while the library is loaded
    EXPECT_EQ(driver.Open().Status(), "fail");
    dlclose(device);
    EXPECT_FALSE(hasChild());
}

// A front end can keep the driver open while the driver is updated. The running code then still
// needs the tables of its own version. Otherwise, a limit for the number of images would also apply
// to the next session, and pages would be missing.
TEST(Sessions, BeginWithDefaultsAfterAnUpdateOfTheDriver)
{
    namespace fs = std::filesystem;
    const TemporaryRoot tree;
    const fs::path folder = tree.Path("opt/morva/tav100/lib");
    fs::create_directories(folder);
    for (const char* name : {"scancore.so", "device.so"}) {
        fs::copy(fs::path(OsGetOwnLibraryPath()).replace_filename(name), folder);
    }
    const std::string library = folder / "scancore.so";
    void* const module = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
    const auto entry = reinterpret_cast<decltype(&DriverEntry)>(dlsym(module, "DriverEntry"));
    // Sends the commands, and returns the limit for the number of images.
    const auto getLimitAfter = [entry](const std::string& a_commands) {
        const std::string task =
            "<task id='1' reply='1'>" + a_commands + "<get><id>imagecount</id></get></task>";
        return OsXmlReadElement(entry(task.c_str()), "valuecurrent");
    };
    EXPECT_EQ(getLimitAfter("<interfaceopen/><sessionbegin/><set><id>imagecount</id>"
                            "<valuecurrent>1</valuecurrent></set>"),
              "1");
    char table[] = "<db></db>";
    ASSERT_EQ(COsResource::Update(library.c_str(), "DATABASE", OS_RESOURCETYPE_TEXT,
                                  sizeof(table) - 1, table, false, nullptr),
              OS_STS_SUCCESS);
    EXPECT_EQ(getLimitAfter("<sessionend/><sessionbegin/>"), "0");
    entry("<task id='1' reply='1'><interfaceclose/></task>");
}
