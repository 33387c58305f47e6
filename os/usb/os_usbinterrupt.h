// OsUsbInterrupt: reads the events of a scanner on a separate thread.

#pragma once

#include <atomic>

#include "os/base/os_mutex.h"
#include "os/base/os_status.h"
#include "os/process/os_costhread.h"

// The functions of the transport that OsUsbInterrupt calls. OsUsbInterrupt holds no lock during
// these calls, except for IsOnline, which must therefore return immediately.
class OsUsbEventSource {
public:
    // Waits for an event. Connects to a network scanner first if necessary. If *a_read is 0, there
    // was no event, and OsUsbInterrupt calls this function again.
    virtual EOSSTS ReadEvent(uint8_t* a_data, unsigned a_size, unsigned* a_read) = 0;
    // Returns the number of consecutive lost connections after which OsUsbInterrupt stops reading
    // events. 0: it never stops, because the transport reconnects USB scanners by itself. A
    // negative number: it reads no events at all.
    virtual int GetConnectionLossesBeforeStop() const = 0;
    virtual void CancelEventRead() = 0;
    virtual bool IsOnline() const = 0; // connected, and ready to send events
    // Passes an event to the device library. If a_isEndOfEvents is true, there is no event, and no
    // more events will follow.
    virtual void PassEventToDeviceLibrary(uint8_t* a_data, unsigned a_bufferSize,
                                          unsigned a_eventSize, bool a_isEndOfEvents) = 0;

protected:
    ~OsUsbEventSource() = default;
};

class OsUsbInterrupt {
public:
    explicit OsUsbInterrupt(OsUsbEventSource& a_eventSource) : m_eventSource(a_eventSource) {}

    EOSSTS Start(); // starts the thread, unless it is running
    void Stop();    // ends the thread, and waits for its end unless called on this thread

    // Starts to read events, and returns at once. Each event overwrites the previous one in a_data.
    // The device library is notified of each event. a_data must remain valid until Cancel or Stop
    // returns.
    EOSSTS Read(uint8_t* a_data, unsigned a_size);
    void Cancel();
    bool IsReading() const { return m_isReading; }

private:
    void Run();
    void CancelReadAndWait();
    bool WaitForReadRequest();
    EOSSTS ReadEventsUntilCancelled(); // returns the reason why the reading has ended
    EOSSTS ReadAndPassEventToLibrary();
    void WaitUntilOnline();
    void SetReadEnded();

    OsUsbEventSource& m_eventSource;
    COsThread m_thread;
    std::atomic<uint64_t> m_threadId = 0;
    std::atomic<bool> m_isReading = false; // only changes with m_lock held
    std::atomic<bool> m_isCancelled = false;
    std::atomic<bool> m_isStopping = false;

    OsMutex m_lock; // protects the members below
    OsCondition m_stateChanged;
    uint8_t* m_data OS_GUARDED_BY(m_lock) = nullptr;
    unsigned m_size OS_GUARDED_BY(m_lock) = 0;
};
