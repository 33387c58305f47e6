#include "os/network/os_cosusbhttp.h"

#include <chrono>
#include <gmock/gmock.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_bytes.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/document/os_cosjson.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_cosusbhttpimpl.h"
#include "os/network/os_panelbuttons.h"
#include "tests/os/monitor/fake_model.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"
#include "tests/support/web_scanner.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// A simulated scanner that no other computer uses. It doesn't reply to requests for events.
class RegisteredScanner : public FakeWebScanner {
public:
    RegisteredScanner()
    {
        SetReply("GET /api/config/settings", 200,
                 R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"scanner1"}})");
        SetReply("GET /api/scanner/status", 200, R"({"Status":{"SerialNum":"4711"}})");
        SetReply("GET /api/scanner/event?", {{0}});
        SetReply("POST /api/scanner/event", 200, R"({"Registered":"yes"})");
    }
    int CountRequests(const std::string& a_requestStart) const
    {
        return static_cast<int>(
            std::ranges::count_if(GetReceivedRequests(), [&](const std::string& a_request) {
                return a_request.starts_with(a_requestStart);
            }));
    }
    std::string FindLastRequest(const std::string& a_requestStart) const
    {
        std::string last;
        for (const std::string& request : GetReceivedRequests()) {
            last = request.starts_with(a_requestStart) ? request : last;
        }
        return last;
    }
};

class UsbHttp : public testing::Test {
protected:
    UsbHttp()
    {
        SetConfigValue(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_SETTLING, "0");
        SetConfigValue(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_WAITING, "50");
        SetConfigValue(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_POST_COOL_DOWN, "50");
        WriteList("off");
        WriteButtons("1234");
    }
    static void SetConfigValue(EOSCFGTAG a_tag, const char* a_value)
    {
        EXPECT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, a_tag, a_value));
    }
    void WriteList(const std::string& a_tls) const
    {
        TemporaryRoot::Write(
            folder + "/pnp.list",
            "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
            "<folder>tav100</folder><vuscannerservice>true</vuscannerservice><ether>"
            "<vid>0x1209</vid><pid>0x1</pid><ipv4>" +
                scanner.GetHostAndPort() + "</ipv4><tls>" + a_tls +
                "</tls></ether></device></devicelist>");
    }
    void WriteButtons(const std::string& a_pin) const
    {
        TemporaryRoot::Write(
            folder + "/test.buttons",
            "<ocpbuttons><displaystring>Ann's \xC3\xA4</displaystring><securitypin>" + a_pin +
                "</securitypin><button><buttonnumber>3</buttonnumber>"
                "<text>Mail</text><program>/bin/true</program>"
                "<owner>any</owner></button></ocpbuttons>");
    }
    bool Start()
    {
        client.MonitorUserChanged("true", "1", "ann");
        return client.MonitorStart(nullptr);
    }
    std::string Event() const { return TemporaryRoot::Read(folder + "/test.events"); }

    const RunningServices services;
    const std::string folder = services.Tree().Path("test");
    RegisteredScanner scanner;
    COsUsbHttp client{~0U, folder.c_str(), nullptr, true, nullptr, 0};
};

