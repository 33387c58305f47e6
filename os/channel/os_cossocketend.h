// One end of a stream between two processes, whatever carries it: what COsSocket works through,
// and what the ends have in common when they wait.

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

// Ends the waits of other threads: those that run, and when none runs, the next one.
class OsWaitGate {
public:
    OsWaitGate();

    void EndWaits();
    void EndAllFromNowOn();
    bool IsNextEnded() const { return m_isNextEnded; }

    // Until a descriptor is ready, the time is over or a wait was ended.
    // OS_STS_TIMEOUT when nothing happened.
    EOSSTS Poll(int a_descriptor, short a_events, int a_milliseconds) const;

private:
    friend class OsWait;

    OsSpinLock m_lock;
    uint64_t m_entered OS_GUARDED_BY(m_lock) = 0;
    unsigned m_running OS_GUARDED_BY(m_lock) = 0;
    unsigned m_leaving OS_GUARDED_BY(m_lock) = 0; // running ones that were ended
    std::atomic<uint64_t> m_endedUpTo{0};         // these two change under the lock, too
    std::atomic<bool> m_isNextEnded{false};
    const OsFd m_wake; // readable while ended ones still run
};

// One wait, as long as it lives.
class OsWait {
public:
    explicit OsWait(OsWaitGate& a_gate);
    ~OsWait();
    OsWait(const OsWait&) = delete;
    OsWait& operator=(const OsWait&) = delete;
    bool IsEnded() const { return m_number <= m_gate.m_endedUpTo; }

private:
    OsWaitGate& m_gate;
    uint64_t m_number = 0;
};

// After a failed system call: nothing is wrong, it was too early or a signal came.
inline bool OsMayTryAgain() { return errno == EAGAIN || errno == EINTR; }

struct OsReadOptions {
    unsigned milliseconds = 0;
    unsigned tag = 0;    // shows in the log
    bool quiet = false;  // failures are expected
    bool isText = false; // on a channel, silence is told apart from a time-out
};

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
    // Before Connect. Other streams than TCP don't leave the machine.
    virtual void WantTls(EOSSOCKETTLS) {}
    virtual int TlsVersion() { return 0; }
    virtual long PeerUser() { return -1; } // of another process here; -1: nobody that we know

    virtual EOSSTS Read(void* a_buffer, size_t a_size, size_t* a_read,
                        const OsReadOptions& a_options) = 0;
    virtual EOSSTS Write(const void* a_buffer, size_t a_size, unsigned a_milliseconds,
                         bool a_logError) = 0;
    virtual EOSSTS Select(int* a_read, int* a_write, int* a_except, unsigned a_milliseconds,
                          bool a_logError) = 0;
    virtual EOSSTS SetBufferSizes(unsigned, unsigned) { return OS_STS_SUCCESS; }
    virtual EOSSTS GetBufferSizes(unsigned*, unsigned*) { return OS_STS_SUCCESS; }

    // Other threads may still be inside an operation: it ends, and with the last one the end's
    // descriptors go.
    virtual void Close(bool a_graceful) = 0;
    virtual void CancelWaits() { m_input.EndWaits(); } // for input: a text goes out whole
    void WatchProcess(uint64_t a_pid);                 // 0: nobody

protected:
    // Attempts until something other than OS_STS_NOTAVAILABLE comes out, and sleeps in between:
    // a_sleep(milliseconds) gives OS_STS_TIMEOUT when nothing happened. Also ends with
    // OS_STS_TIMEOUT, OS_STS_CANCELLED, or OS_STS_PEERDIED when the watched process has gone.
    template <class Attempt, class Sleep>
    EOSSTS Repeat(OsWaitGate& a_gate, const OsDeadline& a_deadline, Attempt a_attempt,
                  Sleep a_sleep);
    virtual bool PeerHasGone() const;

    void EndAllWaits();

    OsWaitGate m_input; // also for whoever waits for the connection itself
    OsWaitGate m_output;

private:
    std::atomic<OsProcessMark> m_watched{0};
};

template <class Attempt, class Sleep>
EOSSTS COsSocketEnd::Repeat(OsWaitGate& a_gate, const OsDeadline& a_deadline, Attempt a_attempt,
                            Sleep a_sleep)
{
    // Mostly nobody has to wait.
    if (!a_gate.IsNextEnded()) {
        const EOSSTS status = a_attempt();
        if (status != OS_STS_NOTAVAILABLE) {
            return status;
        }
    }
    const OsWait wait(a_gate);
    bool hasGone = false;
    while (!wait.IsEnded()) {
        // What a process left behind before it ended still counts.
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
