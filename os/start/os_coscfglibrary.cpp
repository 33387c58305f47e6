// The file that this library was loaded from, and the module that holds it.

#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <link.h>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_coscfgroots.h"

namespace {

// The loader's entry for the module that holds this code.
const link_map* OwnModule()
{
    static const link_map* const s_module = [] {
        Dl_info info{};
        void* module = nullptr;
        if (dladdr1(reinterpret_cast<void*>(&OwnModule), &info, &module, RTLD_DL_LINKMAP) == 0) {
            OS_LOG_SEVERE("dladdr failed...");
        }
        return static_cast<const link_map*>(module);
    }();
    return s_module;
}

} // namespace

const std::string& OsCfgOwnFile()
{
    static const std::string s_path = [] {
        const char* name = COsCfg::IsLibrary() ? OwnModule()->l_name : "/proc/self/exe";
        char path[PATH_MAX];
        return std::string(realpath(name, path) == nullptr ? name : path);
    }();
    return s_path;
}

// A program's own entry has no name.
bool COsCfg::IsLibrary() { return OwnModule() != nullptr && *OwnModule()->l_name != '\0'; }

// The loader finds functions only in a module that somebody has opened, which a program that is
// linked with the library never does.
void* COsCfg::GetHmodule()
{
    static void* const s_module = [] {
        void* module = IsLibrary() ? dlopen(OwnModule()->l_name, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
        if (module != nullptr) {
            dlclose(module); // it stays for as long as its host wants it
        }
        return module;
    }();
    return s_module;
}

// A path that doesn't fit leaves an empty buffer.
void COsCfg::GetCurrentBinaryPath(char* a_buffer, size_t a_size)
try {
    std::ignore = OsStrGive(a_buffer, a_size, OsCfgOwnFile());
}
OS_CATCH()

// The manager of TWAIN data sources that is installed, or the one that a tester names.
bool COsCfg::GetTwainDsm(char* a_path, size_t a_bytes, bool)
try {
    if (GetEnv("TAV_ALTERNATEDSM", nullptr, a_bytes, a_path) == OS_STS_SUCCESS && *a_path != '\0' &&
        COsFile::Exists(a_path)) {
        return true;
    }
    COsFile::PathSet(a_path, a_bytes, "/usr/local/lib/libtwaindsm.so");
    return COsFile::Exists(a_path);
}
OS_CATCH(false)
