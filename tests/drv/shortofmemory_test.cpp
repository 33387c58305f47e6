// A host that runs short of memory while it starts, works or stops. Whichever request fails, it
// gets an answer, and a true one.

#include <csignal>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include "drv/driverentry.h"
#include "drv/drv_dbcentry.h"
#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/start/os_services.h"
#include "tests/support/running_driver.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/wait_until.h"

namespace {

namespace fs = std::filesystem;

// The requests that fail: so many, after the good ones.
struct Lack {
    int good;
    int bad;
};
// Gives what went wrong, or nothing. a_hasFailed: there were so many requests.
using Host = std::function<std::string(Lack a_lack, bool* a_hasFailed)>;

constexpr int s_allFine = 0;
constexpr int s_enough = 1; // memory, since nothing asked for so much
constexpr int s_wrong = 2;

// Below /var lies other people's data, which no start may reach that can't read where its own is.
bool HideVar()
{
    return unshare(CLONE_NEWNS) == 0 &&
           mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/var", "tmpfs", 0, nullptr) == 0;
}

int RunHost(const Host& a_host, Lack a_lack)
{
    constexpr unsigned patience = 60; // seconds
    alarm(patience);
    if (!HideVar()) {
        std::fprintf(stderr, "no /var of its own\n");
        return s_wrong;
    }
    bool hasFailed = false;
    std::string wrong = a_host(a_lack, &hasFailed);
    if (wrong.empty() && !fs::is_empty("/var")) {
        wrong = "it has written to /var";
    }
    if (!wrong.empty()) {
        std::fprintf(stderr, "%s\n", wrong.c_str());
        return s_wrong;
    }
    return hasFailed ? s_allFine : s_enough;
}

// Hosts in processes of their own, since a driver opens once in the life of one. Each lacks a later
// request, the first ones all, until there was enough for everything.
void LackEachRequest(const Host& a_host, int a_sparsely)
{
    constexpr size_t hosts = 6; // at a time
    for (const int bad : {1, INT_MAX}) {
        std::map<pid_t, int> running;
        bool isOver = false;
        bool hasLacked = false;
        const auto wait = [&] {
            int status = 0;
            const auto host = running.extract(::wait(&status));
            ASSERT_FALSE(host.empty());
            EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) != s_wrong)
                << "lacked " << bad << " after " << host.mapped() << ": " << std::hex << status;
            hasLacked = hasLacked || status == s_allFine;
            isOver = isOver || (WIFEXITED(status) && WEXITSTATUS(status) == s_enough);
        };
        int good = 0;
        for (; !isOver; good += 1 + good / a_sparsely) {
            const pid_t host = fork();
            if (host == 0) {
                _exit(RunHost(a_host, {good, bad}));
            }
            running[host] = good;
            if (running.size() == hosts) {
                wait();
            }
        }
        while (!running.empty()) {
            wait();
        }
        EXPECT_TRUE(hasLacked);
    }
}

class ShortOfMemory : public testing::Test {
protected:
    void SetUp() override
    {
#ifdef __SANITIZE_ADDRESS__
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
    const auto host = [](Lack a_lack, bool* a_hasFailed) -> std::string {
        const InstalledTree tree;
        bool isStarted = false;
        {
            const ScarceMemory scarce(a_lack.good, a_lack.bad);
            isStarted = OsServicesTryStart(nullptr);
            *a_hasFailed = ScarceMemory::HasFailed();
        }
        const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        if (root != (isStarted ? tree.Path("var/morva") : "")) {
            return "the root is <" + root + ">";
        }
        {
            const ScarceMemory scarce(a_lack.good, a_lack.bad);
            OsServicesStop();
        }
        const bool isStopped = g_poscfg == nullptr && g_posmem == nullptr && g_poslog == nullptr;
        OsServicesStart(nullptr); // now there is enough
        const bool isWhole = tree.Path("var/morva") == COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
        OsServicesStop();
        return !isStopped ? "they still run" : !isWhole ? "they don't start again" : "";
    };
    LackEachRequest(host, 20);
}

// The library's other functions.
TEST_F(ShortOfMemory, EveryFunctionAnswers)
{
    const auto host = [](Lack a_lack, bool* a_hasFailed) -> std::string {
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
                const ScarceMemory scarce(a_lack.good, a_lack.bad);
                reply = function(task);
                *a_hasFailed = *a_hasFailed || ScarceMemory::HasFailed();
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
    LackEachRequest(host, 10);
}

// The tasks of a front end, and what has to be true after each that says "success".
class DriverShortOfMemory : public ShortOfMemory,
                            public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Driver, DriverShortOfMemory,
                         testing::Values("interfaceopen", "sessionbegin", "set", "get", "setmany",
                                         "scanbegin", "getoutput", "imageend", "scanend",
                                         "sessionend", "interfaceclose"),
                         [](const auto& a_info) { return std::string(a_info.param); });

TEST_P(DriverShortOfMemory, AnswersTruly)
{
    const auto host = [](Lack a_lack, bool* a_hasFailed) -> std::string {
        const RunningDriver driver;
        const auto answer = [&](const std::string& a_name, const std::string& a_content) {
            const std::string zeros(20, '0');
            const std::string task = "<task bytes='" + zeros + "' id='" + zeros + "' reply='" +
                                     zeros + "'><" + a_name + ">" + a_content + "</" + a_name +
                                     "></task>";
            const bool isShort = a_name == GetParam() && !*a_hasFailed;
            const ScarceMemory scarce(isShort ? a_lack.good : INT_MAX, a_lack.bad);
            const char* const reply = DriverEntry(task.c_str());
            *a_hasFailed = *a_hasFailed || ScarceMemory::HasFailed();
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
                RunningDriver::Control("sheets 1");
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
    LackEachRequest(host, 20);
}

} // namespace
