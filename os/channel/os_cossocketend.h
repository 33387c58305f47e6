// COsSocketEndpoint: one endpoint of a connection, the base class for all types of connections.
// This header also contains the classes with which threads wait for an endpoint, and with which
// other threads cancel these waits.

#pragma once

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <string>

#include "os/base/os_deadline.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/channel/os_cossocket.h"
#include "os/process/os_cosprocess.h"

// Lets a thread cancel the waits of other threads. CancelRunningOrNext cancels all waits that are
// running, or the next one if there are none. CancelPermanently also cancels all future waits.
class OsWaitCanceller {
public:
    OsWaitCanceller();

    void CancelRunningOrNext();
    void CancelPermanently();
    bool IsNextWaitCancelled() const { return m_isNextCancelled; }

    // Waits until a_descriptor is ready, or until any wait that uses this object is cancelled.
    // Returns OS_STS_SUCCESS in both cases, and OS_STS_TIMEOUT after a_timeoutMs.
    //
    // The cancelled wait may be that of another thread. To check your own wait, call
    // OsCancellableWait::IsWaitCancelled.
    EOSSTS Poll(int a_descriptor, short a_events, int a_timeoutMs) const;

private:
    friend class OsCancellableWait;

    OsSpinLock m_lock;
    uint64_t m_lastNumber OS_GUARDED_BY(m_lock) = 0; // the number of the last wait that has begun
    unsigned m_runningCount OS_GUARDED_BY(m_lock) = 0;
    // The number of waits that were cancelled, but haven't ended yet.
    unsigned m_cancelledCount OS_GUARDED_BY(m_lock) = 0;
    // The waits are numbered in the order in which they begin. All waits up to this number are
    // cancelled. m_lock must be held to change this member and m_isNextCancelled.
    std::atomic<uint64_t> m_lastCancelled{0};
    std::atomic<bool> m_isNextCancelled{false};
    const OsFd m_wake; // readable while cancelled waits are still running
};

// Registers a wait with an OsWaitCanceller as long as this object exists.
class OsCancellableWait {
public:
    explicit OsCancellableWait(OsWaitCanceller& a_canceller);
    ~OsCancellableWait();
    OsCancellableWait(const OsCancellableWait&) = delete;
    OsCancellableWait& operator=(const OsCancellableWait&) = delete;
    // Returns true if the wait was cancelled.
    bool IsWaitCancelled() const { return m_number <= m_canceller.m_lastCancelled; }

private:
    OsWaitCanceller& m_canceller;
    uint64_t m_number = 0;
};

// Returns true if the last system call has failed only because it would have to wait, or because of
// a signal.
inline bool OsIsErrnoTemporary() { return errno == EAGAIN || errno == EINTR; }

struct OsReadOptions {
    unsigned milliseconds = 0;
    unsigned tag = 0;   // for the log
    bool quiet = false; // don't log failures as errors
    // True if COsSocket::ReadString is the caller. After a timeout of a message queue or of shared
    // memory, Read then returns OS_STS_NOTOPEN instead of OS_STS_TIMEOUT.
    bool isText = false;
};

// The base class for one endpoint of a connection. The operations are described in COsSocket.
class COsSocketEndpoint {
public:
    COsSocketEndpoint() = default;
    virtual ~COsSocketEndpoint() = default;
    COsSocketEndpoint(const COsSocketEndpoint&) = delete;
    COsSocketEndpoint& operator=(const COsSocketEndpoint&) = delete;

