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

// Which allocations fail: the first `successCount` ones succeed, the next `failureCount` ones fail.
struct FailurePattern {
    int successCount = INT_MAX;
    int failureCount = 0;
};

constexpr int s_exitSuccess = 0;
constexpr int s_exitNoFailure = 1; // there was enough memory: no allocation failed
constexpr int s_exitError = 2;

// Runs a test in which memory allocations fail. The test must call ForkForEachFailure() once, which
// forks the process several times. Different allocations fail in each child process. The children
// continue the test with copies of the memory and the files, so the steps before
// ForkForEachFailure() run only once.
class ForkingTest {
public:
    // The steps of the test. Returns an error message, or an empty string on success.
    using TestSteps = std::function<std::string(ForkingTest& a_host)>;

    explicit ForkingTest(int a_stepDivisor) : m_stepDivisor(a_stepDivisor) {}

    // Runs the test. Returns the code with which this process must exit. If the test throws an
    // exception, the process is terminated, which counts as a failure.
    int Run(const TestSteps& a_steps) noexcept;
    // Forks child processes, and returns in each child which allocations must fail there. In some
    // children, a single allocation fails. In the others, an allocation and all later ones fail. In
    // the original process, waits until all children have ended, and returns a FailurePattern
    // without failures. Each child gets its own copy of a_folderToCopy.
    FailurePattern ForkForEachFailure(const std::string& a_folderToCopy = "");

    bool hasFailed = false; // an allocation has failed

private:
    static void BeginChild(const std::string& a_folder);
    void WaitForChild();

    static constexpr size_t ms_maxChildren =
        6; // maximum number of children that run at the same time
    const int m_stepDivisor;
    FailurePattern m_failurePattern;
    bool m_isChild = false;

    std::map<pid_t, FailurePattern> m_children;
    bool m_hasSucceeded = true;
    bool m_hasAnyAllocationFailed = false; // an allocation has failed in at least one child
    bool m_hadEnoughMemory = false;
};

// Hides /var, which contains real data. Without enough memory to read the configuration, the
// library could otherwise write there.
bool HideVar() { return mount("none", "/var", "tmpfs", 0, nullptr) == 0; }

