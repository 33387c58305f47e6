// Timers: a thread that calls a function periodically.

#include <cxxabi.h>

#include "os/base/os_costime.h"
#include "os/process/os_costhread.h"

class COsTimeImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_postimeimpl is null...";

    EOSSTS Start(int a_milliseconds, COsTime::Callback a_callback, void* a_arg);
    EOSSTS Stop();
    int GetStatus() const { return m_thread.GetStatus(); }
    COsTime::Callback GetCallBack() const { return IsRunning() ? m_callback : nullptr; }
    void* GetArg() const { return IsRunning() ? m_arg : nullptr; }

private:
    static void* Run(void* a_thread);
    void RunTimer();
    bool IsRunning() const { return m_thread.GetState() == OS_THREADSTATE_RUNNING; }

    int m_milliseconds = 0;
    COsTime::Callback m_callback = nullptr;
    void* m_arg = nullptr;
    // Must be the last member, so that the thread ends before the other members are destroyed.
    COsThread m_thread;
};

EOSSTS COsTimeImpl::Start(int a_milliseconds, COsTime::Callback a_callback, void* a_arg)
{
    if (a_milliseconds < 1) {
        OS_LOG_SEVERE("we don't timetravel, and we don't do a timer of 0...");
        return OS_STS_FAILED;
    }
    if (a_callback == nullptr) {
        OS_LOG_SEVERE("a_oscallbackTimer is null");
        return OS_STS_FAILED;
    }
    if (IsRunning()) {
        OS_LOG_ERROR("There's already a timer started on this object...");
        return OS_STS_FAILED;
    }
    m_milliseconds = a_milliseconds;
    m_callback = a_callback;
    m_arg = a_arg;
    return m_thread.Start("Timer", &COsTimeImpl::Run, this);
}

// Sends the timer's thread the command to end, but doesn't wait for its end.
EOSSTS COsTimeImpl::Stop()
{
    m_thread.Halt();
    return OS_STS_SUCCESS;
}

void* COsTimeImpl::Run(void* a_thread)
{
    OS_LOG_DEBUG("OsTimerProcStart started...");
    try {
        static_cast<COsTimeImpl*>(static_cast<COsThread*>(a_thread)->GetArg())->RunTimer();
    } catch (abi::__forced_unwind&) {
        throw; // this exception ends a cancelled thread and must continue
    } catch (...) {
        OS_LOG_ERROR("Exception in OsTimerProcStart...");
    }
    return nullptr;
}

void COsTimeImpl::RunTimer()
{
    for (;;) {
        const EOSSTS status = m_thread.WaitForEvent(m_milliseconds, OS_SOURCE, __LINE__);
        if (m_thread.GetCommand() != OS_THREADCMD_RUN || status == OS_STS_SUCCESS) {
            OS_LOG_DEBUG("OsTimerProcStart exiting...");
            return;
        }
        if (status != OS_STS_TIMEOUT) {
            OS_LOG_ERROR("OsTimerProcStart failed...");
            return;
        }
        OS_LOG_DEBUG("OsTimerProcStart running callback...");
        if (m_callback(m_arg) != OS_STS_SUCCESS) {
            OS_LOG_DEBUG("OsTimerProcStart ended by callback...");
            return;
        }
    }
}

COsTime::COsTime() : m_impl(OS_NEW(COsTimeImpl)) {}
COsTime::~COsTime() = default;

EOSSTS COsTime::TimerStart(int a_milliseconds, Callback a_callback, void* a_arg)
{
    return OsCallImpl(m_impl, &COsTimeImpl::Start, a_milliseconds, a_callback, a_arg);
}
EOSSTS COsTime::TimerStop() { return OsCallImplOr(OS_STS_SUCCESS, m_impl, &COsTimeImpl::Stop); }
int COsTime::TimerStatus() { return OsCallImplOr(1, m_impl, &COsTimeImpl::GetStatus); }
COsTime::Callback COsTime::TimerGetCallBack()
{
    return OsCallImpl(m_impl, &COsTimeImpl::GetCallBack);
}
void* COsTime::TimerGetArg() { return OsCallImpl(m_impl, &COsTimeImpl::GetArg); }
