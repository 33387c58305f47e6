// Byte ranges of a COsFile that are locked against every other open of the file. The locks
// belong to the open file, not to the process: closing another descriptor keeps them.

#include "os/base/os_deadline.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfileimpl.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

// How many ranges one object may hold.
static constexpr size_t s_mostRanges = 64;

static bool SetLock(int a_fd, short a_type, uint32_t a_offset, uint32_t a_length)
{
    struct flock lock = {};
    lock.l_type = a_type;
    lock.l_whence = SEEK_SET;
    lock.l_start = a_offset;
    lock.l_len = a_length;
    return fcntl(a_fd, F_OFD_SETLK, &lock) == 0;
}

EOSSTS COsFileImpl::CheckRange(uint32_t a_length) const
{
    if (NeedsOpenFile()) {
        return OS_STS_FAILED;
    }
    if (a_length == 0) {
        OS_LOG_ERROR("a_sizetRegion must be greater than zero...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

// One attempt. The range is recorded under the same lock under which the system gives it, so
// that two threads of one object never disagree about what is held.
EOSSTS COsFileImpl::LockOnce(const Range& a_range, bool a_release)
{
    const OsGuard guard(m_rangesLock);
    if (std::find(m_ranges.begin(), m_ranges.end(), a_range) != m_ranges.end()) {
        return OS_STS_SUCCESS;
    }
    if (m_ranges.size() == s_mostRanges) {
        OS_LOG_ERROR("lock slots are all full...");
        return OS_STS_FAILED;
    }
    const int fd = m_file.Get();
    // A file that is open for reading only can exclude writers, not readers.
    const bool isHeld = SetLock(fd, F_WRLCK, a_range.offset, a_range.length) ||
                        (errno == EBADF && SetLock(fd, F_RDLCK, a_range.offset, a_range.length));
    if (!isHeld) {
        if (errno == EAGAIN || errno == EACCES) {
            return OS_STS_BUSY;
        }
        OS_LOG_DEBUG("We have a problem...%d", errno);
        return OS_STS_FAILED;
    }
    if (a_release) {
        SetLock(fd, F_UNLCK, a_range.offset, a_range.length);
    } else {
        m_ranges.push_back(a_range);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::Lock(uint32_t a_offset, uint32_t a_length, int a_milliseconds,
                         const char* a_label, bool a_logBusy, bool a_release)
{
    constexpr int pause = 100; // milliseconds

    if (CheckRange(a_length) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsDeadline deadline(static_cast<unsigned>(std::max(a_milliseconds, 0)));
    EOSSTS status = LockOnce({a_offset, a_length}, a_release);
    for (int left = 0; status == OS_STS_BUSY && (left = deadline.Slice()) > 0;) {
        COsTime::Sleep(std::min(pause, left), OS_SOURCE, __LINE__);
        status = LockOnce({a_offset, a_length}, a_release);
    }
    if (status == OS_STS_BUSY && a_logBusy) {
        OS_LOG_DEBUG("File is already locked...<%s>", OsStrOr(a_label, "(not specified)"));
    }
    return status;
}

EOSSTS COsFileImpl::Unlock(uint32_t a_offset, uint32_t a_length)
{
    if (CheckRange(a_length) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsGuard guard(m_rangesLock);
    if (std::erase(m_ranges, Range{a_offset, a_length}) != 0) {
        SetLock(m_file.Get(), F_UNLCK, a_offset, a_length);
    }
    return OS_STS_SUCCESS;
}

// Opened once more: a process that was forked since the first time has that one, and would share
// the locks to come. Those that are held already would go.
void COsFileImpl::KeepFromForks()
{
    const std::string path = "/proc/self/fd/" + std::to_string(m_file.Get());
    const OsNoFork alone;
    OsFd file(open(path.c_str(), (fcntl(m_file.Get(), F_GETFL) & O_ACCMODE) | O_CLOEXEC));
    if (file) {
        m_file = std::move(file);
    }
    m_forkGuard.emplace(m_file.Get());
}

// To close the file isn't enough: a process that was forked meanwhile has it open too, and would
// keep the locks until it ends or runs a program. Its own copy leaves them to us.
void COsFileImpl::ReleaseLocks()
{
    const OsGuard guard(m_rangesLock);
    m_ranges.clear();
    if (m_file && m_process == getpid()) {
        flock(m_file.Get(), LOCK_UN);
        SetLock(m_file.Get(), F_UNLCK, 0, 0);
    }
}

// A range that this object holds itself is free afterwards.
EOSSTS COsFileImpl::TestLock(uint32_t a_offset, uint32_t a_length)
{
    const EOSSTS status = Lock(a_offset, a_length, 0, nullptr, true, false);
    return status == OS_STS_SUCCESS ? Unlock(a_offset, a_length) : status;
}
