// The frame of the functions that the library exports to its front ends: a task comes in, a reply
// goes out, and whatever happens in between stays here.

#pragma once

#include <string_view>

#include "os/base/os_object.h"

// The name of a task's command, which is its first element, whatever words its values hold. Texts
// that are no XML have one, too.
inline std::string_view DrvCommandOf(std::string_view a_task)
{
    for (size_t at = a_task.find('<'); at != a_task.npos; at = a_task.find('<', at)) {
        const std::string_view tag = a_task.substr(at + 1);
        const std::string_view name = tag.substr(0, tag.find_first_of("> /\t\r\n"));
        if (name != "task" && !name.starts_with('?') && !name.starts_with('!')) {
            return name;
        }
        bool isValue = false; // of an attribute
        while (at < a_task.size() && (isValue || a_task[at] != '>')) {
            isValue ^= a_task[at++] == '\'';
        }
    }
    return {};
}

// a_answer gives the reply to a task that is there. Without one, or when it fails in any way, the
// reply is a_fail.
template <class Answer>
const char* DrvAnswer(const char* a_task, const char* a_fail, Answer a_answer)
{
    if (a_task == nullptr) {
        OS_LOG_SEVERE("a_szTask is null");
        return a_fail;
    }
    const OsNoCancel door; // a host may cancel its threads at any moment, and ours aren't asked
    const char* const reply = OsCatch([&] { return a_answer(a_task); }, nullptr);
    return reply == nullptr ? a_fail : reply;
}
