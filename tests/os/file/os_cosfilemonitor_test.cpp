/*
 * Tests the monitor of COsFile against real changes on disk. The fixture creates a folder with the
 * file a.list and passes MonitorOwner::OnChange as callback, together with the owner that counts
 * the calls. The test thread changes files, then waits on the owner's condition variable until the
 * count is high enough. The count isn't reset when a monitor is stopped and started again, so the
 * expected numbers continue from one watch to the next within a test.
 */
#include "os/file/os_cosfile.h"
#include "os/file/os_filewatch.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <sys/stat.h>
#include <thread>

#include "tests/support/disk_faults.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Counts the callbacks of a monitor and can execute an action in them. The initial callback is
// counted separately.
class MonitorOwner {
public:
    // A null argument marks the initial callback. The owner then comes from MonitorGetInfo, whose
    // last parameter returns the pointer that was given to MonitorStart. Later calls get it from
    // OsGetMonitorCallbackArgument and don't use a_file again, so an action may delete the file
    // object.
    static EOSSTS OnChange(void* a_file)
    {
        MonitorOwner* owner = static_cast<MonitorOwner*>(OsGetMonitorCallbackArgument(a_file));
        if (owner == nullptr) {
            EXPECT_EQ(OS_STS_SUCCESS,
                      static_cast<COsFile*>(a_file)->MonitorGetInfo(
                          nullptr, nullptr, 0, nullptr, nullptr, reinterpret_cast<void**>(&owner)));
            ++owner->initialCalls;
            if (owner->initialAction) {
                owner->initialAction();
            }
            return OS_STS_SUCCESS;
        }
        // The action runs before the call is counted and without the mutex. A test that returns
        // from WaitForCalls therefore sees everything the action has done, and a slow action
        // doesn't block GetCallCount.
        if (owner->action) {
            owner->action();
        }
        std::lock_guard guard(owner->m_mutex);
        ++owner->m_calls;
        owner->m_changed.notify_all();
        return OS_STS_SUCCESS;
    }

    // Returns true as soon as at least a_count calls were counted since the owner was created, or
    // false after ten seconds. Surplus calls don't make it fail, so tests that need an exact
    // number also compare GetCallCount.
    bool WaitForCalls(int a_count)
    {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, 10s, [&] { return m_calls >= a_count; });
    }
    int GetCallCount()
    {
        std::lock_guard guard(m_mutex);
        return m_calls;
    }

    std::function<void()> action; // set both actions before the monitor is started
    std::function<void()> initialAction;
    // The initial callback doesn't take the mutex, so this counter must be atomic.
    std::atomic<int> initialCalls{0};

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_calls = 0;
};

class FileMonitor : public testing::Test {
protected:
    FileMonitor() : m_folder(m_services.Tree().Path("lists"))
    {
        fs::create_directory(m_folder);
        ReplaceFileAtomically("a.list", "one");
    }

    std::string Path(const std::string& a_name) const { return m_folder + "/" + a_name; }
    // Writes a file in one step, so that only one change is reported.
    void ReplaceFileAtomically(const std::string& a_name, const std::string& a_content)
    {
        // The file is written outside the watched folder and then moved into it, so the monitor
        // can't see it half written. Both places are in the same temporary tree, because a rename
        // doesn't work across file systems. An existing file is replaced by another one, not
        // rewritten.
        const std::string whole = m_services.Tree().Path("whole");
        TemporaryRoot::Write(whole, a_content);
        fs::rename(whole, Path(a_name));
    }
    // The patterns are separated by semicolons. They are expected to match without regard to case:
    // "online" and "B.LIST" count as matches in the first test.
    EOSSTS WatchFolder(COsFile& a_file, const char* a_patterns = "*.list;Online")
    {
        return a_file.MonitorStart("test", m_folder.c_str(), a_patterns, MonitorOwner::OnChange,
                                   &m_owner);
    }
    EOSSTS WatchFile(COsFile& a_file)
    {
        return a_file.MonitorStart("test", Path("a.list").c_str(), MonitorOwner::OnChange,
                                   &m_owner);
    }

    // The order of the members matters. m_folder is initialized from m_services, and m_file is
    // destroyed before m_owner, to which its monitor holds a pointer.
    RunningServices m_services;
    std::string m_folder;
    MonitorOwner m_owner;
    COsFile m_file;
};

