// Loads libraries that process tasks, and sends tasks to them.

#include "os/document/os_tasklibrary.h"

#include <algorithm>

#include "os/base/os_cancel.h"
#include "os/base/text/os_strgive.h"
#include "os/process/os_processend.h"

bool OsTaskLibrary::FindTaskFunction(const char* a_functionName)
{
    m_taskFunction =
        reinterpret_cast<decltype(m_taskFunction)>(m_file.SharedLibraryGetProc(a_functionName));
    if (m_taskFunction == nullptr) {
        m_file.SharedLibraryFree();
    }
    return m_taskFunction != nullptr;
}

void OsTaskLibrary::Unload()
{
    m_taskFunction = nullptr;
    m_knownReplies.clear();
    m_file.SharedLibraryFree();
}

// Returns true if the command in a_task returns the status in a_reply for the first time. In this
// case, the library may have registered exit handlers.
bool OsTaskLibrary::IsNewReply(std::string_view a_task, std::string_view a_reply)
{
    const auto tag = [](std::string_view a_text, std::string_view a_begin) {
        const size_t begin = std::min(a_text.find(a_begin), a_text.size());
        return a_text.substr(begin, a_text.find('>', begin + a_begin.size()) - begin);
    };
    return m_knownReplies.insert(std::string(tag(a_task, ">")).append(tag(a_reply, "<status>")))
        .second;
}

bool OsTaskLibrary::SendTask(const char* a_task, std::string* a_reply)
{
    const auto ask = [&] {
        const OsAllowCancelScope foreign;
        const char* const reply = m_taskFunction(a_task);
        *a_reply = OsStrOrDefault(reply);
        return true;
    };
    a_reply->clear();
    m_isTaskRunning = true;
    const bool isAnswered = OsCatchExceptions(ask, false);
    m_isTaskRunning = false;
    if (OsCatchExceptions([&] { return IsNewReply(a_task, *a_reply); }, true)) {
        OsMoveExitHandlerToFront();
    }
    return isAnswered;
}
