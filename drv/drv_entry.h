// The frame of the functions that the library exports to its front ends: a task comes in, a reply
// goes out, and whatever happens in between stays here.

#pragma once

#include "os/base/os_object.h"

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
