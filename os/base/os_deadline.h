// OsDeadline, the time limit of a wait.

#pragma once

#include <chrono>
#include <optional>

// A time limit of a_milliseconds. The time starts to run with the first call of Slice, so that an
// operation that doesn't have to wait never reads the clock.
class OsDeadline {
public:
    static constexpr unsigned ms_forever = 0xFFFFFFFF; // no time limit; callers may also pass -1

    explicit OsDeadline(unsigned a_milliseconds) : m_milliseconds(a_milliseconds) {}
    // Like the constructor, but 0 means no time limit.
    static OsDeadline OrForever(unsigned a_milliseconds)
    {
        return OsDeadline(a_milliseconds == 0 ? ms_forever : a_milliseconds);
    }

    // Returns how many milliseconds the caller may wait before it calls Slice again. This is the
    // remaining time, but at most a second, so that the caller regularly checks whether it has to
    // stop. Returns 0 when the time is over.
    int Slice() const;

private:
    const unsigned m_milliseconds;
    mutable std::optional<std::chrono::steady_clock::time_point> m_end;
};
