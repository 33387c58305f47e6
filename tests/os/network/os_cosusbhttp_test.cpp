#include "os/network/os_cosusbhttp.h"

#include <chrono>
#include <gmock/gmock.h>
#include <mutex>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_bytes.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosjson.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_cosusbhttpimpl.h"
#include "os/network/os_panelbuttons.h"
#include "tests/support/http_server.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

constexpr char s_tlsHello = 0x16;

// A scanner that answers as a test wants. What it has no answer for is left waiting.
class Scanner {
public:
    struct Answer {
        int status = 200;
        std::string text = "{}";
    };

    void Set(const std::string& a_request, std::vector<Answer> a_answers)
    {
        const std::lock_guard guard(m_lock);
        m_answers[a_request] = std::move(a_answers);
    }
    int Count(const std::string& a_start) const
    {
        const std::lock_guard guard(m_lock);
        return static_cast<int>(std::ranges::count_if(
            m_heard, [&](const std::string& a_request) { return a_request.starts_with(a_start); }));
    }
    std::string Last(const std::string& a_start) const
    {
        const std::lock_guard guard(m_lock);
        std::string last;
        for (const std::string& request : m_heard) {
            last = request.starts_with(a_start) ? request : last;
        }
        return last;
    }
    std::string Host() const { return m_server.Url("").substr(std::strlen("http://")); }

private:
    // The answers to a request in turn; the last one stays.
    std::string Take(const std::string& a_request)
    {
        const std::lock_guard guard(m_lock);
        if (a_request.starts_with(s_tlsHello)) {
            return "no";
        }
        m_heard.push_back(a_request);
        for (auto& [request, answers] : m_answers) {
            if (a_request.starts_with(request) && !answers.empty()) {
                const Answer answer = answers.front();
                if (answers.size() > 1) {
                    answers.erase(answers.begin());
                }
                return "HTTP/1.1 " + std::to_string(answer.status) +
                       " So\r\nConnection: close\r\n\r\n" + answer.text;
            }
        }
        return {};
    }

    mutable std::mutex m_lock;
    std::map<std::string, std::vector<Answer>> m_answers = {
        {"GET /api/config/settings",
         {{200, R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"scanner1"}})"}}},
        {"GET /api/scanner/status", {{200, R"({"Status":{"SerialNum":"4711"}})"}}},
        {"DELETE /api/scanner/event", {{404}}},
        {"POST /api/scanner/event", {{200, "{\"Registered\":\"yes\"}"}}},
    };
    std::vector<std::string> m_heard;
    HttpServer m_server{[this](const std::string& a_request) { return Take(a_request); }};
};

