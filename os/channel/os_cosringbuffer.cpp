// The ring: two counters that only their own side moves, and the bytes between them.

#include "os/channel/os_cosringbuffer.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>

#include "os/base/os_cosmem.h"
#include "os/file/os_cosfile.h"

// The start of the shared block, the same for 32- and 64-bit processes. The counters tell the
// bytes ever written and ever read, and wrap; the data has a power of two for its size.
struct OsRingHeader {
    std::atomic<uint32_t> size; // of the data; set last by the creator
    std::atomic<uint64_t> creator;
    std::atomic<uint64_t> connector;
    alignas(64) std::atomic<uint32_t> written;
    alignas(64) std::atomic<uint32_t> read;
    alignas(64) unsigned char data[];
};
static_assert(sizeof(OsRingHeader) == 192 && std::atomic<uint64_t>::is_always_lock_free);

EOSSTS COsRingBuffer::Create(const char* a_path, size_t a_size)
{
    Close();
    constexpr size_t largest = 1U << 30;
    if (g_posmem == nullptr || a_size == 0 || a_size > largest) {
        OS_LOG_ERROR("RingBuffer.Create failed...<%s> %zu", a_path, a_size);
        return OS_STS_BADARGUMENT;
    }
    // Whoever still uses an old file of that name keeps it.
    unlink(a_path);
    const size_t size = std::bit_ceil(a_size);
    const size_t total = sizeof(OsRingHeader) + size;
    m_header = static_cast<OsRingHeader*>(g_posmem->SharedAlloc(OS_SHAREDALLOC_TEMPORARY, a_path,
                                                                total, 0, total, OS_SHAREDLOCK_NONE,
                                                                0, OS_SOURCE, __LINE__));
    if (m_header == nullptr) {
        return OS_STS_FAILED;
    }
    // Takes the room on the disk now: without it a later write would end the process. Older
    // kernels don't know the call.
    if (madvise(m_header, total, MADV_POPULATE_WRITE) != 0 && errno == EFAULT) {
        OS_LOG_ERROR("RingBuffer.Create failed, the disk is full...<%s>", a_path);
        Close();
        return OS_STS_NOROOM;
    }
    m_size = static_cast<uint32_t>(size);
    m_header->size = m_size;
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::Connect(const char* a_path)
{
    Close();
    if (g_posmem != nullptr && COsFile::Exists(a_path)) {
        m_header = static_cast<OsRingHeader*>(g_posmem->SharedAlloc(
            OS_SHAREDALLOC_OPEN, a_path, 0, 0, 0, OS_SHAREDLOCK_NONE, 0, OS_SOURCE, __LINE__));
    }
    if (m_header == nullptr) {
        return OS_STS_FILENOTFOUND;
    }
    OsMemSettings settings;
    const bool isKnown = g_posmem->GetSettings(m_header, &settings, 1) == OS_STS_SUCCESS;
    const uint32_t size =
        isKnown && settings.view >= sizeof(OsRingHeader) ? m_header->size.load() : 0;
    if (!std::has_single_bit(size) || size > settings.view - sizeof(OsRingHeader)) {
        OS_LOG_ERROR("RingBuffer.Connect failed, this is no ring...<%s>", a_path);
        Close();
        return OS_STS_FAILED;
    }
    m_size = size;
    return OS_STS_SUCCESS;
}

void COsRingBuffer::Close()
{
    OsMemFree(m_header);
    m_header = nullptr;
    m_size = 0;
}

EOSSTS COsRingBuffer::Read(void* a_buffer, size_t a_size, size_t* a_read)
{
    *a_read = 0;
    if (m_header == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    const uint32_t position = m_header->read.load(std::memory_order_relaxed);
    const uint32_t filled = m_header->written.load(std::memory_order_acquire) - position;
    if (filled > m_size) {
        return OS_STS_FAILED; // the other side is no ring any more
    }
    const uint32_t count = static_cast<uint32_t>(std::min<size_t>(a_size, filled));
    const uint32_t start = position & (m_size - 1);
    const uint32_t first = std::min(count, m_size - start);
    std::memcpy(a_buffer, m_header->data + start, first);
    std::memcpy(static_cast<char*>(a_buffer) + first, m_header->data, count - first);
    m_header->read.store(position + count, std::memory_order_release);
    *a_read = count;
    return count > 0 ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
}

EOSSTS COsRingBuffer::Write(const void* a_buffer, size_t a_size, size_t* a_written)
{
    *a_written = 0;
    if (m_header == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    const uint32_t position = m_header->written.load(std::memory_order_relaxed);
    const uint32_t filled = position - m_header->read.load(std::memory_order_acquire);
    if (filled > m_size) {
        return OS_STS_FAILED;
    }
    const uint32_t count = static_cast<uint32_t>(std::min<size_t>(a_size, m_size - filled));
    const uint32_t start = position & (m_size - 1);
    const uint32_t first = std::min(count, m_size - start);
    std::memcpy(m_header->data + start, a_buffer, first);
    std::memcpy(m_header->data, static_cast<const char*>(a_buffer) + first, count - first);
    m_header->written.store(position + count, std::memory_order_release);
    *a_written = count;
    return count > 0 ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
}

EOSSTS COsRingBuffer::UserAreaRead(UserArea* a_area) const
{
    if (m_header == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    *a_area = {.creator = m_header->creator, .connector = m_header->connector};
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::UserAreaWrite(const UserArea& a_area)
{
    if (m_header == nullptr) {
        return OS_STS_BADARGUMENT;
    }
    m_header->creator = a_area.creator;
    m_header->connector = a_area.connector;
    return OS_STS_SUCCESS;
}
