// Connects two processes through shared memory. Each direction has a ring buffer, and named events
// for waiting until it contains data or has space.

#include "os/channel/os_cossocketshared.h"

#include <tuple>
#include <unistd.h>

#include "os/base/os_coslog.h"

namespace {

constexpr size_t s_ringSize = 0x20000;
constexpr const char* s_okTo = "EventOkTo"; // part of the names of the named events

EOSSTS SleepOn(COsSync& a_event, int a_milliseconds)
{
    const EOSSTS status = a_event.EventWait(static_cast<unsigned>(a_milliseconds));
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

EOSSTS COsSocketShared::OpenFiles(bool a_create)
{
    if (a_create) {
        const auto remove = [](const OsFolderEntry& a_entry) { unlink(a_entry.path.c_str()); };
        RemoveNamesOfTheDead(Folder(), remove);
        RemoveNamesOfTheDead(CommonFolder(), [remove](const OsFolderEntry& a_entry) {
            if (a_entry.name.find(s_okTo) != std::string::npos) {
                remove(a_entry);
            }
        });
    }
    m_isOpen = (m_readFile.empty() || Open(m_in, m_readFile, a_create)) &&
               (m_writeFile.empty() || Open(m_out, m_writeFile, a_create));
    if (!m_isOpen) {
        return OS_STS_FAILED;
    }
    m_hasPeer = !a_create;
    if (m_hasPeer) {
        // Wake the server, which waits for these events in Accept.
        SetEvents(m_in.okToWrite, m_out.okToRead);
        RemoveNames(m_in, m_readFile);
        RemoveNames(m_out, m_writeFile);
    }
    return OS_STS_SUCCESS;
}

// Called when both processes have opened the files and events. No other process needs their names,
// and the memory is released when both processes have closed it.
void COsSocketShared::RemoveNames(Direction& a_direction, const std::string& a_file)
{
    if (!a_file.empty()) {
        unlink((Folder() + "/" + a_file).c_str());
        a_direction.okToRead.EventRemoveName();
        a_direction.okToWrite.EventRemoveName();
    }
}

bool COsSocketShared::Open(Direction& a_direction, const std::string& a_file, bool a_create)
{
    const std::string path = Folder() + "/" + a_file;
    const EOSSTS status = a_create ? a_direction.ring.Create(path.c_str(), s_ringSize)
                                   : a_direction.ring.Connect(path.c_str());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("RingBuffer.Create failed...<%d>", status);
        return false;
    }
    const std::string name = a_file.substr(0, a_file.rfind('.'));
    return OpenEvent(a_direction.okToRead, name + s_okTo + "Read", a_create) &&
           OpenEvent(a_direction.okToWrite, name + s_okTo + "Write", a_create);
}

EOSSTS COsSocketShared::Accept(unsigned a_milliseconds)
{
    const OsDeadline deadline(a_milliseconds);
    EOSSTS status = m_readFile.empty() ? OS_STS_SUCCESS : AcceptOn(m_in, m_in.okToRead, deadline);
    if (status == OS_STS_SUCCESS && !m_writeFile.empty()) {
        status = AcceptOn(m_out, m_out.okToWrite, deadline);
    }
    m_hasPeer = status == OS_STS_SUCCESS;
    if (status == OS_STS_CANCELLED) {
        OS_LOG_DEBUG("Accept: EventWait cancelled...");
    } else if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("Accept: EventWait failed...%d", status);
    }
    return status;
}

EOSSTS COsSocketShared::AcceptOn(Direction& a_direction, COsSync& a_event,
                                 const OsDeadline& a_deadline)
{
    const auto look = [&] {
        return a_direction.ring.HasPeerCome() ? OS_STS_SUCCESS : OS_STS_NOTAVAILABLE;
    };
    return Repeat(m_input, a_deadline, look,
                  [&](int a_slice) { return SleepOn(a_event, a_slice); });
}

EOSSTS COsSocketShared::Receive(void* a_buffer, size_t a_size, size_t* a_read,
                                unsigned a_milliseconds)
{
    const auto read = [&] {
        const EOSSTS status = m_in.ring.Read(a_buffer, a_size, a_read);
        if (status == OS_STS_SUCCESS && m_in.ring.MustWake(OS_RING_WRITER)) {
            // If this fails, the writer continues after its current sleep.
            std::ignore = m_in.okToWrite.EventSet();
        }
        return status;
    };
    const auto sleep = [&](int a_slice) {
        return m_in.ring.MaySleep(OS_RING_READER) ? SleepOn(m_in.okToRead, a_slice)
                                                  : OS_STS_SUCCESS;
    };
    const EOSSTS status = Repeat(m_input, OsDeadline(a_milliseconds), read, LookThenSleep(sleep));
    if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("RingBuffer.Read failed...");
    }
    return status;
}

EOSSTS COsSocketShared::Send(const void* a_buffer, size_t a_size, unsigned a_milliseconds)
{
    size_t sent = 0;
    const auto write = [&] {
        EOSSTS status = OS_STS_SUCCESS;
        while (sent < a_size && status == OS_STS_SUCCESS) {
            size_t count = 0;
            status =
                m_out.ring.Write(static_cast<const char*>(a_buffer) + sent, a_size - sent, &count);
            sent += count;
            if (count > 0 && m_out.ring.MustWake(OS_RING_READER)) {
                std::ignore = m_out.okToRead.EventSet();
            }
        }
        return status;
    };
    const auto sleep = [&](int a_slice) {
        return m_out.ring.MaySleep(OS_RING_WRITER) ? SleepOn(m_out.okToWrite, a_slice)
                                                   : OS_STS_SUCCESS;
    };
    const EOSSTS status = Repeat(m_output, OsDeadline(a_milliseconds), write, LookThenSleep(sleep));
    if (status == OS_STS_FAILED) {
        OS_LOG_ERROR("RingBuffer.Write failed...");
    }
    return status;
}

bool COsSocketShared::PeerHasGone() const
{
    const COsRingBuffer& ring = m_readFile.empty() ? m_out.ring : m_in.ring;
    return COsSocketEnd::PeerHasGone() || (m_hasPeer && ring.HasPeerGone());
}

void COsSocketShared::Close(bool)
{
    EndAllWaits();
    WakeWaits();
}

void COsSocketShared::CancelWaits()
{
    m_input.EndWaits();
    WakeWaits();
}

// Sets the events for which this end waits. The threads that are woken detect that their wait was
// cancelled.
void COsSocketShared::WakeWaits()
{
    if (m_isOpen) {
        SetEvents(m_in.okToRead, m_out.okToWrite);
    }
}

void COsSocketShared::SetEvents(COsSync& a_in, COsSync& a_out) const
{
    if (!m_readFile.empty()) {
        std::ignore = a_in.EventSet();
    }
    if (!m_writeFile.empty()) {
        std::ignore = a_out.EventSet();
    }
}
