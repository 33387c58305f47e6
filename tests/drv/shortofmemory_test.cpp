// A host that runs short of memory while it starts, works or stops. Whichever request fails, it
// gets an answer, and a true one.

#include <algorithm>
#include <arpa/inet.h>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <optional>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include "drv/compiler/drv_dbcentry.h"
#include "drv/driverentry.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslnk.h"
#include "os/base/text/os_coslocale.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/start/os_services.h"
#include "tests/support/own_network.h"
#include "tests/support/running_driver.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/wait_until.h"

namespace {

namespace fs = std::filesystem;

// The requests that fail: so many, after the good ones.
struct Lack {
    int good = INT_MAX;
    int bad = 0;
};

constexpr int s_allFine = 0;
constexpr int s_enough = 1; // memory, since nothing asked for so much
constexpr int s_wrong = 2;

// A host on its way, in a process of its own, since a driver opens once in the life of one. Where
// it parts, others go on from there, with copies of its memory and its files: the way until there
// is gone once.
class Host {
public:
    // Gives what went wrong, or nothing.
    using Way = std::function<std::string(Host& a_host)>;

    explicit Host(int a_sparsely) : m_sparsely(a_sparsely) {}

    // Gives the exit code. Whoever throws has failed.
    int Go(const Way& a_way) noexcept;
    // Gives each of the others its lack, a later request each, the first ones all, until there was
    // enough for everything; and none to this one, which goes on when they have ended.
    Lack Part(const std::string& a_folder = "");

    bool hasFailed = false; // a request

private:
    static void BeginOther(const std::string& a_folder);
    void AwaitOther();

    static constexpr size_t ms_others = 6; // at a time
    const int m_sparsely;
    Lack m_lack;
    bool m_isOther = false;

