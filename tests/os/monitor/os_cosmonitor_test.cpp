// Tests of clients of the scanner service: which events and connections they report. A second
// process plays the service, and may be killed.

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/device/os_cosusbpnplist.h"
#include "os/device/os_devicelistfile.h"
#include "os/file/resource/os_cosresource.h"
#include "os/monitor/os_monitorlistener.h"
#include "os/monitor/os_monitorownership.h"
#include "os/network/os_pcid.h"
#include "os/usb/os_cosusb.h"
#include "tests/os/monitor/fake_model.h"
#include "tests/support/own_network.h"
#include "tests/support/running_services.h"
#include "tests/support/scanner_record.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"
#include "tests/support/web_scanner.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Returns the names by which clients detect the scanner service. The process must have them in its
// command line.
std::vector<std::string> GetServiceNames()
{
    return {"vuscannerservice", COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_SERVICE_NAME)};
}

// Plays the scanner service until its input is closed. Prints "online" if it has locked the file
// that shows that a service is running.
SECOND_PROCESS(MonitorService)
{
    OsServicesStart(nullptr);
    {
        COsMonitorOnline online;
        std::puts(online.SetOnline() ? "online" : "offline");
        std::fflush(stdout);
        while (std::getchar() != EOF) {
        }
    }
    OsServicesStop();
    return 0;
}
SECOND_PROCESS(Installer)
{
    std::puts("ready");
    std::fflush(stdout);
    return std::getchar() == EOF ? 0 : 1;
}

class MonitorClient : public testing::Test {
protected:
    static int RecordMessage(const char* a_message, void* a_test)
    {
        auto* const test = static_cast<MonitorClient*>(a_test);
        const std::lock_guard guard(test->m_lock);
        test->m_messages.push_back(a_message);
        return 0;
    }
    static EOSSTS RecordConnection(void* a_record)
    {
        const auto& record = *static_cast<OsUsbCallback*>(a_record);
        auto* const test = static_cast<MonitorClient*>(record.context);
        EXPECT_EQ(sizeof record, record.size);
        EXPECT_EQ(OS_USBCALLBACK_CONNECTIONCHANGED, record.eosusbcallback);
        const std::lock_guard guard(test->m_lock);
        test->m_messages.push_back(std::to_string(record.connection));
        return OS_STS_SUCCESS;
    }
    // Returns the next message or connection change that the client has reported, or an empty
    // string if there is none.
    std::string Next()
    {
        const auto has = [this] {
            const std::lock_guard guard(m_lock);
            return !m_messages.empty();
        };
        if (!WaitUntil(has)) {
            return {};
        }
        const std::lock_guard guard(m_lock);
        const std::string message = m_messages.front();
        m_messages.pop_front();
        return message;
    }

    static void WriteDeviceList(const std::string& a_serialNumber)
    {
        const std::string device =
            a_serialNumber.empty()
                ? ""
                : "<device><group>models</group><devicetype>adf</devicetype>"
                  "<vuscannerservice>true</vuscannerservice><usb><vid>0x1209</vid><pid>1</pid>"
                  "<serialnumber>" +
                      a_serialNumber + "</serialnumber></usb></device>";
        std::ignore = OsReplaceTextFile(OsFilePathForClients(".pnp.list"),
                                        "<devicelist>" + device + "</devicelist>");
    }
    static void Event(int64_t a_time, const std::string& a_members)
    {
        std::ignore = OsReplaceTextFile(OsFilePathForClients(".events"),
                                        "{\"timestamp\":\"" + std::to_string(a_time) + "\"," +
                                            a_members + "}");
    }

    RunningServices m_services;
    std::mutex m_lock;
    std::deque<std::string> m_messages;
};

