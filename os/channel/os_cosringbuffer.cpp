// A ring buffer in shared memory. It consists of the data, the position of the reader and the
// position of the writer. Each side changes only its own position.

#include "os/channel/os_cosringbuffer.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_fileactions.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_costhread.h"

// The beginning of the shared memory. Its layout is the same in 32-bit and 64-bit processes. The
// capacity of the ring buffer is a power of two.
struct OsRingHeader {
    // The state of one side, the reader or the writer. Each member has its own cache line.
    // Otherwise the frequent changes of `position` would slow down the other side when it reads
    // `isWaiting`.
    struct Side {
        // For the reader, the number of bytes that it has read so far. For the writer, the number
        // of bytes that it has written so far. Wraps around.
        alignas(64) std::atomic<uint32_t> position;
        alignas(64) std::atomic<uint32_t> isWaiting; // 1 while this side may be waiting
    };

    // The capacity in bytes. The creator sets this member last. Until then it is 0, and Connect
    // fails.
    std::atomic<uint32_t> size;
    // The processes that have called Create and Connect. Each of these members is 0 before the
    // call, and s_closedMark after the process has closed the ring buffer.
    std::atomic<OsProcessIdentity> creator;
    std::atomic<OsProcessIdentity> connector;
    Side sides[2];
    alignas(64) unsigned char data[];
};
static_assert(sizeof(OsRingHeader) == 320 && std::atomic<OsProcessIdentity>::is_always_lock_free);

static constexpr OsProcessIdentity s_closedMark = UINT64_MAX;

