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
    static std::string Button(int a_number, const std::string& a_program,
                              const std::string& a_more = "")
    {
        return "\t\t<button>\n\t\t\t<buttonnumber>" + std::to_string(a_number) +
               "</buttonnumber>\n\t\t\t<program>" + a_program + "</program>" + a_more +
               "\n\t\t</button>\n";
    }
    void SetButtons(const std::string& a_buttons)
    {
        InstalledTree::Write(m_buttonFile, "<ocpbuttons>\n" + a_buttons + "</ocpbuttons>\n");
    }
    // Creates a program that writes its arguments to a file, one per line. Returns its path.
    std::string Program()
    {
        const std::string program = m_tree.Path("a program");
        InstalledTree::Write(program, "#!/bin/sh\nprintf '%s\\n' \"$@\" > '" + program + ".out'\n");
        fs::permissions(program, fs::perms::owner_all);
        return program;
    }

    const RunningServices m_services;
    const InstalledTree& m_tree = m_services.Tree();
    const std::string m_buttonFile = OsButtonFile("fake");
    const std::string m_events = OsServiceFile("lists", "fake.events");
    COsMonitorCacheMgr m_caches;
};

// The folder of a model must not lead to another place, because libraries are loaded from it,
// possibly by root.
TEST_F(MonitorCaches, AModelHasNoFolderElsewhere)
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
        const OsMonitorCachePtr cache = caches.New(true, true, a_args[1]);
        std::getchar();
    }
    OsServicesStop();
    return 0;
}

TEST_F(MonitorCaches, LeaveButtonsAloneWhoseProgramsOnlyTheirOwnerSees)
{
    const FakeModel model(m_tree, "fake");
    const std::string home = m_tree.Path("home");
    InstalledTree::Write(home + "/mail", "#!/bin/sh\n");
    SetButtons(Button(3, home + "/mail", "<owner>any</owner>"));
    const std::string before = InstalledTree::Read(m_buttonFile);
    fs::permissions(home, fs::perms::owner_all);
    for (const std::string& shared : {m_tree.Root(), model.Library(""), m_buttonFile}) {
        fs::permissions(shared, fs::perms::all);
    }
    SecondProcess service("UsersService", {"65534", model.Device("usb")});
    ASSERT_TRUE(WaitUntil([&] { return model.Count("registercallback") == 2; }));
    EXPECT_EQ(1u, model.Count("setocpbuttons"));
    EXPECT_EQ(before, InstalledTree::Read(m_buttonFile));
}

TEST_F(MonitorCaches, ButtonsWorkAsLongAsTheScannerIsThere)
{
    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    const FakeModel model(m_tree, "fake");
    const std::string program = Program();
    const std::string usable =
        Button(3, program,
               "<owner>Any</owner><papersource>adf</papersource><argument>$(reboot) 'x</argument>"
               "<argument></argument><argument><![CDATA[</argument>]]></argument>");
    SetButtons(usable +
               Button(4, "/gone/program", "<owner>any</owner><argument><![CDATA[a]]></argument>"));

    const OsMonitorCachePtr cache = m_caches.New(true, true, model.Device("usb"));
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 2; }));
    EXPECT_THAT(model.Commands(),
                ElementsAre("interfaceopen", "resourcelock", "sessionbegin", "setocpbuttons",
                            "registercallback", "registercallback", "resourceunlock",
                            "resourceunlock"));
    EXPECT_THAT(model.Tasks(), HasSubstr("<language>en_usa</language>"));
    EXPECT_THAT(model.Tasks(), HasSubstr("<ocpbuttonitem>"));
    EXPECT_THAT(InstalledTree::Read(m_buttonFile + ".old"), HasSubstr("/gone/program"));
    const std::string pruned = InstalledTree::Read(m_buttonFile);
    EXPECT_THAT(pruned, HasSubstr(usable));
    EXPECT_THAT(pruned, HasSubstr("\t\t<button>\n\t\t\t<buttonnumber>4</buttonnumber>\n"
                                  "\t\t\t<text></text>\n\t\t</button>"));
    ASSERT_TRUE(WaitUntil([&] { return fs::exists(m_events); }));
    EXPECT_THAT(InstalledTree::Read(m_events), HasSubstr("\"Event\":\"monitoring\""));

    // A button without a program is ignored. A button with a program is reported, and its program
    // is started.
    OsUsbFind record = {};
    std::strcpy(record.folder, "fake");
    fs::remove(m_events);
    EXPECT_TRUE(model.Report("buttonevent", "<button>0</button>", &record));
    EXPECT_TRUE(model.Report("buttonevent", "<button>5</button>", &record));
    EXPECT_FALSE(fs::exists(m_events));
    EXPECT_TRUE(model.Report("buttonevent", "<button>3</button>", &record));
    EXPECT_THAT(InstalledTree::Read(m_events),
                AllOf(HasSubstr("\"program\":\"" + program + "\""), HasSubstr("\"Source\":\"ADF\""),
                      HasSubstr("\"Event\":\"3\",\"EventSeqNum\":\"1\"}")));
    ASSERT_TRUE(WaitUntil([&] {
        return InstalledTree::Read(program + ".out") == "$(reboot) 'x\n\n</argument>\n";
    })) << InstalledTree::Read(program + ".out");

    // If the buttons change while the device library is open, the scanner is locked only until it
    // has received the new buttons. Here, the program that writes the button file empties the file
    // first, and is interrupted before it writes the buttons.
    {
        std::ofstream file(m_buttonFile);
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        file << "<ocpbuttons>\n" + usable + "</ocpbuttons>\n";
    }
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 3; }));
    EXPECT_EQ(2u, model.Count("setocpbuttons"));

    // A scanner that was switched off has lost its buttons, so they are sent again.
    EXPECT_TRUE(model.Report("connectionchange", "<deviceonline>true</deviceonline>"));
    EXPECT_TRUE(model.Report("connectionchange", "<deviceonline>false</deviceonline>"));
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 5; }));
    EXPECT_EQ(2u, model.Count("interfaceopen"));
    EXPECT_EQ(3u, model.Count("setocpbuttons"));

    m_caches.Delete(cache);
    const std::vector<std::string> commands = model.Commands();
    EXPECT_EQ("sessionend", commands.end()[-2]);
    EXPECT_EQ("interfaceclose", commands.end()[-1]);
    EXPECT_FALSE(model.IsLoaded());
}

