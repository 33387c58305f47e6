#include "os/file/os_cosfile.h"

#include <chrono>
#include <csignal>
#include <gtest/gtest.h>
#include <iostream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

EOSSTS Open(COsFile& a_file, const std::string& a_name,
            EOSFILEACCESS a_access = OS_FILEACCESS_READWRITE)
{
    return a_file.Open(a_name.c_str(), OS_FILEOPEN_ALWAYS, a_access, OS_FILESHARE_READWRITE);
}

EOSSTS Lock(COsFile& a_file, int a_milliseconds = 0, uint32_t a_offset = 0)
{
    return a_file.Lock(a_offset, 1, a_milliseconds, "test", true, false);
}

// Locks the first byte of a file and prints the status. The first line of input releases the lock
// after 250 ms, and the second one ends the process.
SECOND_PROCESS(LockHolder)
{
    std::string line;
    COsFile file;
    std::ignore = Open(file, a_args[0]);
    std::cout << Lock(file) << '\n';
    std::getline(std::cin, line);
    usleep(250'000);
    std::ignore = file.Unlock(0, 1);
    std::getline(std::cin, line);
    return 0;
}

class FileLock : public testing::Test {
protected:
    FileLock() : m_name(m_tree.Path("shared.list"))
    {
        EXPECT_EQ(OS_STS_SUCCESS, Open(m_file, m_name));
    }

    TemporaryRoot m_tree;
    std::string m_name;
    COsFile m_file;
};

TEST_F(FileLock, WaitsForAnotherProcessUpToTheTimeOut)
{
    using Clock = std::chrono::steady_clock;
    TemporaryRoot::Write(m_name, "content");
    SecondProcess holder("LockHolder", {m_name});
    ASSERT_EQ("0", holder.ReadLine());

    EXPECT_EQ(OS_STS_BUSY, m_file.TestLock(0, 1));
    const Clock::time_point start = Clock::now();
    EXPECT_EQ(OS_STS_BUSY, Lock(m_file, 200));
    EXPECT_LE(std::chrono::milliseconds(200), Clock::now() - start);
    EXPECT_EQ(OS_STS_BUSY, COsFile::WriteFile(m_name.c_str(), "new", true, false, 0));
    EXPECT_EQ("content", TemporaryRoot::Read(m_name));

    holder.WriteLine("release");
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file, 30'000));
}

TEST_F(FileLock, IsReleasedWhenItsProcessEnds)
{
    SecondProcess holder("LockHolder", {m_name});
    ASSERT_EQ("0", holder.ReadLine());
    holder.Kill();
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file, 10'000));

    // A child process that was started while the lock was held doesn't keep the lock.
    const std::string other = m_tree.Path("other");
    SecondProcess child("LockHolder", {other});
    ASSERT_EQ("0", child.ReadLine());
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    COsFile next;
    EXPECT_EQ(OS_STS_SUCCESS, Open(next, m_name));
    EXPECT_EQ(OS_STS_SUCCESS, Lock(next));
}

// A host process may fork at any moment. The child process has copies of all open files. It must
// not keep the locks, whether it closes the copies or not.
TEST_F(FileLock, IsNotInheritedByForkedProcesses)
{
    const std::string alone = m_tree.Path("alone");
    const auto openAlone = [&alone](COsFile& a_file) {
        return a_file.Open(alone.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE,
                           OS_FILESHARE_NONE);
    };
    COsFile exclusive;
    ASSERT_EQ(OS_STS_SUCCESS, openAlone(exclusive));
    ASSERT_EQ(OS_STS_SUCCESS, Lock(m_file));
    const auto holder = [&](bool a_closes) {
        int ready[2];
        EXPECT_EQ(0, pipe(ready));
        const pid_t child = fork();
        if (child == 0) {
            if (a_closes) {
                std::ignore = exclusive.Close();
                std::ignore = m_file.Close();
            }
            while (write(ready[1], "", 1) == 1) {
                pause();
            }
            _exit(1);
        }
        char byte;
        EXPECT_EQ(1, read(ready[0], &byte, 1));
        return child;
    };
    const pid_t children[] = {holder(true), holder(false)};

    COsFile other;
    EXPECT_EQ(OS_STS_FILEINUSE, openAlone(other));
    EXPECT_EQ(OS_STS_SUCCESS, Open(other, m_name));
    EXPECT_EQ(OS_STS_BUSY, Lock(other));
    EXPECT_EQ(OS_STS_SUCCESS, exclusive.Close());
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    EXPECT_EQ(OS_STS_SUCCESS, Lock(other));
    EXPECT_EQ(OS_STS_SUCCESS, openAlone(other));

    for (const pid_t child : children) {
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
    }
}

TEST_F(FileLock, ExcludesOtherObjectsOfTheProcess)
{
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file));
    // When another object is destroyed, the lock of this one must remain.
    for (int i = 0; i < 2; ++i) {
        COsFile other;
        EXPECT_EQ(OS_STS_SUCCESS, Open(other, m_name));
        EXPECT_EQ(OS_STS_BUSY, Lock(other));
    }
    // The file is locked already. Locks aren't counted, so one Unlock is enough.
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Unlock(0, 1));
    COsFile other;
    EXPECT_EQ(OS_STS_SUCCESS, Open(other, m_name));
    EXPECT_EQ(OS_STS_SUCCESS, other.TestLock(0, 1));
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file));
    // KeepFromForks releases the lock, so the next call of Lock must lock the file again.
    m_file.KeepFromForks();
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file));
    EXPECT_EQ(OS_STS_BUSY, Lock(other));
}

