// Tests of the button monitors. A button monitor loads the device library of a connected scanner
// and handles the scanner's buttons.

#include "os/monitor/os_cosmonitorcache.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/monitor/os_monitorbuttons.h"
#include "tests/os/monitor/fake_model.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace fs = std::filesystem;

static void ShortenDelays()
{
    for (const EOSCFGTAG delay : {OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_CHANGING_WIRES,
                                  OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_DELAY}) {
        std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, delay, "1");
    }
}

class MonitorCaches : public testing::Test {
protected:
    MonitorCaches() { ShortenDelays(); }
    static std::string CreateButtonElement(int a_number, const std::string& a_program,
                                           const std::string& a_otherElements = "")
    {
        return "\t\t<button>\n\t\t\t<buttonnumber>" + std::to_string(a_number) +
               "</buttonnumber>\n\t\t\t<program>" + a_program + "</program>" + a_otherElements +
               "\n\t\t</button>\n";
    }
    void SetButtons(const std::string& a_buttons)
    {
        TemporaryRoot::Write(m_buttonFile, "<ocpbuttons>\n" + a_buttons + "</ocpbuttons>\n");
    }
    // Creates a program that writes its arguments to a file, one per line. Returns its path.
    std::string CreateProgram()
    {
        const std::string program = m_tree.Path("a program");
        TemporaryRoot::Write(program, "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" + program + ".out'\n");
        fs::permissions(program, fs::perms::owner_all);
        return program;
    }

    const RunningServices m_services;
    const TemporaryRoot& m_tree = m_services.Tree();
    const std::string m_buttonFile = OsButtonFilePath("fake");
    const std::string m_events = OsScannerServiceFilePath("lists", "fake.events");
    COsMonitorCacheMgr m_buttonMonitors;
};

// The folder of a model must not lead to another place, because libraries are loaded from it,
// possibly by root.
TEST_F(MonitorCaches, RefuseFoldersOutsideTheInstallation)
{
    const std::string device = "<device><usb></usb></device><folder>";
    EXPECT_EQ("tav100", OsMonitorDevice(device + "tav100</folder>").folder);
    EXPECT_EQ("", OsMonitorDevice(device + "../../tmp/x</folder>").folder);
}

// Runs a button monitor for the scanner a_args[1], with the permissions of the user a_args[0].
SECOND_PROCESS(UsersService)
{
    if (setuid(static_cast<uid_t>(std::stoul(a_args[0]))) != 0) {
        return 1;
    }
    OsServicesStart(nullptr);
    ShortenDelays();
    {
        COsMonitorCacheMgr caches;
        const OsButtonMonitorPtr cache = caches.New(true, true, a_args[1]);
        std::getchar();
    }
    OsServicesStop();
    return 0;
}

TEST_F(MonitorCaches, KeepButtonsWithProgramsThatOnlyTheirOwnerCanRead)
{
    const FakeModel model(m_tree, "fake");
    const std::string home = m_tree.Path("home");
    TemporaryRoot::Write(home + "/mail", "#!/bin/sh\n");
    SetButtons(CreateButtonElement(3, home + "/mail", "<owner>any</owner>"));
    const std::string before = TemporaryRoot::Read(m_buttonFile);
    fs::permissions(home, fs::perms::owner_all);
    for (const std::string& shared : {m_tree.RootPath(), model.GetLibraryPath(""), m_buttonFile}) {
        fs::permissions(shared, fs::perms::all);
    }
    SecondProcess service("UsersService", {"65534", model.CreateDeviceElements("usb")});
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("registercallback") == 2; }));
    EXPECT_EQ(1u, model.CountCommands("setocpbuttons"));
    EXPECT_EQ(before, TemporaryRoot::Read(m_buttonFile));
}