    virtual EOSSTS Create(const char* a_address, const char* a_port, const char* a_name) = 0;
    virtual EOSSTS Listen(int) { return OS_STS_SUCCESS; }
    virtual EOSSTS Accept(unsigned a_timeoutMs) = 0;
    virtual EOSSTS Connect(const char* a_address, const char* a_port, unsigned a_timeoutMs,
                           bool a_logError) = 0;
    virtual EOSSTS GetAddress(std::string* a_address, std::string* a_port) = 0;
    // Sets whether Connect encrypts the connection. Only TCP supports TLS, because the other types
    // of connections don't leave the computer.
    virtual void SetTlsMode(EOSSOCKETTLS) {}
    // Returns 303 for TLS 1.2, 304 for TLS 1.3, or 0 if the connection isn't encrypted.
    virtual int GetTlsVersion() { return 0; }
    // For a TCP connection within this computer, returns the ID of the user who runs the peer's
    // process. Otherwise returns -1.
    virtual long GetPeerUserId() { return -1; }

    virtual EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                        const OsReadOptions& a_options) = 0;
    virtual EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_timeoutMs,
                         bool a_logError) = 0;
    virtual EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_timeoutMs,
                          bool a_logError) = 0;
    virtual EOSSTS SetBufferSizes(unsigned, unsigned) { return OS_STS_SUCCESS; }
    virtual EOSSTS GetBufferSizes(unsigned*, unsigned*) { return OS_STS_SUCCESS; }

    // Ends the operations of other threads. The file descriptors stay open until the object is
    // destroyed, because these operations may still use them.
    virtual void Close(bool a_graceful) = 0;
    // Cancels the waits for input, but not those for output, so that data is always sent
    // completely.
    virtual void CancelInputWaits() { m_inputWaits.CancelRunningOrNext(); }
    // Makes all waits end when the peer's process, a_pid, ends. 0 turns this off.
    void SetPeerProcess(uint64_t a_pid);

protected:
    // Calls a_attempt until it returns something other than OS_STS_NOTAVAILABLE, and returns that
    // status. Between the attempts, calls a_sleep(milliseconds). a_sleep returns OS_STS_SUCCESS as
    // soon as another attempt may succeed, and OS_STS_TIMEOUT if nothing has happened during this
    // time.
    //
    // Returns OS_STS_TIMEOUT after the deadline, OS_STS_CANCELLED if the wait was cancelled, and
    // OS_STS_PEERDIED if the peer's process has ended.
    template <class Attempt, class Sleep>
    EOSSTS RepeatUntilDone(OsWaitCanceller& a_canceller, const OsDeadline& a_deadline,
                           Attempt a_attempt, Sleep a_sleep);
    virtual bool HasPeerEnded() const;

    void CancelWaitsPermanently();

    OsWaitCanceller m_inputWaits; // also for waiting until the connection is established
    OsWaitCanceller m_outputWaits;

private:
    std::atomic<OsProcessIdentity> m_peerProcess{0};
};

template <class Attempt, class Sleep>
EOSSTS COsSocketEndpoint::RepeatUntilDone(OsWaitCanceller& a_canceller,
                                          const OsDeadline& a_deadline, Attempt a_attempt,
                                          Sleep a_sleep)
{
    // Usually a_attempt succeeds immediately. Therefore first call it without creating an
    // OsCancellableWait.
    if (!a_canceller.IsNextWaitCancelled()) {
        const EOSSTS status = a_attempt();
        if (status != OS_STS_NOTAVAILABLE) {
            return status;
        }
    }
    const OsCancellableWait wait(a_canceller);
    bool hasPeerEnded = false;
    while (!wait.IsWaitCancelled()) {
        // Try again even if the peer's process has ended, because the peer may have sent data
        // before its end.
        const EOSSTS status = a_attempt();
        if (status != OS_STS_NOTAVAILABLE) {
            return status;
        }
        if (hasPeerEnded) {
            return OS_STS_PEERDIED;
        }
        const int slice = a_deadline.GetWaitMs();
        if (slice == 0) {
            return OS_STS_TIMEOUT;
        }
        const EOSSTS slept = a_sleep(slice);
        if (slept != OS_STS_SUCCESS && slept != OS_STS_TIMEOUT) {
            return slept;
        }
        hasPeerEnded = slept == OS_STS_TIMEOUT && HasPeerEnded();
    }
    return OS_STS_CANCELLED;
}
