// DriverWithSettingsWindow: a driver with a simulated scanner and a settings window, which the test
// plays.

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

class DriverWithSettingsWindow : public RunningDriver {
public:
    explicit DriverWithSettingsWindow(const std::vector<std::string>& a_simulatorLines)
        : RunningDriver(a_simulatorLines)
    {
        EXPECT_EQ(Open().Status(), "success");
        program.emplace();
        BeginSession();
    }
    ~DriverWithSettingsWindow()
    {
        program->CloseConnections(); // otherwise the driver waits for the program
        SendCommands("<interfaceclose/>");
    }

    void BeginSession()
    {
        EXPECT_EQ(SendCommands("<sessionend/>").Status(), "success");
        EXPECT_EQ(SendCommands("<sessionbegin><language>en_usa</language><ui>*</ui></sessionbegin>")
                      .Status(),
                  "success");
    }
    void OpenSettingsWindow(const std::string& a_command =
                                "<uibegin><modal>false</modal><uimode>scan</uimode></uibegin>")
    {
        EXPECT_EQ(Set("uiprogress", "true").Status(), "success");
        auto opened =
            std::async(std::launch::async, [&] { return SendCommands(a_command).Status(); });
        ASSERT_TRUE(program->Connect());
        program->SendTask("<uiready></uiready>");
        EXPECT_EQ(opened.get(), "success");
        EXPECT_THAT(program->ReceiveTaskContaining("<uicreate>"),
                    testing::HasSubstr("<uimode>scan</uimode>"));
        program->SendTask("<uivisible></uivisible>");
    }
    // Sends a command from the settings window and returns the driver's reply. Returns an empty
    // string if there is no reply.
    std::string SendAndReceive(const std::string& a_command)
    {
        return program->ReceiveTaskContaining(SendAndGetReplyAttribute(a_command));
    }
    // Sends a command from the settings window. Returns the attribute by which the test can
    // recognize the reply, such as "reply='00000000000000000001'".
    std::string SendAndGetReplyAttribute(const std::string& a_command)
    {
        const std::string number = std::to_string(program->SendTask(a_command));
        return "reply='" + std::string(20 - number.size(), '0') + number + "'";
    }
    // Waits for events and returns the last one that has arrived, as "EVENT VALUE".
    std::string Event()
    {
        std::string event;
        WaitUntil([&] {
            const std::string events = SendCommands("<get><id>eventlist</id></get>").text;
            for (OsXmlElementIterator items(events, "eventitem"); items.Next();) {
                const DriverReply item = {std::string(items.Content())};
                event = item["event"] + " " + item["value"];
            }
            return !event.empty();
        });
        return event;
    }
    // Starts a scan in which the paper jams after some images. Returns when the driver has sent the
    // message about the jam to the settings window.
    void ScanUntilJam()
    {
        RunningDriver::ControlSimulator("sheets 9");
        RunningDriver::ControlSimulator("on getoutput 4 answer paperjam");
        ASSERT_EQ(SendCommands("<scanbegin/>").Status(), "success");
        std::string box;
        auto heard = std::async(std::launch::async, [&] {
            box = program->ReceiveTaskContaining("<messagetype>jam</messagetype>");
        });
        while (heard.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
            const DriverReply reply = SendCommands("<getoutput/>");
            if (reply.Status() == "success") {
                ReleaseImage(reply);
            } else {
                ASSERT_EQ(reply.Status(), "noimageready") << "nobody has read it yet";
            }
        }
        EXPECT_THAT(box, testing::AllOf(testing::HasSubstr("<dialogtype>scanning</dialogtype>"),
                                        testing::HasSubstr("Paper is jammed"),
                                        testing::HasSubstr("<buttons>ok</buttons>")));
    }

    std::optional<FakeUiProgram> program;
};