TEST_F(MonitorClient, IsNotifiedOfScannersButtonsAndTheEndOfTheService)
{
    SecondProcess installer("Installer");
    ASSERT_EQ("ready", installer.ReadLine());
    const DisguisedProcess disguise(m_services.Tree(), "UNWISE.EXE", installer.Pid());
    auto service = std::make_unique<SecondProcess>("MonitorService", GetServiceNames());
    ASSERT_EQ("online", service->ReadLine());
    WriteDeviceList("1");
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_CALLBACK, nullptr,
               nullptr, RecordMessage, this);
    ASSERT_EQ(OS_STS_SUCCESS,
              usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED,
                                   RecordConnection, this));
    ASSERT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    EXPECT_THAT(Next(), AllOf(HasSubstr("<callback><event>connected</event><username><![CDATA[]]>"),
                              HasSubstr("<ocpgraphicformat><![CDATA[png]]></ocpgraphicformat>"
                                        "<ocpgraphicwidth>64</ocpgraphicwidth>"),
                              HasSubstr("<serialnumber><![CDATA[1]]>")));
    EXPECT_EQ("1", Next());

    const int64_t now = COsTime::GetTimeStamp();
    Event(now, R"("username":"ann","owner":"a<b","Source":"ADF","Event":"3")");
    EXPECT_EQ("<callback><event>monitoring</event><username><![CDATA[ann]]></username></callback>",
              Next());
    EXPECT_EQ("<callback><event>button</event><username><![CDATA[ann]]></username>"
              "<owner><![CDATA[a<b]]></owner><source>adf</source><button>3</button></callback>",
              Next());
    Event(now - 100, R"("username":"ann","Event":"4")"); // too old to be reported
    Event(now, "no JSON");
    Event(now, R"("username":"bob","Event":"Paper")");
    EXPECT_EQ("<callback><event>paper</event><username><![CDATA[bob]]></username></callback>",
              Next());

    std::ignore =
        OsReplaceTextFile(OsScannerServiceFilePath("lists", "user.list"), "true\r\n\r\neve\r\n");
    std::ignore = OsReplaceTextFile(
        OsScannerServiceFilePath("filters", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                                                std::string(".inquiry")),
        R"({"SystemStatus":{"OCPGraphicFormat":"bmp","OCPGraphicWidth":"128"}})");
    WriteDeviceList("2");
    EXPECT_THAT(Next(), AllOf(HasSubstr("<event>disconnected<"), HasSubstr("[1]"),
                              HasSubstr("<![CDATA[eve]]>")));
    EXPECT_EQ("2", Next());
    EXPECT_THAT(Next(),
                AllOf(HasSubstr("<event>connected<"), HasSubstr("[2]"), HasSubstr("[bmp]"),
                      HasSubstr("<ocpgraphicwidth>128<"), HasSubstr("<ocpgraphicheight>64<")));
    EXPECT_EQ("1", Next());

    // When the monitor is started again, it reports the connected scanner again.
    usb.MonitorStop();
    ASSERT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    EXPECT_THAT(Next(), HasSubstr("<event>connected<"));
    EXPECT_EQ("1", Next());

    // The client continues when the service is killed and started again.
    service->Kill();
    service->WaitForExit();
    EXPECT_THAT(Next(), HasSubstr("<event>disconnected<"));
    EXPECT_EQ("2", Next());
    service = std::make_unique<SecondProcess>("MonitorService", GetServiceNames());
    EXPECT_THAT(Next(), HasSubstr("<event>connected<"));
    EXPECT_EQ("1", Next());

    // If the service ends and its lock file is deleted while an uninstaller is running, the client
    // reports that the software is being removed.
    if (!disguise.IsEffective()) {
        GTEST_SKIP() << "no process can pass for another one here";
    }
    service->Kill();
    std::ignore =
        COsFile::Delete(OsScannerServiceFilePath("lists", "online").c_str(), OS_FILETYPE_FILE);
    EXPECT_THAT(Next(), HasSubstr("<event>unregister</event><username><![CDATA[eve]]></username>"
                                  "<reason>uninstall</reason><pid>" +
                                  std::to_string(installer.Pid()) + "</pid>"));
    EXPECT_THAT(Next(), HasSubstr("<event>disconnected<"));
    EXPECT_EQ("2", Next());
}

