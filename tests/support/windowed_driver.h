// WindowedDriver: a driver with a simulated scanner and a settings window, which the test plays.

#pragma once

#include <chrono>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <optional>

#include "os/document/os_xmlelement.h"
#include "tests/support/played_program.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"

class WindowedDriver : public RunningDriver {
public:
    explicit WindowedDriver(const std::vector<std::string>& a_lines) : RunningDriver(a_lines)
    {
        EXPECT_EQ(Open().Status(), "success");
        program.emplace();
        BeginSession();
    }
    ~WindowedDriver()
    {
        program->Leave(); // otherwise the driver waits for the program
        Do("<interfaceclose/>");
    }

    void BeginSession()
    {
        EXPECT_EQ(Do("<sessionend/>").Status(), "success");
        EXPECT_EQ(Do("<sessionbegin><language>en_usa</language><ui>*</ui></sessionbegin>").Status(),
                  "success");
    }
    void OpenWindow(const std::string& a_command =
                        "<uibegin><modal>false</modal><uimode>scan</uimode></uibegin>")
    {
        EXPECT_EQ(Set("uiprogress", "true").Status(), "success");
        auto opened = std::async(std::launch::async, [&] { return Do(a_command).Status(); });
        ASSERT_TRUE(program->Connect());
        program->Say("<uiready></uiready>");
        EXPECT_EQ(opened.get(), "success");
        EXPECT_THAT(program->HearUntil("<uicreate>"), testing::HasSubstr("<uimode>scan</uimode>"));
        program->Say("<uivisible></uivisible>");
    }
    // Sends a command from the settings window and returns the driver's reply. Returns an empty
    // string if there is no reply.
    std::string Reply(const std::string& a_command)
    {
        const std::string number = std::to_string(program->Say(a_command));
        return program->HearUntil("reply='" + std::string(20 - number.size(), '0') + number + "'");
    }
    // Waits for events and returns the last one that has arrived, as "EVENT VALUE".
    std::string Event()
    {
        std::string event;
        WaitUntil([&] {
            const std::string events = Do("<get><id>eventlist</id></get>").text;
            for (OsXmlElements items(events, "eventitem"); items.Next();) {
                const DriverReply item = {std::string(items.Content())};
                event = item["event"] + " " + item["value"];
            }
            return !event.empty();
        });
        return event;
    }
    // Starts a scan in which the paper jams after some images. Returns when the driver has sent the
    // message about the jam to the settings window.
    void Jam()
    {
        RunningDriver::Control("sheets 9");
        RunningDriver::Control("on getoutput 4 answer paperjam");
        ASSERT_EQ(Do("<scanbegin/>").Status(), "success");
        std::string box;
        auto heard = std::async(std::launch::async, [&] {
            box = program->HearUntil("<messagetype>jam</messagetype>");
        });
        while (heard.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
            const DriverReply reply = Do("<getoutput/>");
            if (reply.Status() == "success") {
                Release(reply);
            } else {
                ASSERT_EQ(reply.Status(), "noimageready") << "nobody has read it yet";
            }
        }
        EXPECT_THAT(box, testing::AllOf(testing::HasSubstr("<dialogtype>scanning</dialogtype>"),
                                        testing::HasSubstr("Paper is jammed"),
                                        testing::HasSubstr("<buttons>ok</buttons>")));
    }

    std::optional<PlayedProgram> program;
};
