#include "os/monitor/os_monitorprograms.h"

#include <cstdlib>
#include <filesystem>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_cosjson.h"

void OsMonitorPrograms::MonitorStart()
{
    std::ignore = m_events.MonitorStart("events", OsServiceFile("lists", "").c_str(), "*.events",
                                        OsWatchMethod<&OsMonitorPrograms::OnEvents>,
                                        this); // logs failures
    OnEvents();
}

static bool IsNew(const OsFileInfo& a_file)
{
    constexpr int longest = 3; // seconds
    int64_t modified = 0;
    return COsTime::ConvertSystemToTimet(&a_file.modified, &modified) == OS_STS_SUCCESS &&
           modified + longest >= COsTime::GetTimeStamp();
}

// Handles all new events after any .events file has changed. OsButtonStart ignores those that were
// handled before.
void OsMonitorPrograms::OnEvents()
{
    constexpr int patience = 3000; // milliseconds
    OsFileInfo file;
    EOSSTS status = COsFile::FindFirst(OsServiceFile("lists", "*.events").c_str(), &file);
    for (; status == OS_STS_SUCCESS; status = COsFile::FindNext(&file)) {
        std::string text;
        COsJson event;
        uint64_t position = 0;
        if (!IsNew(file) || OsReadListFile(file.fullPath, patience, &text) != OS_STS_SUCCESS ||
            !event.Load(text.c_str(), &position)) {
            continue;
        }
        // Every user can write event files. So only the number of the button is used; the program
        // comes from the .buttons file.
        const int button = std::atoi(OsJsonText(event, "Event").c_str());
        const std::string model = std::filesystem::path(file.name).stem();
        if (button != 0) {
            std::ignore = OsButtonStart(OsButtonFile(model), button, text); // logs failures
        }
    }
    std::ignore = COsFile::FindClose(&file);
}
