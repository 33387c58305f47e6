// Functions for the entry points that the library exports to front ends.

#pragma once

#include <string_view>

#include "os/base/os_object.h"

// Returns the name of the first command in a task: the first element that isn't <task>. Returns ""
// if there is none. Also works if a_task isn't valid XML.
inline std::string_view DrvGetFirstCommandName(std::string_view a_task)
{
    for (size_t at = a_task.find('<'); at != a_task.npos; at = a_task.find('<', at)) {
        const std::string_view tag = a_task.substr(at + 1);
        const std::string_view name = tag.substr(0, tag.find_first_of("> /\t\r\n"));
        if (name != "task" && !name.starts_with('?') && !name.starts_with('!')) {
            return name;
        }
        bool isValue = false; // inside the value of an attribute
        while (at < a_task.size() && (isValue || a_task[at] != '>')) {
            isValue ^= a_task[at++] == '\'';
        }
    }
    return {};
}

// Processes a task: calls a_process(a_task) and returns the result, which is the reply. Returns
// a_failReply if a_task is null, or if a_process returns null or throws an exception.
template <class Function>
const char* DrvProcessTask(const char* a_task, const char* a_failReply, Function a_process)
{
    if (a_task == nullptr) {
        OS_LOG_SEVERE("a_szTask is null");
        return a_failReply;
    }
    // The host process may cancel this thread at any time. Postpone that until the task has been
    // processed.
    const OsBlockCancelScope door;
    const char* const reply = OsCatchExceptions([&] { return a_process(a_task); }, nullptr);
    return reply == nullptr ? a_failReply : reply;
}
