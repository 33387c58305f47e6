// Determines the file from which this library was loaded, and its module handle.

#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <link.h>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_coscfgroots.h"

namespace {

// Returns the entry of this library in the system's list of loaded modules, or null on failure.
const link_map* GetLibraryModule()
{
    static const link_map* const s_module = [] {
        Dl_info info{};
        void* module = nullptr;
        if (dladdr1(reinterpret_cast<void*>(&GetLibraryModule), &info, &module, RTLD_DL_LINKMAP) ==
            0) {
            OS_LOG_SEVERE("dladdr failed...");
        }
        return static_cast<const link_map*>(module);
    }();
    return s_module;
}

} // namespace

const std::string& OsGetOwnLibraryPath()
{
    static const std::string s_path = [] {
        const char* name = COsCfg::IsLibrary() ? GetLibraryModule()->l_name : "/proc/self/exe";
        char path[PATH_MAX];
        return std::string(realpath(name, path) == nullptr ? name : path);
    }();
    return s_path;
}

// Returns false if this code is part of a program. The name of the module is then empty.
bool COsCfg::IsLibrary()
{
    return GetLibraryModule() != nullptr && *GetLibraryModule()->l_name != '\0';
}

// Because of RTLD_NOLOAD, dlopen only returns the handle and doesn't load the library again.
void* COsCfg::GetHmodule()
{
    static void* const s_module = [] {
        void* module =
            IsLibrary() ? dlopen(GetLibraryModule()->l_name, RTLD_LAZY | RTLD_NOLOAD) : nullptr;
        if (module != nullptr) {
            dlclose(module); // the library remains loaded, so the handle remains valid
        }
        return module;
    }();
    return s_module;
}

void COsCfg::GetCurrentBinaryPath(char* a_buffer, size_t a_size)
try {
    std::ignore = OsStrCopyToBuffer(a_buffer, a_size, OsGetOwnLibraryPath());
}
OS_CATCH()

// a_path receives the path of the TWAIN data source manager. For tests, the environment variable
// TAV_ALTERNATEDSM can contain another path.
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
