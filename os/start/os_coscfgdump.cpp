// Writes the configuration values to a text file, for debugging.

#include <cstdio>
#include <cstdlib>

#include "os/base/os_cfgsecret.h"
#include "os/config/os_coscfgimpl.h"
#include "os/file/os_cosfile.h"

void COsCfgImpl::Dump(const char* a_name)
{
    const char* folder = getenv("TAV_OSCFGDIR");
    if (folder == nullptr || *folder == '\0') {
        return;
    }
    std::string text;
    ForEachValue([&](const char* a_section, const char* a_key, const char* a_value) {
        const bool isHidden = *a_value != '\0' && OsHasSecretValue(a_key);
        text.append(a_section).append(" ").append(a_key).append("=<");
        text.append(isHidden ? g_osHiddenValue : a_value).append(">\n");
    });
    const std::string path = std::string(folder) + "/tavoscfg_" + a_name + ".txt";
    std::ignore = COsFile::WriteFile(path.c_str(), text.c_str()); // WriteFile logs errors
}

void COsCfg::Dump(const char* a_name) { OsCallImpl(m_impl, &COsCfgImpl::Dump, a_name); }