// Each step continues with the files that the previous one left, so the steps can't be reordered
// freely. A rename counts once although two matching names are affected. Folders and pipes are
// ignored even if their names match. At the end, seven of the steps have been reported.
TEST_F(FileMonitor, ReportsEachChangeOfMatchingFilesOnce)
{
    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
    EXPECT_EQ(1, m_owner.initialCalls);

    const struct {
        const char* what;
        std::function<void()> act;
        bool isChange;
    } steps[] = {
        {"one byte, same size", [&] { ReplaceFileAtomically("a.list", "two"); }, true},
        {"the same content", [&] { ReplaceFileAtomically("a.list", "two"); }, false},
        {"words exchanged", [&] { ReplaceFileAtomically("a.list", "owt"); }, true},
        {"another name", [&] { ReplaceFileAtomically("a.txt", "x"); }, false},
        {"an empty marker", [&] { ReplaceFileAtomically("online", ""); }, true},
        {"upper case", [&] { ReplaceFileAtomically("B.LIST", "x"); }, true},
        {"a folder", [&] { fs::create_directory(Path("c.list")); }, false},
        {"a pipe", [&] { mkfifo(Path("d.list").c_str(), 0600); }, false},
        {"renamed", [&] { fs::rename(Path("a.list"), Path("e.list")); }, true},
        {"deleted", [&] { fs::remove(Path("e.list")); }, true},
        {"back again", [&] { ReplaceFileAtomically("e.list", "owt"); }, true},
    };
    int expected = 0;
    for (const auto& step : steps) {
        step.act();
        expected += step.isChange;
        // For a step that is no change, the count has already been reached and this returns at
        // once. The pause and the exact comparison below then detect a call too many.
        ASSERT_TRUE(m_owner.WaitForCalls(expected)) << step.what;
        std::this_thread::sleep_for(20ms);
        ASSERT_EQ(expected, m_owner.GetCallCount()) << step.what;
    }
    m_file.MonitorStop();
    ReplaceFileAtomically("a.list", "after the end");
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(expected, m_owner.GetCallCount());
}

// A program that writes a file usually empties it first. The monitor must not report this as a
// separate change. On a busy machine, the writer may be interrupted for too long; such a round
// isn't evaluated.
TEST_F(FileMonitor, ReportsAWriteAsOneChange)
{
    int rounds = 0;
    int calls = 0;
    // Each pass is a complete watch, from start to stop. Passes are repeated until three of them
    // were fast enough to be evaluated.
    ASSERT_TRUE(WaitUntil([&] {
        EXPECT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
        const auto start = std::chrono::steady_clock::now();
        {
            // Opening the stream empties a.list. It stays empty for 10 ms, and the text reaches
            // the file when the stream is closed at the end of the block.
            std::ofstream file(Path("a.list"));
            std::this_thread::sleep_for(10ms);
            file << "one";
        }
        const bool isInTime = std::chrono::steady_clock::now() < start + 50ms;
        // The content of a.list is the same as before, so only this change of b.list must be
        // reported.
        ReplaceFileAtomically("b.list", std::to_string(calls));
        EXPECT_TRUE(m_owner.WaitForCalls(calls + 1));
        // The monitor is stopped before the count is read, so that no late callback can change it
        // between the comparison and the assignment to calls.
        m_file.MonitorStop();
        if (isInTime) {
            EXPECT_EQ(calls + 1, m_owner.GetCallCount());
            ++rounds;
        }
        calls = m_owner.GetCallCount();
        return rounds == 3;
    }));
}

TEST_F(FileMonitor, ReportsWritesToTheTargetOfALink)
{
    ReplaceFileAtomically("elsewhere", "one");
    fs::remove(Path("a.list"));
    // The target is relative to the folder of the link. The write below uses the target's own
    // name, so nothing happens to the entry a.list itself.
    fs::create_symlink("elsewhere", Path("a.list"));
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(Path("elsewhere").c_str(), "two"));
    EXPECT_TRUE(m_owner.WaitForCalls(1));
}

// Users may be able to open files in a folder that they aren't permitted to list.
TEST_F(FileMonitor, WatchesAFileInAFolderThatCannotBeListed)
{
    // A process with root's capabilities could list the folder in spite of its permissions.
    DropCapabilities();
    // With write and execute permission but no read permission, files can be opened and replaced
    // by name, but the folder can't be listed.
    fs::permissions(m_folder, fs::perms::owner_write | fs::perms::owner_exec);
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    EXPECT_EQ(OS_STS_SUCCESS, COsFile::WriteFile(Path("a.list").c_str(), "two"));
    EXPECT_TRUE(m_owner.WaitForCalls(1));
    ReplaceFileAtomically("a.list", "another file in its place");
    EXPECT_TRUE(m_owner.WaitForCalls(2));
    // The first replacement removes the file that was there when the watch began. The second one
    // shows that the monitor has gone on to watch the new file.
    ReplaceFileAtomically("a.list", "and once more");
    EXPECT_TRUE(m_owner.WaitForCalls(3));
    m_file.MonitorStop();
    // Deleting a folder with its contents requires listing it, so the permissions are restored.
    fs::permissions(m_folder, fs::perms::owner_all);
}

