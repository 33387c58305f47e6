// Calculates the remaining time of a wait.

#include "os/base/os_deadline.h"

#include <algorithm>

using std::chrono::milliseconds;

int OsDeadline::GetWaitMs() const
{
    constexpr milliseconds maxWait = std::chrono::seconds(1);
    if (m_timeoutMs == ms_noLimit) {
        return maxWait.count();
    }
    const auto now = std::chrono::steady_clock::now();
    if (!m_end) {
        m_end = now + milliseconds(m_timeoutMs);
    }
    const auto left = std::chrono::ceil<milliseconds>(*m_end - now);
    return static_cast<int>(std::clamp(left, milliseconds::zero(), maxWait).count());
}
