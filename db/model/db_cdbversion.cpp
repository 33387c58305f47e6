// CDbVersion: stores versions, and reads the versions of programs.

#include "db/model/db_cdbversion.h"

#include <cstring>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"

void CDbVersion::Set(VersionIndex a_slot, const char* a_text)
{
    constexpr size_t maxLength = 511;
    if (a_text == nullptr || std::strlen(a_text) > maxLength) {
        OS_LOG_ERROR("this is no version...<%.64s>", OsStrOrDefault(a_text));
        return;
    }
    const OsGuard guard(m_lock);
    m_texts[a_slot] = a_text;
}

std::string CDbVersion::Get(VersionIndex a_slot, const char* a_program)
{
    {
        const OsGuard guard(m_lock);
        if (!m_texts[a_slot].empty() || *a_program == '\0') {
            return m_texts[a_slot];
        }
    }
    std::string path = std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/" + a_program;
    if (COsFile::Exists((path + ".exe").c_str())) { // `path` may be a script that starts it
        path += ".exe";
    }
    char version[32] = "";
    if (COsFile::Exists(path.c_str())) {
        std::ignore = COsResource::GetVersion(path.c_str(), version, sizeof version, "VERSION",
                                              true); // some programs have no version
    }
    // Check the version again, because another thread may have set it while the lock was released.
    const OsGuard guard(m_lock);
    if (m_texts[a_slot].empty()) {
        m_texts[a_slot] = version;
    }
    return m_texts[a_slot];
}
