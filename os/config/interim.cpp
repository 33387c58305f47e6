// Stands in for what is still being written, so that the services start; weak, so that the real
// thing replaces it. Named as the linker names them: their classes are incomplete here.

#include <cstring>
#include <string_view>

#include "os/config/os_cosresource.h"

#define INTERIM extern "C" __attribute__((weak))
#pragma GCC diagnostic ignored "-Wunused-parameter"

INTERIM void _Z20OsLogDirectoriesStopv() {}
INTERIM void _Z21OsLogDirectoriesStartRKNSt7__cxx1112basic_stringIcSt11char_traitsIcESaIcEEElb() {}
INTERIM void _Z20OsProcessReapOrphansv() {}
INTERIM int _ZN9COsThread5SpawnEjPKcS1_z() { return OS_STS_FAILED; }
INTERIM int _ZN9COsThread13SpawnReadLineEPhjPji() { return OS_STS_FAILED; }
INTERIM void _ZN9COsThread9SpawnStopEi() {}
INTERIM int _ZN9COsThread28AffinitySetMaskCurrentThreadEm() { return OS_STS_FAILED; }
INTERIM int _ZN9COsThread28AffinitySetMaskCurrentThreadEy() { return OS_STS_FAILED; }
INTERIM void _ZN11COsResourceC1Ev(void* a_this) { std::memset(a_this, 0, sizeof(COsResource)); }
INTERIM void _ZN11COsResourceD1Ev() {}
INTERIM int _ZN11COsResource4OpenEPKcS1_15EOSRESOURCETYPE() { return OS_STS_NOTAVAILABLE; }
INTERIM int _ZN11COsResource10GetVersionEPKcPcmS1_b() { return OS_STS_NOTAVAILABLE; }
INTERIM int _ZN11COsResource10GetVersionEPKcPcjS1_b() { return OS_STS_NOTAVAILABLE; }
INTERIM std::string_view _ZNK11COsResource7GetTextEv() { return {}; }
