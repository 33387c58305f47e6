#include "os/monitor/os_monitorprograms.h"

#include <cstdlib>
#include <filesystem>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_cosjson.h"

void OsButtonPrograms::MonitorStart()
{
    std::ignore = m_eventWatch.MonitorStart(
        "events", OsScannerServiceFilePath("lists", "").c_str(), "*.events",
        OsFileMonitorCallback<&OsButtonPrograms::StartProgramsForNewEvents>,
        this); // logs failures
    StartProgramsForNewEvents();
}

static bool WasJustModified(const OsFileInfo& a_file)
{
    constexpr int maxAge = 3; // seconds
    int64_t modified = 0;
    return COsTime::ConvertSystemToTimet(&a_file.modified, &modified) == OS_STS_SUCCESS &&
           modified + maxAge >= COsTime::GetTimeStamp();
}

// Starts the programs for new events. OsStartButtonProgramOnce ignores events that were handled
// before.
void OsButtonPrograms::StartProgramsForNewEvents()
{
    constexpr int timeout = 3000; // milliseconds
    OsFileInfo file;
    EOSSTS status =
        COsFile::FindFirst(OsScannerServiceFilePath("lists", "*.events").c_str(), &file);
    for (; status == OS_STS_SUCCESS; status = COsFile::FindNext(&file)) {
        std::string text;
        COsJson event;
        uint64_t position = 0;
        if (!WasJustModified(file) ||
            OsReadTextFile(file.fullPath, timeout, &text) != OS_STS_SUCCESS ||
            !event.Load(text.c_str(), &position)) {
            continue;
        }
        // Every user can write event files. So only the number of the button is used; the program
        // comes from the .buttons file.
        const int button = std::atoi(OsJsonText(event, "Event").c_str());
        const std::string model = std::filesystem::path(file.name).stem();
        if (button != 0) {
            std::ignore =
                OsStartButtonProgramOnce(OsButtonFilePath(model), button, text); // logs failures
        }
    }
    std::ignore = COsFile::FindClose(&file);
}
