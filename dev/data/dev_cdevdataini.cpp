// Reads and changes INI files through the cache of COsCfg, which all code in this process shares.

#include "dev/data/dev_cdevdataini.h"

#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

// Passes reads and changes on to the COsCfg cache and itself holds just the path and the first
// failure of Set, which WriteChanges reports after it has flushed the cache to the file.
std::string DevIniFile::ReadText(const char* a_section, const char* a_key) const
{
    char value[g_osPathSize] = {};
    std::ignore = COsCfg::ProfileGet(m_path.c_str(), a_section, a_key, value, sizeof value);
    return value;
}

int DevIniFile::ReadNumber(const char* a_section, const char* a_key) const
{
    // Parsing stops at the first character that can't belong to the number, so "12 dpi" gives 12,
    // and text without leading digits gives 0.
    return static_cast<int>(std::strtoll(ReadText(a_section, a_key).c_str(), nullptr, 10));
}

void DevIniFile::Set(const char* a_section, const char* a_key,
                     const std::optional<std::string>& a_value)
{
    const EOSSTS status =
        a_value ? COsCfg::ProfileSet(m_path.c_str(), a_section, a_key, a_value->c_str())
                : COsCfg::ProfileDelete(m_path.c_str(), a_section, a_key);
    // Keeps the first failure. No later success clears it, so WriteChanges goes on returning it as
    // long as this object exists.
    m_status = m_status == OS_STS_SUCCESS ? status : m_status;
}

EOSSTS DevIniFile::WriteChanges()
{
    const std::string folder = m_path.substr(0, m_path.rfind('/'));
    if (!OsPathExists(folder) && COsFile::Create(folder.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("cannot create directory for const.ini <%s>", folder.c_str());
        return OS_STS_FAILED;
    }
    const EOSSTS status = COsCfg::ProfileFlush(m_path.c_str());
    return m_status == OS_STS_SUCCESS ? status : m_status;
}