// Tests the complete sequence: the client reads the settings, registers with the scanner, receives
// a button event, and ends.
TEST_F(UsbHttp, ReceivesAButtonEvent)
{
    scanner.SetReply(
        "GET /api/config/settings",
        {{429},
         {429},
         {200, R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"scanner1"}})"}});
    ASSERT_TRUE(Start());
    EXPECT_TRUE(client.MonitorStart(nullptr)) << "it runs already";
    EXPECT_THAT(TemporaryRoot::Read(folder + "/test.inquiry"), HasSubstr("\"SerialNum\":\"4711\""));
    const std::string filter = OsScannerServiceFilePath("filters", "tav100.filter");
    EXPECT_THAT(TemporaryRoot::Read(filter), HasSubstr("<usb>"));
    EXPECT_EQ(OS_STS_SUCCESS, client.GetApiConfigSettings(false));
    ASSERT_EQ(0, std::remove(filter.c_str()));
    EXPECT_EQ(OS_STS_UPDATE, client.GetApiConfigSettings(false));

    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("GET /api/scanner/event?") == 1; }));
    const std::string post = scanner.FindLastRequest("POST");
    EXPECT_THAT(post, HasSubstr("\"DisplayString\":\"Ann%27s%20%C3%A4\",\"SecurityPin\":\"1234\""));
    EXPECT_THAT(post, HasSubstr("{\"ButtonNumber\":\"3\",\"Text\":\"Mail\""));
    EXPECT_THAT(scanner.FindLastRequest("GET /api/scanner/event"),
                HasSubstr("&EventSeqNum=0&Timeout=30&LP"));
    EXPECT_TRUE(WaitUntil([&] { return Event().find("monitoring") != std::string::npos; }));

    // If an event from the scanner names a program, this program must not be started.
    scanner.SetReply(
        "GET /api/scanner/event?",
        {{200, R"({"Event":"3","EventSeqNum":"7","program":"/bin/evil","Username":"x"})"},
         {200, R"({"Registered":{"EventSeqNum":"skip"}})"},
         {408}});
    client.UpdateOcp(true);
    ASSERT_TRUE(WaitUntil([&] {
        return scanner.FindLastRequest("GET /api/scanner/event").find("EventSeqNum=7") !=
               std::string::npos;
    }));
    client.MonitorStop(true);
    EXPECT_GE(scanner.CountRequests("DELETE"), 2);
    EXPECT_THAT(Event(), Not(HasSubstr("evil")));
}

TEST_F(UsbHttp, AddsUserAndProgramToButtonEvents)
{
    scanner.SetReply(
        "GET /api/scanner/event?",
        {{200, R"({"Event":"3","EventSeqNum":"7","program":"/bin/evil","PROGRAM":"x"})"}, {403}});
    ASSERT_TRUE(Start());
    ASSERT_TRUE(WaitUntil([&] { return Event().find("\"3\"") != std::string::npos; }));
    const std::string event = Event();
    EXPECT_THAT(event, HasSubstr(R"(,"username":"ann","owner":"any","program":"/bin/true",)"
                                 R"("Event":"3","EventSeqNum":"7"})"));
    EXPECT_THAT(event, testing::StartsWith("{\"timestamp\":\""));
    COsJson json;
    EXPECT_TRUE(json.Load(event.c_str(), nullptr));
}

// After the settings were read, the scanner service may delete the .events file. An event that is
// written too early would be lost.
TEST_F(UsbHttp, RegistersOnlyAfterTheSettlingTime)
{
    SetConfigValue(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_SETTLING, "300");
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(Start());
    client.MonitorUserChanged("true", "2", "bob");
    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("POST") == 1; }));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
}

// A request for events can last 30 seconds. It must end when the buttons change or the user logs
// out.
TEST_F(UsbHttp, RegistersAgainAfterChanges)
{
    ASSERT_TRUE(Start());
    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("GET /api/scanner/event?") == 1; }));
    WriteButtons("5678");
    ASSERT_TRUE(WaitUntil(
        [&] { return scanner.FindLastRequest("POST").find("5678") != std::string::npos; }));
    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("GET /api/scanner/event?") >= 2; }));

    const int ends = scanner.CountRequests("DELETE");
    client.MonitorUserChanged("false", "1", "");
    EXPECT_GT(scanner.CountRequests("DELETE"), ends);
    const int posts = scanner.CountRequests("POST");
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    EXPECT_EQ(posts, scanner.CountRequests("POST")) << "nobody is logged in";
    const int polls = scanner.CountRequests("GET /api/scanner/event?");
    client.MonitorUserChanged("true", "2", "bob");
    EXPECT_TRUE(WaitUntil([&] { return scanner.CountRequests("POST") > posts; }));
    // UpdateOcp below can only end a request that has begun.
    ASSERT_TRUE(
        WaitUntil([&] { return scanner.CountRequests("GET /api/scanner/event?") > polls; }));

    // With this configuration value, the existence of the file "logout" means that the user has
    // logged out.
    SetConfigValue(OS_CFGTAG_FORCE_HTTP_EVENT_LOGOUT_SUPPORTED, "1");
    const std::string gone = OsScannerServiceFilePath("filters", "logout");
    TemporaryRoot::Write(gone, "");
    client.UpdateOcp(true);
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    const int before = scanner.CountRequests("POST");
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    EXPECT_EQ(before, scanner.CountRequests("POST"));
    ASSERT_EQ(0, std::remove(gone.c_str()));
    EXPECT_TRUE(WaitUntil([&] { return scanner.CountRequests("POST") > before; }));
    const auto start = std::chrono::steady_clock::now();
    client.MonitorStop(true);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    EXPECT_TRUE(client.MonitorStart(nullptr));
}

