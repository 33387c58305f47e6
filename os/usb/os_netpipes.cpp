// OsNetPipes: transfers. The data of each transfer is sent in one frame, after a header of 16
// bytes. All numbers are little-endian.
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
                        unsigned a_milliseconds, bool a_isVariable)
{
    *a_read = 0;
    const std::shared_ptr<Link> link = LinkOf(a_pipe);
    if (link == nullptr) {
        return Lost(a_pipe, link, OS_STS_DISCONNECTED);
    }
    link->ForgetCancel();
    const char* const what = link->rest == 0 ? "dat" : "ovr";
    EOSSTS status = link->rest == 0 ? ReadHeader(*link, a_pipe, a_milliseconds) : OS_STS_SUCCESS;
    const unsigned wanted = std::min(link->rest, a_size);
    if (m_isTracing && link->rest > a_size) {
        OS_LOG_DEBUG("usb>>> overflow detected, snapping to the caller's value (the smaller "
                     "one)...data=%u caller=%u",
                     link->rest, a_size);
    }
    *a_read = static_cast<unsigned>(std::min<size_t>(link->begun.size(), wanted));
    std::copy_n(link->begun.begin(), *a_read, a_data);
    link->begun.erase(link->begun.begin(), link->begun.begin() + *a_read);
    link->rest -= *a_read;
    while (status == OS_STS_SUCCESS && *a_read < wanted) {
        unsigned got = 0;
        status = link->socket.Read(a_data + *a_read, wanted - *a_read, &got, a_milliseconds, 0,
                                   nullptr, nullptr, true);
        *a_read += got;
        link->rest -= got;
        Trace(what, wanted, got, *a_read, link->rest);
        if (a_isVariable && got > 0) {
            break;
        }
    }
    m_hasRest[a_pipe] = link->rest > 0;
    if (status == OS_STS_SUCCESS) {
        return status;
    }
    if (!link->WasCancelled() || m_isEnding) {
        return Lost(a_pipe, link, status);
    }
    if (a_pipe == OS_USBPIPE_INTERRUPT) { // keep an incomplete event for the next read
        link->begun.insert(link->begun.begin(), a_data, a_data + *a_read);
        link->rest += std::exchange(*a_read, 0);
    }
    return OS_STS_CANCELLED;
}

// Logs the progress of a transfer, to find missing bytes. a_rest is the number of bytes in the
// frame that haven't been read yet.
void OsNetPipes::Trace(const char* a_what, unsigned a_size, unsigned a_got, unsigned a_total,
                       unsigned a_rest) const
{
    if (m_isTracing) {
        OS_LOG_DEBUG("usb>>> %s sz=%u got=%u tot=%u net=%u", a_what, a_size, a_got, a_total,
                     a_rest);
    }
}

