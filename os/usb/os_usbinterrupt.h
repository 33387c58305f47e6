// Reads the events of a scanner, on a thread of its own.

#pragma once

#include <atomic>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/process/os_costhread.h"

// What the thread asks of its transport. It holds no lock meanwhile.
class OsUsbEvents {
public:
    // Connects first when that is up to us.
    virtual EOSSTS ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read) = 0;
    // So many losses of the connection, without an event between them, end the reading. 0: none
    // does, the scanner comes back by itself. Below 0 nothing is read.
    virtual int Attempts() const = 0;
    virtual void CancelReadEvent() = 0;
    virtual bool IsOnline() const = 0; // and ready to tell of events
    // a_isEnd: no more will come.
    virtual void TellEvent(uint8_t* a_data, unsigned a_size, unsigned a_read, bool a_isEnd) = 0;

protected:
    ~OsUsbEvents() = default;
};

class OsUsbInterrupt {
public:
    explicit OsUsbInterrupt(OsUsbEvents& a_events) : m_events(a_events) {}

    EOSSTS Start(); // does nothing while it runs
    void Stop();    // a thread that stops itself is not waited for

    // Events go into the buffer, one after the other, until a cancel.
    EOSSTS Read(uint8_t* a_data, unsigned a_size);
    void Cancel();
    bool IsReading() const { return m_isReading; }

private:
    void Run();
    void EndRead();
    bool WaitForRequest();
    EOSSTS ReadEvents(); // gives why there are no more
    EOSSTS ReadOne();
    void WaitUntilOnline();
    void Finish();

    OsUsbEvents& m_events;
    COsThread m_thread;
    std::atomic<uint64_t> m_threadId = 0;
    std::atomic<bool> m_isReading = false; // changes under the lock
    std::atomic<bool> m_isCancelled = false;
    std::atomic<bool> m_isStopping = false;

    OsMutex m_lock; // guards what follows
    OsCondition m_changed;
    uint8_t* m_data OS_GUARDED_BY(m_lock) = nullptr;
    unsigned m_size OS_GUARDED_BY(m_lock) = 0;
};
