// OsNetPipes: the pipes of a network scanner. Each pipe is a TCP connection that transfers frames.

#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/channel/os_cossocket.h"
#include "os/usb/os_scannerlock.h"
#include "os/usb/os_usbport.h"

// Claim connects the pipes, and Release closes them. If a transfer detects that the scanner is
// disconnected, all pipes are closed. The next Claim connects them again.
class OsNetPipes final : public OsUsbPort {
public:
    // a_pipes contains the pipes that the device library needs. a_lock must outlive this object.
    OsNetPipes(const OsUsbFind& a_device, const OsUsbPipes& a_pipes, OsScannerLock& a_lock)
        : m_device(a_device), m_pipes(a_pipes), m_scannerLock(a_lock)
    {
    }
    ~OsNetPipes() override { Drop(false); }

    // Reads the rest of the last frame, or the beginning of a new frame, as far as it fits into the
    // buffer. If the read of an event is cancelled, the next read returns this event from its
    // beginning.
    EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                unsigned a_milliseconds, bool a_isVariable) override;
    EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size, unsigned* a_written,
                 unsigned a_milliseconds) override;
    EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_moved,
                   unsigned a_milliseconds) override;
    bool HasRest(EOSUSBPIPE a_pipe) const override { return m_hasRest[a_pipe]; }
    void Cancel(EOSUSBPIPE a_pipe) override; // only cancels reads
    void End() override;
    bool HasPipe(EOSUSBPIPE a_pipe) const override { return m_pipes[a_pipe].eosusbpipe != 0; }
    int IsSecure() const override;

    // The caller must not call these functions on two threads at the same time. Claim does nothing
    // if the scanner is already claimed.
    EOSSTS Claim() override;
    EOSSTS Release() override;

    // Returns the default time-out of a pipe in milliseconds; 0 means no limit. The scanner can
    // request a longer time-out.
    unsigned Timeout(EOSUSBPIPE a_pipe) const override;
    // Enlarges the receive buffer of the socket for transfers of a_chunk bytes. Returns the number
    // of bytes that fit.
    unsigned FitChunk(unsigned a_chunk) override;

private:
    struct Link;
    struct Row;
    class Turn;
    enum class Said { NOTHING, LOCK, UNLOCK }; // the last task on the lock pipes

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
    std::atomic<bool> m_isReleased = false; // the pipes were closed by Release
    std::atomic<Said> m_said = Said::NOTHING;
    std::array<bool, OS_USBPIPE_LAST> m_hasRest = {}; // each used only by the pipe's reader

    mutable OsMutex m_lock; // never held during transfers
    std::array<std::shared_ptr<Link>, OS_USBPIPE_LAST> m_links OS_GUARDED_BY(m_lock);
    std::vector<EOSUSBPIPE> m_order OS_GUARDED_BY(m_lock);    // in the order of their connection
    std::shared_ptr<Link> m_connecting OS_GUARDED_BY(m_lock); // a pipe that is being connected
};
