// The simulated scanner at work, with a thread of its own.

#pragma once

#include <atomic>
#include <string_view>
#include <thread>
#include <unistd.h>

#include "simulator/device.h"
#include "simulator/library.h"

class Simulator : public Library {
public:
    Simulator();
    ~Simulator() override;

private:
    Part& ThePart() OS_REQUIRES(m_lock) override { return m_device; }
    Reply Work(std::string_view a_task, std::string_view a_content) OS_REQUIRES(m_lock) override;
    void Settle(OsGuard<OsMutex>* a_guard) OS_UNCHECKED_LOCKING override; // lets go meanwhile
    void Run(const std::stop_token& a_stop);
    bool CallForImages() OS_REQUIRES(m_lock);
    void Close();

    Device m_device OS_GUARDED_BY(m_lock);
    bool m_hasEnded OS_GUARDED_BY(m_lock) = false; // with the process, whose threads may run on
    std::atomic<pid_t> m_process = getpid();       // whose scanner it is
    std::jthread m_thread OS_GUARDED_BY(m_lock);
    std::jthread m_afterlife OS_GUARDED_BY(m_lock); // calls when it is closed; the end waits for it
};
