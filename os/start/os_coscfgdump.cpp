// The configuration as a text file, for people who look for the reason of something.

#include <cstdio>
#include <cstdlib>
#include <cstring>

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
        const bool isSecret =
            *a_value != '\0' && (std::strstr(a_key, "Password") != nullptr ||
                                 std::strstr(a_key, "EncryptionProfile") != nullptr);
        text +=
            std::string(a_section) + " " + a_key + "=<" + (isSecret ? "********" : a_value) + ">\n";
    });
    const std::string path = std::string(folder) + "/tavoscfg_" + a_name + ".txt";
    std::ignore = COsFile::WriteFile(path.c_str(), text.c_str()); // it logs what goes wrong
}

void COsCfg::Dump(const char* a_name) { Forward(m_impl, &COsCfgImpl::Dump, a_name); }
