// Processes the commands that report or delete the histories of scanners.

#include <cstdio>
#include <filesystem>

#include "dev/data/dev_cdevdatahistory.h"
#include "dev/data/dev_cdevdataxml.h"
#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"

static constexpr std::string_view s_extension = ".hst";

static std::string RemoveExtension(const std::string& a_name)
{
    return a_name.substr(0, a_name.rfind('.'));
}

// ---- All histories in a folder and its subfolders

// Returns the path of a new report in a_folder. A number in the name avoids replacing an existing
// report.
static std::string FindUnusedReportPath(const std::string& a_folder,
                                        const std::string& a_historyName)
{
    constexpr unsigned last = 999'999;
    std::string path;
    for (unsigned i = 0; i <= last && (i == 0 || OsPathExists(path)); ++i) {
        char ending[32];
        std::snprintf(ending, sizeof ending, ".%06u.xml", i);
        path = a_folder + "/" + RemoveExtension(a_historyName) + ending;
    }
    return path;
}

// Writes a report for each history in a folder and its subfolders. Histories that can't be read are
// skipped.
static bool WriteHistoryReports(const std::string& a_historyFolder,
                                const std::string& a_reportFolder, int a_maxDepth)
{
    return OsForEachEntry(a_historyFolder, [&](const OsFolderEntry& a_entry) {
        const std::string name = OsToLower(a_entry.name);
        if (a_entry.type == OS_FILETYPE_FOLDER) {
            if (a_maxDepth > 0) {
                WriteHistoryReports(a_entry.path, a_reportFolder, a_maxDepth - 1);
            }
        } else if (!a_entry.isLink && name.ends_with(s_extension) &&
                   name.find(s_extension) == name.size() - s_extension.size()) {
            const std::string report = a_reportFolder.empty()
                                           ? RemoveExtension(a_entry.path) + ".xml"
                                           : FindUnusedReportPath(a_reportFolder, a_entry.name);
            // The folder can be a copy of a shared folder, with links that another user has
            // created.
            if (std::error_code missing; std::filesystem::is_symlink(report, missing)) {
                OsUnlink(report);
            }
            std::ignore = DevWriteHistoryReport(a_entry.path, report, nullptr);
        }
        return true;
    });
}

// Creates the folder for the reports, and its missing parent folders. Outside of the shared folder,
// other users only get the permissions that the umask of this process allows.
static void CreateReportFolder(const std::string& a_folder)
{
    if (OsIsBelowSharedRoot(a_folder)) {
        std::ignore = COsFile::Create(a_folder.c_str()); // the folder may already exist
        return;
    }
    OsMakeFolders(a_folder);
}

CDevDataXml::CommandResult CDevDataXml::ExportHistories(const OsXmlNode& a_command)
{
    constexpr int levels = 63;
    const std::string source = a_command["source"].Text();
    const std::string destination = a_command["destination"].Text();
    if (source.empty()) {
        return "fail";
    }
    if (!destination.empty()) {
        CreateReportFolder(destination);
    }
    return WriteHistoryReports(source, destination, levels) ? "success" : "fail";
}

// ---- History of one scanner

// Returns the path of the scanner's history, or an empty string if there is none. a_folder is the
// open data folder of the scanner, which also locks the history.
static std::string FindHistoryPath(const DevDataFolderLock& a_folder,
                                   const std::string& a_serialNumber)
{
    const std::string ending = "_" + a_serialNumber + std::string(s_extension);
    std::string path;
    OsForEachEntry(a_folder.GetPath(""), [&](const OsFolderEntry& a_entry) {
        path = a_entry.name.ends_with(ending) ? a_folder.GetPath(a_entry.name) : "";
        return path.empty();
    });
    if (path.empty()) {
        OS_LOG_DEBUG("No history file found <*%s>", ending.c_str());
    }
    return path;
}

// Locks the data folder of a scanner. Returns null on success, otherwise the status for the reply.
static const char* LockScannerFolderOrGetError(const std::string& a_serialNumber,
                                               DevDataFolderLock* a_folder)
{
    if (a_serialNumber.empty()) {
        OS_LOG_ERROR("History serial number is missing");
        return "fail";
    }
    switch (a_folder->Find(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), a_serialNumber)) {
    case OS_STS_SUCCESS:
        return nullptr;
    case OS_STS_BADARGUMENT:
        return "fail";
    default:
        return "busy";
    }
}

CDevDataXml::CommandResult CDevDataXml::ReportHistory(const OsXmlNode& a_command)
{
    const std::string number = a_command["serialnumber"].Text();
    const std::string report = a_command["filename"].Text();
    const std::string time = a_command["timedate"].Text();
    OsTimeRecord after = {};
    if (a_command["id"].Content() != "historyforserialnumber") {
        return "fail";
    }
    if (report.empty()) {
        OS_LOG_ERROR("History destination is missing");
        return "fail";
    }
    if (!time.empty() &&
        COsTime::GetTimeFromLexiconString(time.c_str(), &after) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("History timedate is not valid");
        return "fail";
    }
    const size_t end = report.rfind('/');
    if (end != report.npos && end != 0 && !OsPathExists(report.substr(0, end))) {
        OS_LOG_ERROR("History destination path doesn't exists <%s>", report.substr(0, end).c_str());
        return "fail";
    }
    DevDataFolderLock folder;
    if (const char* const status = LockScannerFolderOrGetError(number, &folder)) {
        return status;
    }
    switch (DevWriteHistoryReport(FindHistoryPath(folder, number), report,
                                  time.empty() ? nullptr : &after)) {
    case OS_STS_SUCCESS:
        return "success";
    case OS_STS_NOTAVAILABLE:
        return "nodata";
    default:
        return "fail";
    }
}

CDevDataXml::CommandResult CDevDataXml::DeleteHistory(const OsXmlNode& a_command)
{
    const std::string number = a_command["serialnumber"].Text();
    DevDataFolderLock folder;
    if (a_command["id"].Content() != "historyforserialnumber") {
        return "fail";
    }
    if (const char* const status = LockScannerFolderOrGetError(number, &folder)) {
        return status;
    }
    const std::string path = FindHistoryPath(folder, number);
    return path.empty() || COsFile::Delete(path.c_str(), OS_FILETYPE_FILE) == OS_STS_SUCCESS
               ? "success"
               : "fail";
}
