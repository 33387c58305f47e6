// WaitUntil: waits for a condition without a fixed pause.

#pragma once

#include <chrono>
#include <thread>

// Returns true as soon as the condition is true, or false if it is still false after a_timeout.
template <class Condition>
bool WaitUntil(const Condition& a_condition,
               std::chrono::seconds a_timeout = std::chrono::seconds(10))
{
    const auto end = std::chrono::steady_clock::now() + a_timeout;
    while (!a_condition()) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}
