#include "os/process/os_cossync.h"

#include <csignal>
#include <cstddef>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <tuple>
#include <unistd.h>

#include "os/process/os_cossyncfile.h"
#include "os/process/os_costhread.h"
#include "tests/support/emulator.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/second_process.h"

namespace {

class Sync : public testing::Test {
protected:
    std::string Path(const std::string& a_name) const { return m_tree.Path("common/" + a_name); }

    TemporaryRoot m_tree;
    SharedObjectFolder m_place{m_tree.Path("common")};
};

} // namespace

// Replies to each event "ping" with the event "pong", until the process is killed.
SECOND_PROCESS(SyncEcho)
{
    const SharedObjectFolder place(a_args[0]);
    COsSync ping;
    COsSync pong;
    if (ping.EventOpen("ping") != OS_STS_SUCCESS || pong.EventOpen("pong") != OS_STS_SUCCESS) {
        return 1;
    }
    std::puts("ready");
    while (ping.EventWait(COsSync::ms_forever) == OS_STS_SUCCESS) {
        EXPECT_EQ(OS_STS_SUCCESS, pong.EventSet());
    }
    return 1;
}

SECOND_PROCESS(SyncMutexHolder)
{
    const SharedObjectFolder place(a_args[0]);
    COsSync mutex;
    if (mutex.MutexOpen("shared") != OS_STS_SUCCESS || mutex.MutexClaim(0) != OS_STS_SUCCESS) {
        return 1;
    }
    std::puts("held");
    pause();
    return 0;
}

// Holds the lock inside the shared file a_args[0]. Every operation holds this lock for a moment.
SECOND_PROCESS(SyncLockHolder)
{
    OsSyncFile file;
    if (file.Open(a_args[0]) != OS_STS_SUCCESS) {
        return 1;
    }
    const OsSyncGroupLock lock(*file.Group());
    std::puts("held");
    pause();
    return 0;
}

// Locks the folder a_args[0], forks a child process, and waits until it is killed.
SECOND_PROCESS(SyncForkingHost)
{
    const OsSyncFolderLock folder(a_args[0]);
    if (fork() == 0) {
        std::printf("%d\n", getpid());
    }
    pause();
    return 0;
}

// Uses all operations of COsSync again and again, until the process is killed.
SECOND_PROCESS(SyncBusybody)
{
    const SharedObjectFolder place(a_args[0]);
    std::puts("ready");
    for (;;) {
        COsSync own;
        COsSync event;
        COsSync mutex;
        std::ignore = own.EventCreate("own", "group");
        std::ignore = event.EventOpen("ping");
        std::ignore = mutex.MutexOpen("shared");
        for (int i = 0; i < 20; ++i) {
            std::ignore = event.EventSet();
            std::ignore = own.EventWait(0);
            std::ignore = mutex.MutexClaim(1);
            mutex.MutexRelease("shared");
        }
    }
}

namespace {

TEST_F(Sync, UnnamedEventReleasesOneWaitForEachSet)
{
    COsSync event;
    EXPECT_EQ(OS_STS_FAILED, event.EventSet());
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate(nullptr));
    EXPECT_EQ(OS_STS_FAILED, event.EventCreate(nullptr));
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(0));
    EXPECT_EQ(OS_STS_SUCCESS, event.EventSet());
    EXPECT_EQ(OS_STS_SUCCESS, event.EventWait(COsSync::ms_forever));
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(10));
    EXPECT_EQ(OS_STS_SUCCESS, event.EventSet());
    EXPECT_EQ(OS_STS_SUCCESS, event.EventReset());
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(0));
}

