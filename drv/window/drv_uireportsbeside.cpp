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

// Reports the regions of all windows of the current camera. Each one has the tag of the current
// window, because the program uses this tag to determine the camera.
std::string CDrvUiReports::Windows(const Ids& a_ids)
{
    static constexpr std::pair<const char*, EDBID> s_frame[] = {
        {"imageoffsetx", DB_ID_FRAMEXOFFSET},     {"imageoffsety", DB_ID_FRAMEYOFFSET},
        {"imagewidth", DB_ID_FRAMEWIDTH},         {"imageheight", DB_ID_FRAMEHEIGHT},
        {"imageskewangle", DB_ID_IMAGESKEWANGLE},
    };
    const DbSetting tag = DbAt(DB_ID_WINDOWBIN);
    const DbLookupEnum* const word = tag.Word(tag.Number());
    if (!a_ids[DB_ID_WINDOWBIN] || word == nullptr) {
        OS_LOG_DEBUG("You didn't register for windows...");
        return {};
    }
    const EDBBIN bin = DbBinOf(tag.Number());
    const auto isOn = [&](int a_window) {
        const char* pixelType = nullptr;
        return DbAt(DB_ID_CAMERAENABLE, bin, a_window).Number() == DB_ID_CAMERAENABLE_ENUM_TRUE ||
               m_database.GetNeedSendWindowAdd(bin, static_cast<EDBID_WINDOW>(a_window),
                                               &pixelType);
    };
    std::string windows;
    for (int window = 0; window < m_database.GetWindowMax(); ++window) {
        if (isOn(window)) {
            windows += DrvUiLine("windowid", word->lexicon);
            for (const auto& [name, id] : s_frame) {
                windows += DrvUiLine(name, std::to_string(DbAt(id, bin, window).Number()));
            }
        }
    }
    m_database.NotifySet(DB_NOTIFY_VALUE, tag.Datum()); // the next report contains the tag
    return DrvUiElement("reportwindows", windows);
}

std::string CDrvUiReports::Log()
{
    DeviceLog log = {.part = m_database.GetFirmware(), .kind = DbAt(DB_ID_LOG).Number()};
    if (!DbAt(DB_ID_LOG) || m_device.GetLog(&log, true) != DEV_STS_SUCCESS) {
        return {};
    }
    return DrvUiElement("reportlog", DrvUiLine("logtype", log.type) +
                                         DrvUiLine("totalbytes", std::to_string(log.size)) +
                                         DrvUiLine("logfilename", log.file));
}

std::string CDrvUiReports::Debug()
{
    const DbDebugSettings& debug = *m_database.GetDebugSettings();
    return DrvUiElement("reportdebug", DrvUiLine("logging", debug.logging) +
                                           DrvUiLine("logginglevel", std::to_string(debug.level)) +
                                           DrvUiLine("imagesfromscanner", debug.imagesFromScanner) +
                                           DrvUiLine("imagestoapp", debug.imagesToApplication));
}

std::string CDrvUiReports::Profiles()
{
    const std::pair<const char*, std::string> folders[] = {
        {"directory", std::filesystem::path(m_database.Profiles().Folders().user) / "ui"},
        {"directoryinstalledgraphics", m_database.Profiles().Folders().installed},
        {"directoryusergraphics", m_database.Profiles().Folders().Graphics()},
        {"directoryuserstamps", DbSharedFolder("stamps")},
    };
    std::string lines;
    for (const auto& [name, folder] : folders) {
        lines += DrvUiLine(name, folder, true);
    }
    return DrvUiElement("reportprofilesdirectory", lines) +
           (std::exchange(m_areProfilesChanged, false) ? m_database.Profiles().ReportProfileList()
                                                       : ProfileItem());
}

std::string CDrvUiReports::ProfileItem() { return m_database.Profiles().ReportProfileItem(1); }

std::string CDrvUiReports::Sorter()
{
    const std::string rules = m_database.GetDbSorter()->GetAll(true);
    return rules.empty() ? rules : DrvSortingReport("completelist", rules);
}