TEST_F(MonitorCaches, ButtonsWorkWhileTheScannerIsConnected)
{
    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    const FakeModel model(m_tree, "fake");
    const std::string program = CreateProgram();
    const std::string usable = CreateButtonElement(
        3, program,
        "<owner>Any</owner><papersource>adf</papersource><argument>$(reboot) 'x</argument>"
        "<argument></argument><argument><![CDATA[</argument>]]></argument>");
    SetButtons(usable +
               CreateButtonElement(4, "/gone/program",
                                   "<owner>any</owner><argument><![CDATA[a]]></argument>"));

    const OsButtonMonitorPtr cache =
        m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb"));
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 2; }));
    EXPECT_THAT(model.ReadCommands(),
                ElementsAre("interfaceopen", "resourcelock", "sessionbegin", "setocpbuttons",
                            "registercallback", "registercallback", "resourceunlock",
                            "resourceunlock"));
    EXPECT_THAT(model.ReadTasks(), HasSubstr("<language>en_usa</language>"));
    EXPECT_THAT(model.ReadTasks(), HasSubstr("<ocpbuttonitem>"));
    EXPECT_THAT(TemporaryRoot::Read(m_buttonFile + ".old"), HasSubstr("/gone/program"));
    const std::string pruned = TemporaryRoot::Read(m_buttonFile);
    EXPECT_THAT(pruned, HasSubstr(usable));
    EXPECT_THAT(pruned, HasSubstr("\t\t<button>\n\t\t\t<buttonnumber>4</buttonnumber>\n"
                                  "\t\t\t<text></text>\n\t\t</button>"));
    ASSERT_TRUE(WaitUntil([&] { return fs::exists(m_events); }));
    EXPECT_THAT(TemporaryRoot::Read(m_events), HasSubstr("\"Event\":\"monitoring\""));

    // A button without a program is ignored. A button with a program is reported, and its program
    // is started.
    OsUsbFind record = {};
    std::strcpy(record.folder, "fake");
    fs::remove(m_events);
    EXPECT_TRUE(model.CallCallback("buttonevent", "<button>0</button>", &record));
    EXPECT_TRUE(model.CallCallback("buttonevent", "<button>5</button>", &record));
    EXPECT_FALSE(fs::exists(m_events));
    EXPECT_TRUE(model.CallCallback("buttonevent", "<button>3</button>", &record));
    EXPECT_THAT(TemporaryRoot::Read(m_events),
                AllOf(HasSubstr("\"program\":\"" + program + "\""), HasSubstr("\"Source\":\"ADF\""),
                      HasSubstr("\"Event\":\"3\",\"EventSeqNum\":\"1\"}")));
    ASSERT_TRUE(WaitUntil([&] {
        return TemporaryRoot::Read(program + ".out") == "$(reboot) 'x\n\n</argument>\n";
    })) << TemporaryRoot::Read(program + ".out");

    // If the buttons change while the device library is open, the scanner is locked only until it
    // has received the new buttons. Here, the program that writes the button file empties the file
    // first, and is interrupted before it writes the buttons.
    {
        std::ofstream file(m_buttonFile);
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        file << "<ocpbuttons>\n" + usable + "</ocpbuttons>\n";
    }
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 3; }));
    EXPECT_EQ(2u, model.CountCommands("setocpbuttons"));

    // A scanner that is switched off loses its buttons. The button monitor therefore sends them
    // again after the scanner was reported as offline. The report that it is online has no effect.
    EXPECT_TRUE(model.CallCallback("connectionchange", "<deviceonline>true</deviceonline>"));
    EXPECT_TRUE(model.CallCallback("connectionchange", "<deviceonline>false</deviceonline>"));
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 5; }));
    EXPECT_EQ(2u, model.CountCommands("interfaceopen"));
    EXPECT_EQ(3u, model.CountCommands("setocpbuttons"));

    m_buttonMonitors.Delete(cache);
    const std::vector<std::string> commands = model.ReadCommands();
    EXPECT_EQ("sessionend", commands.end()[-2]);
    EXPECT_EQ("interfaceclose", commands.end()[-1]);
    EXPECT_FALSE(model.IsLoaded());
}

TEST_F(MonitorCaches, BackUpAndDeleteButtonsWithoutPrograms)
{
    const FakeModel model(m_tree, "fake");
    SetButtons(CreateButtonElement(1, "/gone/program") + CreateButtonElement(2, ""));
    const std::string chosen = TemporaryRoot::Read(m_buttonFile);
    // Other users can set the language, so it must not contain commands.
    std::ignore =
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEFAULT_LANGUAGE, "l_de</language>");
    const OsButtonMonitorPtr cache =
        m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb"));
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 2; }));
    EXPECT_THAT(model.ReadTasks(), HasSubstr("/gone/program"))
        << "but the scanner gets them as they are";
    EXPECT_THAT(model.ReadTasks(), HasSubstr("<language><![CDATA[de</language>]]></language>"));
    EXPECT_FALSE(fs::exists(m_buttonFile));
    EXPECT_EQ(chosen, TemporaryRoot::Read(m_buttonFile + ".old"));
    EXPECT_FALSE(fs::exists(m_events)) << "nothing is monitored";
}

