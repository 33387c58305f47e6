// Resets a scanner, for example before it is sold. Before the reset, the scanner's logs are saved
// in a file.

#include <array>
#include <cstdio>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_devicelog.h"
#include "dev/dev_messages.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

static std::string GetSystemInfoText()
{
    const OsTimeRecord now = OsLocalTime();
    std::array<char, 64> date;
    std::snprintf(date.data(), date.size(), "%04d/%02d/%02d %02d:%02d", now.year, now.month,
                  now.day, now.hour, now.minute);
    const auto info = [](EOSCFGINFO a_item) {
        return std::string(g_poscfg->InfoGetString(a_item));
    };
    return "[System Information]\r\n"
           "OS:           Build: " +
           info(OS_CFGINFO_OS_BUILD) +
           "\r\n              Platform:  " + info(OS_CFGINFO_OS_PLATFORMNAME) + " (" +
           info(OS_CFGINFO_OS_BITS) +
           ")\r\n              Version:  " + info(OS_CFGINFO_OS_VERSION) +
           "\r\n              Username:  " + info(OS_CFGINFO_OS_USERNAME) +
           "\r\n              Date:  " + date.data() + "\r\n";
}

// Returns the text of a log, or an empty string if the log isn't available. A missing log doesn't
// prevent the reset.
std::string CDev::GetScannerLogText(int a_logKind)
{
    DeviceLog log;
    log.part = m_database.GetFirmware();
    log.kind = a_logKind;
    const EDEVSTS status =
        a_logKind == DB_ID_LOG_ENUM_ABOUT ? GetVersionInfo(&log, false) : GetLog(&log, false);
    return status == DEV_STS_SUCCESS ? log.text : "";
}

// Saves the scanner's logs in a file that is named after its serial number. Users can change the
// serial number, so characters that aren't safe in file names are replaced.
EOSSTS CDev::SaveLogsBeforeReset()
{
    const std::string number = DbGetSetting(DB_ID_SERIALNUMBER).GetString();
    std::string name(number.size() + 1, '\0');
    COsFile::GetSafeFileName(name.data(), name.size(), number.c_str());
    const std::string path =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) + "/" + name.c_str() + ".log";
    std::string text = GetSystemInfoText() + "[General]\r\n";
    if (const std::string versions = GetScannerLogText(DB_ID_LOG_ENUM_ABOUT); !versions.empty()) {
        text += "\r\n" + m_database.LabelGet("about_version", "version: ") + versions + "\r\n";
    }
    text += "\r\n\r\n[Version]\r\n" + GetScannerLogText(DB_ID_LOG_ENUM_VERSION);
    text += "\r\n[Log]\r\n" + GetScannerLogText(DB_ID_LOG_ENUM_ACTIVITY);
    const EOSSTS status = COsFile::ReplaceFile(path.c_str(), text.data(), text.size());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Fail to open file %s", path.c_str());
    }
    return status;
}

EDEVSTS CDev::ResetScanner()
{
    const auto fail = [this](EDEVSTS a_status, const char* a_label) {
        m_messages->SetLastError(m_database.LabelGet(a_label, "failed").c_str());
        return a_status;
    };
    constexpr const char* unfinished = "messsageerror"; // misspelled in the label files
    if (SaveLogsBeforeReset() != OS_STS_SUCCESS) {
        return fail(DEV_STS_FAIL, unfinished);
    }
    if (m_database.Config().Exists("eolreset")) {
        const EDEVSTS status = m_device->SendCommand(m_database.GetFirmware(), "eolreset");
        return status == DEV_STS_SUCCESS ? status : fail(status, unfinished);
    }
    if (const EDEVSTS status = ClearLog("activity"); status != DEV_STS_SUCCESS) {
        return fail(status, "messageclearlogfailed");
    }
    const EDEVSTS status = ClearMeters();
    return status == DEV_STS_SUCCESS ? status : fail(status, "messageclearmetersfailed");
}