TEST_F(UsbHttp, RetriesWhileTheScannerIsBusy)
{
    scanner.SetReply("POST /api/scanner/event", {{403}, {403}, {200}});
    scanner.SetReply("DELETE /api/scanner/event", {{429}, {429}, {404}});
    ASSERT_TRUE(Start());
    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("GET /api/scanner/event?") == 1; }));
    EXPECT_EQ(3, scanner.CountRequests("POST"));
    EXPECT_EQ(OS_STS_SUCCESS, client.PostApiScannerEvent(true, false)) << "nothing new";
    EXPECT_EQ(3, scanner.CountRequests("POST"));
    scanner.SetReply("POST /api/scanner/event", {{403}});
    EXPECT_EQ(OS_STS_NOTOWNER, client.PostApiScannerEvent(true, true));
    scanner.SetReply("POST /api/scanner/event", {{200, "<html>sorry</html>"}});
    EXPECT_EQ(OS_STS_FAILED, client.PostApiScannerEvent(true, true));
    ASSERT_EQ(0, std::remove((folder + "/test.buttons").c_str()));
    EXPECT_EQ(OS_STS_FILENOTFOUND, client.PostApiScannerEvent(true, true));
}

// A setup program requests the pairing of this computer with a scanner by writing a file, and waits
// for a file with the result.
TEST_F(UsbHttp, CompletesAPairing)
{
    const auto file = [](const char* a_ending) {
        return OsScannerServiceFilePath("filters", std::string("tav100") + a_ending);
    };
    ASSERT_EQ(0, std::remove((folder + "/test.buttons").c_str()));
    TemporaryRoot::Write(file(".pi"), "c0a80007");
    TemporaryRoot::Write(file(".pifilterset"), "");
    EXPECT_EQ(OS_STS_FILENOTFOUND, client.PostApiScannerEvent(true, true));
    EXPECT_FALSE(OsPathExists(file(".pi"))) << "the program has gone, and nobody waits";
    EXPECT_FALSE(OsPathExists(file(".pifilterset")));
    {
        COsFile mark;
        ASSERT_EQ(OS_STS_SUCCESS, OsAcquireLockFile(mark, file(".pifilterset"), 0));
        EXPECT_EQ(OS_STS_FILENOTFOUND, client.PostApiScannerEvent(true, true));
        EXPECT_TRUE(OsPathExists(file(".pifilterset"))) << "another one is at work";
    }

    const DisguisedProcess wizard(services.Tree(), "morvasetupwizard");
    if (!wizard.IsEffective()) {
        GTEST_SKIP() << "no process can pass for another one here";
    }
    // Start the threads only now, so that they also see the command line that DisguisedProcess has
    // changed.
    ASSERT_TRUE(client.MonitorStart(nullptr));
    const struct {
        int answer;
        EOSSTS status;
        const char* outcome;
    } rows[] = {
        {200, OS_STS_SUCCESS, "success"},
        {403, OS_STS_NOTOWNER, "notowner"},
        {429, OS_STS_BUSY, "busy"},
        {500, OS_STS_FAILED, "fail"},
    };
    const auto requestPairing = [&] {
        TemporaryRoot::Write(file(".pi"), "c0a80007");
        TemporaryRoot::Write(file(".pifilterset"), "");
        std::ignore = COsFile::Delete(file(".pistatus").c_str(), OS_FILETYPE_FILE);
    };
    for (const auto& row : rows) {
        scanner.SetReply("POST /api/scanner/event", row.answer, "{}");
        requestPairing();
        EXPECT_EQ(row.status, client.PostApiScannerEvent(true, true));
        EXPECT_EQ(row.outcome, TemporaryRoot::Read(file(".pistatus")));
        EXPECT_THAT(scanner.FindLastRequest("POST"), HasSubstr("\"PairingId\":\"c0a80007\""));
    }

    // If the monitor is stopped before the scanner has replied, there is no result. The next
    // monitor asks the scanner again.
    scanner.SetReply("POST /api/scanner/event", {{0}});
    requestPairing();
    const int posts = scanner.CountRequests("POST");
    client.MonitorUserChanged("true", "1", "ann");
    ASSERT_TRUE(WaitUntil([&] { return scanner.CountRequests("POST") > posts; }));
    client.MonitorStop(false);
    EXPECT_FALSE(OsPathExists(file(".pistatus")));
}

