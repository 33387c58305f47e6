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
static std::string GetExportPath(const OsXmlNode& a_command)
{
    const std::string wanted = a_command["filename"].Text();
    if (!wanted.empty()) {
        return wanted;
    }
    const char* const folder = COsCfg::GetText(OS_CFGTAG_TMP_DIRECTORY);
    std::ignore = COsFile::Create(folder); // the folder usually exists
    return OsChooseTemporaryPath(folder, "exp");
}

static DevLogPackageOptions ReadLogPackageOptions(const OsXmlNode& a_command,
                                                  const std::string& a_packagePath)
{
    return {.file = a_packagePath,
            .text = a_command["text"].Text(),
            .isWithImages = a_command["saveimages"].Content() == "true",
            .folder = a_command["modeldir"].Text(),
            .isWithoutPackage = a_command["skipcreation"].Content() == "true"};
}

CDevDataXml::CommandResult CDevDataXml::Export(const OsXmlNode& a_command)
{
    static constexpr Command exports[] = {
        {"devicelist", &CDevDataXml::ExportDeviceList},
        {"profilelist", &CDevDataXml::ExportProfiles},
        {"qnlog", &CDevDataXml::ExportLogs},
        {"qnlogprogress", &CDevDataXml::BeginQueryOrCancelLogExport},
        {"historytoxml", &CDevDataXml::ExportHistories},
    };
    const std::string id = a_command["id"].Text();
    const Command* const row = std::ranges::find(exports, id, &Command::name);
    return row == std::end(exports) ? "fail" : (this->*row->run)(a_command);
}

CDevDataXml::CommandResult CDevDataXml::ExportDeviceList(const OsXmlNode& a_command)
{
    const std::string file = GetExportPath(a_command);
    if (file.empty() || DevWriteDeviceList(file) != OS_STS_SUCCESS) {
        return "fail";
    }
    return {"success", DevCreateFilePathReport("devicelist", file)};
}

// ---- Profiles

CDevDataXml::CommandResult CDevDataXml::ExportProfiles(const OsXmlNode& a_command)
{
    const std::string file = a_command["filename"].Text();
    if (file.empty()) {
        OS_LOG_ERROR("Must specify a filename for <profilelist>...");
        return "fail";
    }
    CDev* const device = GetDeviceSession();
    return device != nullptr && device->Database().GetProfiles().Export(
                                    file.c_str(), m_userName.c_str()) == DB_STS_SUCCESS
               ? "success"
               : "fail";
}

CDevDataXml::CommandResult CDevDataXml::Import(const OsXmlNode& a_command)
{
    const std::string file = a_command["filename"].Text();
    if (a_command["id"].Content() != "profilelist") {
        return "fail";
    }
    if (file.empty()) {
        OS_LOG_ERROR("Must specify a filename for <profilelist>...");
        return "fail";
    }
    CDev* const device = GetDeviceSession();
    return device != nullptr && device->Database().GetProfiles().Import(
                                    file.c_str(), true, m_userName.c_str()) == DB_STS_SUCCESS
               ? "success"
               : "fail";
}

// ---- Logs

CDevDataXml::CommandResult CDevDataXml::ExportLogs(const OsXmlNode& a_command)
{
    const std::string file = GetExportPath(a_command);
    CDev* const device = GetDeviceSession();
    if (file.empty() || device == nullptr) {
        return "fail";
    }
    const EDEVSTS status = device->GetLogPackage().Save(ReadLogPackageOptions(a_command, file));
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Fail to save qnlog %d <%s>...", status, file.c_str());
        return "fail";
    }
    return {"success", DevCreateFilePathReport("qnlog", file)};
}

CDevDataXml::CommandResult CDevDataXml::BeginQueryOrCancelLogExport(const OsXmlNode& a_command)
{
    const std::string action = a_command["action"].Text();
    const std::string file =
        action == "begin" ? GetExportPath(a_command) : a_command["filename"].Text();
    CDev* const device = GetDeviceSession();
    if (device == nullptr) {
        return "fail";
    }
    std::string report;
    const EDEVSTS status = device->GetLogPackage().BeginQueryOrCancelPackage(
        action, ReadLogPackageOptions(a_command, file), &report);
    return {CDev::GetLexiconStatus(status), report};
}