EOSSTS OsNetPipes::ReadHeader(Link& a_link, EOSUSBPIPE a_pipe, unsigned a_milliseconds)
{
    while (a_link.headerRead < s_header) {
        unsigned got = 0;
        const EOSSTS status =
            a_link.socket.Read(a_link.header + a_link.headerRead, s_header - a_link.headerRead,
                               &got, a_milliseconds, 0, nullptr, nullptr, true);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        a_link.headerRead += got;
        Trace("hdr", s_header, got, a_link.headerRead, 0);
    }
    a_link.headerRead = 0;
    const auto total = OsReadNumber<uint32_t>(a_link.header);
    const auto header = OsReadNumber<uint16_t>(a_link.header + 6);
    if (header != s_header || total < header) {
        OS_LOG_ERROR("usb>>> no frame on pipe %d...%u %u", a_pipe, total, header);
        return OS_STS_DISCONNECTED; // the start of the next frame is unknown
    }
    a_link.rest = total - header;
    if (a_pipe == OS_USBPIPE_LOCKIN) {
        m_scannerLock.SetId(OsReadNumber<uint32_t>(a_link.header + 12));
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsNetPipes::Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size,
                         unsigned* a_written, unsigned a_milliseconds)
{
    *a_written = 0;
    if (a_pipe == OS_USBPIPE_LOCKOUT) {
        const std::string_view task(reinterpret_cast<const char*>(a_data), a_size);
        const auto has = [&](const char* a_word) { return task.find(a_word) != task.npos; };
        m_said = has("<resourcelock>")     ? Said::LOCK
                 : has("<resourceunlock>") ? Said::UNLOCK
                                           : Said::NOTHING;
    }
    const std::shared_ptr<Link> link = LinkOf(a_pipe);
    if (link == nullptr) {
        const bool isUnlocked = a_pipe == OS_USBPIPE_LOCKOUT && m_said == Said::UNLOCK;
        return isUnlocked ? OS_STS_SUCCESS : Lost(a_pipe, link, OS_STS_DISCONNECTED);
    }
    if (a_size > UINT32_MAX - s_header) {
        return OS_STS_BADARGUMENT;
    }
    std::vector<uint8_t> frame(s_header + a_size);
    OsWriteNumber<uint32_t>(&frame[0], s_header + a_size);
    OsWriteNumber<uint16_t>(&frame[4], 1);
    OsWriteNumber<uint16_t>(&frame[6], s_header);
    OsWriteNumber<uint32_t>(&frame[12], m_scannerLock.Id());
    std::copy_n(a_data, a_size, frame.begin() + s_header);
    unsigned written = 0;
    const EOSSTS status = link->socket.Write(frame.data(), static_cast<unsigned>(frame.size()),
                                             &written, a_milliseconds);
    if (status != OS_STS_SUCCESS) {
        return Lost(a_pipe, link, status);
    }
    *a_written = a_size;
    return status;
}

// Handles a failure on one pipe: closes all pipes, and returns the status for the caller. The
// scanner itself closes the connections after an unlock and when it refuses a lock, so these cases
// aren't reported as a lost connection.
EOSSTS OsNetPipes::Lost(EOSUSBPIPE a_pipe, const std::shared_ptr<Link>& a_link, EOSSTS a_status)
{
    OS_LOG_DEBUG("usb>>> eosusbpipe %d failed...%d", a_pipe, a_status);
    m_hasRest[a_pipe] = false;
    if (a_link == nullptr && m_isClaimed) {
        OS_LOG_ERROR("apossocket[%d] is null...", a_pipe);
        return OS_STS_FAILED; // this scanner has no such pipe
    }
    const bool isReleased = a_link == nullptr ? m_isReleased.load() : a_link->isReleased.load();
    const Said said = m_said.exchange(Said::NOTHING);
    // If the pipe was connected again in the meantime, the new connections remain open.
    if (a_link == LinkOf(a_pipe)) {
        Drop(false);
    }
    if (m_isEnding || isReleased) {
        return OS_STS_CANCELLED;
    }
    if (a_pipe == OS_USBPIPE_LOCKIN && said == Said::UNLOCK) {
        return OS_STS_SUCCESS;
    }
    const bool isLockPipe = a_pipe == OS_USBPIPE_LOCKIN || a_pipe == OS_USBPIPE_LOCKOUT;
    return isLockPipe && said == Said::LOCK ? OS_STS_BUSY : OS_STS_DISCONNECTED;
}

EOSSTS OsNetPipes::Control(const uint8_t*, uint8_t*, unsigned* a_moved, unsigned)
{
    OS_LOG_ERROR("usb>>> control not supported for sockets...");
    *a_moved = 0;
    return OS_STS_FAILED;
}

void OsNetPipes::Cancel(EOSUSBPIPE a_pipe)
{
    if (const std::shared_ptr<Link> link = LinkOf(a_pipe)) {
        link->Cancel();
    }
}

void OsNetPipes::End()
{
    m_isEnding = true;
    Drop(false);
}

std::shared_ptr<OsNetPipes::Link> OsNetPipes::LinkOf(EOSUSBPIPE a_pipe) const
{
    const OsGuard guard(m_lock);
    return m_links[a_pipe];
}
