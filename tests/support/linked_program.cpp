// A program that is linked with the library of one model and loads the library of another model at
// run time.

#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <string>
#include <unistd.h>
#include <utility>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslnk.h"
#include "os/base/os_costime.h"
#include "os/base/text/os_coslocale.h"
#include "os/channel/os_coslogcollector.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosusbpnplist.h"
#include "os/document/os_cosjson.h"
#include "os/file/package/pg_cpackage.h"
#include "os/image/os_cosimage.h"
#include "os/process/os_costhread.h"
#include "os/start/os_services.h"

// Uses objects and functions of the public headers. Returns true if all of them work in this
// program.
static bool CheckPublicApi()
{
    const int64_t start = OsTimeGetPerformanceTick();
    COsJson json;
    CPackage package;
    COsImage image;
    COsLogCollector collector(nullptr);
    COsUsbPnpList scanners;
    char field[32] = {};
    char report[1000];
    const std::pair<const char*, bool> rows[] = {
        {"g_poslog", g_poslog != nullptr && g_poslog->GetDebugLevel() == 1},
        {"g_posmem",
         g_posmem->GlobalSet("ours", &json, nullptr) && g_posmem->GlobalGet("ours") == &json},
        {"g_poscfg", OsGlobal<COsCfg>::Reference(g_poscfg)->Get("dsIdentity", "Debug") ==
                         std::string(COsCfg::GetText(OS_CFGTAG_DEBUG))},
        {"g_poslocale", g_poslocale->GetLanguageId("de_deu") == OS_LANGUAGE_DE_DEU},
        {"CPackage", package.OpenFile("/tmp/firmware.bin") == PG_STS_SUCCESS &&
                         package.Get(PG_FIELD_FILENAME, field, sizeof field) == PG_STS_SUCCESS &&
                         std::string(field) == "firmware.bin"},
        {"COsImage", image.Open("/dev/null", report, sizeof report) != OS_STS_SUCCESS},
        {"COsLogCollector", collector.Send(nullptr, "", 0) == OS_STS_BADARGUMENT},
        {"COsUsbPnpList",
         scanners.Open() == OS_STS_SUCCESS && scanners.GetSlot("<vid>1</vid>") == 0},
        {"OsJsonText", json.Load("{\"a\":\"b\"}", nullptr) && OsJsonText(json, "a") == "b"},
        {"OsLnkCompareCallback", OsLnkCompareCallback("a", "a", 1) == 0},
        {"OsTimeGetPerformance",
         OsTimeGetPerformanceDiff(start) >= 0 && OsTimeGetPerformanceResolution() > 0},
        {"OsTimeDigits", std::strlen(OsTimeDigits(OsLocalTime()).text) == 17},
        {"OsProcessIsAlive", OsProcessIsAlive(COsThread::GetProcessId())},
    };
    bool isAll = true;
    for (const auto& [name, works] : rows) {
        isAll = isAll && works;
        if (!works) {
            std::fprintf(stderr, "%s doesn't work\n", name);
        }
    }
    return isAll;
}

int main(int, char** a_argv)
{
    OsServicesSetXml("<arguments><uniquename>guest</uniquename><entity>application</entity>"
                     "<loglevel>1</loglevel></arguments>");
    OsServicesStart(nullptr);
    if (!CheckPublicApi()) {
        return 1;
    }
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
