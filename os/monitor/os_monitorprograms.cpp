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
                                        this); // it says what fails
    OnEvents();
}

static bool IsNew(const OsFileInfo& a_file)
{
    constexpr int longest = 3; // seconds
    int64_t modified = 0;
    return COsTime::ConvertSystemToTimet(&a_file.modified, &modified) == OS_STS_SUCCESS &&
           modified + longest >= COsTime::GetTimeStamp();
}

// Every change of a file brings all new events here.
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
        // Anybody may write an event: it only says which button.
        const int button = std::atoi(OsJsonText(event, "Event").c_str());
        const std::string model = std::filesystem::path(file.name).stem();
        if (button != 0) {
            std::ignore = OsButtonStart(OsButtonFile(model), button, text); // it says what fails
        }
    }
    std::ignore = COsFile::FindClose(&file);
}