bool UnshareMounts()
{
    return unshare(CLONE_NEWNS) == 0 &&
           mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

int ForkingTest::Run(const TestSteps& a_steps) noexcept
{
    if (!UnshareMounts() || !HideVar()) {
        std::fprintf(stderr, "no /var of its own\n");
        return s_exitError;
    }
    std::string wrong = a_steps(*this);
    if (wrong.empty() && !fs::is_empty("/var")) {
        wrong = "it has written to /var";
    }
    if (!wrong.empty()) {
        std::fprintf(stderr, "lacked %d after %d: %s\n", m_failurePattern.failureCount,
                     m_failurePattern.successCount, wrong.c_str());
        return s_exitError;
    }
    return !m_isChild  ? (m_hasSucceeded ? s_exitSuccess : s_exitError)
           : hasFailed ? s_exitSuccess
                       : s_exitNoFailure;
}

FailurePattern ForkingTest::ForkForEachFailure(const std::string& a_folderToCopy)
{
    for (const int bad : {1, INT_MAX}) {
        m_hasAnyAllocationFailed = m_hadEnoughMemory = false;
        for (int good = 0; !m_hadEnoughMemory; good += 1 + good / m_stepDivisor) {
            const pid_t other = fork();
            if (other == 0) {
                m_isChild = true;
                m_failurePattern = {good, bad};
                BeginChild(a_folderToCopy);
                return m_failurePattern;
            }
            m_children[other] = {good, bad};
            if (m_children.size() == ms_maxChildren) {
                WaitForChild();
            }
        }
        while (!m_children.empty()) {
            WaitForChild();
        }
        m_hasSucceeded = m_hasSucceeded && m_hasAnyAllocationFailed;
    }
    return {};
}

void ForkingTest::BeginChild(const std::string& a_folder)
{
    constexpr unsigned timeout = 100; // in seconds
    alarm(timeout);
    constexpr const char* own = "/var/own";
    bool isAlone = UnshareMounts() && HideVar();
    if (!a_folder.empty()) {
        fs::copy(a_folder, own, fs::copy_options::recursive | fs::copy_options::copy_symlinks);
        isAlone = isAlone && mount(own, a_folder.c_str(), nullptr, MS_BIND, nullptr) == 0;
    }
    if (!isAlone || !HideVar()) {
        std::fprintf(stderr, "no files of its own\n");
        _exit(s_exitError);
    }
}

void ForkingTest::WaitForChild()
{
    int status = 0;
    const auto other = m_children.extract(::wait(&status));
    const int code = WIFEXITED(status) ? WEXITSTATUS(status) : s_exitError;
    if (code == s_exitError) {
        std::fprintf(stderr, "lacked %d after %d: ended with %x\n", other.mapped().failureCount,
                     other.mapped().successCount, status);
        m_hasSucceeded = false;
    }
    m_hasAnyAllocationFailed = m_hasAnyAllocationFailed || code == s_exitSuccess;
    m_hadEnoughMemory = m_hadEnoughMemory || code == s_exitNoFailure;
}

void FailEachAllocation(const ForkingTest::TestSteps& a_steps, int a_stepDivisor)
{
    const pid_t host = fork();
    if (host == 0) {
        _exit(ForkingTest(a_stepDivisor).Run(a_steps));
    }
    int status = 0;
    ASSERT_EQ(host, waitpid(host, &status, 0));
    EXPECT_EQ(s_exitSuccess, status);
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
    const auto way = [](ForkingTest& a_host) -> std::string {
        const FailurePattern lack = a_host.ForkForEachFailure();
        const TemporaryRoot tree;
        bool isStarted = false;
        {
            const FailingAllocations scarce(lack.successCount, lack.failureCount);
            isStarted = OsServicesTryStart(nullptr);
            a_host.hasFailed = FailingAllocations::HasFailed();
        }
        const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        if (root != (isStarted ? tree.Path("var/morva") : "")) {
            return "the root is <" + root + ">";
        }
        {
            const FailingAllocations scarce(lack.successCount, lack.failureCount);
            OsServicesStop();
        }
        const bool isStopped = g_poscfg == nullptr && g_posmem == nullptr && g_poslog == nullptr;
        OsServicesStart(nullptr); // now there is enough memory
        const bool isWhole = tree.Path("var/morva") == COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        OsServicesStop();
        return !isStopped ? "they still run" : !isWhole ? "they don't start again" : "";
    };
    FailEachAllocation(way, 20);
}

TEST_F(ShortOfMemory, AllExportedFunctionsReply)
{
    const auto way = [](ForkingTest& a_host) -> std::string {
        const FailurePattern lack = a_host.ForkForEachFailure();
        const TemporaryRoot tree;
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
                const FailingAllocations scarce(lack.successCount, lack.failureCount);
                reply = function(task);
                a_host.hasFailed = a_host.hasFailed || FailingAllocations::HasFailed();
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
    FailEachAllocation(way, 10);
}

// Objects that other programs create must still work after one of their functions has failed.
TEST_F(ShortOfMemory, ObjectsWorkAfterAFailedCall)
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
            const FailingAllocations scarce(good, 1);
            list.Add(&number);
            std::ignore = document.DispatchLoad("<task><add/></task>");
            COsCfg::GetEnvList();
            COsLocale locale;
            locale.GetLangInfo();
            locale.FindLanguageName(0, OS_LANGFIND_ENGLISH);
            hasFailed = FailingAllocations::HasFailed();
        }
        EXPECT_TRUE(list.Add(&number));
        std::ignore = document.Dispatch(nullptr);
        EXPECT_EQ(OS_STS_SUCCESS, document.DispatchLoad("<task><add/></task>"));
        EXPECT_EQ(OS_STS_SUCCESS, document.Dispatch(nullptr));
    }
    EXPECT_GT(good, 10);
}

