// OsNetPipes: transfers. Data is sent in frames, which begin with a header of 16 bytes. All numbers
// are little-endian.
//
// offset  size  content
//      0     4  length of the frame, with the header
//      4     2  version: 1
//      6     2  length of the header: 16
//      8     4  0
//     12     4  id of the scanner's lock

#include "os/usb/os_netpipes.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "os/base/os_bytes.h"
#include "os/usb/os_netpipeslink.h"

static constexpr unsigned s_header = 16;

EOSSTS OsNetPipes::Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                        unsigned a_timeoutMs, bool a_returnsPartialData)
{
    *a_read = 0;
    const std::shared_ptr<PipeConnection> link = GetPipeConnection(a_pipe);
    if (link == nullptr) {
        return HandleFailure(a_pipe, link, OS_STS_DISCONNECTED);
    }
    link->ClearCancel();
    const char* const what = link->unreadSize == 0 ? "dat" : "ovr";
    EOSSTS status =
        link->unreadSize == 0 ? ReadFrameHeader(*link, a_pipe, a_timeoutMs) : OS_STS_SUCCESS;
    const unsigned wanted = std::min(link->unreadSize, a_size);
    if (m_isTracing && link->unreadSize > a_size) {
        OS_LOG_DEBUG("usb>>> overflow detected, snapping to the caller's value (the smaller "
                     "one)...data=%u caller=%u",
                     link->unreadSize, a_size);
    }
    *a_read = static_cast<unsigned>(std::min<size_t>(link->unreadData.size(), wanted));
    std::copy_n(link->unreadData.begin(), *a_read, a_data);
    link->unreadData.erase(link->unreadData.begin(), link->unreadData.begin() + *a_read);
    link->unreadSize -= *a_read;
    while (status == OS_STS_SUCCESS && *a_read < wanted) {
        unsigned got = 0;
        status = link->socket.Read(a_data + *a_read, wanted - *a_read, &got, a_timeoutMs, 0,
                                   nullptr, nullptr, true);
        *a_read += got;
        link->unreadSize -= got;
        Trace(what, wanted, got, *a_read, link->unreadSize);
        if (a_returnsPartialData && got > 0) {
            break;
        }
    }
    m_hasUnreadData[a_pipe] = link->unreadSize > 0;
    if (status == OS_STS_SUCCESS) {
        return status;
    }
    if (!link->WasCancelled() || m_isEnding) {
        return HandleFailure(a_pipe, link, status);
    }
    if (a_pipe == OS_USBPIPE_INTERRUPT) { // keep an incomplete event for the next read
        link->unreadData.insert(link->unreadData.begin(), a_data, a_data + *a_read);
        link->unreadSize += std::exchange(*a_read, 0);
    }
    return OS_STS_CANCELLED;
}

// Logs how much of a transfer has been read.
void OsNetPipes::Trace(const char* a_what, unsigned a_size, unsigned a_got, unsigned a_total,
                       unsigned a_rest) const
{
    if (m_isTracing) {
        OS_LOG_DEBUG("usb>>> %s sz=%u got=%u tot=%u net=%u", a_what, a_size, a_got, a_total,
                     a_rest);
    }
}

