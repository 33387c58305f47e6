// A device library for tests. It only reports which library provides its OS services.

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

extern "C" const char* GetServicesLibrary()
{
    static char path[g_osPathSize];
    COsCfg::GetCurrentBinaryPath(path, sizeof path);
    return path;
}