TEST_F(FileLock, ReadersShareAndWritersDoNot)
{
    COsFile first;
    COsFile second;
    ASSERT_EQ(OS_STS_SUCCESS, Open(first, m_name, OS_FILEACCESS_READ));
    ASSERT_EQ(OS_STS_SUCCESS, Open(second, m_name, OS_FILEACCESS_READ));
    EXPECT_EQ(OS_STS_SUCCESS, Lock(first));
    EXPECT_EQ(OS_STS_SUCCESS, Lock(second));
    EXPECT_EQ(OS_STS_BUSY, Lock(m_file));
}

TEST_F(FileLock, SupportsSixtyFourRanges)
{
    for (uint32_t i = 0; i < 64; ++i) {
        EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file, 0, i));
    }
    EXPECT_EQ(OS_STS_FAILED, Lock(m_file, 0, 64));
    EXPECT_EQ(OS_STS_FAILED, m_file.Lock(0, 0, 0, nullptr, true, false));
    EXPECT_EQ(OS_STS_SUCCESS, m_file.Close());
    EXPECT_EQ(OS_STS_SUCCESS, Open(m_file, m_name));
    EXPECT_EQ(OS_STS_SUCCESS, Lock(m_file, 0, 64));
}

// Another process deletes the file while this one waits for its lock. A writer must then create a
// new file, instead of writing to the deleted one. A reader must report that there is no file.
TEST_F(FileLock, OpensTheFileAgainIfItWasDeletedWhileWaiting)
{
    for (const bool isWriter : {false, true}) {
        TemporaryRoot::Write(m_name, "old");
        SecondProcess holder("LockHolder", {m_name});
        ASSERT_EQ("0", holder.ReadLine());
        std::thread remover([&] {
            usleep(100'000);
            unlink(m_name.c_str());
            holder.WriteLine("release");
        });
        char* text = nullptr;
        EXPECT_EQ(isWriter ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND,
                  isWriter ? COsFile::WriteFile(m_name.c_str(), "new", true, false, 30'000)
                           : COsFile::ReadFile(m_name.c_str(), &text, true, 0, nullptr, 30'000));
        remover.join();
        EXPECT_EQ(isWriter ? "new" : "", TemporaryRoot::Read(m_name));
    }
}

} // namespace
