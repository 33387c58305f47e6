// OsServicesStart and OsServicesStop: the process-wide objects of the OS services, made and
// unmade in a fixed order.

#include "os/config/os_services.h"

#include "os/base/os_coslocale.h"
#include "os/base/os_coslog.h"
#include "os/base/os_cosmem.h"
#include "os/base/os_cosstring.h"
#include "os/config/os_coscfg.h"

COsString* g_posstring = nullptr;
COsLog* g_poslog = nullptr;
COsMem* g_posmem = nullptr;
COsCfg* g_poscfg = nullptr;
COsLocale* g_poslocale = nullptr;
