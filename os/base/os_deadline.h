// OsDeadline, the time limit of a wait.

#pragma once

#include <chrono>
#include <optional>

// A time limit of a_timeoutMs. The time starts to run with the first call of GetWaitMs, so that an
// operation that doesn't have to wait never reads the clock.
class OsDeadline {
public:
    static constexpr unsigned ms_noLimit = 0xFFFFFFFF; // no time limit; callers may also pass -1

    explicit OsDeadline(unsigned a_timeoutMs) : m_timeoutMs(a_timeoutMs) {}
    // Like the constructor, but 0 means no time limit.
    static OsDeadline WithZeroAsNoLimit(unsigned a_timeoutMs)
    {
        return OsDeadline(a_timeoutMs == 0 ? ms_noLimit : a_timeoutMs);
    }

    // Returns the remaining time in milliseconds, but at most a second, so that the caller
    // regularly checks whether it has to stop. Returns 0 when the time is over.
    int GetWaitMs() const;

private:
    const unsigned m_timeoutMs;
    mutable std::optional<std::chrono::steady_clock::time_point> m_end;
};