class UsbHttp : public testing::Test {
protected:
    UsbHttp()
    {
        SetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_SETTLING, "0");
        SetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_WAITING, "50");
        SetTime(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_POST_COOL_DOWN, "50");
        WriteList("off");
        WriteButtons("1234");
    }
    static void SetTime(EOSCFGTAG a_tag, const char* a_value)
    {
        EXPECT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, a_tag, a_value));
    }
    void WriteList(const std::string& a_tls) const
    {
        InstalledTree::Write(
            folder + "/pnp.list",
            "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
            "<folder>tav100</folder><vuscannerservice>true</vuscannerservice><ether>"
            "<vid>0x1209</vid><pid>0x1</pid><ipv4>" +
                scanner.Host() + "</ipv4><tls>" + a_tls + "</tls></ether></device></devicelist>");
    }
    void WriteButtons(const std::string& a_pin) const
    {
        InstalledTree::Write(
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
    std::string Event() const { return InstalledTree::Read(folder + "/test.events"); }

    const RunningServices services;
    const std::string folder = services.Tree().Path("test");
    Scanner scanner;
    COsUsbHttp client{~0U, folder.c_str(), nullptr, true, nullptr, 0};
};

// From the settings over the registration to a button, and to the end.
TEST_F(UsbHttp, BringsAButtonsEvent)
{
    scanner.Set(
        "GET /api/config/settings",
        {{429},
         {429},
         {200, R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"scanner1"}})"}});
    ASSERT_TRUE(Start());
    EXPECT_TRUE(client.MonitorStart(nullptr)) << "it runs already";
    EXPECT_THAT(InstalledTree::Read(folder + "/test.inquiry"), HasSubstr("\"SerialNum\":\"4711\""));

    ASSERT_TRUE(WaitUntil([&] { return scanner.Count("GET /api/scanner/event?") == 1; }));
    const std::string post = scanner.Last("POST");
    EXPECT_THAT(post, HasSubstr("\"DisplayString\":\"Ann%27s%20%C3%A4\",\"SecurityPin\":\"1234\""));
    EXPECT_THAT(post, HasSubstr("{\"ButtonNumber\":\"3\",\"Text\":\"Mail\""));
    EXPECT_THAT(scanner.Last("GET"), HasSubstr("&EventSeqNum=0&Timeout=30&LP "));
    EXPECT_TRUE(WaitUntil([&] { return Event().find("monitoring") != std::string::npos; }));

    // What a scanner says of programs is no reason to start them.
    scanner.Set("GET /api/scanner/event?",
                {{200, R"({"Event":"3","EventSeqNum":"7","program":"/bin/evil","Username":"x"})"},
                 {200, R"({"Registered":{"EventSeqNum":"skip"}})"},
                 {408}});
    client.UpdateOcp(true);
    ASSERT_TRUE(
        WaitUntil([&] { return scanner.Last("GET").find("EventSeqNum=7") != std::string::npos; }));
    client.MonitorStop(true);
    EXPECT_GE(scanner.Count("DELETE"), 2);
    EXPECT_THAT(Event(), Not(HasSubstr("evil")));
}

TEST_F(UsbHttp, WritesWhoseButtonItWas)
{
    scanner.Set(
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

// New buttons, and the end of the user's session, end a poll that would go on for half a minute.
TEST_F(UsbHttp, RegistersAgain)
{
    ASSERT_TRUE(Start());
    ASSERT_TRUE(WaitUntil([&] { return scanner.Count("GET /api/scanner/event?") == 1; }));
    WriteButtons("5678");
    ASSERT_TRUE(WaitUntil([&] { return scanner.Last("POST").find("5678") != std::string::npos; }));
    ASSERT_TRUE(WaitUntil([&] { return scanner.Count("GET /api/scanner/event?") >= 2; }));

    const int ends = scanner.Count("DELETE");
    client.MonitorUserChanged("false", "1", "");
    EXPECT_GT(scanner.Count("DELETE"), ends);
    const int posts = scanner.Count("POST");
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(posts, scanner.Count("POST")) << "nobody is logged in";
    client.MonitorUserChanged("true", "2", "bob");
    EXPECT_TRUE(WaitUntil([&] { return scanner.Count("POST") > posts; }));
    const auto start = std::chrono::steady_clock::now();
    client.MonitorStop(true);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    EXPECT_TRUE(client.MonitorStart(nullptr));
}

TEST_F(UsbHttp, WaitsForItsTurn)
{
    scanner.Set("POST /api/scanner/event", {{403}, {403}, {200}});
    scanner.Set("DELETE /api/scanner/event", {{429}, {429}, {404}});
    ASSERT_TRUE(Start());
    ASSERT_TRUE(WaitUntil([&] { return scanner.Count("GET /api/scanner/event?") == 1; }));
    EXPECT_EQ(3, scanner.Count("POST"));
    EXPECT_EQ(OS_STS_SUCCESS, client.PostApiScannerEvent(true, false)) << "nothing new";
    EXPECT_EQ(3, scanner.Count("POST"));
    scanner.Set("POST /api/scanner/event", {{403}});
    EXPECT_EQ(OS_STS_NOTOWNER, client.PostApiScannerEvent(true, true));
    scanner.Set("POST /api/scanner/event", {{200, "<html>sorry</html>"}});
    EXPECT_EQ(OS_STS_FAILED, client.PostApiScannerEvent(true, true));
    ASSERT_EQ(0, std::remove((folder + "/test.buttons").c_str()));
    EXPECT_EQ(OS_STS_FILENOTFOUND, client.PostApiScannerEvent(true, true));
}

// One that has to be secure hears nothing in clear; one that may be is asked both ways.
TEST_F(UsbHttp, IsAsSecureAsAsked)
{
    WriteList("on");
    ASSERT_TRUE(Start());
    client.MonitorStop(false);
    EXPECT_EQ(0, scanner.Count("GET"));
    WriteList("try");
    ASSERT_TRUE(client.MonitorStart(nullptr));
    EXPECT_GE(scanner.Count("GET"), 2);
}

TEST_F(UsbHttp, KeepsThePinToItself)
{
    for (const char* text : {R"({"SecurityPin":"12,\"}34","X":1})", R"({"SecurityPin" : 1234})",
                             R"("SecurityPin":"1234)", R"("SecurityPin":)", R"("SecurityPin")",
                             R"("SecurityPin":"12\)"}) {
        EXPECT_THAT(OsWithoutPin(text), Not(HasSubstr("12"))) << text;
    }
    EXPECT_THAT(OsWithoutPin(R"({"SecurityPin":"12,\"}34","X":1})"), HasSubstr(R"(","X":1})"));
    EXPECT_EQ("nothing", OsWithoutPin("nothing"));
}

