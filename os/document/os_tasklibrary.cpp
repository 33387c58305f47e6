// Loads libraries that process tasks, and sends tasks to them.

#include "os/document/os_tasklibrary.h"

#include <algorithm>

#include "os/base/os_cancel.h"
#include "os/base/text/os_strgive.h"
#include "os/process/os_processend.h"

bool OsTaskLibrary::Bind(const char* a_entry)
{
    m_entry = reinterpret_cast<decltype(m_entry)>(m_file.SharedLibraryGetProc(a_entry));
    if (m_entry == nullptr) {
        m_file.SharedLibraryFree();
    }
    return m_entry != nullptr;
}

void OsTaskLibrary::Unload()
{
    m_entry = nullptr;
    m_known.clear();
    m_file.SharedLibraryFree();
}

// Returns true if the library has returned this status for this command for the first time. In this
// case, it may have executed code that had never run before and that has registered an exit
// handler, see OsNoteNewObjects.
bool OsTaskLibrary::IsNew(std::string_view a_task, std::string_view a_reply)
{
    const auto tag = [](std::string_view a_text, std::string_view a_begin) {
        const size_t begin = std::min(a_text.find(a_begin), a_text.size());
        return a_text.substr(begin, a_text.find('>', begin + a_begin.size()) - begin);
    };
    return m_known.insert(std::string(tag(a_task, ">")).append(tag(a_reply, "<status>"))).second;
}

bool OsTaskLibrary::Ask(const char* a_task, std::string* a_reply)
{
    const auto ask = [&] {
        const OsMayCancel foreign;
        const char* const reply = m_entry(a_task);
        *a_reply = OsStrOr(reply);
        return true;
    };
    a_reply->clear();
    m_isInside = true;
    const bool isAnswered = OsCatch(ask, false);
    m_isInside = false;
    if (OsCatch([&] { return IsNew(a_task, *a_reply); }, true)) {
        OsNoteNewObjects();
    }
    return isAnswered;
}