// If TLS is required, no request is sent without it. If TLS is optional, requests are sent with and
// without it.
TEST_F(UsbHttp, ObeysTheTlsSettingOfTheScanner)
{
    WriteList("on");
    ASSERT_TRUE(Start());
    client.MonitorStop(false);
    EXPECT_EQ(0, scanner.CountRequests("GET"));
    WriteList("try");
    ASSERT_TRUE(client.MonitorStart(nullptr));
    EXPECT_GE(scanner.CountRequests("GET"), 2);
}

TEST_F(UsbHttp, ReturnsAnIdentifierWithoutMemory)
{
    char id[64] = "not written";
    {
        const FailingAllocations scarce(0);
        const COsUsbHttp noClient(0, nullptr, nullptr, false, id, sizeof id);
    }
    EXPECT_STRNE("not written", id);
}

static std::string s_traced;

TEST_F(UsbHttp, SendsRequestsOfCallers)
{
    COsUsbHttp own(
        0, folder.c_str(),
        [](void* a_text) {
            s_traced.append(static_cast<const char*>(a_text)).append("|");
            return OS_STS_SUCCESS;
        },
        true, nullptr, 0);
    char* reply = nullptr;
    unsigned size = 1;
    int status = 0;
    const auto request = [&] {
        return own.WriteRead("POST", "api/x", "{\"SecurityPin\":\"12\"}and more", 20, &reply, &size,
                             1000, false, &status);
    };
    EXPECT_EQ(OS_STS_FAILED, request()) << "it has no scanner yet";
    EXPECT_EQ(0U, size);

    const std::string test = folder + "/request";
    TemporaryRoot::Write(test, R"({"method":"GET","uri":"api/test?y=1","timeout":"0"})");
    setenv("TAV_USBHTTPTEST", test.c_str(), 1);
    ASSERT_TRUE(own.MonitorStart(nullptr));
    EXPECT_EQ(1, scanner.CountRequests("GET /api/test?y=1"));

    scanner.SetReply("POST /api/x", 201, "done");
    s_traced.clear();
    EXPECT_EQ(OS_STS_SUCCESS, request());
    EXPECT_EQ(201, status);
    ASSERT_STREQ("done", reply);
    EXPECT_EQ(4U, size);
    OsMemFree(reply);
    EXPECT_EQ("POST /api/x\n{\"SecurityPin\":\"12\"}", scanner.FindLastRequest("POST"));
    EXPECT_EQ("\n>>> REQUEST BEGIN|POST|http://" + scanner.GetHostAndPort() +
                  "/api/x|{\"SecurityPin\":\"***\"}|>>> REQUEST END|"
                  "\n>>> RESPONSE BEGIN|done|>>> RESPONSE END|",
              s_traced);
}

TEST_F(UsbHttp, HidesThePinInTheLog)
{
    for (const char* text : {R"({"SecurityPin":"12,\"}34","X":1})", R"({"SecurityPin" : 1234})",
                             R"("SecurityPin":"1234)", R"("SecurityPin":)", R"("SecurityPin")",
                             R"("SecurityPin":"12\)"}) {
        EXPECT_THAT(OsHidePin(text), Not(HasSubstr("12"))) << text;
    }
    EXPECT_THAT(OsHidePin(R"({"SecurityPin":"12,\"}34","X":1})"), HasSubstr(R"(","X":1})"));
    EXPECT_EQ("nothing", OsHidePin("nothing"));
}

