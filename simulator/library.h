// Library: the base class of the simulated device library and of the simulated imaging component.
// It executes tasks with one command each. A script can change what happens (README.md).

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

    // Executes a task. Returns the reply, which is valid until the next task, or null if the
    // simulator's script suppresses the reply.
    const char* ProcessTask(const char* a_task);
    // Executes script lines for the simulator. Returns an error message, or "" if all lines were
    // successful. The text is valid until the next call.
    const char* ExecuteScript(const char* a_lines);

protected:
    // Returns the state of the simulated device library or imaging component.
    virtual ComponentState& GetComponentState() OS_REQUIRES(m_lock) = 0;
    // Executes a command and returns its result. a_command is the name of the command, and
    // a_content its content.
    virtual Reply ExecuteCommand(std::string_view a_command, std::string_view a_content)
        OS_REQUIRES(m_lock) = 0;
    // Called when the state may have changed. Starts and ends the library's threads as necessary.
    // May use its argument to release the lock temporarily.
    virtual void OnStateChanged(OsGuard<OsMutex>*) OS_REQUIRES(m_lock) {}

    OsMutex m_lock;
    OsCondition m_changed;

private:
    std::string CreateReplyXml(std::string_view a_taskXml, const Reply& a_reply)
        OS_REQUIRES(m_lock);

    // The last reply. The string is allocated again for each task, so that memory checkers detect a
    // driver that reads an old reply.
    std::unique_ptr<std::string> m_reply OS_GUARDED_BY(m_lock);
    // The text that the last call of ExecuteScript has returned. The caller's pointer to this text
    // is valid until the next call.
    std::unique_ptr<std::string> m_scriptError OS_GUARDED_BY(m_lock);
    uint64_t m_replyCount OS_GUARDED_BY(m_lock) = 0;
};