// While another computer uses a network scanner, the monitor must not report its button events.
TEST_F(MonitorClient, IgnoresButtonsOfAScannerThatAnotherComputerUses)
{
    UseSeparateNetwork(); // port 80 must be free
    FakeWebScanner scanner(80);
    scanner.SetReply("GET /api/config/settings", 200, R"({"UserMode":"SINGLE"})");
    scanner.SetReply("DELETE /api/scanner/event?PCID=" + OsComputerId(), 403, "");
    SecondProcess service("MonitorService", GetServiceNames());
    ASSERT_EQ("online", service.ReadLine());
    std::ignore = OsReplaceTextFile(
        OsFilePathForClients(".pnp.list"),
        "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
        "<vuscannerservice>true</vuscannerservice><ether><vid>0x1209</vid><pid>1</pid>"
        "<serialnumber>1</serialnumber><ipv4>127.0.0.1</ipv4></ether></device></devicelist>");
    Event(COsTime::GetTimeStamp(), R"("username":"ann","Event":"3")");
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_CALLBACK, nullptr,
               nullptr, RecordMessage, this);
    // When MonitorStart returns, the monitor has queried the scanner and read the event.
    ASSERT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    EXPECT_EQ(2u, scanner.GetReceivedRequests().size());
    WriteDeviceList("2");
    EXPECT_THAT(Next(), AllOf(HasSubstr("<event>connected<"), HasSubstr("[2]"))) << "this is ours";
}

// Processes that use scanners of older models list them in the common file pnp.list. The client
// must report these scanners, too.
TEST_F(MonitorClient, ReportsScannersThatOtherProcessesHaveListed)
{
    const std::string entry =
        "<device><group>models</group><devicetype>adf</devicetype><model>old</model>"
        "<devicefilename>old</devicefilename><vuscannerservice>true</vuscannerservice>"
        "<usb><vid>0x1209</vid><pid>0x00A0</pid></usb></device>";
    std::string config = "<devdevicelist><devicelist>" + entry + "</devicelist></devdevicelist>";
    const std::string library = m_services.Tree().Path("opt/morva/old/lib/device.so");
    std::filesystem::create_directories(std::filesystem::path(library).parent_path());
    TemporaryRoot::Write(library, "library");
    ASSERT_EQ(OS_STS_SUCCESS,
              COsResource::Update(library.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                  config.size(), config.data(), false, nullptr));
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_CALLBACK, entry.c_str(),
               nullptr, RecordMessage, this);
    ASSERT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    {
        COsUsbPnpList process;
        ASSERT_EQ(OS_STS_SUCCESS, process.Open(entry.c_str()));
        EXPECT_THAT(Next(), AllOf(HasSubstr("<callback>\n\t<event>connected</event>\n\t<username>"),
                                  HasSubstr("</username>\n\t<device>\n\t\t<pnp>added</pnp>")));
        const std::string events = "<events><timestamp>" + std::to_string(COsTime::GetTimeStamp()) +
                                   "</timestamp><buttonnumber>7</buttonnumber></events>";
        const unsigned slot = process.GetSlot(entry.c_str());
        ASSERT_EQ(OS_STS_SUCCESS, process.UpdateEvents(slot, events.c_str()));
        EXPECT_THAT(Next(), AllOf(HasSubstr("<event>button<"), HasSubstr("<button>7</button>")));
    }
    EXPECT_THAT(Next(), HasSubstr("<event>disconnected<"));
}

TEST_F(MonitorClient, DoesNotCreateTheCommonList)
{
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_NEWPNPLIST, "<device>");
    EXPECT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    EXPECT_FALSE(OsPathExists(COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED) +
                              std::string("/pnp.list")));
    COsUsb plain;
    EXPECT_EQ(OS_STS_SUCCESS, plain.MonitorStart()) << "there is no monitor";
    plain.MonitorStop();
}

// Some network scanners serve only one computer at a time. The scanner reports whether another
// computer uses it.
TEST(MonitorOwnership, IsQueriedFromTheScanner)
{
    RunningServices services;
    UseSeparateNetwork(); // port 80 must be free
    OsUsbFind device = CreateScannerRecord(OS_USBWIRE_ETHER, "1");
    OsStrCopyToField(device.address, "127.0.0.1");
    EXPECT_FALSE(OsIsOwnedByOtherComputer(device)) << "it doesn't answer";
    FakeWebScanner scanner(80);
    const std::string subscription = "DELETE /api/scanner/event?PCID=" + OsComputerId();
    scanner.SetReply("GET /api/config/settings", 200, R"({"UserMode":"MULTI"})");
    scanner.SetReply(subscription, 403, "");
    EXPECT_FALSE(OsIsOwnedByOtherComputer(device)) << "it serves everybody";
    scanner.SetReply("GET /api/config/settings", 200, R"({"UserMode":"SINGLE"})");
    EXPECT_TRUE(OsIsOwnedByOtherComputer(device));
    scanner.SetReply(subscription, 200, "");
    EXPECT_FALSE(OsIsOwnedByOtherComputer(device));
}