EOSSTS OsNetPipes::ReadFrameHeader(PipeConnection& a_connection, EOSUSBPIPE a_pipe,
                                   unsigned a_timeoutMs)
{
    while (a_connection.headerRead < s_header) {
        unsigned got = 0;
        const EOSSTS status = a_connection.socket.Read(
            a_connection.header + a_connection.headerRead, s_header - a_connection.headerRead, &got,
            a_timeoutMs, 0, nullptr, nullptr, true);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        a_connection.headerRead += got;
        Trace("hdr", s_header, got, a_connection.headerRead, 0);
    }
    a_connection.headerRead = 0;
    const auto total = OsReadLittleEndian<uint32_t>(a_connection.header);
    const auto header = OsReadLittleEndian<uint16_t>(a_connection.header + 6);
    if (header != s_header || total < header) {
        OS_LOG_ERROR("usb>>> no frame on pipe %d...%u %u", a_pipe, total, header);
        return OS_STS_DISCONNECTED; // the start of the next frame is unknown
    }
    a_connection.unreadSize = total - header;
    if (a_pipe == OS_USBPIPE_LOCKIN) {
        m_scannerLock.SetId(OsReadLittleEndian<uint32_t>(a_connection.header + 12));
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsNetPipes::Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size,
                         unsigned* a_written, unsigned a_timeoutMs)
{
    *a_written = 0;
    if (a_pipe == OS_USBPIPE_LOCKOUT) {
        const std::string_view task(reinterpret_cast<const char*>(a_data), a_size);
        const auto has = [&](const char* a_word) { return task.find(a_word) != task.npos; };
        m_lastLockTask = has("<resourcelock>")     ? LockTask::LOCK
                         : has("<resourceunlock>") ? LockTask::UNLOCK
                                                   : LockTask::NOTHING;
    }
    const std::shared_ptr<PipeConnection> link = GetPipeConnection(a_pipe);
    if (link == nullptr) {
        const bool isUnlocked = a_pipe == OS_USBPIPE_LOCKOUT && m_lastLockTask == LockTask::UNLOCK;
        return isUnlocked ? OS_STS_SUCCESS : HandleFailure(a_pipe, link, OS_STS_DISCONNECTED);
    }
    if (a_size > UINT32_MAX - s_header) {
        return OS_STS_BADARGUMENT;
    }
    std::vector<uint8_t> frame(s_header + a_size);
    OsWriteLittleEndian<uint32_t>(&frame[0], s_header + a_size);
    OsWriteLittleEndian<uint16_t>(&frame[4], 1);
    OsWriteLittleEndian<uint16_t>(&frame[6], s_header);
    OsWriteLittleEndian<uint32_t>(&frame[12], m_scannerLock.GetId());
    std::copy_n(a_data, a_size, frame.begin() + s_header);
    unsigned written = 0;
    const EOSSTS status = link->socket.Write(frame.data(), static_cast<unsigned>(frame.size()),
                                             &written, a_timeoutMs);
    if (status != OS_STS_SUCCESS) {
        return HandleFailure(a_pipe, link, status);
    }
    *a_written = a_size;
    return status;
}

// Handles a failure on one pipe: closes all pipes if necessary, and returns the status for the
// caller. The scanner itself closes the connections after an unlock and when it refuses a lock, so
// these cases aren't reported as a lost connection.
EOSSTS OsNetPipes::HandleFailure(EOSUSBPIPE a_pipe,
                                 const std::shared_ptr<PipeConnection>& a_connection,
                                 EOSSTS a_status)
{
    OS_LOG_DEBUG("usb>>> eosusbpipe %d failed...%d", a_pipe, a_status);
    m_hasUnreadData[a_pipe] = false;
    if (a_connection == nullptr && m_isClaimed) {
        OS_LOG_ERROR("apossocket[%d] is null...", a_pipe);
        return OS_STS_FAILED; // this scanner has no such pipe
    }
    const bool isReleased =
        a_connection == nullptr ? m_isReleased.load() : a_connection->isReleased.load();
    const LockTask said = m_lastLockTask.exchange(LockTask::NOTHING);
    // Close the pipes, unless another thread has connected them again in the meantime.
    if (a_connection == GetPipeConnection(a_pipe)) {
        CloseAllPipes(false);
    }
    if (m_isEnding || isReleased) {
        return OS_STS_CANCELLED;
    }
    if (a_pipe == OS_USBPIPE_LOCKIN && said == LockTask::UNLOCK) {
        return OS_STS_SUCCESS;
    }
    const bool isLockPipe = a_pipe == OS_USBPIPE_LOCKIN || a_pipe == OS_USBPIPE_LOCKOUT;
    return isLockPipe && said == LockTask::LOCK ? OS_STS_BUSY : OS_STS_DISCONNECTED;
}

EOSSTS OsNetPipes::Control(const uint8_t*, uint8_t*, unsigned* a_transferred, unsigned)
{
    OS_LOG_ERROR("usb>>> control not supported for sockets...");
    *a_transferred = 0;
    return OS_STS_FAILED;
}

void OsNetPipes::Cancel(EOSUSBPIPE a_pipe)
{
    if (const std::shared_ptr<PipeConnection> link = GetPipeConnection(a_pipe)) {
        link->Cancel();
    }
}

void OsNetPipes::CancelAllTransfers()
{
    m_isEnding = true;
    CloseAllPipes(false);
}

std::shared_ptr<OsNetPipes::PipeConnection> OsNetPipes::GetPipeConnection(EOSUSBPIPE a_pipe) const
{
    const OsGuard guard(m_lock);
    return m_connections[a_pipe];
}