TEST_F(Sync, NamesExistWhileACreatorUsesThem)
{
    COsSync unknown;
    EXPECT_EQ(OS_STS_FILENOTFOUND, unknown.EventOpen("done"));
    EXPECT_EQ(OS_STS_FAILED, unknown.EventCreate(nullptr, "group"));
    EXPECT_EQ(OS_STS_FAILED, unknown.MutexCreate(nullptr));

    COsSync first;
    COsSync second;
    COsSync other;
    ASSERT_EQ(OS_STS_SUCCESS, first.EventCreate("done"));
    // EventCreate opens the existing event.
    ASSERT_EQ(OS_STS_SUCCESS, second.EventCreate("done"));
    ASSERT_EQ(OS_STS_SUCCESS, other.EventOpen("done"));
    first.EventClose();
    EXPECT_EQ(OS_STS_SUCCESS, second.EventSet());
    EXPECT_EQ(OS_STS_SUCCESS, other.EventWait(0));
    EXPECT_TRUE(std::filesystem::exists(Path("event_done")));

    COsSync fresh;
    ASSERT_EQ(OS_STS_SUCCESS, fresh.EventCreate("done", nullptr, true));
    EXPECT_EQ(OS_STS_SUCCESS, second.EventSet());
    // The old event has the same name. Closing it must not delete the file of the new event.
    second.EventClose();
    EXPECT_EQ(OS_STS_TIMEOUT, fresh.EventWait(0));
    COsSync last;
    EXPECT_EQ(OS_STS_SUCCESS, last.EventOpen("done"));
    fresh.EventClose();
    EXPECT_FALSE(std::filesystem::exists(Path("event_done")));
}

TEST_F(Sync, LastCreatorDeletesTheFile)
{
    COsSync killed;
    COsSync last;
    ASSERT_EQ(OS_STS_SUCCESS, killed.EventCreate("done"));
    ASSERT_EQ(OS_STS_SUCCESS, last.EventCreate("done"));
    OsSyncFile file;
    ASSERT_EQ(OS_STS_SUCCESS, file.Open(Path("event_done")));
    // Simulates the entry of an earlier process with the same process id.
    ++file.Group()->objects[0].object;
    last.EventClose();
    EXPECT_FALSE(std::filesystem::exists(Path("event_done")));
}

TEST_F(Sync, CreatorOfAGroupReceivesAllItsEvents)
{
    COsSync data;
    COsSync cancel;
    COsSync twin;
    ASSERT_EQ(OS_STS_SUCCESS, data.EventCreate("data", "channel"));
    ASSERT_EQ(OS_STS_SUCCESS, cancel.EventCreate("cancel", "channel"));
    EXPECT_EQ(OS_STS_ALREADYEXISTS, twin.EventCreate("data", "channel"));

    COsSync remote;
    ASSERT_EQ(OS_STS_SUCCESS, remote.EventOpen("cancel"));
    // The event is set before a thread waits for it. The next wait must still detect it.
    EXPECT_EQ(OS_STS_SUCCESS, remote.EventSet());
    char name[512];
    ASSERT_EQ(OS_STS_SUCCESS, data.EventWait(0, name, sizeof(name)));
    EXPECT_STREQ("cancel", name);
    EXPECT_EQ(OS_STS_SUCCESS, data.EventSet());
    // This object receives only its own event.
    EXPECT_EQ(OS_STS_TIMEOUT, remote.EventWait(0));
    ASSERT_EQ(OS_STS_SUCCESS, data.EventWait(0, name, sizeof(name)));
    EXPECT_STREQ("data", name);

    data.EventClose();
    EXPECT_EQ(OS_STS_SUCCESS, twin.EventCreate("data", "channel"));
    EXPECT_EQ(OS_STS_SUCCESS, twin.EventSet());
    // The group still exists, although its first event was closed.
    EXPECT_EQ(OS_STS_SUCCESS, cancel.EventWait(0));
}

TEST_F(Sync, RefusesANameThatIsUsedInAGroup)
{
    COsSync data;
    COsSync other;
    ASSERT_EQ(OS_STS_SUCCESS, data.EventCreate("data", "channel"));
    ASSERT_EQ(OS_STS_SUCCESS, other.EventCreate("other", "channel"));
    COsSync alone;
    EXPECT_EQ(OS_STS_ALREADYEXISTS, alone.EventCreate("data"));
    data.EventClose();
    // Simulates the file that remains if the creator of an event is killed.
    std::filesystem::create_hard_link(Path("group_channel"), Path("event_data"));
    ASSERT_EQ(OS_STS_SUCCESS, alone.EventCreate("data"));
    EXPECT_EQ(OS_STS_SUCCESS, other.EventSet());
    EXPECT_EQ(OS_STS_TIMEOUT, alone.EventWait(0)) << "it doesn't belong to the group";
}

