// The simulated scanner at work: its lock, its thread, and the envelopes around what it says.

#pragma once

#include <memory>
#include <string>
#include <thread>

#include "os/base/os_mutex.h"
#include "simulator/device.h"
#include "simulator/tasks.h"

class Simulator {
public:
    Simulator();
    ~Simulator();
    Simulator(const Simulator&) = delete;
    Simulator& operator=(const Simulator&) = delete;

    const char* Do(const char* a_task);
    const char* Control(const char* a_lines);

private:
    void Run(const std::stop_token& a_stop);
    bool CallForImages() OS_REQUIRES(m_lock);
    void Close();
    std::string Envelope(std::string_view a_task, const Reply& a_reply) OS_REQUIRES(m_lock);

    OsMutex m_lock;
    OsCondition m_changed;
    Device m_device OS_GUARDED_BY(m_lock);
    bool m_hasEnded OS_GUARDED_BY(m_lock) = false; // with the process, whose threads may run on
    std::jthread m_thread OS_GUARDED_BY(m_lock);
    // What callers hold, each until the next call. It has a place of its own in memory every time,
    // so that a driver that reads it too late is found out.
    std::unique_ptr<std::string> m_reply OS_GUARDED_BY(m_lock);
    std::unique_ptr<std::string> m_fault OS_GUARDED_BY(m_lock);
    uint64_t m_replies OS_GUARDED_BY(m_lock) = 0;
};