EOSSTS COsRingBuffer::Create(const char* a_path, size_t a_size)
{
    Close();
    constexpr size_t largest = 1U << 30;
    const OsGlobal<COsMem>::Reference memory(g_posmem);
    if (!memory || a_size == 0 || a_size > largest) {
        return OS_STS_BADARGUMENT;
    }
    // Remove an old file with this name. A process that still uses it can continue to do so.
    OsUnlink(a_path);
    const size_t size = std::bit_ceil(a_size);
    const size_t total = sizeof(OsRingHeader) + size;
    m_header = static_cast<OsRingHeader*>(memory->SharedAlloc(OS_SHAREDALLOC_TEMPORARY, a_path,
                                                              total, 0, total, OS_SHAREDLOCK_NONE,
                                                              0, OS_SOURCE, __LINE__));
    if (m_header == nullptr) {
        return OS_STS_FAILED;
    }
    // Reserve the disk space now. If the disk were full later, writing to the memory would end the
    // process. Older kernels don't support this option, which isn't an error.
    if (madvise(m_header, total, MADV_POPULATE_WRITE) != 0 && errno == EFAULT) {
        OS_LOG_ERROR("the disk is full...<%s>", a_path);
        Close();
        return OS_STS_NOROOM;
    }
    m_size = static_cast<uint32_t>(size);
    m_isCreator = true;
    m_header->creator = OsProcessGetIdentity(COsThread::GetProcessId());
    m_header->size = m_size;
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::Connect(const char* a_path)
{
    Close();
    const OsGlobal<COsMem>::Reference memory(g_posmem);
    if (memory && COsFile::Exists(a_path)) {
        m_header = static_cast<OsRingHeader*>(memory->SharedAlloc(
            OS_SHAREDALLOC_OPEN, a_path, 0, 0, 0, OS_SHAREDLOCK_NONE, 0, OS_SOURCE, __LINE__));
    }
    if (m_header == nullptr) {
        return OS_STS_FILENOTFOUND;
    }
    OsMemSettings settings;
    const bool isKnown = memory->GetSettings(m_header, &settings, 1) == OS_STS_SUCCESS;
    const uint32_t size =
        isKnown && settings.view >= sizeof(OsRingHeader) ? m_header->size.load() : 0;
    if (!std::has_single_bit(size) || size > settings.view - sizeof(OsRingHeader)) {
        OS_LOG_ERROR("this is no ring...<%s>", a_path);
        Close();
        return OS_STS_FAILED;
    }
    m_size = size;
    m_header->connector = OsProcessGetIdentity(COsThread::GetProcessId());
    return OS_STS_SUCCESS;
}

void COsRingBuffer::Close()
{
    if (m_size != 0) {
        (m_isCreator ? m_header->creator : m_header->connector) = s_closedMark;
    }
    OsMemFree(m_header);
    m_header = nullptr;
    m_size = 0;
    m_otherPosition = 0;
    m_isCreator = false;
}

// Returns how many bytes a_side can transfer. For the reader, these are the bytes between the two
// positions; for the writer, the free space. a_otherPosition is the position of the other side.
uint32_t COsRingBuffer::GetTransferableBytes(OsRingSide a_side, uint32_t a_otherPosition) const
{
    const uint32_t own = m_header->sides[a_side].position;
    return a_side == OS_RING_READER ? a_otherPosition - own : m_size - (own - a_otherPosition);
}

uint32_t COsRingBuffer::GetPositionOfOtherSide(OsRingSide a_side) const
{
    return m_header->sides[a_side == OS_RING_READER ? OS_RING_WRITER : OS_RING_READER].position;
}

// Transfers up to a_size bytes. Calls a_copy(address in the ring buffer, offset in the caller's
// buffer, number of bytes) for each contiguous part.
template <class Copy>
EOSSTS COsRingBuffer::Move(OsRingSide a_side, size_t a_size, size_t* a_transferred, Copy a_copy)
{
    *a_transferred = 0;
    if (m_header == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    uint32_t available = GetTransferableBytes(a_side, m_otherPosition);
    // Reading the current position of the other side is slow. Therefore use m_otherPosition, the
    // last known position, if it allows the complete transfer.
    //
    // At first m_otherPosition is 0, which can be wrong. This can make `available` larger than
    // m_size. Read the current position in this case, too.
    if (available < a_size || available > m_size) {
        m_otherPosition = GetPositionOfOtherSide(a_side);
        available = GetTransferableBytes(a_side, m_otherPosition);
    }
    if (available > m_size) {
        return OS_STS_FAILED; // the shared memory was overwritten
    }
    std::atomic<uint32_t>& position = m_header->sides[a_side].position;
    const uint32_t count = static_cast<uint32_t>(std::min<size_t>(a_size, available));
    const uint32_t start = position & (m_size - 1);
    const uint32_t first = std::min(count, m_size - start);
    a_copy(m_header->data + start, 0, first);
    a_copy(m_header->data, first, count - first);
    position += count;
    *a_transferred = count;
    return count > 0 ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
}

EOSSTS COsRingBuffer::Read(void* a_buffer, size_t a_size, size_t* a_read)
{
    const auto copy = [&](const unsigned char* a_data, size_t a_offset, size_t a_count) {
        std::memcpy(static_cast<char*>(a_buffer) + a_offset, a_data, a_count);
    };
    return Move(OS_RING_READER, a_size, a_read, copy);
}

EOSSTS COsRingBuffer::Write(const void* a_buffer, size_t a_size, size_t* a_written)
{
    const auto copy = [&](unsigned char* a_data, size_t a_offset, size_t a_count) {
        std::memcpy(a_data, static_cast<const char*>(a_buffer) + a_offset, a_count);
    };
    return Move(OS_RING_WRITER, a_size, a_written, copy);
}

// Sets isWaiting, then returns true if a_side still can't transfer bytes and must wait.
//
// The other side changes its position first, then reads isWaiting. So at least one side notices the
// other, and no wake-up is lost.
bool COsRingBuffer::AnnounceWaitAndCheckNeed(OsRingSide a_side)
{
    m_header->sides[a_side].isWaiting = 1;
    return !CanTransfer(a_side);
}

bool COsRingBuffer::MustWake(OsRingSide a_waitingSide)
{
    std::atomic<uint32_t>& sleeps = m_header->sides[a_waitingSide].isWaiting;
    return sleeps != 0 && sleeps.exchange(0) != 0;
}

uint64_t COsRingBuffer::GetPeerProcessIdentity() const
{
    if (m_header == nullptr) {
        return 0;
    }
    return m_isCreator ? m_header->connector : m_header->creator;
}

bool COsRingBuffer::HasPeerEnded() const
{
    const OsProcessIdentity peer = GetPeerProcessIdentity();
    return peer == s_closedMark || (peer != 0 && !OsProcessIsRunning(peer));
}
