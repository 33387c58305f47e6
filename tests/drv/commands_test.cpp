// Tests of the table of the driver's commands, and of how tasks are executed.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>

#include "drv/driverentry.h"
#include "drv/drv_cdrvdispatch.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;

TEST(Commands, HaveUniqueNames)
{
    std::set<std::string_view> names;
    for (const DrvCommandGroup* const group : CDrvDispatch::GetCommandGroups()) {
        for (const DrvCommand& command : group->commands) {
            EXPECT_TRUE(names.insert(command.name).second) << command.name;
        }
    }
}

TEST(Commands, AreNotRecognizedInsideValues)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const value :
         {"<interfaceclose/>", "<scanend>", "<sessionend></sessionend>"}) {
        const std::string text = std::string("<![CDATA[") + value + "]]>";
        EXPECT_EQ(driver.Set("documenttype", text).Status(), "badvalue") << value;
        EXPECT_EQ(driver.Get("contrast").Status(), "success") << value;
    }
    // The commands are found even after a long start tag that contains the name of a command.
    const std::string task = "<?xml version='1.0'?>\n<task id='7' caller='" +
                             std::string(500, 'x') +
                             "<interfaceclose>'>\n<get><id>contrast</id></get></task>";
    EXPECT_THAT(DriverEntry(task.c_str()), HasSubstr("<valuecurrent>"));
    EXPECT_EQ(driver.Get("contrast").Status(), "success");
}

TEST(Commands, OfATaskAreExecutedUntilOneFails)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string get = "<get><id>contrast</id></get>";
    const auto set = [](const char* a_value) {
        return "<set><id>contrast</id><valuecurrent>" + std::string(a_value) +
               "</valuecurrent></set>";
    };
    EXPECT_EQ(driver.SendCommands(set("5") + get).GetSettingValue(), "5");
    EXPECT_EQ(driver.SendCommands(set("6") + "<getoutput/>" + set("7")).Status(), "invalidstate");
    EXPECT_EQ(driver.SendCommands(set("1000000") + get).Status(), "badvalue")
        << "no later answer hides it";
    EXPECT_EQ(driver.SendCommands(get).GetSettingValue(), "6");

    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands(get + set("8")).Status(), "invalidstate") << "in a scan";
    const DriverReply front = driver.Next();
    EXPECT_EQ(front["cameratype"], "front");
    EXPECT_EQ(driver.SendCommands("<scanend/><sessionend/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success")
        << "the last one has ended";
    EXPECT_EQ(driver.SendCommands("<getoutput/><interfaceclose/>").Status(), "invalidstate");
    EXPECT_EQ(driver.SendCommands(get).Status(), "fail") << "it is closed all the same";
}

TEST(Commands, EndingTheSessionAlsoEndsTheScan)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const std::string end : {"sessionend", "sessionbounce"}) {
        driver.ControlSimulator("sheets 3");
        ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success") << end;
        EXPECT_EQ(driver.Next().Status(), "success") << end;
        EXPECT_EQ(driver.SendCommands("<" + end + "/>").Status(), "success");
        const std::string log = driver.Log();
        EXPECT_LT(log.rfind(" scanbegin "), log.rfind(" scanend ")) << end;
        driver.ControlSimulator("sheets 1");
        ASSERT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success") << end;
        EXPECT_EQ(driver.RunScan().size(), 3U) << "two sides and the end, after " << end;
    }
}

TEST(Commands, InterfaceCloseWorksInUnreadableTasks)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_THAT(DriverEntry("<task id=\"7\"><interfaceclose></interfaceclose></task>"),
                HasSubstr("fail"));
    EXPECT_THAT(driver.Log(), HasSubstr("interfaceclose"));
    EXPECT_EQ(driver.Get("contrast").Status(), "fail");
}