// A connected scanner is queried every few seconds. If it never replies, this must be logged only
// once.
TEST_F(UsbHttp, LogsAMissingReplyOverUsbOnce)
{
    TemporaryRoot::Write(folder + "/pnp.list",
                         "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
                         "<vuscannerservice>true</vuscannerservice><usb><vid>0x1209</vid>"
                         "<pid>0x1</pid></usb></device></devicelist>");
    COsUsbHttp cable(~0U, folder.c_str(), nullptr, true, nullptr, 0);
    ASSERT_TRUE(cable.MonitorStart(nullptr));
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(OS_STS_FAILED, cable.GetApiConfigSettings(true));
    }
    char log[512];
    g_poslog->Flush();
    ASSERT_EQ(0, g_poslog->GetFilename(log, sizeof log));
    const std::string text = TemporaryRoot::Read(log);
    const size_t line = text.find("WriteRead failed");
    EXPECT_NE(text.npos, line);
    EXPECT_EQ(text.npos, text.find("WriteRead failed", line + 1)) << text;
}

TEST_F(UsbHttp, AddsAHeaderToRequestsOverUsb)
{
    const std::string post =
        COsUsbHttpImpl::CreateHttpRequestForUsb("POST", "http://usb/api", "0123456789");
    EXPECT_EQ(post.size(), OsReadLittleEndian<uint32_t>(post.data()));
    EXPECT_EQ(57U, OsReadLittleEndian<uint32_t>(post.data() + 4));
    EXPECT_THAT(post, HasSubstr("Content-Length: 10\r\n"));
    EXPECT_EQ(56, COsUsbHttpImpl::CreateHttpRequestForUsb("DELETE", "http://usb/api", "")[4]);
    EXPECT_EQ("", COsUsbHttpImpl::CreateHttpRequestForUsb("PUT", "http://usb/api", ""));

    // For debugging, each transfer can be written to a separate file.
    SetConfigValue(OS_CFGTAG_FORCE_USB_EVENT_DUMP, "1");
    const auto* const bytes = reinterpret_cast<const unsigned char*>("a\0b");
    client.UsbEventDump(true, "../x", bytes, 3);
    client.UsbEventDump(true, "../x", nullptr, 3);
    std::set<std::string> dumps;
    OsForEachEntry(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) + std::string("/usb"),
                   [&](const OsFolderEntry& a_entry) {
                       dumps.insert(TemporaryRoot::Read(a_entry.path).substr(0, 9));
                       return true;
                   });
    EXPECT_THAT(dumps, testing::ElementsAre(std::string("a\0b", 3), "bad value"));
}

TEST_F(UsbHttp, LeavesOutButtonsWithoutAProgram)
{
    const auto button = [](const char* a_number, const std::string& a_rest) {
        return "<button><buttonnumber>" + std::string(a_number) + "</buttonnumber>" + a_rest +
               "</button>";
    };
    const std::string works = "<program>/bin/true</program>";
    OsPanelButtons buttons;
    EXPECT_TRUE(OsReadPanelButtons(
        "<ocpbuttons>" + button("12", works) + button("2", "<program>/no/program</program>") +
            button("5", "<papersource>Flatbed</papersource>" + works) +
            button("4", "<papersource>Adf</papersource><text>\"a\"</text>" + works) +
            "</ocpbuttons>",
        0, "ann", 9, &buttons));
    EXPECT_EQ(R"("EventButtons":[{"ButtonNumber":"4","Text":"%22a%22","PaperSource":"ADF",)"
              R"("OcpGraphicLocation":"Left","Image":""},{"ButtonNumber":"5","Text":"",)"
              R"("PaperSource":"Either","OcpGraphicLocation":"Left","Image":""}])",
              buttons.eventButtons);
    EXPECT_EQ("ann", buttons.displayString);
    EXPECT_EQ("", buttons.displayImage);

    const std::string picture = OsScannerServiceFilePath("avatars", "ann.png");
    TemporaryRoot::Write(picture, "png");
    EXPECT_TRUE(OsReadPanelButtons("<ocpbuttons>" +
                                       button("1", "<filename>" + picture + "</filename>" + works) +
                                       "</ocpbuttons>",
                                   0, "ann", 9, &buttons));
    EXPECT_EQ("cG5n", buttons.displayImage);
    EXPECT_THAT(buttons.eventButtons, HasSubstr("\"Image\":\"cG5n\""));
    EXPECT_TRUE(OsReadPanelButtons("<ocpbuttons>" + button("12", works) + "</ocpbuttons>", 0,
                                   "../ann", 9, &buttons));
    EXPECT_EQ("", buttons.eventButtons);
    EXPECT_FALSE(OsReadPanelButtons("<ocpbuttons><button>", 0, "ann", 9, &buttons));
}

