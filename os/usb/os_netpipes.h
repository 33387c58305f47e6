// OsNetPipes: the pipes of a network scanner. Each pipe is a TCP connection that transfers frames.

#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/channel/os_cossocket.h"
#include "os/usb/os_scannerlock.h"
#include "os/usb/os_usbport.h"

// The pipes of a network scanner. Claim connects the pipes, and Release closes them. If a transfer
// detects that the scanner is disconnected, all pipes are closed. The next Claim connects them
// again.
class OsNetPipes final : public OsUsbPort {
public:
    // a_pipes contains the pipes that the device library needs. a_scannerLock must outlive this
    // object.
    OsNetPipes(const OsUsbFind& a_device, const OsUsbPipes& a_pipes, OsScannerLock& a_scannerLock)
        : m_device(a_device), m_pipes(a_pipes), m_scannerLock(a_scannerLock)
    {
    }
    ~OsNetPipes() override { CloseAllPipes(false); }

    // Reads data from one frame (the start of os_netpipes.cpp describes frames). If the frame is
    // larger than the buffer, the next calls return the rest of the frame. If a read of
    // OS_USBPIPE_INTERRUPT is cancelled, the next read returns the data that has already arrived.
    EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                unsigned a_timeoutMs, bool a_returnsPartialData) override;
    EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size, unsigned* a_written,
                 unsigned a_timeoutMs) override;
    EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_transferred,
                   unsigned a_timeoutMs) override;
    bool HasUnreadData(EOSUSBPIPE a_pipe) const override { return m_hasUnreadData[a_pipe]; }
    void Cancel(EOSUSBPIPE a_pipe) override; // only cancels reads
    void CancelAllTransfers() override;
    bool HasPipe(EOSUSBPIPE a_pipe) const override { return m_pipes[a_pipe].eosusbpipe != 0; }
    int IsSecure() const override;

    // Locks the scanner and connects the pipes. Does nothing if this object has already locked the
    // scanner. Claim and Release must not be called on two threads at the same time.
    EOSSTS Claim() override;
    EOSSTS Release() override; // unlocks the scanner and closes the pipes

    // Returns the default time-out of a pipe in milliseconds; 0 means no limit. The scanner can
    // request a longer time-out.
    unsigned Timeout(EOSUSBPIPE a_pipe) const override;
    // Requests a receive buffer of a_wantedSize bytes for the socket. If the system provides a
    // smaller buffer, returns the size of this buffer.
    unsigned NegotiateTransferSize(unsigned a_wantedSize) override;

private:
    struct PipeConnection;
    struct PipeOptions;
    class ProcessLock;
    enum class LockTask { NOTHING, LOCK, UNLOCK }; // the last task on the lock pipes

    static const PipeOptions& GetPipeOptions(EOSUSBPIPE a_pipe);
    std::shared_ptr<PipeConnection> GetPipeConnection(EOSUSBPIPE a_pipe) const;

    void Trace(const char* a_what, unsigned a_size, unsigned a_got, unsigned a_total,
               unsigned a_rest) const;
    EOSSTS ReadFrameHeader(PipeConnection& a_connection, EOSUSBPIPE a_pipe, unsigned a_timeoutMs);
    EOSSTS HandleFailure(EOSUSBPIPE a_pipe, const std::shared_ptr<PipeConnection>& a_connection,
                         EOSSTS a_status);

    int GetTcpPort(EOSUSBPIPE a_pipe) const;
    EOSSTS Connect(EOSUSBPIPE a_pipe);
    EOSSTS ConnectLockPipes(ProcessLock& a_processLock);
    EOSSTS ConnectDataPipes();
    void CloseAllPipes(bool a_isGraceful);

    const OsUsbFind m_device;
    const OsUsbPipes m_pipes;
    OsScannerLock& m_scannerLock;
    const bool m_isTracing = g_poslog != nullptr && g_poslog->GetIsNetXfer();
    std::atomic<bool> m_isEnding = false;
    std::atomic<bool> m_isClaimed = false;
    std::atomic<bool> m_isReleased = false; // the pipes were closed by Release
    std::atomic<LockTask> m_lastLockTask = LockTask::NOTHING;
    std::array<bool, OS_USBPIPE_LAST> m_hasUnreadData = {}; // each used only by the pipe's reader

    mutable OsMutex m_lock; // never held during transfers
    std::array<std::shared_ptr<PipeConnection>, OS_USBPIPE_LAST>
        m_connections OS_GUARDED_BY(m_lock);
    std::vector<EOSUSBPIPE>
        m_connectOrder OS_GUARDED_BY(m_lock); // in the order of their connection
    std::shared_ptr<PipeConnection>
        m_connecting OS_GUARDED_BY(m_lock); // a pipe that is being connected
};