TEST(MonitorFilter, IsEditedOnlyInFilterMode)
{
    RunningServices services;
    const std::string net = OsScannerServiceFilePath(
        "filters", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) + std::string(".net"));
    TemporaryRoot::Write(net, "<net></net>");
    const auto make = [](int a_mode) {
        return std::make_unique<COsUsb>(
            nullptr, nullptr, nullptr, nullptr, false, static_cast<EOSUSBMONITORMODE>(a_mode),
            "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
            "<folder>tav100</folder><vuscannerservice>true</vuscannerservice>"
            "<usb><vid>1</vid></usb></device></devicelist>");
    };
    const auto editor = make(OS_USBMONITORMODE_FILTER);
    EXPECT_FALSE(OsPathExists(net)) << "what was wanted of the network before";
    COsDeviceList* chosen = editor->MonitorGetSnapshot(false, false, OS_USBWIRE_USB);
    EXPECT_NE(nullptr, chosen);
    editor->MonitorFreeSnapshot(&chosen);
    EXPECT_EQ(OS_STS_SUCCESS, editor->MonitorStart());
    EXPECT_EQ(OS_STS_FAILED, make(9)->MonitorStart());
}

TEST(MonitorOnline, IsTrueWhileTheServiceHoldsItsLockFile)
{
    RunningServices services;
    const auto isOnline = COsMonitorOnline::IsServiceRunning;
    const std::string marker = OsScannerServiceFilePath("lists", "online");
    EXPECT_FALSE(isOnline());
    EXPECT_FALSE(OsPathExists(marker)) << "a client makes none";

    SecondProcess service("MonitorService", GetServiceNames());
    ASSERT_EQ("online", service.ReadLine());
    EXPECT_TRUE(isOnline());
    {
        SecondProcess second("MonitorService", GetServiceNames());
        EXPECT_EQ("offline", second.ReadLine());
    }
    EXPECT_TRUE(isOnline()) << "the marker is still the first one's";
    service.Kill();
    service.WaitForExit();
    EXPECT_TRUE(OsPathExists(marker));
    EXPECT_EQ(OS_STS_SUCCESS, COsMonitorOnline::TestServiceLock());
    EXPECT_FALSE(isOnline());

    COsMonitorOnline next;
    EXPECT_TRUE(next.SetOnline()) << "in place of the one that was killed";
    EXPECT_TRUE(isOnline()) << "though nobody sees a process of its name";
    EXPECT_TRUE(next.SetOnline());
    next.SetOffline();
    EXPECT_FALSE(next.IsOnline());
    EXPECT_FALSE(OsPathExists(marker));
}

TEST(MonitorListener, IsCalledByOneThreadAtATime)
{
    RunningServices services;
    std::atomic<int> running = 0;
    std::vector<int> last(4, -1); // last number of each thread
    OsClientNotifier listener(nullptr, nullptr);
    listener.RunInOrder([] { FAIL() << "closed"; });
    listener.Open();
    constexpr int count = 1000;
    std::vector<std::jthread> threads;
    for (size_t thread = 0; thread < last.size(); ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 0; i < count; ++i) {
                listener.RunInOrder([&, thread, i] {
                    EXPECT_EQ(1, ++running);
                    EXPECT_EQ(i, ++last[thread]);
                    --running;
                });
            }
        });
    }
    threads.clear();
    EXPECT_EQ(std::vector<int>(last.size(), count - 1), last);

    EXPECT_THROW(listener.RunInOrder([] { throw 1; }), int);
    std::string order;
    listener.RunInOrder([&] {
        listener.RunInOrder([&] { order += "2"; });
        order += "1";
    });
    EXPECT_EQ("12", order);
}

} // namespace