TEST_F(UsbHttp, FramesRequestsForTheCable)
{
    const std::string post = COsUsbHttpImpl::UsbFrame("POST", "http://usb/api", "0123456789");
    EXPECT_EQ(post.size(), OsReadNumber<uint32_t>(post.data()));
    EXPECT_EQ(57U, OsReadNumber<uint32_t>(post.data() + 4));
    EXPECT_THAT(post, HasSubstr("Content-Length: 10\r\n"));
    EXPECT_EQ(56, COsUsbHttpImpl::UsbFrame("DELETE", "http://usb/api", "")[4]);
    EXPECT_EQ("", COsUsbHttpImpl::UsbFrame("PUT", "http://usb/api", ""));
}

TEST_F(UsbHttp, LeavesOutButtonsThatDoNothing)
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
        "ann", 9, &buttons));
    EXPECT_EQ(R"("EventButtons":[{"ButtonNumber":"4","Text":"%22a%22","PaperSource":"ADF",)"
              R"("OcpGraphicLocation":"Left","Image":""},{"ButtonNumber":"5","Text":"",)"
              R"("PaperSource":"Either","OcpGraphicLocation":"Left","Image":""}])",
              buttons.eventButtons);
    EXPECT_EQ("ann", buttons.displayString);
    EXPECT_TRUE(OsReadPanelButtons("<ocpbuttons>" + button("12", works) + "</ocpbuttons>", "../ann",
                                   9, &buttons));
    EXPECT_EQ("", buttons.eventButtons);
    EXPECT_FALSE(OsReadPanelButtons("<ocpbuttons><button>", "ann", 9, &buttons));
}

// An installation brings the devices on the cable up to date, and keeps the network scanners.
TEST_F(UsbHttp, PrimesAFilter)
{
    const std::string file = folder + "/tav100.filter";
    const std::string network = "<device><ether><ipdns>scanner1</ipdns></ether></device>";
    InstalledTree::Write(file,
                         "<devicelist><device><usb>old</usb></device>" + network + "</devicelist>");
    const char* config = "<devdevicelist><devicelist><device><usb>new</usb>"
                         "<usenewpnplist>true</usenewpnplist></device>"
                         "<device><wifi></wifi></device></devicelist></devdevicelist>";
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, file.c_str(), config));
    const std::string filter =
        "<devicelist>\r\n\t<device><usb>new</usb></device>\r\n\t" + network + "\r\n</devicelist>";
    EXPECT_EQ(filter, InstalledTree::Read(file));

    const std::string same = "\n" + filter + "\n<simdefault>true</simdefault>";
    InstalledTree::Write(file, same);
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, file.c_str(), config));
    EXPECT_EQ(same, InstalledTree::Read(file)) << "it says the same";
    EXPECT_EQ(OS_STS_FAILED, COsUsbHttp::PrimeFilterFile(false, file.c_str(), "<nothing/>"));
    EXPECT_EQ(OS_STS_SUCCESS, COsUsbHttp::PrimeFilterFile(false, nullptr, nullptr));
    EXPECT_THAT(InstalledTree::Read(OsServiceFile("filters", "tav100.filter")), HasSubstr("<usb>"));
}

} // namespace
