// Connects two processes through shared memory. Each direction has a ring buffer, and named events
// for waiting until it contains data or has space.

#include "os/channel/os_cossocketshared.h"

#include <tuple>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"

namespace {

// Moves bytes between two processes through one ring buffer per direction, with named events for
// sleeping and waking. The server creates the ring files and events and then waits in Accept until
// the client has attached to them; the client opens them, wakes the server and removes their
// names. Receive and Send try the ring first, and announce a wait in the ring before they sleep,
// so that the other side knows when it must set an event. Closing and cancelling set this
// endpoint's own events, so that its sleeping threads look again.
constexpr size_t s_ringSize = 0x20000;
// A named event is called FILE + s_eventNamePart + "Read" or "Write". FILE is the name of the ring
// buffer's file without its extension.
constexpr const char* s_eventNamePart = "EventOkTo";

// A timeout is passed on unchanged, because it ends only one slice of a longer wait. Other errors
// become OS_STS_FAILED after the original status was logged.
EOSSTS WaitForSyncEvent(COsSync& a_event, int a_timeoutMs)
{
    const EOSSTS status = a_event.EventWait(static_cast<unsigned>(a_timeoutMs));
    if (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT) {
        return status;
    }
    OS_LOG_ERROR("Event Failed %d...", status);
    return OS_STS_FAILED;
}

bool OpenEvent(COsSync& a_event, const std::string& a_name, bool a_create)
{
    const EOSSTS status = a_create ? a_event.EventCreate(a_name.c_str(), nullptr, true)
                                   : a_event.EventOpen(a_name.c_str());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsSync.%s failed...<%d>", a_create ? "EventCreate" : "EventOpen", status);
    }
    return status == OS_STS_SUCCESS;
}

} // namespace

EOSSTS COsSocketShared::OpenConnectionFiles(bool a_create)
{
    if (a_create) {
        const auto remove = [](const OsFolderEntry& a_entry) { OsUnlink(a_entry.path); };
        RemoveFilesOfEndedServers(GetConnectionFolder(), remove);
        // The filter leaves other files in this folder alone: only names that contain "EventOkTo"
        // are deleted.
        RemoveFilesOfEndedServers(GetSharedFolder(), [remove](const OsFolderEntry& a_entry) {
            if (a_entry.name.find(s_eventNamePart) != std::string::npos) {
                remove(a_entry);
            }
        });
    }
    // An empty file name means that this endpoint doesn't use the direction, which then counts as
    // opened.
    m_isOpen = (m_readFile.empty() || Open(m_in, m_readFile, a_create)) &&
               (m_writeFile.empty() || Open(m_out, m_writeFile, a_create));
    if (!m_isOpen) {
        return OS_STS_FAILED;
    }
    m_hasPeer = !a_create;
    // The directions are mirrored: the client's m_in is the server's m_out. So m_in.canWriteEvent
    // is the event for which the server waits on its m_out.
    if (m_hasPeer) {
        // Wake the server, which waits for these events in Accept.
        SignalEvents(m_in.canWriteEvent, m_out.canReadEvent);
        UnlinkFileAndEvents(m_in, m_readFile);
        UnlinkFileAndEvents(m_out, m_writeFile);
    }
    return OS_STS_SUCCESS;
}

// Deletes the names of a shared memory file and of its events. Called when both processes have
// opened them, so the names are no longer needed. The system frees the shared memory when both
// processes have closed the file.
void COsSocketShared::UnlinkFileAndEvents(Direction& a_direction, const std::string& a_fileName)
{
    if (!a_fileName.empty()) {
        OsUnlink(GetConnectionFolder() + "/" + a_fileName);
        a_direction.canReadEvent.EventRemoveName();
        a_direction.canWriteEvent.EventRemoveName();
    }
}

bool COsSocketShared::Open(Direction& a_direction, const std::string& a_fileName, bool a_create)
{
    const std::string path = GetConnectionFolder() + "/" + a_fileName;
    const EOSSTS status = a_create ? a_direction.ring.Create(path.c_str(), s_ringSize)
                                   : a_direction.ring.Connect(path.c_str());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("RingBuffer.Create failed...<%d>", status);
        return false;
    }
    // Both processes derive the event names from the file name, so they must do it in the same
    // way: "abc.socket" gives "abcEventOkToRead" and "abcEventOkToWrite".
    const std::string name = a_fileName.substr(0, a_fileName.rfind('.'));
    return OpenEvent(a_direction.canReadEvent, name + s_eventNamePart + "Read", a_create) &&
           OpenEvent(a_direction.canWriteEvent, name + s_eventNamePart + "Write", a_create);
}

