// The part of COsFileImpl that locks ranges of bytes. The locks belong to the open file
// (F_OFD_SETLK), because a process would lose its own locks as soon as it closes any other
// descriptor of the same file.

#include "os/base/os_deadline.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfileimpl.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

// The maximum number of ranges that one object can lock.
static constexpr size_t s_maxRanges = 64;

static bool SetRangeLock(int a_fd, short a_lockType, uint32_t a_offset, uint32_t a_length)
{
    struct flock lock = {};
    lock.l_type = a_lockType;
    lock.l_whence = SEEK_SET;
    lock.l_start = a_offset;
    lock.l_len = a_length;
    return fcntl(a_fd, F_OFD_SETLK, &lock) == 0;
}

EOSSTS COsFileImpl::CheckLockArguments(uint32_t a_length) const
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_FAILED;
    }
    if (a_length == 0) {
        OS_LOG_ERROR("a_sizetRegion must be greater than zero...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

// Tries once to lock a range. Does nothing if this object has already locked it.
EOSSTS COsFileImpl::TryLock(const Range& a_range, bool a_unlockImmediately)
{
    const OsGuard guard(m_lockedRangesLock);
    if (std::find(m_lockedRanges.begin(), m_lockedRanges.end(), a_range) != m_lockedRanges.end()) {
        return OS_STS_SUCCESS;
    }
    if (m_lockedRanges.size() == s_maxRanges) {
        OS_LOG_ERROR("lock slots are all full...");
        return OS_STS_FAILED;
    }
    const int fd = m_file.Get();
    // A file that is open only for reading can't get an exclusive lock, so it gets a shared lock.
    const bool isHeld =
        SetRangeLock(fd, F_WRLCK, a_range.offset, a_range.length) ||
        (errno == EBADF && SetRangeLock(fd, F_RDLCK, a_range.offset, a_range.length));
    if (!isHeld) {
        if (errno == EAGAIN || errno == EACCES) {
            return OS_STS_BUSY;
        }
        OS_LOG_DEBUG("We have a problem...%d", errno);
        return OS_STS_FAILED;
    }
    if (a_unlockImmediately) {
        SetRangeLock(fd, F_UNLCK, a_range.offset, a_range.length);
    } else {
        m_lockedRanges.push_back(a_range);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::Lock(uint32_t a_offset, uint32_t a_length, int a_timeoutMs, const char* a_label,
                         bool a_logIfBusy, bool a_unlockImmediately)
{
    constexpr int pause = 100; // milliseconds

    if (CheckLockArguments(a_length) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsDeadline deadline(static_cast<unsigned>(std::max(a_timeoutMs, 0)));
    EOSSTS status = TryLock({a_offset, a_length}, a_unlockImmediately);
    for (int left = 0; status == OS_STS_BUSY && (left = deadline.GetWaitMs()) > 0;) {
        COsTime::Sleep(std::min(pause, left), OS_SOURCE, __LINE__);
        status = TryLock({a_offset, a_length}, a_unlockImmediately);
    }
    if (status == OS_STS_BUSY && a_logIfBusy) {
        OS_LOG_DEBUG("File is already locked...<%s>", OsStrOrDefault(a_label, "(not specified)"));
    }
    return status;
}

EOSSTS COsFileImpl::Unlock(uint32_t a_offset, uint32_t a_length)
{
    if (CheckLockArguments(a_length) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsGuard guard(m_lockedRangesLock);
    if (std::erase(m_lockedRanges, Range{a_offset, a_length}) != 0) {
        SetRangeLock(m_file.Get(), F_UNLCK, a_offset, a_length);
    }
    return OS_STS_SUCCESS;
}

// Opens the file again, because a child process that was forked after Open has a copy of the old
// descriptor and would share all its locks. First releases the locks that are already held.
void COsFileImpl::PreventLockInheritance()
{
    ReleaseLocks();
    const OsBlockForkScope alone;
    OsFd file = OsOpenFile(OsGetPathOfFd(m_file.Get()), fcntl(m_file.Get(), F_GETFL) & O_ACCMODE);
    if (file) {
        m_file = std::move(file);
    }
    m_forkGuard.emplace(m_file.Get());
}

// Releases all locks explicitly. Closing the file isn't enough, because a forked child process may
// have a copy of the descriptor, which would keep the locks. If this process is itself such a
// child, it doesn't unlock anything, because the locks belong to its parent.
void COsFileImpl::ReleaseLocks()
{
    const OsGuard guard(m_lockedRangesLock);
    m_lockedRanges.clear();
    if (m_file && m_openerPid == getpid()) {
        flock(m_file.Get(), LOCK_UN);
        SetRangeLock(m_file.Get(), F_UNLCK, 0, 0);
    }
}

// Locks the range for a moment to find out whether another COsFile has locked it. If this object
// has already locked the range, this function unlocks it.
EOSSTS COsFileImpl::TestLock(uint32_t a_offset, uint32_t a_length)
{
    const EOSSTS status = Lock(a_offset, a_length, 0, nullptr, true, false);
    return status == OS_STS_SUCCESS ? Unlock(a_offset, a_length) : status;
}
