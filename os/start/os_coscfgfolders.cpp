// Determines the folders of the configuration while it is loaded. They depend on the path of the
// library and on the type of the program.
//
// A utility (see IsUtilityProgram) is a program that uses the folders of its parent process.

#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfgimpl.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"
#include "os/start/os_coscfgbrand.h"
#include "os/start/os_coscfgroots.h"

namespace fs = std::filesystem;

namespace {

std::string GetLogFile()
{
    char path[g_osPathSize] = {};
    if (g_poslog != nullptr) {
        // If there is no log file, `path` remains empty.
        std::ignore = g_poslog->GetFilename(path, sizeof path);
    }
    return path;
}

// Returns the log folder that the environment variable TAV_LOGDIR names, or an empty string.
// Converts the whole path to lower case, so the variable can't name a folder with capital letters.
std::string GetRequestedLogFolder()
{
    constexpr std::string_view mark = "@@@BRAND@@@";
    std::string folder = OsStrOrDefault(getenv("TAV_LOGDIR"));
    const size_t found = folder.find(mark);
    if (found != std::string::npos) {
        folder.replace(found, mark.size(), OsGetBrandFolderName());
    }
    return OsToLower(folder);
}

// Returns the path of a new log folder, whose name contains the current time and the process id.
std::string ChooseLogFolderPath(const std::string& a_programFolder)
{
    char stamp[48];
    std::snprintf(stamp, sizeof stamp, "%s%03d", OsTimeDigits(OsLocalTime()).text, getpid());
    const std::string wanted = GetRequestedLogFolder();
    return fs::path(wanted.empty() ? a_programFolder : wanted) / (std::string("log.") + stamp);
}

std::string GetDesktopFromXdgUserDir()
{
    constexpr const char* program = "/usr/bin/xdg-user-dir";
    constexpr int milliseconds = 2000;
    COsThread child;
    unsigned char line[g_osPathSize] = {};
    unsigned length = 0;
    if (!COsFile::Exists(program) ||
        child.Spawn(OS_SPAWNFLAGS_PIPES, program, program, "DESKTOP", nullptr) != OS_STS_SUCCESS) {
        return {};
    }
    const EOSSTS status = child.SpawnReadLine(line, sizeof line, &length, milliseconds);
    child.SpawnStop(0);
    const std::string path(reinterpret_cast<char*>(line));
    return status == OS_STS_SUCCESS ? path.substr(0, path.find_first_of("\r\n")) : "";
}

std::string FindDesktopFolder()
{
    const std::string desktop = GetDesktopFromXdgUserDir();
    const char* home = getenv("HOME");
    return desktop.empty() && home != nullptr ? std::string(home) + "/Desktop" : desktop;
}

// Returns the path of const.ini in a folder. Also finds "const.ini.txt", since some text editors
// add ".txt" to the name.
std::string GetConstIniPath(const std::string& a_folder)
{
    const std::string path = a_folder + "/const.ini";
    const std::string text = path + ".txt";
    return !COsFile::Exists(path.c_str()) && COsFile::Exists(text.c_str()) ? text : path;
}

} // namespace

// Determines the name of the folder for the program's data. This is the name of a scanner model, or
// the name of the program itself.
EOSSTS COsCfgImpl::FindProgramDataFolderName(std::string* a_folderName) const
{
    switch (m_entity) {
    case OS_CFGENTITY_APPLICATION:
    case OS_CFGENTITY_DLL:
        *a_folderName = m_uniqueName;
        return OS_STS_SUCCESS;
    case OS_CFGENTITY_DRIVER:
        *a_folderName = OsGetModelFromLibraryPath();
        if (a_folderName->empty()) {
            OS_LOG_SEVERE("OsFilePathSplit failed...<%s>", GetFolder(OS_CFGTAG_DRIVER_PATH));
        }
        return a_folderName->empty() ? OS_STS_FAILED : OS_STS_SUCCESS;
    case OS_CFGENTITY_UTILITY:
    case OS_CFGENTITY_APPUTILITY: {
        // Read the model from the path of the log file, which usually has this form:
        //     RootPath/<model>/<parent>/<log folder>/<utility>/<utility>_<model>.log
        // If the log file isn't below RootPath, use the model to which this library belongs.
        const std::string log = GetLogFile();
        const bool isElsewhere =
            !log.empty() && !log.starts_with(OsFindInstallAndDataFolders().data + "/");
        const fs::path caller = fs::path(log).parent_path().parent_path().parent_path();
        *a_folderName =
            isElsewhere ? OsGetModelFromLibraryPath() : caller.parent_path().filename().string();
        if (a_folderName->empty()) {
            OS_LOG_SEVERE("slash not found...<%s>", log.c_str());
        }
        return a_folderName->empty() ? OS_STS_FAILED : OS_STS_SUCCESS;
    }
    default:
        OS_LOG_SEVERE("Unsupported m_eoscfgentity...%d", m_entity);
        return OS_STS_FAILED;
    }
}