// Both kinds of watch must still work if no inotify instance is available. The second one
// continues the count, so the deletion is call 2.
TEST_F(FileMonitor, ReportsChangesWithoutInotify)
{
    UseUpInotifyInstances();
    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
    ReplaceFileAtomically("a.list", "two");
    EXPECT_TRUE(m_owner.WaitForCalls(1));
    m_file.MonitorStop();
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    fs::remove(Path("a.list"));
    EXPECT_TRUE(m_owner.WaitForCalls(2));
}

TEST_F(FileMonitor, RefusesAPathThatIsTooLong)
{
    // Each round adds 101 characters, and each name stays within the 255 bytes that Linux file
    // systems usually allow. The folder is really created, so the start fails because of the
    // length and not because the folder is missing.
    while (m_folder.size() < g_osPathSize) {
        m_folder += '/' + std::string(100, 'x');
    }
    fs::create_directories(m_folder);
    EXPECT_EQ(OS_STS_FAILED, WatchFolder(m_file));
}

// The file is replaced right after the start, with no pause. A change that falls between taking
// the first snapshot and beginning to watch would be lost here. Odd rounds watch the file and even
// rounds the folder.
TEST_F(FileMonitor, ReportsChangesImmediatelyAfterItsStart)
{
    for (int i = 1; i <= 100; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, i % 2 == 0 ? WatchFolder(m_file) : WatchFile(m_file));
        ReplaceFileAtomically("a.list", std::to_string(i));
        ASSERT_TRUE(m_owner.WaitForCalls(i));
        m_file.MonitorStop();
        ASSERT_EQ(i, m_owner.GetCallCount());
    }
}

TEST_F(FileMonitor, ReportsSeveralWritesWithinOneSecond)
{
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    COsFile writer;
    EXPECT_EQ(OS_STS_SUCCESS, writer.Open(Path("a.list").c_str(), OS_FILEOPEN_EXISTING,
                                          OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE));
    // The file is overwritten in place and keeps its size of three bytes, so neither the size nor
    // a time in whole seconds would reveal most of these changes.
    for (int i = 1; i <= 10; ++i) {
        const std::string text = std::to_string(100 + i); // same length for all texts
        EXPECT_EQ(OS_STS_SUCCESS, writer.SetFilePointer(OS_FILEPOINTER_START, 0));
        EXPECT_EQ(OS_STS_SUCCESS, writer.Write(text.data(), text.size(), nullptr));
        ASSERT_TRUE(m_owner.WaitForCalls(i));
        // Another file in the same folder changes, which a watch of a single file must not report.
        // A wrong call that arrives late still raises the count for a later round.
        ReplaceFileAtomically("neighbour", text);
        ASSERT_EQ(i, m_owner.GetCallCount());
    }
}

TEST_F(FileMonitor, CanRestartAfterTheFileWasDeleted)
{
    EOSSTS status = OS_STS_SUCCESS;
    // The status is written in the monitor's callback and read after WaitForCalls, whose mutex
    // orders the two accesses.
    m_owner.action = [&] {
        EXPECT_EQ(OS_STS_SUCCESS,
                  m_file.MonitorGetInfo(nullptr, nullptr, 0, &status, nullptr, nullptr));
    };
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    fs::remove(Path("a.list"));
    ASSERT_TRUE(m_owner.WaitForCalls(1));
    EXPECT_EQ(OS_STS_FILENOTFOUND, status);
    // The deletion has ended the watch, so a new start is attempted without MonitorStop. It fails
    // while the file is missing and succeeds once the file is back.
    EXPECT_EQ(OS_STS_FILENOTFOUND, WatchFile(m_file));

    ReplaceFileAtomically("a.list", "new");
    ASSERT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
    ReplaceFileAtomically("a.list", "newer");
    ASSERT_TRUE(m_owner.WaitForCalls(2));
    EXPECT_EQ(OS_STS_SUCCESS, status);
}

TEST_F(FileMonitor, WatchesOnePathAtATime)
{
    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
    // Starting the same watch again succeeds. A different path is refused while the first watch is
    // active, and the reported path stays that of the folder.
    EXPECT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
    EXPECT_EQ(OS_STS_FAILED, WatchFile(m_file));
    char path[g_osPathSize] = "";
    EXPECT_EQ(OS_STS_SUCCESS,
              m_file.MonitorGetInfo(nullptr, path, sizeof(path), nullptr, nullptr, nullptr));
    EXPECT_EQ(m_folder, path);

    // Stopping a monitor that has already been stopped is allowed.
    m_file.MonitorStop();
    m_file.MonitorStop();
    EXPECT_EQ(OS_STS_SUCCESS, WatchFile(m_file));
}