// Otherwise the owner of a .buttons file could send private files of other users to a scanner.
TEST_F(UsbHttp, LeavesOutPrivateImagesThatAnotherUserHasChosen)
{
    constexpr uid_t self = 65'534;
    const std::string image = folder + "/home/icon.png";
    TemporaryRoot::Write(image, "png");
    ASSERT_EQ(0, chown(image.c_str(), self, self));
    ASSERT_EQ(0, chown((folder + "/home").c_str(), self, self));
    for (const std::string& open : {services.Tree().RootPath(), folder}) {
        ASSERT_EQ(0, chmod(open.c_str(), 0755));
    }
    constexpr struct {
        mode_t folderMode;
        mode_t imageMode;
        bool isSent;
    } cases[] = {
        {0755, 0644, true},
        {0700, 0644, false},
        {0755, 0640, false},
    };
    for (const auto& [folderMode, imageMode, isSent] : cases) {
        ASSERT_EQ(0, chmod((folder + "/home").c_str(), folderMode));
        ASSERT_EQ(0, chmod(image.c_str(), imageMode));
        OsPanelButtons buttons;
        ASSERT_EQ(0, seteuid(self));
        EXPECT_TRUE(OsReadPanelButtons("<ocpbuttons><displayimage>" + image +
                                           "</displayimage><button><buttonnumber>1</buttonnumber>"
                                           "<program>/bin/true</program><filename>" +
                                           image + "</filename></button></ocpbuttons>",
                                       self, "ann", 9, &buttons));
        ASSERT_EQ(0, seteuid(0));
        EXPECT_EQ(isSent ? "cG5n" : "", buttons.displayImage) << folderMode;
        EXPECT_EQ(isSent, buttons.eventButtons.find("cG5n") != std::string::npos);
    }
}

// The installation of a driver replaces the USB devices in the filter and keeps the network
// scanners.
TEST_F(UsbHttp, ReplacesOnlyTheUsbDevicesInAFilter)
{
    const std::string file = folder + "/tav100.filter";
    const std::string network = "<device><ether><ipdns>scanner1</ipdns></ether></device>";
    TemporaryRoot::Write(file,
                         "<devicelist><device><usb>old</usb></device>" + network + "</devicelist>");
    const char* config = "<devdevicelist><devicelist><device><usb>new</usb>"
                         "<usenewpnplist>true</usenewpnplist></device>"
                         "<device><wifi></wifi></device></devicelist></devdevicelist>";
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, file.c_str(), config));
    const std::string filter =
        "<devicelist>\r\n\t<device><usb>new</usb></device>\r\n\t" + network + "\r\n</devicelist>";
    EXPECT_EQ(filter, TemporaryRoot::Read(file));

    const std::string same = "\n" + filter + "\n<simdefault>true</simdefault>";
    TemporaryRoot::Write(file, same);
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, file.c_str(), config));
    EXPECT_EQ(same, TemporaryRoot::Read(file)) << "it says the same";
    EXPECT_EQ(OS_STS_FAILED, COsUsbHttp::PrimeFilterFile(false, file.c_str(), "<nothing/>"));
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, nullptr, nullptr));
    EXPECT_THAT(TemporaryRoot::Read(OsScannerServiceFilePath("filters", "tav100.filter")),
                HasSubstr("<usb>"));
}

} // namespace
