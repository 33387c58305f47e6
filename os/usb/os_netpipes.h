// The pipes of a scanner in the network: a TCP connection for each, and what it says in frames.

#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/channel/os_cossocket.h"
#include "os/usb/os_scannerlock.h"
#include "os/usb/os_usbport.h"

// The pipes are connected from Claim to Release, or until a transfer finds that the scanner has
// gone: then all of them are closed, and the next Claim connects them anew.
class OsNetPipes final : public OsUsbPort {
public:
    // a_pipes are those that the client needs. a_lock outlives them.
    OsNetPipes(const OsUsbFind& a_device, const OsUsbPipes& a_pipes, OsScannerLock& a_lock)
        : m_device(a_device), m_pipes(a_pipes), m_scannerLock(a_lock)
    {
    }
    ~OsNetPipes() override { Drop(false); }

    // A read gives the rest of the last frame, or of a new one what there is room for. An event
    // whose reading was cancelled comes once more from its beginning.
    EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                unsigned a_milliseconds, bool a_isVariable) override;
    EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size, unsigned* a_written,
                 unsigned a_milliseconds) override;
    EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_moved,
                   unsigned a_milliseconds) override;
    bool HasRest(EOSUSBPIPE a_pipe) const override { return m_hasRest[a_pipe]; }
    void Cancel(EOSUSBPIPE a_pipe) override; // a read
    void End() override;
    bool HasPipe(EOSUSBPIPE a_pipe) const override { return m_pipes[a_pipe].eosusbpipe != 0; }
    int IsSecure() const override;

    // One at a time: the caller sees to it. Claim does nothing while the lock is held.
    EOSSTS Claim() override;
    EOSSTS Release() override;

    // Milliseconds, when nobody has set others; 0: no limit. The scanner may want more patience.
    unsigned Timeout(EOSUSBPIPE a_pipe) const override;
    // Makes room for a transfer of a_chunk bytes; gives how many there is room for.
    unsigned FitChunk(unsigned a_chunk) override;

private:
    struct Link;
    struct Row;
    class Turn;
    enum class Said { NOTHING, LOCK, UNLOCK }; // last, on the lock pipes

    static const Row& RowOf(EOSUSBPIPE a_pipe);
    std::shared_ptr<Link> LinkOf(EOSUSBPIPE a_pipe) const;

    void Trace(const char* a_what, unsigned a_size, unsigned a_got, unsigned a_total,
               unsigned a_rest) const;
    EOSSTS ReadHeader(Link& a_link, EOSUSBPIPE a_pipe, unsigned a_milliseconds);
    EOSSTS Lost(EOSUSBPIPE a_pipe, const std::shared_ptr<Link>& a_link, EOSSTS a_status);

    int PortOf(EOSUSBPIPE a_pipe) const;
    EOSSTS Connect(EOSUSBPIPE a_pipe);
    EOSSTS ConnectLock(Turn& a_turn);
    EOSSTS ConnectData();
    void Drop(bool a_isGraceful);

    const OsUsbFind m_device;
    const OsUsbPipes m_pipes;
    OsScannerLock& m_scannerLock;
    const bool m_isTracing = g_poslog != nullptr && g_poslog->GetIsNetXfer();
    std::atomic<bool> m_isEnding = false;
    std::atomic<bool> m_isClaimed = false;
    std::atomic<bool> m_isReleased = false; // not lost
    std::atomic<Said> m_said = Said::NOTHING;
    std::array<bool, OS_USBPIPE_LAST> m_hasRest = {}; // each of its pipe's reader

    mutable OsMutex m_lock; // never held while a link is used
    std::array<std::shared_ptr<Link>, OS_USBPIPE_LAST> m_links OS_GUARDED_BY(m_lock);
    std::vector<EOSUSBPIPE> m_order OS_GUARDED_BY(m_lock); // in which they were connected
    std::shared_ptr<Link> m_connecting OS_GUARDED_BY(m_lock);
};
