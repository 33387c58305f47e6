#include "os/usb/os_usbinterrupt.h"

#include <chrono>
#include <cstring>

using std::chrono::steady_clock;

EOSSTS OsUsbInterrupt::Start()
{
    if (m_thread.GetState() == OS_THREADSTATE_RUNNING && !m_isStopping) {
        return OS_STS_SUCCESS;
    }
    Stop(); // waits for an earlier thread that is still stopping
    m_isStopping = false;
    const EOSSTS status =
        m_thread.Start("InterruptThread", OsThreadMethod<&OsUsbInterrupt::Run>, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> the InterruptThread failed to start...%d", status);
    }
    return status;
}

void OsUsbInterrupt::Stop()
{
    {
        const OsGuard guard(m_lock);
        m_isStopping = true;
        m_stateChanged.NotifyAll();
    }
    CancelReadAndWait();
    if (m_thread.GetState() == OS_THREADSTATE_RUNNING) {
        OS_LOG_DEBUG("usb>>> kill off the interrupt thread...");
        m_thread.End(70000);
    }
}

EOSSTS OsUsbInterrupt::Read(uint8_t* a_data, unsigned a_size)
{
    if (m_isStopping || m_thread.GetState() != OS_THREADSTATE_RUNNING) {
        OS_LOG_ERROR("usb>>> the Interrupt Thread isn't running...");
        return OS_STS_FAILED;
    }
    const OsGuard guard(m_lock);
    if (m_isReading) {
        OS_LOG_ERROR("usb>>> an interrupt request is already running...");
        return OS_STS_FAILED;
    }
    m_data = a_data;
    m_size = a_size;
    m_isCancelled = false;
    m_isReading = true;
    m_stateChanged.NotifyAll();
    return OS_STS_SUCCESS;
}

void OsUsbInterrupt::Cancel()
{
    if (!m_isReading) {
        OS_LOG_DEBUG("no device to cancel...");
        return;
    }
    m_isCancelled = true;
    CancelReadAndWait();
}

// Ends a running read, and waits up to 5 seconds until the buffer is free. Does nothing on the
// thread that reads the events. Cancels the read repeatedly, because a read that is just starting
// may miss the first cancel.
void OsUsbInterrupt::CancelReadAndWait()
{
    if (m_threadId == COsThread::GetThreadId()) {
        return;
    }
    const auto end = steady_clock::now() + std::chrono::seconds(5);
    while (m_isReading && steady_clock::now() < end) {
        m_eventSource.CancelEventRead();
        const OsGuard guard(m_lock);
        m_stateChanged.NotifyAll();
        if (m_isReading) {
            m_stateChanged.WaitUntil(m_lock, steady_clock::now() + std::chrono::milliseconds(50));
        }
    }
    if (m_isReading) {
        OS_LOG_ERROR("usb>>> timed out waiting for the interrupt to cancel");
    }
}

// Reads events whenever the device library requests them. If a network scanner was disconnected,
// the thread continues to run, because the device library may request events again. After any other
// error the thread ends, because no more events can be read.
void OsUsbInterrupt::Run()
{
    m_threadId = COsThread::GetThreadId();
    bool hasFailed = false;
    while (!hasFailed && WaitForReadRequest()) {
        const EOSSTS status = ReadEventsUntilCancelled();
        SetReadEnded();
        if (status != OS_STS_CANCELLED && status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usb>>> InterruptThread ends its reading...%d", status);
            hasFailed = status != OS_STS_DISCONNECTED;
            m_eventSource.PassEventToDeviceLibrary(nullptr, 0, 0, true);
        }
    }
    SetReadEnded();
    OS_LOG_DEBUG("usb>>> InterruptThread exiting...");
}

EOSSTS OsUsbInterrupt::ReadEventsUntilCancelled()
{
    const int attempts = m_eventSource.GetConnectionLossesBeforeStop();
    int losses = 0;
    while (attempts >= 0 && !m_isCancelled && !m_isStopping) {
        const EOSSTS status = ReadAndPassEventToLibrary();
        // A read is also cancelled when the connection ends.
        const bool isLost = status == OS_STS_DISCONNECTED || status == OS_STS_CANCELLED;
        losses = isLost ? losses + 1 : 0;
        if (m_isCancelled || m_isStopping) {
            break;
        }
        if (status != OS_STS_SUCCESS && !isLost) {
            return status;
        }
        if (isLost && attempts == 0) {
            WaitUntilOnline();
        } else if (isLost && losses >= attempts) {
            return OS_STS_DISCONNECTED;
        }
    }
    return OS_STS_CANCELLED;
}

bool OsUsbInterrupt::WaitForReadRequest()
{
    const OsGuard guard(m_lock);
    while (!m_isReading && !m_isStopping) {
        m_stateChanged.Wait(m_lock);
    }
    return !m_isStopping;
}

EOSSTS OsUsbInterrupt::ReadAndPassEventToLibrary()
{
    OsGuard guard(m_lock);
    uint8_t* const data = m_data;
    const unsigned size = m_size;
    guard.Unlock();
    unsigned read = 0;
    const EOSSTS status =
        m_isCancelled ? OS_STS_CANCELLED : m_eventSource.ReadEvent(data, size, &read);
    if (status == OS_STS_SUCCESS && read > 0) {
        std::memset(data + read, 0, size - read); // clear the rest of an earlier, longer event
        m_eventSource.PassEventToDeviceLibrary(data, size, read, false);
    }
    return status;
}

// Waits until the scanner is connected again. Returns early if the read is cancelled or the thread
// is stopped.
void OsUsbInterrupt::WaitUntilOnline()
{
    OS_LOG_ERROR("usb>>> InterruptThread offline...");
    const OsGuard guard(m_lock);
    while (!m_eventSource.IsOnline()) {
        if (m_isCancelled || m_isStopping) {
            return;
        }
        m_stateChanged.WaitUntil(m_lock, steady_clock::now() + std::chrono::milliseconds(100));
    }
    OS_LOG_ERROR("usb>>> InterruptThread online again...");
}

void OsUsbInterrupt::SetReadEnded()
{
    const OsGuard guard(m_lock);
    m_isReading = false;
    m_stateChanged.NotifyAll();
}
