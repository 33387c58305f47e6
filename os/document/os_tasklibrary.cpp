#include "os/document/os_tasklibrary.h"

#include "os/base/os_cancel.h"
#include "os/base/text/os_strgive.h"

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
    m_file.SharedLibraryFree();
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
    return isAnswered;
}
