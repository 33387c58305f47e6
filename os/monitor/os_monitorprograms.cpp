#include "os/monitor/os_monitorprograms.h"

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_cosjson.h"
#include "os/process/os_costhread.h"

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

// Each event once, though every change of a file brings all new ones here.
void OsMonitorPrograms::OnEvents()
{
    constexpr int patience = 3000; // milliseconds
    const OsGuard guard(m_lock);
    OsFileInfo file;
    EOSSTS status = COsFile::FindFirst(OsServiceFile("lists", "*.events").c_str(), &file);
    for (; status == OS_STS_SUCCESS; status = COsFile::FindNext(&file)) {
        std::string text;
        if (!IsNew(file) || OsReadListFile(file.fullPath, patience, &text) != OS_STS_SUCCESS ||
            std::exchange(m_started[file.name], text) == text) {
            continue;
        }
        COsJson event;
        uint64_t position = 0;
        const std::string program =
            event.Load(text.c_str(), &position) ? OsJsonText(event, "program") : "";
        COsThread child;
        if (!program.empty() &&
            child.Spawn(0, program.c_str(), program.c_str(), nullptr) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usbpnp>>> Spawn failed: %s", program.c_str());
        }
    }
    std::ignore = COsFile::FindClose(&file);
}