// Sends the commands of a front end. The parameter is the command in which allocations fail. If the
// status of a command is "success", the result must be correct.
class DriverShortOfMemory : public ShortOfMemory, public testing::WithParamInterface<const char*> {
protected:
    // Occupies the port of the log collector, in a network that only this process uses. The driver
    // then starts no thread for the log collector.
    static OsFd OccupyLogCollectorPort()
    {
        UseSeparateNetwork();
        OsFd port(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(41114);
        EXPECT_EQ(0, bind(port.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address));
        EXPECT_EQ(0, listen(port.Get(), 1));
        return port;
    }

    // Returns the name of the command before which the process is forked: the command in which
    // allocations fail, or <scanbegin> if that command comes later. The process can't be forked
    // during a scan, because the child wouldn't have the threads of the scan.
    static std::string_view GetForkTask()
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

TEST_P(DriverShortOfMemory, ReportsSuccessOnlyIfACommandWasExecuted)
{
    const auto way = [](ForkingTest& a_host) -> std::string {
        const OsFd port = GetForkTask() == "interfaceopen" ? OsFd() : OccupyLogCollectorPort();
        const RunningDriver driver;
        std::optional<FailurePattern> lack;
        const auto answer = [&](const std::string& a_name, const std::string& a_content) {
            const std::string zeros(20, '0');
            const std::string task = "<task bytes='" + zeros + "' id='" + zeros + "' reply='" +
                                     zeros + "'><" + a_name + ">" + a_content + "</" + a_name +
                                     "></task>";
            if (a_name == GetForkTask() && !lack) {
                lack = a_host.ForkForEachFailure(driver.Tree().RootPath());
            }
            const bool isShort = a_name == GetParam() && !a_host.hasFailed;
            const FailingAllocations scarce(isShort ? lack->successCount : INT_MAX,
                                            isShort ? lack->failureCount : 0);
            const char* const reply = DriverEntry(task.c_str());
            a_host.hasFailed = a_host.hasFailed || FailingAllocations::HasFailed();
            return reply;
        };
        const auto status = [&](const char* a_name, const char* a_content = "") {
            return DriverReply{answer(a_name, a_content)}.Status();
        };
        const bool isOpen = status("interfaceopen", "<callername>test</callername>") == "success";
        // If the command fails for lack of memory, it must succeed at the second attempt.
        const bool hasSession =
            status("sessionbegin") == "success" || status("sessionbegin") == "success";
        if (hasSession != isOpen) {
            return isOpen ? "no session any more" : "a session without a driver";
        }
        const bool isSet =
            status("set", "<id>contrast</id><valuecurrent>20</valuecurrent>") == "success";
        const DriverReply first{answer("get", "<id>contrast</id>")};
        const DriverReply contrast{answer("get", "<id>contrast</id>")};
        if ((hasSession && (contrast.GetSettingValue() == "20") != isSet) ||
            (first.Status() == "success" &&
             first.GetSettingValue() != contrast.GetSettingValue())) {
            return "contrast " + contrast.text;
        }
        // Either both settings are changed, or none.
        const bool areSet =
            status("setmany",
                   "<set><id>contrast</id><valuecurrent>30</valuecurrent></set>"
                   "<set><id>documenttype</id><valuecurrent>photo</valuecurrent></set>") ==
            "success";
        const auto is = [&](const char* a_id, std::string_view a_value) {
            return DriverReply{answer("get", "<id>" + std::string(a_id) + "</id>")}
                       .GetSettingValue() == a_value;
        };
        if (hasSession &&
            (is("contrast", "30") != areSet || is("documenttype", "photo") != areSet)) {
            return "some are set";
        }
        const auto scan = [&] {
            if (isOpen) {
                // The simulator draws a small sheet quickly.
                RunningDriver::ControlSimulator("sheets 1\nsheet 1 size 600 600");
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
    FailEachAllocation(way, 20);
}

} // namespace
