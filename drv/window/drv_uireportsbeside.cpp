// CDrvUiReports: reports about windows, logs, profiles, and rules for sorting.

#include <filesystem>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/profile/db_folders.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdev.h"
#include "dev/dev_devicelog.h"
#include "drv/drv_cdrvreports.h"
#include "drv/window/drv_uireports.h"
#include "drv/window/drv_uitext.h"
#include "os/base/os_coslog.h"

// Reports the image area of each window of the current camera. All areas have the same <windowid>,
// because the program `pellogui` only uses <windowid> to find the camera.
std::string CDrvUiReports::ReportImageAreasOfCamera(const Ids& a_ids)
{
    static constexpr std::pair<const char*, EDBID> s_frame[] = {
        {"imageoffsetx", DB_ID_FRAMEXOFFSET},     {"imageoffsety", DB_ID_FRAMEYOFFSET},
        {"imagewidth", DB_ID_FRAMEWIDTH},         {"imageheight", DB_ID_FRAMEHEIGHT},
        {"imageskewangle", DB_ID_IMAGESKEWANGLE},
    };
    const DbSetting tag = DbGetSetting(DB_ID_WINDOWBIN);
    const DbValueNames* const word = tag.FindValueNames(tag.GetNumber());
    if (!a_ids[DB_ID_WINDOWBIN] || word == nullptr) {
        OS_LOG_DEBUG("You didn't register for windows...");
        return {};
    }
    const EDBBIN bin = DbGetBin(tag.GetNumber());
    const auto isOn = [&](int a_window) {
        const char* pixelType = nullptr;
        return DbGetSetting(DB_ID_CAMERAENABLE, bin, a_window).GetNumber() ==
                   DB_ID_CAMERAENABLE_ENUM_TRUE ||
               m_database.GetNeedSendWindowAdd(bin, static_cast<EDBID_WINDOW>(a_window),
                                               &pixelType);
    };
    std::string windows;
    for (int window = 0; window < m_database.GetWindowMax(); ++window) {
        if (isOn(window)) {
            windows += DrvUiCreateLeafElement("windowid", word->lexicon);
            for (const auto& [name, id] : s_frame) {
                windows += DrvUiCreateLeafElement(
                    name, std::to_string(DbGetSetting(id, bin, window).GetNumber()));
            }
        }
    }
    // Mark DB_ID_WINDOWBIN as changed, so that the next report of changes names the current window.
    m_database.NotifySet(DB_NOTIFY_VALUE, tag.GetSettingObject());
    return DrvUiCreateParentElement("reportwindows", windows);
}

std::string CDrvUiReports::ReportSelectedLog()
{
    DeviceLog log = {.part = m_database.GetFirmware(), .kind = DbGetSetting(DB_ID_LOG).GetNumber()};
    if (!DbGetSetting(DB_ID_LOG) || m_device.GetLog(&log, true) != DEV_STS_SUCCESS) {
        return {};
    }
    return DrvUiCreateParentElement(
        "reportlog", DrvUiCreateLeafElement("logtype", log.type) +
                         DrvUiCreateLeafElement("totalbytes", std::to_string(log.size)) +
                         DrvUiCreateLeafElement("logfilename", log.file));
}

std::string CDrvUiReports::ReportDebugSettings()
{
    const DbDebugSettings& debug = *m_database.GetDebugSettings();
    return DrvUiCreateParentElement(
        "reportdebug", DrvUiCreateLeafElement("logging", debug.logging) +
                           DrvUiCreateLeafElement("logginglevel", std::to_string(debug.level)) +
                           DrvUiCreateLeafElement("imagesfromscanner", debug.imagesFromScanner) +
                           DrvUiCreateLeafElement("imagestoapp", debug.imagesToApplication));
}

std::string CDrvUiReports::ReportProfiles()
{
    const std::pair<const char*, std::string> folders[] = {
        {"directory", std::filesystem::path(m_database.GetProfiles().Folders().user) / "ui"},
        {"directoryinstalledgraphics", m_database.GetProfiles().Folders().installed},
        {"directoryusergraphics", m_database.GetProfiles().Folders().GetGraphicsPath()},
        {"directoryuserstamps", DbSharedFolderPath("stamps")},
    };
    std::string lines;
    for (const auto& [name, folder] : folders) {
        lines += DrvUiCreateLeafElement(name, folder, true);
    }
    return DrvUiCreateParentElement("reportprofilesdirectory", lines) +
           (std::exchange(m_areProfilesChanged, false)
                ? m_database.GetProfiles().ReportProfileList()
                : ProfileItem());
}

std::string CDrvUiReports::ProfileItem() { return m_database.GetProfiles().ReportProfileItem(1); }

std::string CDrvUiReports::ReportSheetSortingRules()
{
    const std::string rules = m_database.GetDbSorter()->GetAll(true);
    return rules.empty() ? rules : DrvCreateSheetSortingReport("completelist", rules);
}