TEST_F(MonitorCaches, ButtonsThatCanDoNothingGoButArentLost)
{
    const FakeModel model(m_tree, "fake");
    SetButtons(Button(1, "/gone/program") + Button(2, ""));
    const std::string chosen = InstalledTree::Read(m_buttonFile);
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEFAULT_LANGUAGE, "l_de_deu");
    const OsMonitorCachePtr cache = m_caches.New(true, true, model.Device("usb"));
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 2; }));
    EXPECT_THAT(model.Tasks(), HasSubstr("/gone/program"))
        << "but the scanner gets them as they are";
    EXPECT_THAT(model.Tasks(), HasSubstr("<language>de_deu</language>"));
    EXPECT_FALSE(fs::exists(m_buttonFile));
    EXPECT_EQ(chosen, InstalledTree::Read(m_buttonFile + ".old"));
    EXPECT_FALSE(fs::exists(m_events)) << "nothing is monitored";
}

TEST_F(MonitorCaches, OneScannerOfAModelIsOpenTheOneThatIsConnectedBest)
{
    const FakeModel model(m_tree, "fake", true);
    SetButtons(Button(1, "/bin/true", "<owner>any</owner>"));
    const OsMonitorCachePtr ether =
        m_caches.New(true, true, "<device>" + model.Device("ether") + "</device>");
    ASSERT_TRUE(WaitUntil([&] { return model.Count("monitorbegin") == 1; }));
    EXPECT_THAT(model.Tasks(), HasSubstr("<device>\n<group>models</group><folder>fake</folder>"));
    EXPECT_EQ(ether, m_caches.Find(model.Device("ether", "")));
    EXPECT_EQ(nullptr, m_caches.Find(model.Device("ether", "2")));
    EXPECT_EQ(nullptr, m_caches.Find(model.Device("usb")));

    // A login is reported to all device libraries, including those that are opened later.
    m_caches.MonitorUserChanged({true, "7", "somebody]]>"});
    EXPECT_THAT(model.Tasks(), HasSubstr("<loggedin>true</loggedin>"));
    EXPECT_EQ("true\n7\nsomebody]]>", InstalledTree::Read(OsServiceFile("lists", "user.list")));

    // If the same scanner is also connected by USB, the button monitor for the network connection
    // ends, because USB is preferred.
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_DELAY, "5000");
    OsUsbFind other = {};
    EXPECT_FALSE(ether->CleanupButtonMonitoring(other));
    other.vid = 0x1209;
    other.pid = 0xA0;
    EXPECT_TRUE(ether->CleanupButtonMonitoring(other));
    const OsMonitorCachePtr usb = m_caches.New(true, true, model.Device("usb"));
    ASSERT_TRUE(WaitUntil([&] {
        const std::vector<std::string> commands = model.Commands();
        const auto begin = std::find(commands.rbegin(), commands.rend(), "monitorbegin").base();
        return model.Count("monitorbegin") == 2 &&
               std::find(begin, commands.end(), "userchanged") != commands.end();
    }));

    m_caches.Delete(usb);
    // Another thread may detect the same disconnection. The second call has no effect.
    m_caches.Delete(usb);
    ASSERT_TRUE(WaitUntil([&] { return model.Count("monitorbegin") == 3; }));
    EXPECT_EQ(2u, model.Count("monitorend"));
    EXPECT_EQ(1u, m_caches.GetAll().size());
}

