// A library of the simulated software: tasks go in, replies come out, as its script wants it.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "os/base/os_mutex.h"
#include "simulator/part.h"

class Library {
public:
    virtual ~Library();
    Library() = default;
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    // The exports. What they return holds until the next call; null is no reply.
    const char* Do(const char* a_task);
    const char* Control(const char* a_lines);

protected:
    virtual Part& ThePart() OS_REQUIRES(m_lock) = 0;
    virtual Reply Work(std::string_view a_task, std::string_view a_content) OS_REQUIRES(m_lock) = 0;
    // After each task and line; it may let go of the lock meanwhile.
    virtual void Settle(OsGuard<OsMutex>*) OS_REQUIRES(m_lock) {}

    OsMutex m_lock;
    OsCondition m_changed;

private:
    std::string Envelope(std::string_view a_task, const Reply& a_reply) OS_REQUIRES(m_lock);

    // Each has a place of its own in memory every time, so that a driver that reads it too late is
    // found out.
    std::unique_ptr<std::string> m_reply OS_GUARDED_BY(m_lock);
    std::unique_ptr<std::string> m_fault OS_GUARDED_BY(m_lock);
    uint64_t m_replies OS_GUARDED_BY(m_lock) = 0;
};
