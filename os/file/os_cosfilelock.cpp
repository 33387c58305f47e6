// The part of COsFileImpl that locks ranges of bytes. The locks belong to the open file
// (F_OFD_SETLK) and not to the process, because a process loses its own locks as soon as it closes
// any other descriptor of the same file.

#include "os/base/os_deadline.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfileimpl.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

// The maximum number of ranges that one object can lock.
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

// Tries once to lock a range. Does nothing if this object has already locked it.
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
    // A file that is open only for reading can't get an exclusive lock, so it gets a shared lock.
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

// Opens the file again, because a child process that was forked after Open has a copy of the old
// descriptor and would share all its locks. This releases the locks that are already held.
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

// Releases all locks before the file is closed. Closing the file isn't enough: a child process that
// was forked while the file was open still has a copy of the descriptor, which would keep the
// locks. If this process is itself such a child, it doesn't unlock anything, because the locks
// belong to its parent.
void COsFileImpl::ReleaseLocks()
{
    const OsGuard guard(m_rangesLock);
    m_ranges.clear();
    if (m_file && m_process == getpid()) {
        flock(m_file.Get(), LOCK_UN);
        SetLock(m_file.Get(), F_UNLCK, 0, 0);
    }
}

// Locks the range for a moment to find out whether another process has locked it. If this object
// has already locked the range, this function unlocks it.
EOSSTS COsFileImpl::TestLock(uint32_t a_offset, uint32_t a_length)
{
    const EOSSTS status = Lock(a_offset, a_length, 0, nullptr, true, false);
    return status == OS_STS_SUCCESS ? Unlock(a_offset, a_length) : status;
}