TEST_F(MonitorCaches, TwoScannersOfAModelTakeTurnsWithItsLibrary)
{
    const FakeModel model(m_tree, "fake");
    SetButtons(Button(1, "/bin/true", "<owner>any</owner>"));
    const OsMonitorCachePtr first = m_caches.New(true, true, model.Device("usb", "1"));
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 2; }));
    m_caches.New(true, true, model.Device("ether", "1")); // no effect on the USB scanner
    const OsMonitorCachePtr second = m_caches.New(true, true, model.Device("usb", "2"));
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 4; }));
    m_caches.Delete(second);
    ASSERT_TRUE(WaitUntil([&] { return model.Count("resourceunlock") == 6; }));
    std::string opened; // order in which the library is opened and closed
    for (const std::string& command : model.Commands()) {
        opened += command == "interfaceopen" ? "o" : command == "interfaceclose" ? "c" : "";
    }
    EXPECT_EQ("ococo", opened);
}

TEST_F(MonitorCaches, ALibraryThatIsBusyIsAskedAgainAndOneThatCrashesHarmsNobody)
{
    const FakeModel model(m_tree, "fake");
    OsMonitorLibrary library;
    EXPECT_THAT(library.DeviceEntry("<a></a>", 1, 0), HasSubstr("<status>fail</status>"));
    EXPECT_FALSE(library.Load(model.Library(), "NoSuchEntry"));
    ASSERT_TRUE(library.Load(model.Library(), "ScannerEntry"));
    model.Answer("a", "busy", 4);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 5, 1), HasSubstr("<status>success</status>"));
    const std::string tasks = model.Tasks();
    const std::string task = tasks.substr(0, tasks.size() / 5);
    EXPECT_EQ(task + task + task + task + task, tasks) << "the same task each time";
    EXPECT_THAT(task, HasSubstr("bytes='" + std::string(17, '0') + std::to_string(task.size())));

    model.Answer("a", "busy", 9);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>busy</status>"));
    model.Answer("a", "crash", 1);
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>fail</status>"));
    EXPECT_THAT(library.DeviceEntry("<a></a>", 2, 1), HasSubstr("<status>success</status>"));
    EXPECT_FALSE(library.IsHanging());
    library.Unload();
    EXPECT_FALSE(model.IsLoaded());
}

TEST_F(MonitorCaches, WhoConnectsScannersHasThemForHimself)
{
    const FakeModel model(m_tree, "fake");
    const Disguise wizard(m_tree, "morvasetupwizard");
    if (!wizard.IsSeen()) {
        GTEST_SKIP() << "no process can pass for another one here";
    }
    COsThread thread;
    const OsMonitorDevice device(model.Device("usb"));
    OsMonitorButtons buttons(device, thread, true, {});
    EXPECT_EQ(OsMonitorButtons::Result::BLOCKED, buttons.InitializeButtonMonitoring());
    EXPECT_THAT(model.Commands(), ElementsAre());
    InstalledTree::Write(OsServiceFile("filters", "fake.pifilterset"), "");
    EXPECT_EQ(OsMonitorButtons::Result::DONE, buttons.InitializeButtonMonitoring());
    EXPECT_EQ(1u, model.Count("sessionbegin"));
    model.Answer("resourcelock", "fail", 1);
    EXPECT_EQ(OsMonitorButtons::Result::BUSY, buttons.InitializeButtonMonitoring());
    EXPECT_EQ("interfaceclose", model.Commands().back());
}

TEST_F(MonitorCaches, ButtonProgramsAreStartedOnceAndOnlyAsTheyAreMeant)
{
    // Running programs are detected by their name. The name must therefore be unique, because other
    // tests may run at the same time.
    const std::string sleeper = m_tree.Path("sleeper" + std::to_string(getpid()));
    fs::copy_file("/bin/sleep", sleeper);
    const std::string button = "<program>" + sleeper + "</program><argument>1</argument>";
    EXPECT_TRUE(OsButtonSpawn(button, 0));
    EXPECT_TRUE(WaitUntil([&] { return !OsButtonSpawn(button, 0); })) << "it runs already";
    EXPECT_FALSE(OsButtonSpawn("", 0));
    EXPECT_FALSE(OsButtonSpawn("<program>/no/such</program>", 0));
    EXPECT_FALSE(OsButtonSpawn("<program>" + Program() + "</program><argument>5", 0));

    std::string arguments;
    std::string expected;
    for (int i = 1; i <= 17; ++i) {
        arguments += "<argument>" + std::to_string(i) + "</argument>";
        expected += i <= 16 ? std::to_string(i) + "\n" : "";
    }
    const std::string program = Program();
    EXPECT_TRUE(OsButtonSpawn("<program>" + program + "</program>" + arguments, 0));
    EXPECT_TRUE(WaitUntil([&] { return InstalledTree::Read(program + ".out") == expected; }));
}
