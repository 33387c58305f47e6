// COsSocketEnd: one end of a connection, the base class for all types of connections. This header
// also contains the classes with which threads wait for an end, and with which other threads cancel
// these waits.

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

// Lets a thread cancel the waits of other threads. EndWaits cancels all waits that are running, or
// the next one if there are none. EndAllFromNowOn also cancels all future waits.
class OsWaitGate {
public:
    OsWaitGate();

    void EndWaits();
    void EndAllFromNowOn();
    bool IsNextEnded() const { return m_isNextEnded; }

    // Waits until a_descriptor is ready or a wait is cancelled. Returns OS_STS_TIMEOUT if neither
    // has happened in time.
    EOSSTS Poll(int a_descriptor, short a_events, int a_milliseconds) const;

private:
    friend class OsWait;

    OsSpinLock m_lock;
    uint64_t m_entered OS_GUARDED_BY(m_lock) = 0; // the number of the last wait that has begun
    unsigned m_running OS_GUARDED_BY(m_lock) = 0;
    unsigned m_leaving OS_GUARDED_BY(m_lock) = 0; // the number of running waits that were cancelled
    // Waits with a number up to m_endedUpTo are cancelled. m_lock must be held to change this
    // member and m_isNextEnded.
    std::atomic<uint64_t> m_endedUpTo{0};
    std::atomic<bool> m_isNextEnded{false};
    const OsFd m_wake; // readable while cancelled waits are still running
};

// Registers a wait with an OsWaitGate as long as this object exists.
class OsWait {
public:
    explicit OsWait(OsWaitGate& a_gate);
    ~OsWait();
    OsWait(const OsWait&) = delete;
    OsWait& operator=(const OsWait&) = delete;
    // Returns true if the wait was cancelled.
    bool IsEnded() const { return m_number <= m_gate.m_endedUpTo; }

private:
    OsWaitGate& m_gate;
    uint64_t m_number = 0;
};

// Returns true if the last system call has failed only because it would have to wait, or because of
// a signal.
inline bool OsMayTryAgain() { return errno == EAGAIN || errno == EINTR; }

struct OsReadOptions {
    unsigned milliseconds = 0;
    unsigned tag = 0;   // for the log
    bool quiet = false; // don't log failures as errors
    // True for ReadString. Message queues and shared memory then return OS_STS_NOTOPEN after a
    // timeout.
    bool isText = false;
};

// The base class for one end of a connection. The operations are described in COsSocket.
class COsSocketEnd {
public:
    COsSocketEnd() = default;
    virtual ~COsSocketEnd() = default;
    COsSocketEnd(const COsSocketEnd&) = delete;
    COsSocketEnd& operator=(const COsSocketEnd&) = delete;

    virtual EOSSTS Create(const char* a_address, const char* a_port, const char* a_name) = 0;
    virtual EOSSTS Listen(int) { return OS_STS_SUCCESS; }
    virtual EOSSTS Accept(unsigned a_milliseconds) = 0;
    virtual EOSSTS Connect(const char* a_address, const char* a_port, unsigned a_milliseconds,
                           bool a_logError) = 0;
    virtual EOSSTS GetAddress(std::string* a_address, std::string* a_port) = 0;
    // Call this before Connect. Only TCP supports TLS, because the other types of connections don't
    // leave the computer.
    virtual void WantTls(EOSSOCKETTLS) {}
    virtual int TlsVersion() { return 0; }
    // For a TCP connection within this computer, returns the ID of the user who runs the peer's
    // process. Otherwise returns -1.
    virtual long PeerUser() { return -1; }

    virtual EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                        const OsReadOptions& a_options) = 0;
    virtual EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_milliseconds,
                         bool a_logError) = 0;
    virtual EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_milliseconds,
                          bool a_logError) = 0;
    virtual EOSSTS SetBufferSizes(unsigned, unsigned) { return OS_STS_SUCCESS; }
    virtual EOSSTS GetBufferSizes(unsigned*, unsigned*) { return OS_STS_SUCCESS; }

    // Ends the operations of other threads. The file descriptors stay open until the object is
    // destroyed, because these operations may still use them.
    virtual void Close(bool a_graceful) = 0;
    // Cancels the waits for input, but not those for output, so that texts are always sent
    // completely.
    virtual void CancelWaits() { m_input.EndWaits(); }
    void WatchProcess(uint64_t a_pid); // makes waits end when this process ends; 0: none

protected:
    // Calls a_attempt until it returns something other than OS_STS_NOTAVAILABLE, and returns that
    // status. Between the attempts, calls a_sleep(milliseconds), which returns OS_STS_TIMEOUT if
    // nothing has happened. Returns OS_STS_TIMEOUT after the deadline, OS_STS_CANCELLED if the wait
    // was cancelled, and OS_STS_PEERDIED if the peer's process has ended.
    template <class Attempt, class Sleep>
    EOSSTS Repeat(OsWaitGate& a_gate, const OsDeadline& a_deadline, Attempt a_attempt,
                  Sleep a_sleep);
    virtual bool PeerHasGone() const;

    void EndAllWaits();

    OsWaitGate m_input; // also for waiting until the connection is established
    OsWaitGate m_output;

private:
    std::atomic<OsProcessMark> m_watched{0};
};

template <class Attempt, class Sleep>
EOSSTS COsSocketEnd::Repeat(OsWaitGate& a_gate, const OsDeadline& a_deadline, Attempt a_attempt,
                            Sleep a_sleep)
{
    // Usually the first attempt succeeds, and no wait is necessary.
    if (!a_gate.IsNextEnded()) {
        const EOSSTS status = a_attempt();
        if (status != OS_STS_NOTAVAILABLE) {
            return status;
        }
    }
    const OsWait wait(a_gate);
    bool hasGone = false;
    while (!wait.IsEnded()) {
        // If the peer's process has ended, this last attempt reads the data that it has left.
        const EOSSTS status = a_attempt();
        if (status != OS_STS_NOTAVAILABLE) {
            return status;
        }
        if (hasGone) {
            return OS_STS_PEERDIED;
        }
        const int slice = a_deadline.Slice();
        if (slice == 0) {
            return OS_STS_TIMEOUT;
        }
        const EOSSTS slept = a_sleep(slice);
        if (slept != OS_STS_SUCCESS && slept != OS_STS_TIMEOUT) {
            return slept;
        }
        hasGone = slept == OS_STS_TIMEOUT && PeerHasGone();
    }
    return OS_STS_CANCELLED;
}
