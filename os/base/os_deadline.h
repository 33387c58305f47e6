// The time that a wait may take.

#pragma once

#include <chrono>
#include <optional>

// It runs from the first look at it: who has no need to wait doesn't ask for the time.
class OsDeadline {
public:
    static constexpr unsigned ms_forever = 0xFFFFFFFF; // also -1, as callers write it

    explicit OsDeadline(unsigned a_milliseconds) : m_milliseconds(a_milliseconds) {}
    // For operations on which a time-out of 0 sets no limit.
    static OsDeadline OrForever(unsigned a_milliseconds)
    {
        return OsDeadline(a_milliseconds == 0 ? ms_forever : a_milliseconds);
    }

    // Milliseconds until the end, but a second at most: whoever waits looks up now and then.
    int Slice() const;

private:
    const unsigned m_milliseconds;
    mutable std::optional<std::chrono::steady_clock::time_point> m_end;
};