TEST_F(Sync, ReturnsNamesOnlyIfTheyFit)
{
    COsSync event;
    COsSync mutex;
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("event", "group"));
    ASSERT_EQ(OS_STS_SUCCESS, mutex.MutexCreate("mutex"));
    char text[] = "before";
    EXPECT_EQ(OS_STS_NOROOM, event.GetName(text, 5));
    EXPECT_STREQ("", text);
    EXPECT_EQ(OS_STS_NOROOM, event.GetGroup(text, 5));
    ASSERT_EQ(OS_STS_SUCCESS, event.EventSet());
    EXPECT_EQ(OS_STS_NOROOM, event.EventWait(0, text, 5));
    EXPECT_EQ(OS_STS_SUCCESS, event.EventWait(0, text, 6)) << "nothing was taken";
    EXPECT_STREQ("event", text);
    EXPECT_EQ(OS_STS_NOROOM, mutex.MutexClaim(0, text, 5));
    EXPECT_STREQ("", text);
    EXPECT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(0, text, 6));
}

TEST_F(Sync, ClosesCompletelyOnACancelledThread)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address sanitizer can't follow a cancel";
#endif
    const auto close = [](void* a_thread) -> void* {
        COsSync event;
        std::ignore = event.EventCreate("data", "channel");
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
        while (std::chrono::steady_clock::now() < end) {
        }
        event.EventClose(); // the thread is cancelled in this call
        return a_thread;
    };
    COsThread thread;
    ASSERT_EQ(OS_STS_SUCCESS, thread.Start("close", close, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, thread.Stop(true, 50));
    COsSync event;
    EXPECT_EQ(OS_STS_SUCCESS, event.EventCreate("data", "channel"));
}

TEST_F(Sync, LimitsObjectsPerGroup)
{
    COsSync events[9];
    for (int i = 0; i < 8; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, events[i].EventCreate(std::to_string(i).c_str(), "full"));
    }
    EXPECT_EQ(OS_STS_NOROOM, events[8].EventCreate("8", "full"));

    COsSync users[8];
    for (COsSync& user : users) {
        ASSERT_EQ(OS_STS_SUCCESS, user.EventOpen("0"));
    }
    COsSync late;
    EXPECT_EQ(OS_STS_NOROOM, late.EventOpen("0"));
    users[0].EventClose();
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, late.EventOpen("0")) << i;
        late.EventClose();
    }
}