// Counts the entries of /proc/self/fd. The descriptor used for listing is included, but this
// applies to each count, so two results can be compared.
int OpenDescriptors()
{
    const fs::directory_iterator all("/proc/self/fd");
    return static_cast<int>(std::distance(begin(all), end(all)));
}

TEST_F(FileMonitor, CanBeStoppedAndDeletedInItsCallback)
{
    auto file = std::make_unique<COsFile>();
    const int descriptors = OpenDescriptors();
    int turn = 0;
    // The first call stops the monitor, the second replaces the folder watch with a watch of
    // a.list, and the third destroys the object that the monitor belongs to.
    m_owner.action = [&] {
        switch (++turn) {
        case 1:
            file->MonitorStop();
            break;
        case 2:
            file->MonitorStop();
            EXPECT_EQ(OS_STS_SUCCESS, WatchFile(*file));
            break;
        case 3:
            file.reset();
            break;
        }
    };
    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(*file));
    const auto start = std::chrono::steady_clock::now();
    ReplaceFileAtomically("a.list", "stops the watch");
    ASSERT_TRUE(m_owner.WaitForCalls(1));
    ReplaceFileAtomically("a.list", "unseen");

    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(*file));
    ReplaceFileAtomically("a.list", "stops, and watches the file");
    ASSERT_TRUE(m_owner.WaitForCalls(2));
    // The second callback has switched to watching a.list, so b.list must not be reported although
    // it matches the folder's patterns.
    ReplaceFileAtomically("b.list", "unseen");
    ReplaceFileAtomically("a.list", "deletes the file object");
    ASSERT_TRUE(m_owner.WaitForCalls(3));
    // The limit is well below the ten seconds that a single WaitForCalls may take.
    EXPECT_GT(start + 4s, std::chrono::steady_clock::now());
    // The third call is counted inside the callback, so the monitor may not have closed its
    // descriptors yet.
    EXPECT_TRUE(WaitUntil([&] { return OpenDescriptors() <= descriptors; }));
    EXPECT_EQ(3, m_owner.GetCallCount());
}

TEST_F(FileMonitor, CanBeStoppedAndDeletedInItsInitialCallback)
{
    auto file = std::make_unique<COsFile>();
    // The initial callback runs before MonitorStart returns. The start must report success even if
    // the callback has stopped the monitor or destroyed the object.
    m_owner.initialAction = [&file] { file->MonitorStop(); };
    EXPECT_EQ(OS_STS_SUCCESS, WatchFolder(*file));
    m_owner.initialAction = [&file] { file.reset(); };
    EXPECT_EQ(OS_STS_SUCCESS, WatchFolder(*file));
    ReplaceFileAtomically("a.list", "unseen");
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(0, m_owner.GetCallCount());
}

// After MonitorStop has returned, the owner may be destroyed. MonitorStop must therefore wait for a
// running callback.
TEST_F(FileMonitor, StopWaitsForACallbackThatStoppedItself)
{
    std::atomic<bool> isIn = false;
    std::atomic<bool> isOut = false;
    // The callback stops its own monitor, then stays busy for 100 ms. The MonitorStop of the test
    // thread must not return in this time, and isOut, set last, proves that it waited.
    m_owner.action = [&] {
        m_file.MonitorStop();
        isIn = true;
        std::this_thread::sleep_for(100ms);
        // This has no effect, because the other thread is stopping the monitor.
        std::ignore = WatchFile(m_file);
        isOut = true;
    };
    ASSERT_EQ(OS_STS_SUCCESS, WatchFolder(m_file));
    ReplaceFileAtomically("a.list", "two");
    EXPECT_TRUE(WaitUntil([&] { return isIn.load(); }));
    m_file.MonitorStop();
    EXPECT_TRUE(isOut);
    EXPECT_FALSE(m_file.SnapshotCompare(nullptr)) << "something is still watched";
}

TEST_F(FileMonitor, ReturnsItsSnapshot)
{
    OsFileSnapshot* files = nullptr;
    EXPECT_FALSE(m_file.SnapshotCompare(&files));
    ASSERT_EQ(OS_STS_SUCCESS, m_file.MonitorStart("test", m_folder.c_str(), "", nullptr, nullptr));
    // The result is false because nothing has changed, but the list is returned nevertheless. It
    // has one entry, as a.list is the only file in the folder.
    EXPECT_FALSE(m_file.SnapshotCompare(&files));
    ASSERT_NE(nullptr, files);
    EXPECT_EQ(Path("a.list"), files->path);
    EXPECT_EQ(OS_FILESNAPSHOT_UNCHANGED, files->state);
    EXPECT_EQ(nullptr, files->next);
    // The caller must release the list. SnapshotClean takes the address of the pointer and sets it
    // to null.
    m_file.SnapshotClean(&files);
    EXPECT_EQ(nullptr, files);
}

} // namespace
