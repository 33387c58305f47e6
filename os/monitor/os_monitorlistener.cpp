#include "os/monitor/os_monitorlistener.h"

#include <utility>

#include "os/base/os_costime.h"
#include "os/process/os_costhread.h"

void OsClientNotifier::Open()
{
    const OsGuard guard(m_lock);
    m_isOpen = true;
}

void OsClientNotifier::Close()
{
    const OsGuard guard(m_lock);
    m_isOpen = false;
    m_waiting.clear();
}

void OsClientNotifier::RunInOrder(Work a_work)
{
    {
        const OsGuard guard(m_lock);
        if (m_isOpen) {
            m_waiting.push_back(std::move(a_work));
        }
        if (!m_isOpen || std::exchange(m_isBusy, true)) {
            return;
        }
    }
    try {
        while (Next(&a_work)) {
            a_work();
        }
    } catch (...) { // also if this thread is cancelled
        const OsGuard guard(m_lock);
        m_isBusy = false;
        throw;
    }
}

bool OsClientNotifier::Next(Work* a_work)
{
    const OsGuard guard(m_lock);
    if (m_waiting.empty()) {
        m_isBusy = false;
        return false;
    }
    *a_work = std::move(m_waiting.front());
    m_waiting.pop_front();
    return true;
}

void OsClientNotifier::SendMessage(const std::string& a_message) const
{
    if (m_callback != nullptr) {
        OS_LOG_DEBUG("event>>> %s", a_message.c_str());
        m_callback(a_message.c_str(), m_context);
    }
}

std::string OsClientNotifier::GetUserName()
{
    const OsGuard guard(m_lock);
    return m_userName;
}

void OsClientNotifier::SetUserName(const std::string& a_name)
{
    const OsGuard guard(m_lock);
    m_userName = a_name;
}

bool OsIsEventOlderThanProcess(int64_t a_eventTime, long a_toleranceSeconds)
{
    const int64_t now = COsTime::GetTimeStamp();
    const int64_t start = COsThread::GetProcessStartTime(COsThread::GetProcessId());
    if (start - a_toleranceSeconds <= a_eventTime) {
        return false;
    }
    const bool isOld = now >= start;
    OS_LOG_DEBUG("event>>> We spotted an event older than our process, %s...curr=%lld process=%lld "
                 "event=%lld window=%ld",
                 isOld ? "skipping it"
                       : "but the current time is less than our process start time, so we're "
                         "accepting the event",
                 static_cast<long long>(now), static_cast<long long>(start),
                 static_cast<long long>(a_eventTime), a_toleranceSeconds);
    return isOld;
}