void COsCfgImpl::SetFolderWithoutCopyingPath(std::initializer_list<EOSCFGTAG> a_tags,
                                             const char* a_path)
{
    for (const EOSCFGTAG tag : a_tags) {
        m_folders[tag] = a_path;
        SetMainSectionValue(tag, a_path);
    }
}

// Sets the desktop folder. Uses a_fallbackFolder instead if a_alwaysUsesFallback is true, or if
// there is no desktop folder.
void COsCfgImpl::SetDesktopFolder(const std::string& a_fallbackFolder, bool a_alwaysUsesFallback)
{
    {
        const OsGuard guard(m_desktopLock);
        m_desktopFolder = &m_strings.emplace_front();
    }
    // Finding the desktop folder can take long, so normally wait until its path is needed. If HOME
    // isn't set, search now, because there may be no desktop folder.
    const char* const desktop = getenv("HOME") != nullptr ? ms_unknownDesktop : GetDesktopFolder();
    SetFolderWithoutCopyingPath({OS_CFGTAG_DESKTOP_DIRECTORY, OS_CFGTAG_DESKTOP_DIRECTORY_REAL},
                                desktop);
    if (a_alwaysUsesFallback || *desktop == '\0') {
        SetFolder({OS_CFGTAG_DESKTOP_DIRECTORY}, a_fallbackFolder);
    }
}

const char* COsCfgImpl::GetDesktopFolder()
{
    const OsGuard guard(m_desktopLock);
    if (m_desktopFolder->empty()) {
        *m_desktopFolder = FindDesktopFolder();
    }
    return m_desktopFolder->c_str();
}

EOSSTS COsCfgImpl::SetDirectories()
{
    const fs::path file = OsGetOwnLibraryPath();
    SetFolder({OS_CFGTAG_DRIVER_PATH}, file);
    SetFolder({OS_CFGTAG_DRIVER_NAME}, file.filename());
    SetFolder({OS_CFGTAG_HOME_DIRECTORY}, file.parent_path());
    SetFolder({OS_CFGTAG_HOME_NAME}, OsToLower(file.filename().string()));

    std::string model;
    if (FindProgramDataFolderName(&model) != OS_STS_SUCCESS) {
        return OS_STS_FAILED;
    }
    const OsRootFolders roots = OsFindInstallAndDataFolders();
    const std::string common = roots.data + "/common";
    const std::string data = roots.data + "/" + model;
    const std::string log = GetLogFile();
    const std::string programFolder = data + "/" + (m_uniqueName == "tav" ? "twain" : m_uniqueName);
    // The folder for a utility's const.ini and shared files. It has the name of the utility up to
    // the first "_".
    const std::string utilityFolder = data + "/" + m_uniqueName.substr(0, m_uniqueName.find('_'));
    // A utility stores its other files in the folder of its log file.
    const std::string user =
        IsUtilityProgram() ? fs::path(log).parent_path().string() : programFolder;
    const std::string logFolder = IsUtilityProgram() ? user : ChooseLogFolderPath(user);
    const std::string shared = IsUtilityProgram() ? utilityFolder : data + "/common";
    const std::string device = roots.isUserSpecific ? shared : data + "/device";
    const std::string constIni =
        GetConstIniPath(IsUtilityProgram() ? utilityFolder : programFolder);

    SetFolder({OS_CFGTAG_ROOT_PATH, OS_CFGTAG_ROOT_PATH_SHARED, OS_CFGTAG_ROOT_PATH_LEGACY,
               OS_CFGTAG_ROOT_PATH_USER},
              roots.data);
    SetFolder({OS_CFGTAG_ROOT_COMMON_DIRECTORY, OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED,
               OS_CFGTAG_ROOT_COMMON_DIRECTORY_LEGACY, OS_CFGTAG_ROOT_COMMON_DIRECTORY_USER},
              common);
    SetFolder({OS_CFGTAG_ROOT_MODEL_DIRECTORY, OS_CFGTAG_ROOT_MODEL_DIRECTORY_SHARED,
               OS_CFGTAG_ROOT_MODEL_DIRECTORY_LEGACY, OS_CFGTAG_ROOT_MODEL_DIRECTORY_USER},
              data);
    SetFolder({OS_CFGTAG_COMMON_DIRECTORY}, shared);
    SetFolder({OS_CFGTAG_USER_DIRECTORY, OS_CFGTAG_DRIVER_DIRECTORY}, user);
    SetFolder({OS_CFGTAG_LOG_DIRECTORY}, logFolder);
    SetFolder({OS_CFGTAG_TMP_DIRECTORY}, logFolder + "/tmp");
    SetFolder({OS_CFGTAG_USERNAME_DIRECTORY_LEGACY}, common + "/vuscannerservice/users");
    SetFolder({OS_CFGTAG_USERNAME}, m_machineInfo.GetString(OS_CFGINFO_OS_USERNAME));
    SetFolder({OS_CFGTAG_DEVICE_DIRECTORY_SHARED, OS_CFGTAG_DEVICE_DIRECTORY_LEGACY}, device);
    SetFolder({OS_CFGTAG_MODEL_DIRECTORY}, model);
    SetFolder({OS_CFGTAG_MODEL_DIRECTORY_REAL},
              IsUtilityProgram() ? OsGetModelFromLibraryPath() : model);
    SetFolder({OS_CFGTAG_SYSTEM_DIRECTORY}, roots.installation);
    SetFolder({OS_CFGTAG_MULTIMEDIA_DIRECTORY}, roots.installation + "/" + model + "/sounds");
    SetFolder({OS_CFGTAG_LOCAL_LOW_DIRECTORY}, "");
    SetFolder({OS_CFGTAG_CONST_INI, OS_CFGTAG_CONST_INI_SHARED}, constIni);
    SetFolder({OS_CFGTAG_TAV_LOG},
              IsUtilityProgram() ? log : logFolder + "/" + m_uniqueName + ".log");
    SetDesktopFolder(data + "/userfiles", roots.isRelocated);
    CreateMissingFolders();
    return OS_STS_SUCCESS;
}

