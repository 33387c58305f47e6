// Processes the commands that export device lists, logs and profiles to files, or import profiles.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/data/dev_cdevdatadevices.h"
#include "dev/data/dev_cdevdataxml.h"
#include "dev/dev_cdev.h"
#include "dev/dev_logpackage.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfilesuccessor.h"

// Returns the path that the command specifies, or else a new path in the folder for temporary
// files.
static std::string FileOf(const OsXmlNode& a_call)
{
    const std::string wanted = a_call["filename"].Text();
    if (!wanted.empty()) {
        return wanted;
    }
    const char* const folder = COsCfg::GetText(OS_CFGTAG_TMP_DIRECTORY);
    std::ignore = COsFile::Create(folder); // the folder usually exists
    return OsNameNewFile(folder, "exp");
}

static DevPackageOrder OrderOf(const OsXmlNode& a_call, const std::string& a_file)
{
    return {.file = a_file,
            .text = a_call["text"].Text(),
            .isWithImages = a_call["saveimages"].Content() == "true",
            .folder = a_call["modeldir"].Text(),
            .isOnlyCollected = a_call["skipcreation"].Content() == "true"};
}

CDevDataXml::Answer CDevDataXml::Export(const OsXmlNode& a_call)
{
    static constexpr Command exports[] = {
        {"devicelist", &CDevDataXml::ExportDevices},
        {"profilelist", &CDevDataXml::ExportProfiles},
        {"qnlog", &CDevDataXml::ExportLogs},
        {"qnlogprogress", &CDevDataXml::ExportLogsProgress},
        {"historytoxml", &CDevDataXml::ExportHistories},
    };
    const std::string id = a_call["id"].Text();
    const Command* const row = std::ranges::find(exports, id, &Command::name);
    return row == std::end(exports) ? "fail" : (this->*row->run)(a_call);
}

CDevDataXml::Answer CDevDataXml::ExportDevices(const OsXmlNode& a_call)
{
    const std::string file = FileOf(a_call);
    if (file.empty() || DevWriteDeviceList(file) != OS_STS_SUCCESS) {
        return "fail";
    }
    return {"success", DevReportFile("devicelist", file)};
}

// ---- Profiles

CDevDataXml::Answer CDevDataXml::ExportProfiles(const OsXmlNode& a_call)
{
    const std::string file = a_call["filename"].Text();
    if (file.empty()) {
        OS_LOG_ERROR("Must specify a filename for <profilelist>...");
        return "fail";
    }
    CDev* const device = Device();
    return device != nullptr && device->Database().Profiles().Export(
                                    file.c_str(), m_user.c_str()) == DB_STS_SUCCESS
               ? "success"
               : "fail";
}

CDevDataXml::Answer CDevDataXml::Import(const OsXmlNode& a_call)
{
    const std::string file = a_call["filename"].Text();
    if (a_call["id"].Content() != "profilelist") {
        return "fail";
    }
    if (file.empty()) {
        OS_LOG_ERROR("Must specify a filename for <profilelist>...");
        return "fail";
    }
    CDev* const device = Device();
    return device != nullptr && device->Database().Profiles().Import(
                                    file.c_str(), true, m_user.c_str()) == DB_STS_SUCCESS
               ? "success"
               : "fail";
}

// ---- Logs

CDevDataXml::Answer CDevDataXml::ExportLogs(const OsXmlNode& a_call)
{
    const std::string file = FileOf(a_call);
    CDev* const device = Device();
    if (file.empty() || device == nullptr) {
        return "fail";
    }
    const EDEVSTS status = device->LogPackage().Save(OrderOf(a_call, file));
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Fail to save qnlog %d <%s>...", status, file.c_str());
        return "fail";
    }
    return {"success", DevReportFile("qnlog", file)};
}

CDevDataXml::Answer CDevDataXml::ExportLogsProgress(const OsXmlNode& a_call)
{
    const std::string action = a_call["action"].Text();
    const std::string file = action == "begin" ? FileOf(a_call) : a_call["filename"].Text();
    CDev* const device = Device();
    if (device == nullptr) {
        return "fail";
    }
    std::string report;
    const EDEVSTS status = device->LogPackage().Progress(action, OrderOf(a_call, file), &report);
    return {CDev::GetLexiconStatus(status), report};
}
