// The frame of the functions that the library exports to its front ends: a task comes in, a reply
// goes out, and whatever happens in between stays here.

#pragma once

#include <cstring>
#include <string_view>

#include "os/base/os_object.h"

// Whether a text has that element, written "<name>" or "<name/>".
inline bool DrvHasElement(std::string_view a_text, std::string_view a_name)
{
    for (size_t at = a_text.find('<'); at != a_text.npos; at = a_text.find('<', at + 1)) {
        const std::string_view tag = a_text.substr(at + 1);
        if (tag.starts_with(a_name) && tag.size() > a_name.size() &&
            std::string_view("> /\t\r\n").find(tag[a_name.size()]) != tag.npos) {
            return true;
        }
    }
    return false;
}

// A task's command stands at its beginning, and so does what else decides about the task.
inline std::string_view DrvBeginning(const char* a_task) { return {a_task, strnlen(a_task, 256)}; }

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