TEST_F(MonitorCaches, PreferTheBestConnectionOfAScanner)
{
    const FakeModel model(m_tree, "fake", true);
    SetButtons(CreateButtonElement(1, "/bin/true", "<owner>any</owner>"));
    const OsButtonMonitorPtr ether = m_buttonMonitors.New(
        true, true, "<device>" + model.CreateDeviceElements("ether") + "</device>");
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("monitorbegin") == 1; }));
    EXPECT_THAT(model.ReadTasks(),
                HasSubstr("<device>\n<group>models</group><folder>fake</folder>"));
    EXPECT_EQ(ether, m_buttonMonitors.Find(model.CreateDeviceElements("ether", "")));
    EXPECT_EQ(nullptr, m_buttonMonitors.Find(model.CreateDeviceElements("ether", "2")));
    EXPECT_EQ(nullptr, m_buttonMonitors.Find(model.CreateDeviceElements("usb")));

    // A login is reported to all device libraries, including those that are opened later.
    m_buttonMonitors.MonitorUserChanged({true, "7", "somebody]]>"});
    EXPECT_THAT(model.ReadTasks(), HasSubstr("<loggedin>true</loggedin>"));
    EXPECT_EQ("true\n7\nsomebody]]>",
              TemporaryRoot::Read(OsScannerServiceFilePath("lists", "user.list")));

    // If the same scanner is also connected by USB, the button monitor for the network connection
    // ends, because USB is preferred.
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_DELAY, "5000");
    OsUsbFind other = {};
    EXPECT_FALSE(ether->CleanupButtonMonitoring(other));
    other.vid = 0x1209;
    other.pid = 0xA0;
    EXPECT_TRUE(ether->CleanupButtonMonitoring(other));
    const OsButtonMonitorPtr usb =
        m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb"));
    ASSERT_TRUE(WaitUntil([&] {
        const std::vector<std::string> commands = model.ReadCommands();
        const auto begin = std::find(commands.rbegin(), commands.rend(), "monitorbegin").base();
        return model.CountCommands("monitorbegin") == 2 &&
               std::find(begin, commands.end(), "userchanged") != commands.end();
    }));

    m_buttonMonitors.Delete(usb);
    // Another thread may detect the same disconnection. The second call has no effect.
    m_buttonMonitors.Delete(usb);
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("monitorbegin") == 3; }));
    EXPECT_EQ(2u, model.CountCommands("monitorend"));
    EXPECT_EQ(1u, m_buttonMonitors.GetAll().size());
}

// All users can write the .buttons file, and the device library may run as root.
TEST_F(MonitorCaches, SendNoOtherCommandsFromAButtonFile)
{
    const FakeModel model(m_tree, "fake");
    const std::string button = "<button><buttonnumber>1</buttonnumber><program>/bin/true</program>"
                               "<owner>any</owner></button>";
    size_t opened = 0;
    const auto open = [&](const std::string& a_file) {
        TemporaryRoot::Write(m_buttonFile, a_file);
        const OsButtonMonitorPtr cache =
            m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb"));
        opened += 2;
        EXPECT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == opened; }));
        m_buttonMonitors.Delete(cache);
    };
    const std::string evil = "<evil></evil>";
    for (const std::string& content : {
             "</setocpbuttons>" + evil + "<setocpbuttons>",
             "<a><![CDATA[</setocpbuttons>" + evil + "]]></a>",
             "</a>" + evil + "<a>",
             "<a ></a></b>" + evil + "<b c='d'></a>",
             "<<!---->!-- --></a>" + evil + "<a>",
             evil + "<![CDATA[",
         }) {
        open("<ocpbuttons>" + button + content + "</ocpbuttons>");
    }
    EXPECT_EQ(0u, model.CountCommands("setocpbuttons")) << model.ReadTasks();

    const std::string text = "<text><![CDATA[</text> <!-- -->]]> &amp;</text>\n\t";
    open("<?xml version=\"1.0\"?>\n<ocpbuttons>\n\t" + text + "<!-- <a> -->" + button +
         "</ocpbuttons>" + evil);
    EXPECT_THAT(model.ReadTasks(), HasSubstr("\n<setocpbuttons>\n\t" + text + "<ocpbuttonitem>"));
    EXPECT_THAT(model.ReadTasks(), HasSubstr("</ocpbuttonitem></setocpbuttons>\n</task>"));
    EXPECT_THAT(model.ReadTasks(), Not(HasSubstr("evil")));
}

