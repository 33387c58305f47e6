#include "os/process/os_costhread.h"

#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <tuple>
#include <unistd.h>

#include "os/base/os_costime.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/process/os_cossync.h"
#include "tests/support/wait_until.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Shows what a thread procedure has done: how often its loop has run, and whether its objects were
// destroyed.
struct ThreadProgress {
    std::atomic<int> turns{0};
    std::atomic<bool> unwound{false};
};

class UnwindRecorder {
public:
    explicit UnwindRecorder(ThreadProgress& a_work) : m_work(a_work) {}
    ~UnwindRecorder() { m_work.unwound = true; }

private:
    ThreadProgress& m_work;
};

void* RunUntilStopped(void* a_thread)
{
    auto* thread = static_cast<COsThread*>(a_thread);
    auto* work = static_cast<ThreadProgress*>(thread->GetArg());
    const UnwindRecorder mark(*work);
    while (thread->GetCommand() == OS_THREADCMD_RUN) {
        if (thread->WaitForEvent(-1) == OS_STS_SUCCESS) {
            ++work->turns;
        }
    }
    thread->Exit();
    ADD_FAILURE() << "Exit came back";
    return nullptr;
}

void* IgnoreStop(void* a_thread)
{
    auto* work = static_cast<ThreadProgress*>(static_cast<COsThread*>(a_thread)->GetArg());
    const UnwindRecorder mark(*work);
    COsSync never;
    std::ignore = never.EventCreate(nullptr);
    std::ignore = never.EventWait(COsSync::ms_forever);
    return nullptr;
}

// The address sanitizer doesn't notice that the functions of a cancelled thread have ended. It
// would report errors in the functions that use the same stack memory next.
class ThreadCancel : public testing::Test {
protected:
    void SetUp() override
    {
#ifdef __SANITIZE_ADDRESS__
        GTEST_SKIP() << "the address sanitizer can't follow a cancel";
#endif
    }
};

TEST(Thread, CanBeStoppedAndStartedAgain)
{
    ThreadProgress work;
    COsThread thread;
    EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
    for (int run = 1; run <= 2; ++run) {
        work.unwound = false;
        work.turns = 0;
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start("obedient", RunUntilStopped, &work));
        EXPECT_EQ(OS_STS_FAILED, thread.Start("twice", RunUntilStopped, &work));
        EXPECT_EQ(OS_THREADSTATE_RUNNING, thread.GetState());
        EXPECT_TRUE(COsThread::IsThreadRunning(thread.GetId()));
        EXPECT_EQ(OS_STS_TIMEOUT, thread.ThreadWait(20));

        thread.SetEvent(1);
        EXPECT_TRUE(WaitUntil([&] { return work.turns != 0; }));
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 10'000));
        EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
        EXPECT_EQ(OS_THREADCMD_RUN, thread.GetCommand());
        EXPECT_TRUE(work.unwound);
        // The system still shows the ended thread for a moment.
        EXPECT_TRUE(WaitUntil([&] { return !COsThread::IsThreadRunning(thread.GetId()); }));
    }
}

TEST(Thread, CanEndBeforeStartReturns)
{
    COsThread thread;
    for (int run = 0; run < 200; ++run) {
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start(
                                      "short", [](void*) -> void* { return nullptr; }, nullptr));
        ASSERT_EQ(OS_STS_SUCCESS, thread.ThreadWait(-1));
    }
    ASSERT_EQ(OS_STS_SUCCESS, thread.Start(
                                  "crash", [](void*) -> void* { throw 1; }, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, thread.ThreadWait(10'000));
}

TEST_F(ThreadCancel, EndsAThreadThatIgnoresStop)
{
    ThreadProgress work;
    COsThread thread;
    for (const bool isHaltPosted : {false, true}) {
        work.unwound = false;
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start("deaf", IgnoreStop, &work));
        if (isHaltPosted) {
            EXPECT_EQ(OS_STS_SUCCESS, thread.SetCommand(OS_THREADCMD_HALT, true));
            EXPECT_EQ(OS_STS_BUSY, thread.SetCommand(OS_THREADCMD_HALT, true));
        }
        const auto begin = Clock::now();
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 50));
        EXPECT_LT(Clock::now() - begin, milliseconds(3'000));
        EXPECT_TRUE(work.unwound);
        EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
        EXPECT_EQ(OS_STS_FAILED, thread.SetCommand(OS_THREADCMD_HALT, true));
    }
}

// An object whose destructor is running when the thread is cancelled.
class SlowDestructor {
public:
    explicit SlowDestructor(ThreadProgress& a_work) : m_work(a_work) {}
    ~SlowDestructor()
    {
        m_work.turns = 1;
        COsTime::Sleep(200);
        m_work.turns = 2;
    }

private:
    ThreadProgress& m_work;
};

TEST_F(ThreadCancel, WaitsForDestructors)
{
    ThreadProgress work;
    COsThread thread;
    const auto procedure = [](void* a_thread) -> void* {
        OS_NEW(SlowDestructor,
               *static_cast<ThreadProgress*>(static_cast<COsThread*>(a_thread)->GetArg()))
            .reset();
        return IgnoreStop(a_thread);
    };
    ASSERT_EQ(OS_STS_SUCCESS, thread.Start("slow", procedure, &work));
    EXPECT_TRUE(WaitUntil([&] { return work.turns != 0; }));
    EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 20));
    EXPECT_EQ(2, work.turns);
    EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
}

