// A device library, as far as it uses the services: it tells in which library it found them.

#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

extern "C" const char* ServicesOf()
{
    static char path[g_osPathSize];
    COsCfg::GetCurrentBinaryPath(path, sizeof path);
    return path;
}
