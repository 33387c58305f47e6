// A program of somebody else: it is linked with the library of one model, and loads that of
// another.

#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <string>
#include <unistd.h>

#include "os/base/memory/os_cosmem.h"
#include "os/config/os_coscfg.h"
#include "os/start/os_services.h"

int main(int, char** a_argv)
{
    OsServicesSetXml("<arguments><uniquename>guest</uniquename><entity>application</entity>"
                     "<loglevel>1</loglevel></arguments>");
    OsServicesStart(nullptr);
    OS_LOG_DEBUG("before the other library");
    void* const block = OsMemAlloc(100);
    const std::string file = COsCfg::GetText(OS_CFGTAG_TAV_LOG);

    char** environment = nullptr;
    for (int i = 0; i < 3; ++i) {
        void* const other = dlopen(a_argv[1], RTLD_NOW | RTLD_LOCAL);
        if (other == nullptr) {
            std::fprintf(stderr, "%s\n", dlerror());
            return 1;
        }
        reinterpret_cast<void (*)(const char*)>(dlsym(other, "OsServicesStart"))(nullptr);
        reinterpret_cast<void (*)()>(dlsym(other, "OsServicesStop"))();
        dlclose(other);
        if (i > 0 && environment != environ) {
            std::fprintf(stderr, "each loading takes some of the environment for ever\n");
            return 1;
        }
        environment = environ;
    }

    OS_LOG_DEBUG("after the other library");
    OsMemFree(block);
    const bool isSame = block != nullptr && file == COsCfg::GetText(OS_CFGTAG_TAV_LOG);
    OsServicesStop();
    std::printf("%s\n", file.c_str());
    return isSame ? 0 : 1;
}