void COsCfgImpl::CreateMissingFolders()
{
    if (COsCfg::GetEnvLong("TAV_NOLOGGING", 0) != 0) {
        return;
    }
    // Create the folders that are missing, but never the user's own desktop folder.
    const std::string desktop = GetFolder(OS_CFGTAG_DESKTOP_DIRECTORY_REAL);
    for (const EOSCFGTAG tag :
         {OS_CFGTAG_ROOT_PATH, OS_CFGTAG_ROOT_COMMON_DIRECTORY, OS_CFGTAG_COMMON_DIRECTORY,
          OS_CFGTAG_USER_DIRECTORY, OS_CFGTAG_LOG_DIRECTORY, OS_CFGTAG_DESKTOP_DIRECTORY}) {
        if (GetFolder(tag) != desktop && !COsFile::Exists(GetFolder(tag))) {
            OsCreateFolderIfMissing(GetFolder(tag));
        }
    }
    const char* isForced = getenv("TAV_FORCESETACCESS");
    if (m_forceSetAccess || (isForced != nullptr && *isForced == '1')) {
        // Ignore a failure. Only the owner of the folder can change its permissions, and the
        // owner's program has already done so when it created the folder.
        std::ignore = COsFile::SetAccess(GetFolder(OS_CFGTAG_ROOT_PATH), OS_FILEACCESS_READWRITE);
    }
}

EOSSTS COsCfg::SetFolders(bool, bool)
{
    OS_LOG_SEVERE("Not supported");
    return OS_STS_FAILED;
}

EOSSTS COsCfg::SetAccess(const char* a_path, int a_access)
try {
    // The permission bits that each value of EOSFILEACCESS sets and clears.
    static constexpr struct {
        mode_t added;
        mode_t removed;
    } rules[] = {{}, {0440, 0220}, {0220, 0440}, {0660, 0}, {0110, 0}};
    if (a_access < OS_FILEACCESS_READ || a_access > OS_FILEACCESS_EXECUTE) {
        OS_LOG_SEVERE("unrecognized a_eosfileaccess...%d", a_access);
        return OS_STS_FAILED;
    }
    struct stat status {};
    if (a_path == nullptr || stat(a_path, &status) != 0) {
        OS_LOG_DEBUG("file not found...<%s>", OsStrOrDefault(a_path));
        return OS_STS_FAILED;
    }
    // OS_FILEACCESS_READWRITE gives all users full access to a folder. This includes the execute
    // permission, which they need to open files in the folder.
    const bool isOpened = S_ISDIR(status.st_mode) && a_access == OS_FILEACCESS_READWRITE;
    const auto& rule = rules[a_access];
    const mode_t mode = isOpened ? 0777 : ((status.st_mode & 07777) | rule.added) & ~rule.removed;
    if (!OsSetPermissions(a_path, mode)) {
        OS_LOG_DEBUG("chmod failed...<%s>", a_path);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

std::string OsScannerServiceFilePath(const char* a_folder, const std::string& a_fileName)
{
    const std::string folder =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED)) +
        "/vuscannerservice/" + a_folder;
    OsCreateFolderIfMissing(folder);
    return folder + "/" + a_fileName;
}