    std::map<pid_t, Lack> m_others;
    bool m_areFine = true;
    bool m_haveLacked = false; // one at least
    bool m_isOver = false;
};

// Below /var lies other people's data, which no start may reach that can't read where its own is.
bool HideVar() { return mount("none", "/var", "tmpfs", 0, nullptr) == 0; }

bool LeaveOthersMounts()
{
    return unshare(CLONE_NEWNS) == 0 &&
           mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

int Host::Go(const Way& a_way) noexcept
{
    if (!LeaveOthersMounts() || !HideVar()) {
        std::fprintf(stderr, "no /var of its own\n");
        return s_wrong;
    }
    std::string wrong = a_way(*this);
    if (wrong.empty() && !fs::is_empty("/var")) {
        wrong = "it has written to /var";
    }
    if (!wrong.empty()) {
        std::fprintf(stderr, "lacked %d after %d: %s\n", m_lack.bad, m_lack.good, wrong.c_str());
        return s_wrong;
    }
    return !m_isOther ? (m_areFine ? s_allFine : s_wrong) : hasFailed ? s_allFine : s_enough;
}

Lack Host::Part(const std::string& a_folder)
{
    for (const int bad : {1, INT_MAX}) {
        m_haveLacked = m_isOver = false;
        for (int good = 0; !m_isOver; good += 1 + good / m_sparsely) {
            const pid_t other = fork();
            if (other == 0) {
                m_isOther = true;
                m_lack = {good, bad};
                BeginOther(a_folder);
                return m_lack;
            }
            m_others[other] = {good, bad};
            if (m_others.size() == ms_others) {
                AwaitOther();
            }
        }
        while (!m_others.empty()) {
            AwaitOther();
        }
        m_areFine = m_areFine && m_haveLacked;
    }
    return {};
}

void Host::BeginOther(const std::string& a_folder)
{
    constexpr unsigned patience = 100; // seconds
    alarm(patience);
    constexpr const char* own = "/var/own";
    bool isAlone = LeaveOthersMounts() && HideVar();
    if (!a_folder.empty()) {
        fs::copy(a_folder, own, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
        isAlone = isAlone && mount(own, a_folder.c_str(), nullptr, MS_BIND, nullptr) == 0;
    }
    if (!isAlone || !HideVar()) {
        std::fprintf(stderr, "no files of its own\n");
        _exit(s_wrong);
    }
}

void Host::AwaitOther()
{
    int status = 0;
    const auto other = m_others.extract(::wait(&status));
    const int code = WIFEXITED(status) ? WEXITSTATUS(status) : s_wrong;
    if (code == s_wrong) {
        std::fprintf(stderr, "lacked %d after %d: ended with %x\n", other.mapped().bad,
                     other.mapped().good, status);
        m_areFine = false;
    }
    m_haveLacked = m_haveLacked || code == s_allFine;
    m_isOver = m_isOver || code == s_enough;
}

void LackEachRequest(const Host::Way& a_way, int a_sparsely)
{
    const pid_t host = fork();
    if (host == 0) {
        _exit(Host(a_sparsely).Go(a_way));
    }
    int status = 0;
    ASSERT_EQ(host, waitpid(host, &status, 0));
    EXPECT_EQ(s_allFine, status);
}

class ShortOfMemory : public testing::Test {
protected:
    void SetUp() override
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        GTEST_SKIP() << "the sanitizer allocates";
#endif
        if (geteuid() != 0) {
            GTEST_SKIP() << "only root can hide /var";
        }
    }
};

// They run whole or not at all.
TEST_F(ShortOfMemory, ServicesStartAndStop)
{
    const auto way = [](Host& a_host) -> std::string {
        const Lack lack = a_host.Part();
        const InstalledTree tree;
        bool isStarted = false;
        {
            const ScarceMemory scarce(lack.good, lack.bad);
            isStarted = OsServicesTryStart(nullptr);
            a_host.hasFailed = ScarceMemory::HasFailed();
        }
        const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        if (root != (isStarted ? tree.Path("var/morva") : "")) {
            return "the root is <" + root + ">";
        }
        {
            const ScarceMemory scarce(lack.good, lack.bad);
            OsServicesStop();
        }
        const bool isStopped = g_poscfg == nullptr && g_posmem == nullptr && g_poslog == nullptr;
        OsServicesStart(nullptr); // now there is enough
        const bool isWhole = tree.Path("var/morva") == COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        OsServicesStop();
        return !isStopped ? "they still run" : !isWhole ? "they don't start again" : "";
    };
    LackEachRequest(way, 20);
}

// The library's other functions.
TEST_F(ShortOfMemory, EveryFunctionAnswers)
{
    const auto way = [](Host& a_host) -> std::string {
        const Lack lack = a_host.Part();
        const InstalledTree tree;
        struct Call {
            const char* (*function)(const char*);
            const char* task;
            bool isAlwaysDone = false;
        };
        static constexpr Call s_calls[] = {
            {LogCollector, "<task><interfaceopen/></task>"},
            {LogCollector, "<task><checkfiles/></task>"},
            {LogCollector, "<task><logbegin/></task>"},
            {DataEntry, "<task><interfaceopen/></task>"},
            {DataEntry, "<task><sessionbegin/></task>"},
            {DeviceEvent, "<task><interfaceopen></interfaceopen></task>"},
            {DbcEntry, "<task><compile></compile></task>"},
            {DataEntry, "<task><interfaceclose/></task>", true},
            {LogCollector, "<task><interfaceclose/></task>", true},
        };
        for (const auto& [function, task, isAlwaysDone] : s_calls) {
            const char* reply = nullptr;
            {
                const ScarceMemory scarce(lack.good, lack.bad);
                reply = function(task);
                a_host.hasFailed = a_host.hasFailed || ScarceMemory::HasFailed();
            }
            if (reply == nullptr || *reply == '\0') {
                return std::string("no answer to ") + task;
            }
            if (isAlwaysDone && std::string(function(task)).find("success") == std::string::npos) {
                return std::string("never done: ") + task;
            }
        }
        return "";
    };
    LackEachRequest(way, 10);
}

// Those that other programs make: what one call couldn't do, the next one can.
TEST_F(ShortOfMemory, ObjectsWorkOn)
{
    const RunningServices services;
    int good = 0;
    bool hasFailed = true;
    for (; hasFailed; ++good) {
        SCOPED_TRACE(good);
        const int number = 1;
        COsLnk list(sizeof number, 1);
        COsXml document;
        ASSERT_EQ(OS_STS_SUCCESS, document.DocumentLoad("<task><add/></task>"));
        {
            const ScarceMemory scarce(good, 1);
            list.Add(&number);
            std::ignore = document.DispatchLoad("<task><add/></task>");
            COsCfg::GetEnvList();
            COsLocale locale;
            locale.GetLangInfo();
            locale.FindLanguageName(0, OS_LANGFIND_ENGLISH);
            hasFailed = ScarceMemory::HasFailed();
        }
        EXPECT_TRUE(list.Add(&number));
        std::ignore = document.Dispatch(nullptr);
        EXPECT_EQ(OS_STS_SUCCESS, document.DispatchLoad("<task><add/></task>"));
        EXPECT_EQ(OS_STS_SUCCESS, document.Dispatch(nullptr));
    }
    EXPECT_GT(good, 10);
}

// The tasks of a front end, and what has to be true after each that says "success".
class DriverShortOfMemory : public ShortOfMemory, public testing::WithParamInterface<const char*> {
protected:
    // In a network of this process. Then no thread collects logs.
    static OsFd TakeCollectorsPort()
    {
        UseOwnNetwork();
        OsFd port(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(41114);
        EXPECT_EQ(0, bind(port.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address));
        EXPECT_EQ(0, listen(port.Get(), 1));
        return port;
    }

    // Just before the task that falls short, or before the scan: a copy of a process has none of
    // the threads that scan.
    static std::string_view PartsAt()
    {
        constexpr std::string_view early[] = {"interfaceopen", "sessionbegin", "set", "get",
                                              "setmany"};
        return std::ranges::find(early, GetParam()) == std::end(early) ? "scanbegin" : GetParam();
    }
};
INSTANTIATE_TEST_SUITE_P(Driver, DriverShortOfMemory,
                         testing::Values("interfaceopen", "sessionbegin", "set", "get", "setmany",
                                         "scanbegin", "getoutput", "imageend", "scanend",
                                         "sessionend", "interfaceclose"),
                         [](const auto& a_info) { return std::string(a_info.param); });

TEST_P(DriverShortOfMemory, AnswersTruly)
{
    const auto way = [](Host& a_host) -> std::string {
        const OsFd port = PartsAt() == "interfaceopen" ? OsFd() : TakeCollectorsPort();
        const RunningDriver driver;
        std::optional<Lack> lack;
        const auto answer = [&](const std::string& a_name, const std::string& a_content) {
            const std::string zeros(20, '0');
            const std::string task = "<task bytes='" + zeros + "' id='" + zeros + "' reply='" +
                                     zeros + "'><" + a_name + ">" + a_content + "</" + a_name +
                                     "></task>";
            if (a_name == PartsAt() && !lack) {
                lack = a_host.Part(driver.Tree().Root());
            }
            const bool isShort = a_name == GetParam() && !a_host.hasFailed;
            const ScarceMemory scarce(isShort ? lack->good : INT_MAX, isShort ? lack->bad : 0);
            const char* const reply = DriverEntry(task.c_str());
            a_host.hasFailed = a_host.hasFailed || ScarceMemory::HasFailed();
            return reply;
        };
        const auto status = [&](const char* a_name, const char* a_content = "") {
            return DriverReply{answer(a_name, a_content)}.Status();
        };
        const bool isOpen = status("interfaceopen", "<callername>test</callername>") == "success";
        // With enough memory the same task succeeds.
        const bool hasSession =
            status("sessionbegin") == "success" || status("sessionbegin") == "success";
        if (hasSession != isOpen) {
            return isOpen ? "no session any more" : "a session without a driver";
        }
        const bool isSet =
            status("set", "<id>contrast</id><valuecurrent>20</valuecurrent>") == "success";
        const DriverReply first{answer("get", "<id>contrast</id>")};
        const DriverReply contrast{answer("get", "<id>contrast</id>")};
        if ((hasSession && (contrast.Value() == "20") != isSet) ||
            (first.Status() == "success" && first.Value() != contrast.Value())) {
            return "contrast " + contrast.text;
        }
        // All or none.
        const bool areSet =
            status("setmany",
                   "<set><id>contrast</id><valuecurrent>30</valuecurrent></set>"
                   "<set><id>documenttype</id><valuecurrent>photo</valuecurrent></set>") ==
            "success";
        const auto is = [&](const char* a_id, std::string_view a_value) {
            return DriverReply{answer("get", "<id>" + std::string(a_id) + "</id>")}.Value() ==
                   a_value;
        };
        if (hasSession &&
            (is("contrast", "30") != areSet || is("documenttype", "photo") != areSet)) {
            return "some are set";
        }
        const auto scan = [&] {
            if (isOpen) {
                RunningDriver::Control("sheets 1\nsheet 1 size 600 600"); // quickly drawn
            }
            return status("scanbegin") == "success";
        };
        const bool isScanning = scan() || scan();
        if (isScanning != isOpen) {
            return "no scan any more";
        }
        int images = 0;
        const bool isOver = !isScanning || WaitUntil([&] {
            const DriverReply image{answer("getoutput", "")};
            if (image.Status() == "success") {
                ++images;
                answer("imageend", "<imagefilename>" + image["imagefilename"] + "</imagefilename>");
            }
            return image.Status() == "endofoutput";
        });
        if (!isOver || images != (isScanning ? 2 : 0)) {
            return std::to_string(images) + " images";
        }
        status("scanend");
        status("sessionend");
        // What couldn't be closed can be closed later.
        const bool isClosed =
            status("interfaceclose") == "success" || status("interfaceclose") == "success";
        return isClosed ? "" : "it stays open";
    };
    LackEachRequest(way, 20);
}

} // namespace