TEST_F(MonitorCaches, TwoScannersOfAModelTakeTurnsWithItsLibrary)
{
    const FakeModel model(m_tree, "fake");
    SetButtons(CreateButtonElement(1, "/bin/true", "<owner>any</owner>"));
    const OsButtonMonitorPtr first =
        m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb", "1"));
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 2; }));
    m_buttonMonitors.New(true, true,
                         model.CreateDeviceElements("ether", "1")); // no effect on the USB scanner
    const OsButtonMonitorPtr second =
        m_buttonMonitors.New(true, true, model.CreateDeviceElements("usb", "2"));
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 4; }));
    m_buttonMonitors.Delete(second);
    ASSERT_TRUE(WaitUntil([&] { return model.CountCommands("resourceunlock") == 6; }));
    std::string opened; // order in which the library is opened and closed
    for (const std::string& command : model.ReadCommands()) {
        opened += command == "interfaceopen" ? "o" : command == "interfaceclose" ? "c" : "";
    }
    EXPECT_EQ("ococo", opened);
}

TEST_F(MonitorCaches, RetryABusyLibraryAndSurviveACrashingOne)
{
    const FakeModel model(m_tree, "fake");
    OsMonitorLibrary library;
    EXPECT_THAT(library.DeviceEntry("<a></a>", 1, 0), HasSubstr("<status>fail</status>"));
    EXPECT_FALSE(library.Load(model.GetLibraryPath(), "NoSuchEntry"));
    ASSERT_TRUE(library.Load(model.GetLibraryPath(), "ScannerEntry"));
    model.SetStatus("a", "busy", 4);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 5, 1), HasSubstr("<status>success</status>"));
    const std::string tasks = model.ReadTasks();
    const std::string task = tasks.substr(0, tasks.size() / 5);
    EXPECT_EQ(task + task + task + task + task, tasks) << "the same task each time";
    EXPECT_THAT(task, HasSubstr("bytes='" + std::string(17, '0') + std::to_string(task.size())));

    model.SetStatus("a", "busy", 9);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>busy</status>"));
    model.SetStatus("a", "crash", 1);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>fail</status>"));
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>success</status>"));
    EXPECT_FALSE(library.IsTaskRunning());
    library.Unload();
    EXPECT_FALSE(model.IsLoaded());
}

TEST_F(MonitorCaches, WaitWhileASetupWizardRuns)
{
    const FakeModel model(m_tree, "fake");
    const DisguisedProcess wizard(m_tree, "morvasetupwizard");
    if (!wizard.IsEffective()) {
        GTEST_SKIP() << "no process can pass for another one here";
    }
    COsThread thread;
    const OsMonitorDevice device(model.CreateDeviceElements("usb"));
    OsMonitorButtons buttons(device, thread, true, {});
    EXPECT_EQ(OsMonitorButtons::Result::SETUP_RUNNING, buttons.InitializeButtonMonitoring());
    EXPECT_THAT(model.ReadCommands(), ElementsAre());
    TemporaryRoot::Write(OsScannerServiceFilePath("filters", "fake.pifilterset"), "");
    EXPECT_EQ(OsMonitorButtons::Result::DONE, buttons.InitializeButtonMonitoring());
    EXPECT_EQ(1u, model.CountCommands("sessionbegin"));
    model.SetStatus("resourcelock", "fail", 1);
    EXPECT_EQ(OsMonitorButtons::Result::BUSY, buttons.InitializeButtonMonitoring());
    EXPECT_EQ("interfaceclose", model.ReadCommands().back());
}

TEST_F(MonitorCaches, ButtonProgramsAreStartedOnceWithTheirArguments)
{
    // Running programs are detected by their name. The name must therefore be unique, because other
    // tests may run at the same time.
    const std::string sleeper = m_tree.Path("sleeper" + std::to_string(getpid()));
    fs::copy_file("/bin/sleep", sleeper);
    const std::string button = "<program>" + sleeper + "</program><argument>1</argument>";
    EXPECT_TRUE(OsStartButtonProgramAsUser(button, 0));
    EXPECT_TRUE(WaitUntil([&] { return !OsStartButtonProgramAsUser(button, 0); }))
        << "it runs already";
    EXPECT_FALSE(OsStartButtonProgramAsUser("", 0));
    EXPECT_FALSE(OsStartButtonProgramAsUser("<program>/no/such</program>", 0));
    EXPECT_FALSE(
        OsStartButtonProgramAsUser("<program>" + CreateProgram() + "</program><argument>5", 0));

    std::string arguments;
    std::string expected;
    for (int i = 1; i <= 17; ++i) {
        arguments += "<argument>" + std::to_string(i) + "</argument>";
        expected += i <= 16 ? std::to_string(i) + "\n" : "";
    }
    const std::string program = CreateProgram();
    EXPECT_TRUE(OsStartButtonProgramAsUser("<program>" + program + "</program>" + arguments, 0));
    EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(program + ".out") == expected; }));
}
