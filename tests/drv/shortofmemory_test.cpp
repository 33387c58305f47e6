// Tests of the library when memory allocations fail. Whichever of them fails, the caller must get a
// reply, and the reply must be true.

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

// Which allocations fail: the first `good` ones succeed, the next `bad` ones fail.
struct Lack {
    int good = INT_MAX;
    int bad = 0;
};

constexpr int s_allFine = 0;
constexpr int s_enough = 1; // there was enough memory: no allocation failed
constexpr int s_wrong = 2;

// Runs a test that calls Part() once. Part() forks the process several times, and different
// allocations fail in each child process. The children continue the test with copies of the memory
// and the files, so the steps before Part() run only once. The tests need separate processes
// because a process can open a driver only once.
class Host {
public:
    // The function that is tested. Returns an error message, or an empty string on success.
    using Way = std::function<std::string(Host& a_host)>;

    explicit Host(int a_sparsely) : m_sparsely(a_sparsely) {}

    // Runs the test. Returns the code with which this process must exit. If the test throws an
    // exception, the process is terminated, which counts as a failure.
    int Go(const Way& a_way) noexcept;
    // Forks child processes, and returns in each child which allocations must fail there. In some
    // children, a single allocation fails. In the others, an allocation and all later ones fail. In
    // the original process, waits until all children have ended, and returns a Lack without
    // failures. Each child gets its own copy of a_folder.
    Lack Part(const std::string& a_folder = "");

    bool hasFailed = false; // an allocation has failed

private:
    static void BeginOther(const std::string& a_folder);
    void AwaitOther();

    static constexpr size_t ms_others = 6; // maximum number of children that run at the same time
    const int m_sparsely;
    Lack m_lack;
    bool m_isOther = false;

    std::map<pid_t, Lack> m_others;
    bool m_areFine = true;
    bool m_haveLacked = false; // an allocation has failed in at least one child
    bool m_isOver = false;
};

// Hides /var, which contains real data. Without enough memory to read the configuration, the
// library could otherwise write there.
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
    constexpr unsigned patience = 100; // in seconds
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

// The OS services start completely or not at all.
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
        OsServicesStart(nullptr); // now there is enough memory
        const bool isWhole = tree.Path("var/morva") == COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        OsServicesStop();
        return !isStopped ? "they still run" : !isWhole ? "they don't start again" : "";
    };
    LackEachRequest(way, 20);
}

// The other exported functions of the library must also return a reply.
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

// Objects that other programs create must still work after one of their functions has failed.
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

// Sends the tasks of a front end. The parameter is the task in which allocations fail. If the
// status of a task is "success", the result must be correct.
class DriverShortOfMemory : public ShortOfMemory, public testing::WithParamInterface<const char*> {
protected:
    // Occupies the port of the log collector, in a network that only this process uses. The driver
    // then starts no thread for the log collector.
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

    // Returns the name of the task before which the process is forked. This is the task in which
    // allocations fail. If that task comes after <scanbegin>, the process is forked before
    // <scanbegin>, because a forked process doesn't have the threads of a running scan.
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
        // If the task fails for lack of memory, it must succeed at the second attempt.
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
        // Either both settings are changed, or none.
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
                // The simulator draws a small sheet quickly.
                RunningDriver::Control("sheets 1\nsheet 1 size 600 600");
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
        // If the driver couldn't be closed, a second attempt succeeds.
        const bool isClosed =
            status("interfaceclose") == "success" || status("interfaceclose") == "success";
        return isClosed ? "" : "it stays open";
    };
    LackEachRequest(way, 20);
}

} // namespace
