// Simulator: the simulated device library. It has a separate thread, which creates images and calls
// the driver's callbacks.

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
    ComponentState& GetComponentState() OS_REQUIRES(m_lock) override { return m_device; }
    Reply ExecuteCommand(std::string_view a_command, std::string_view a_content)
        OS_REQUIRES(m_lock) override;
    // Starts the threads if they have work to do. If the interface was closed, releases a_guard,
    // calls Close, and locks a_guard again.
    void OnStateChanged(OsGuard<OsMutex>* a_guard) OS_UNCHECKED_LOCKING override;
    // The function of m_thread: creates images and calls the driver's callbacks until a_stop
    // requests the end.
    void Run(const std::stop_token& a_stop);
    // Queues a call of `imageavailable` if the driver waits for it and there is a reason for the
    // call: an image, a status or a lost connection. Returns true if the queue contains any calls,
    // including earlier ones and those of other callbacks.
    bool QueueImageCallback() OS_REQUIRES(m_lock);
    // Ends m_thread, and deletes the folder with the images and logs.
    void Close();

    Device m_device OS_GUARDED_BY(m_lock);
    // Set by the destructor. Other threads of the process may still call the library after that.
    // The object is static, so its memory remains.
    bool m_hasEnded OS_GUARDED_BY(m_lock) = false;
    // The process that has used this library last. The destructor compares it with the current
    // process to detect a forked child.
    std::atomic<pid_t> m_process = getpid();
    std::jthread m_thread OS_GUARDED_BY(m_lock);
    // Calls callbacks after the interface was closed, to test that the driver ignores them. The
    // destructor waits for this thread.
    std::jthread m_afterCloseThread OS_GUARDED_BY(m_lock);
};
