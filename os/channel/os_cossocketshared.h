// COsSocketShared: a connection through shared memory. Each direction has a ring buffer, and two
// named events with which the processes wait for each other.

#pragma once

#include "os/channel/os_cosringbuffer.h"
#include "os/channel/os_cossocketchannel.h"
#include "os/process/os_cossync.h"

// Keeps one Direction for input and one for output; an endpoint that only reads or only writes
// leaves the other unopened. OpenConnectionFiles must succeed before data can flow, and a server
// then needs Accept to learn that its client is there. Both flags are atomic, so that other
// threads can read them.
class COsSocketShared final : public COsSocketChannel {
public:
    explicit COsSocketShared(EOSSOCKETTYPE a_type) : COsSocketChannel(ms_connectionType, a_type) {}

    EOSSTS Accept(unsigned a_timeoutMs) override;
    // Reports success without looking at the rings or changing the caller's variables. The real
    // waiting happens in Receive and Send.
    EOSSTS Select(int*, int*, int*, unsigned, bool) override { return OS_STS_SUCCESS; }
    void Close(bool a_graceful) override;
    void CancelInputWaits() override;

    static constexpr const char* ms_address = "@SHAREDMEMORY";

private:
    static constexpr ConnectionType ms_connectionType = {ms_address, "socket", ".socket",
                                                         OS_SOCKETTYPE_SHAREDMEMORY_READONLY};
    // The reader sleeps on canReadEvent and the writer on canWriteEvent; each sets the other's
    // event.
    struct Direction {
        COsRingBuffer ring;
        COsSync canReadEvent;
        COsSync canWriteEvent;
    };

    EOSSTS OpenConnectionFiles(bool a_create) override;
    EOSSTS Receive(void* a_buffer, size_t a_size, size_t* a_read, unsigned a_timeoutMs) override;
    EOSSTS Send(const void* a_buffer, size_t a_size, unsigned a_timeoutMs) override;
    bool HasPeerEnded() const override;

    bool Open(Direction& a_direction, const std::string& a_fileName, bool a_create);
    EOSSTS WaitForClient(Direction& a_direction, COsSync& a_event, const OsDeadline& a_deadline);
    void UnlinkFileAndEvents(Direction& a_direction, const std::string& a_fileName);
    void WakeWaitingThreads();
    void SignalEvents(COsSync& a_inEvent, COsSync& a_outEvent) const;

    Direction m_in;
    Direction m_out;
    // Guards the events in WakeWaitingThreads.
    std::atomic<bool> m_isOpen{false};
    std::atomic<bool> m_hasPeer{false};
};