// An object that writes to a file in its destructor, where the thread must not be cancelled.
class WritingDestructor {
public:
    ~WritingDestructor() { EXPECT_EQ(1, write(m_file.Get(), "x", 1)); }

private:
    const OsFd m_file{open("/dev/null", O_WRONLY | O_CLOEXEC)};
};

TEST_F(ThreadCancel, DoesNotInterruptDestructors)
{
    const auto procedure = [](void*) -> void* {
        for (;;) {
            for (int i = 0; i < 1'000; ++i) {
                const WritingDestructor work;
            }
            COsTime::Sleep(0);
        }
    };
    COsThread thread;
    for (int run = 0; run < 20; ++run) {
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start("works", procedure, nullptr));
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, run % 2));
        EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
    }
}

OsMutex s_lock;
OsCondition s_condition;

TEST_F(ThreadCancel, EndsEveryKindOfWait)
{
    static constexpr int longer = 60'000;
    static constexpr void (*waits[])(COsThread&) = {
        [](COsThread&) { COsTime::Sleep(longer); },
        [](COsThread&) { OsPollCancellable(nullptr, 0, longer); },
        [](COsThread&) {
            const OsGuard guard(s_lock);
            s_condition.Wait(s_lock);
        },
        [](COsThread&) {
            COsThread child;
            std::ignore = child.Spawn(0, "/bin/sleep", "sleep", "3", nullptr);
            std::ignore = child.SpawnWait(longer);
        },
        [](COsThread& a_thread) {
            COsThread other;
            std::ignore = other.Start("waits", RunUntilStopped, a_thread.GetArg());
            std::ignore = other.ThreadWait(longer);
        },
    };
    const auto procedure = [](void* a_thread) -> void* {
        auto* thread = static_cast<COsThread*>(a_thread);
        waits[thread->GetUserStatus()](*thread);
        ADD_FAILURE() << "the wait came back";
        return nullptr;
    };
    ThreadProgress work;
    COsThread thread;
    for (size_t i = 0; i < std::size(waits); ++i) {
        thread.SetUserStatus(static_cast<int>(i));
        ASSERT_EQ(OS_STS_SUCCESS, thread.Start("waits", procedure, &work));
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 50));
        EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState()) << i;
        const OsGuard isFree(s_lock);
    }
}

TEST(Thread, RunsOnTheGivenProcessors)
{
    ThreadProgress work;
    COsThread first;
    ASSERT_EQ(OS_STS_SUCCESS, first.Start("first", RunUntilStopped, &work));
    const uint64_t all = first.AffinityGetMask();
    const uint64_t one = all & -all;
    if (one == all) {
        GTEST_SKIP() << "there is one processor";
    }
    EXPECT_EQ(OS_STS_SUCCESS, first.AffinitySetMask(one));
    EXPECT_EQ(one, first.AffinityGetMask());

    COsThread::AffinitySetGlobalMask(all - one);
    COsThread second;
    ASSERT_EQ(OS_STS_SUCCESS, second.Start("second", RunUntilStopped, &work));
    EXPECT_EQ(all - one, second.AffinityGetMask());
}

TEST(Thread, ReportsTheResultOfItsStart)
{
    static const auto report = [](void* a_thread) -> void* {
        auto* thread = static_cast<COsThread*>(a_thread);
        const auto* status = static_cast<const EOSSTS*>(thread->GetArg());
        if (status != nullptr) {
            thread->ReportReady(*status);
            std::ignore = thread->WaitForEvent(-1);
        }
        return nullptr;
    };
    COsThread thread;
    for (EOSSTS status : {OS_STS_SUCCESS, OS_STS_OFFLINE}) {
        EXPECT_EQ(status, thread.StartAndWait("report", report, &status, 10'000));
        EXPECT_EQ(status == OS_STS_SUCCESS, thread.GetState() == OS_THREADSTATE_RUNNING);
        EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 10'000));
    }
    EXPECT_EQ(OS_STS_FAILED, thread.StartAndWait("silent", report, nullptr, 10'000));
    ThreadProgress work;
    EXPECT_EQ(OS_STS_TIMEOUT, thread.StartAndWait("late", RunUntilStopped, &work, 50));
    EXPECT_EQ(OS_THREADSTATE_ENDED, thread.GetState());
}

TEST(Thread, HasAUniqueIdAlsoInAForkedProcess)
{
    const uint64_t self = COsThread::GetThreadId();
    // On the main thread, the id of the thread is the id of the process.
    EXPECT_EQ(COsThread::GetProcessId(), self);
    uint64_t other = 0;
    std::thread([&other] { other = COsThread::GetThreadId(); }).join();
    EXPECT_NE(self, other);
    const pid_t child = fork();
    if (child == 0) {
        _exit(COsThread::GetThreadId() == COsThread::GetProcessId() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
}

} // namespace