EOSSTS COsSocketShared::Accept(unsigned a_timeoutMs)
{
    // Both directions share one deadline. If the client needs 300 of 1000 ms for the first, 700 ms
    // remain for the second.
    const OsDeadline deadline(a_timeoutMs);
    EOSSTS status =
        m_readFile.empty() ? OS_STS_SUCCESS : WaitForClient(m_in, m_in.canReadEvent, deadline);
    if (status == OS_STS_SUCCESS && !m_writeFile.empty()) {
        status = WaitForClient(m_out, m_out.canWriteEvent, deadline);
    }
    m_hasPeer = status == OS_STS_SUCCESS;
    if (status == OS_STS_CANCELLED) {
        OS_LOG_DEBUG("Accept: EventWait cancelled...");
    } else if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("Accept: EventWait failed...%d", status);
    }
    return status;
}

// The state of the ring decides, and the event only ends the sleep early. An event that was set
// without a client just causes another look.
EOSSTS COsSocketShared::WaitForClient(Direction& a_direction, COsSync& a_event,
                                      const OsDeadline& a_deadline)
{
    const auto look = [&] {
        return a_direction.ring.HasPeerConnected() ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
    };
    return RepeatUntilDone(m_inputWaits, a_deadline, look,
                           [&](int a_slice) { return WaitForSyncEvent(a_event, a_slice); });
}

EOSSTS COsSocketShared::Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_timeoutMs)
{
    const auto read = [&] {
        const EOSSTS status = m_in.ring.Read(a_buffer, a_size, a_read);
        if (status == OS_STS_SUCCESS && m_in.ring.MustWake(OS_RING_WRITER)) {
            // If this fails, the writer continues after its current sleep.
            std::ignore = m_in.canWriteEvent.EventSet();
        }
        return status;
    };
    // The wait is announced before the ring is checked again. Otherwise the writer could add data
    // after the failed read but before the sleep, and wouldn't know that it must set the event.
    const auto sleep = [&](int a_slice) {
        return m_in.ring.AnnounceWaitAndCheckNeed(OS_RING_READER)
                   ? WaitForSyncEvent(m_in.canReadEvent, a_slice)
                   : OS_STS_SUCCESS;
    };
    const EOSSTS status = RepeatUntilDone(m_inputWaits, OsDeadline(a_timeoutMs), read,
                                          CreateSleepAtEveryNthCall(sleep));
    if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("RingBuffer.Read failed...");
    }
    return status;
}

EOSSTS COsSocketShared::Send(const void* a_buffer, size_t a_size, unsigned a_timeoutMs)
{
    // Kept outside the lambda, so that progress survives each sleep. Data may be larger than the
    // ring: 300000 bytes don't fit into 131072, so the rest must wait until the reader has made
    // space.
    size_t sent = 0;
    const auto write = [&] {
        EOSSTS status = OS_STS_SUCCESS;
        while (sent < a_size && status == OS_STS_SUCCESS) {
            size_t count = 0;
            status =
                m_out.ring.Write(static_cast<const char*>(a_buffer) + sent, a_size - sent, &count);
            sent += count;
            // Wake the reader after each part, not at the end. With a full ring, both sides would
            // otherwise sleep.
            if (count > 0 && m_out.ring.MustWake(OS_RING_READER)) {
                std::ignore = m_out.canReadEvent.EventSet();
            }
        }
        return status;
    };
    const auto sleep = [&](int a_slice) {
        return m_out.ring.AnnounceWaitAndCheckNeed(OS_RING_WRITER)
                   ? WaitForSyncEvent(m_out.canWriteEvent, a_slice)
                   : OS_STS_SUCCESS;
    };
    // After a timeout, a part of the data may already be in the ring.
    const EOSSTS status = RepeatUntilDone(m_outputWaits, OsDeadline(a_timeoutMs), write,
                                          CreateSleepAtEveryNthCall(sleep));
    if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("RingBuffer.Write failed...");
    }
    return status;
}

bool COsSocketShared::HasPeerEnded() const
{
    // An unused direction has no open ring, so ask the one in use. Its answer counts only once
    // m_hasPeer is set, because a server has no client before that.
    const COsRingBuffer& ring = m_readFile.empty() ? m_out.ring : m_in.ring;
    return COsSocketEndpoint::HasPeerEnded() || (m_hasPeer && ring.HasPeerEnded());
}

void COsSocketShared::Close(bool)
{
    // Cancel first, then wake. In the opposite order a thread could wake, see no cancellation and
    // sleep again. The rings stay open here, since such threads may still use them.
    CancelWaitsPermanently();
    WakeWaitingThreads();
}

void COsSocketShared::CancelInputWaits()
{
    m_inputWaits.CancelRunningOrNext();
    WakeWaitingThreads();
}

// Wakes the threads of this endpoint by setting the events for which they wait. The threads then
// detect that their wait was cancelled.
void COsSocketShared::WakeWaitingThreads()
{
    if (m_isOpen) {
        SignalEvents(m_in.canReadEvent, m_out.canWriteEvent);
    }
}

void COsSocketShared::SignalEvents(COsSync& a_inEvent, COsSync& a_outEvent) const
{
    if (!m_readFile.empty()) {
        std::ignore = a_inEvent.EventSet();
    }
    if (!m_writeFile.empty()) {
        std::ignore = a_outEvent.EventSet();
    }
}
