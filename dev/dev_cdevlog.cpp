// Gets and clears the logs of the scanner and of its software.

#include <algorithm>
#include <string>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_callerfolder.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_devicelog.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"

EDEVSTS CDev::GetLog(DeviceLog* a_log, bool a_isWrittenToFile)
{
    const DbValueNames* const kind = DbGetSetting(DB_ID_LOG).FindValueNames(a_log->kind);
    if (kind == nullptr) {
        OS_LOG_ERROR("Unable to find the lookup for logtype...");
        return DEV_STS_FAIL;
    }
    if (!m_events->IsOnline()) {
        return DEV_STS_FAIL;
    }
    a_log->type = kind->lexicon;
    switch (a_log->kind) {
    case DB_ID_LOG_ENUM_ACTIVITY:
    case DB_ID_LOG_ENUM_OPERATOR:
    case DB_ID_LOG_ENUM_SERVICE:
    case DB_ID_LOG_ENUM_TRACE:
    case DB_ID_LOG_ENUM_VERSION:
    case DB_ID_LOG_ENUM_EOL:
    case DB_ID_LOG_ENUM_METER: {
        const auto ask = [&](COsXmlTask& a_task) {
            a_task.AddArgument("language", m_database.UseLanguage(true, a_log->part));
            a_task.AddArgument("logtype", kind->lexicon);
        };
        return m_device->SendCommand(a_log->part, "getlog", ask, a_log);
    }
    case DB_ID_LOG_ENUM_INFO:
    case DB_ID_LOG_ENUM_GENERAL_XML:
        return GetVersionInfo(a_log, a_isWrittenToFile);
    case DB_ID_LOG_ENUM_DRIVERDEBUG:
        GetDriverLogPathAndSize(a_log);
        return DEV_STS_SUCCESS;
    case DB_ID_LOG_ENUM_IMAGINGDEBUG: {
        const std::string reply =
            m_mirel->MirPassThrough(a_log->part, "<getdebuglog></getdebuglog>");
        return m_device->Dispatch(a_log->part, reply, false, a_log);
    }
    case DB_ID_LOG_ENUM_SCANNERDEBUG:
        return m_device->SendCommand(a_log->part, "getdebuglog", {}, a_log);
    default:
        OS_LOG_ERROR("Unknown DB_ID_LOG enum %d...", a_log->kind);
        return DEV_STS_FAIL;
    }
}

// Sets the path and the size of the driver's log in a_log, but not its text, because the log can be
// very long. The file may not exist yet.
void CDev::GetDriverLogPathAndSize(DeviceLog* a_log)
{
    COsFile file;
    a_log->file = COsCfg::GetText(OS_CFGTAG_TAV_LOG);
    if (file.Open(a_log->file.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                  OS_FILESHARE_READWRITE) == OS_STS_SUCCESS) {
        std::ignore = file.Size64(&a_log->size);
    }
}

EDEVSTS CDev::GetVersionInfo(DeviceLog* a_log, bool a_isWrittenToFile)
{
    constexpr std::pair<int, EGLI_TYPE> layouts[] = {{DB_ID_LOG_ENUM_GENERAL_XML, GLI_TYPE_XML},
                                                     {DB_ID_LOG_ENUM_ABOUT, GLI_TYPE_TEXT},
                                                     {DB_ID_LOG_ENUM_INFO, GLI_TYPE_COLUMNS},
                                                     {DB_ID_LOG_ENUM_EOL, GLI_TYPE_COLUMNS}};
    const auto* const layout =
        std::ranges::find(layouts, a_log->kind, &std::pair<int, EGLI_TYPE>::first);
    if (layout == std::end(layouts)) {
        OS_LOG_ERROR("Unknown log type <%d>...", a_log->kind);
        return DEV_STS_FAIL;
    }
    if (!m_data->GetLog(layout->second, a_log, m_database, *this)) {
        OS_LOG_ERROR("Unknown to create log type <%d>...", a_log->kind);
        return DEV_STS_FAIL;
    }
    a_log->size = a_log->text.size();
    if (!a_isWrittenToFile) {
        return DEV_STS_SUCCESS;
    }
    a_log->file = DevFrontEndFilePath(a_log->type + ".log");
    return COsFile::ReplaceFile(a_log->file.c_str(), a_log->text.data(), a_log->text.size()) ==
                   OS_STS_SUCCESS
               ? DEV_STS_SUCCESS
               : DEV_STS_FAIL;
}

EDEVSTS CDev::ClearLog(const std::string& a_type)
{
    const EDBID_FIRMWARE part = m_database.GetFirmware();
    const DbValueNames* const kind = DbGetSetting(DB_ID_LOG).FindValueNames(a_type);
    if (kind == nullptr) {
        OS_LOG_ERROR("Unable to find the lookup for logtype %s...", a_type.c_str());
        return DEV_STS_FAIL;
    }
    switch (kind->value) {
    case DB_ID_LOG_ENUM_VERSION:
    case DB_ID_LOG_ENUM_INFO:
    case DB_ID_LOG_ENUM_EOL:
    case DB_ID_LOG_ENUM_METER:
        return DEV_STS_SUCCESS; // these logs are generated for each request
    case DB_ID_LOG_ENUM_ACTIVITY:
    case DB_ID_LOG_ENUM_OPERATOR:
    case DB_ID_LOG_ENUM_SERVICE:
        // The keyword "activity" clears the activity, operator and service logs of the scanner.
        return m_device->SendCommand(part, "clearlog", "logtype", "activity");
    case DB_ID_LOG_ENUM_DRIVERDEBUG:
    case DB_ID_LOG_ENUM_IMAGINGDEBUG:
    case DB_ID_LOG_ENUM_SCANNERDEBUG:
        return ClearDebugLogs(part);
    default:
        return DEV_STS_FAIL;
    }
}

// Clears the debug logs of the imaging component, the device library and the driver. They describe
// the same events, so they are cleared together.
EDEVSTS CDev::ClearDebugLogs(EDBID_FIRMWARE a_device)
{
    const std::string reply =
        m_mirel->MirPassThrough(a_device, "<clearlog><logtype>debug</logtype></clearlog>");
    const EDEVSTS mirel = m_device->Dispatch(a_device, reply);
    const EDEVSTS device = m_device->SendCommand(a_device, "clearlog", "logtype", "debug");
    const char* const log = COsCfg::GetText(OS_CFGTAG_TAV_LOG);
    if (COsFile::WriteFile(log, "") != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Unabled to open log file %s", log);
        return DEV_STS_FAIL;
    }
    return mirel == DEV_STS_SUCCESS ? device : mirel;
}