TEST_F(Sync, MutexIsReleasedWhenItsOwnerEnds)
{
    COsSync mutex;
    COsSync rival;
    ASSERT_EQ(OS_STS_SUCCESS, mutex.MutexCreate("shared"));
    ASSERT_EQ(OS_STS_SUCCESS, rival.MutexOpen("shared"));
    EXPECT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(0));
    // Claims aren't counted, so a single release is enough.
    EXPECT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(0));
    EXPECT_EQ(OS_STS_TIMEOUT, rival.MutexClaim(10));
    mutex.MutexRelease("shared");
    EXPECT_EQ(OS_STS_SUCCESS, rival.MutexClaim(0));
    EXPECT_EQ(OS_STS_TIMEOUT, mutex.MutexClaim(0));
    rival.MutexClose(); // releases the mutex

    std::thread([&mutex] { EXPECT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(0)); }).join();
    ASSERT_EQ(OS_STS_SUCCESS, rival.MutexOpen("shared"));
    EXPECT_EQ(OS_STS_SUCCESS, rival.MutexClaim(3'000));
    rival.MutexRelease("shared");

    SecondProcess holder("SyncMutexHolder", {Path("")});
    ASSERT_EQ("held", holder.ReadLine());
    EXPECT_EQ(OS_STS_TIMEOUT, mutex.MutexClaim(10));
    holder.Kill();
    // The mutex is released although this process hasn't waited for the killed process yet.
    EXPECT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(3'000));
}

TEST_F(Sync, EventsWorkBetweenProcesses)
{
    COsSync ping;
    COsSync pong;
    ASSERT_EQ(OS_STS_SUCCESS, ping.EventCreate("ping"));
    ASSERT_EQ(OS_STS_SUCCESS, pong.EventCreate("pong"));
    SecondProcess echo("SyncEcho", {Path("")});
    ASSERT_EQ("ready", echo.ReadLine());
    ASSERT_EQ(OS_STS_SUCCESS, pong.EventIncludeProcessId(static_cast<uint64_t>(echo.Pid())));
    for (int i = 0; i < 1'000; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, ping.EventSet());
        ASSERT_EQ(OS_STS_SUCCESS, pong.EventWait(10'000)) << i;
    }
    echo.Kill();
    EXPECT_EQ(OS_STS_PEERDIED, pong.EventWait(10'000));
    EXPECT_EQ(OS_STS_FAILED, pong.EventIncludeProcessId(static_cast<uint64_t>(echo.Pid())));
    // The library must not fetch the exit status of the process. Otherwise, WaitForExit couldn't
    // return this status.
    EXPECT_EQ(128 + SIGKILL, echo.WaitForExit());
}

TEST_F(Sync, SimpleEventsArePrivate)
{
    COsSync event;
    ASSERT_EQ(OS_STS_SUCCESS, event.SimpleEventOpen("event", true));
    EXPECT_EQ(OS_STS_SUCCESS, COsSync().SimpleEventOpen("event", false));
    EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(Path("event_event")));
    ASSERT_EQ(0, chown(Path("event_event").c_str(), 1, 1));
    EXPECT_EQ(OS_STS_ACCESSDENIED, COsSync().SimpleEventOpen("event", false));

    // If other users can write to the shared folder, they could move any file of this user there.
    m_tree.SetFolderPermissions(Path("event"), 0777);
    COsSync safe;
    ASSERT_EQ(OS_STS_SUCCESS, safe.SimpleEventOpen("safe", true));
    EXPECT_FALSE(std::filesystem::exists(Path("event_safe")));
    EXPECT_EQ(OS_STS_SUCCESS, COsSync().SimpleEventOpen("safe", false));
}

TEST_F(Sync, RefusesIncompatibleFiles)
{
    COsSync event;
    TemporaryRoot::Write(Path("event_short"), "12345678");
    EXPECT_EQ(OS_STS_FAILED, event.EventOpen("short"));
    // No process uses the file, so it is created again.
    EXPECT_EQ(OS_STS_SUCCESS, event.EventCreate("short"));

    std::fstream file(Path("event_short"), std::ios::binary | std::ios::in | std::ios::out);
    file.seekp(offsetof(OsSyncGroup, mutexSize));
    file.put(1).flush();
    COsSync other;
    EXPECT_EQ(OS_STS_FAILED, other.EventOpen("short"));
    EXPECT_EQ(OS_STS_FAILED, other.EventCreate("short"));
}

// After a power failure, the file may contain a lock whose owner no longer exists.
TEST_F(Sync, IgnoresLocksFromBeforeARestart)
{
    COsSync event;
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("now"));
    OsSyncFile file;
    ASSERT_EQ(OS_STS_SUCCESS, file.Open(Path("event_now")));
    {
        const OsSyncGroupLock lock(*file.Group());
        std::string past = TemporaryRoot::Read(Path("event_now"));
        past.replace(offsetof(OsSyncGroup, objects), sizeof(OsSyncGroup::objects),
                     sizeof(OsSyncGroup::objects), '\0');
        TemporaryRoot::Write(Path("event_past"), past);
    }
    COsSync other;
    EXPECT_EQ(OS_STS_FILENOTFOUND, other.EventOpen("past"));
    EXPECT_EQ(OS_STS_SUCCESS, other.EventCreate("past"));
}

// A host process may fork at any moment, even while another thread has locked the folder. The child
// process must not keep the lock.
TEST_F(Sync, ForkedProcessDoesNotKeepTheFolderLocked)
{
    pid_t child = 0;
    {
        const OsSyncFolderLock folder(Path(""));
        ASSERT_TRUE(folder);
        child = fork();
        if (child == 0) {
            for (;;) {
                pause();
            }
        }
    }
    COsSync event;
    EXPECT_EQ(OS_STS_SUCCESS, event.EventCreate("free"));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

// The child process must not keep the lock even if the process forks while the lock file is being
// opened.
TEST_F(Sync, ProcessesForkedAtAnyMomentDoNotKeepTheFolderLocked)
{
    std::atomic<bool> isEnding = false;
    std::thread worker([&] {
        while (!isEnding) {
            const OsSyncFolderLock folder(Path(""));
            EXPECT_TRUE(folder);
        }
    });
    std::vector<pid_t> children;
    for (int i = 0; i < 300; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            for (;;) {
                pause();
            }
        }
        children.push_back(child);
    }
    isEnding = true;
    worker.join();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(OsSyncFolderLock(Path("")));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    for (const pid_t child : children) {
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
}

TEST_F(Sync, ForkedProcessDoesNotKeepTheFolderOfADeadHost)
{
    SecondProcess host("SyncForkingHost", {Path("")});
    const pid_t child = std::stoi(host.ReadLine());
    host.Kill();
    host.WaitForExit();
    COsSync event;
    EXPECT_EQ(OS_STS_SUCCESS, event.EventCreate("free"));
    kill(child, SIGKILL);
}

// After a failed allocation, the next call must work normally.
TEST_F(Sync, SurvivesALackOfMemory)
{
    int good = 0;
    do {
        {
            const FailingAllocations scarce(good, 1);
            COsSync event;
            std::ignore = event.EventCreate("lacks");
            std::ignore = event.EventSet();
            std::ignore = event.EventWait(0);
            COsSync same;
            std::ignore = same.EventOpen("lacks");
        }
        COsSync event;
        ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("lacks")) << good;
        COsSync same;
        ASSERT_EQ(OS_STS_SUCCESS, same.EventOpen("lacks")) << good;
        EXPECT_EQ(OS_STS_SUCCESS, same.EventSet()) << good;
        EXPECT_EQ(OS_STS_SUCCESS, event.EventWait(1000)) << good;
        ++good;
    } while (FailingAllocations::HasFailed());
}

TEST_F(Sync, WritesItsStateToDumpFiles)
{
    COsSync event;
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("seen"));
    EXPECT_EQ(OS_STS_SUCCESS, event.EventSet());
    event.Dump();
    event.DumpShare("test");
    using testing::HasSubstr;
    EXPECT_THAT(TemporaryRoot::Read(Path("ossync.txt")),
                AllOf(HasSubstr("OsSyncObject(40)\r\n"), HasSubstr("OsSyncGroup(5328)\r\n"),
                      HasSubstr("aossyncflag..........  656  4416 [8][552]\r\n")));
    EXPECT_THAT(TemporaryRoot::Read(Path("ossync001_test.txt")),
                AllOf(HasSubstr("00 u64OsSyncMode.......Create\r\n"),
                      HasSubstr("00 szName..............seen\r\n"),
                      HasSubstr("00 vi64Condition.......1\r\n")));
}

TEST_F(Sync, SurvivesAProcessKilledInsideTheLock)
{
    if (IsEmulated()) {
        GTEST_SKIP() << "the emulator doesn't give back the locks of killed processes";
    }
    COsSync event;
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("ping"));
    SecondProcess holder("SyncLockHolder", {Path("event_ping")});
    ASSERT_EQ("held", holder.ReadLine());
    holder.Kill();
    EXPECT_EQ(OS_STS_SUCCESS, event.EventSet());
    EXPECT_EQ(OS_STS_SUCCESS, event.EventWait(0));
}

TEST_F(Sync, SurvivesProcessesKilledAtAnyMoment)
{
    if (IsEmulated()) {
        GTEST_SKIP() << "the emulator doesn't give back the locks of killed processes";
    }
    COsSync event;
    COsSync mutex;
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate("ping"));
    ASSERT_EQ(OS_STS_SUCCESS, mutex.MutexCreate("shared"));
    for (int i = 0; i < 25; ++i) {
        SecondProcess one("SyncBusybody", {Path("")});
        SecondProcess two("SyncBusybody", {Path("")});
        ASSERT_EQ("ready", one.ReadLine());
        ASSERT_EQ("ready", two.ReadLine());
        std::this_thread::sleep_for(std::chrono::microseconds(37 * i));
        one.Kill();
        // The process `two` still sets the event.
        ASSERT_EQ(OS_STS_SUCCESS, event.EventWait(5'000)) << i;
        two.Kill();
        ASSERT_EQ(OS_STS_SUCCESS, mutex.MutexClaim(5'000)) << i;
        mutex.MutexRelease("shared");
        COsSync own;
        ASSERT_EQ(OS_STS_SUCCESS, event.EventSet()) << i;
        one.WaitForExit();
        two.WaitForExit();
        ASSERT_EQ(OS_STS_SUCCESS, own.EventCreate("own", "group")) << i;
    }
}

} // namespace
