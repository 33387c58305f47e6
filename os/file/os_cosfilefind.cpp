// Functions that find files and list folders, such as COsFile::FindFirst and OsForEachEntry.

#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <vector>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"

EOSFILETYPE OsFileTypeFromMode(mode_t a_mode)
{
    if (S_ISDIR(a_mode)) {
        return OS_FILETYPE_FOLDER;
    }
    const bool isOther = S_ISBLK(a_mode) || S_ISFIFO(a_mode) || S_ISSOCK(a_mode);
    return isOther ? OS_FILETYPE_OTHER : OS_FILETYPE_FILE;
}

bool OsHasWildcards(const std::string& a_path)
{
    return a_path.find_first_of("*?", a_path.rfind('/') + 1) != std::string::npos; // npos + 1 is 0
}

EOSSTS OsGetFileProperties(const std::string& a_path, OsFileProperties* a_file)
{
    struct stat state;
    if (stat(a_path.c_str(), &state) != 0) {
        const bool leadsNowhere = errno == ELOOP || errno == ENOTDIR;
        const EOSSTS status = leadsNowhere ? OS_STS_FILENOTFOUND : OsStatusFromErrno(errno);
        OS_LOG_DEBUG("stat failed...<%s>", a_path.c_str());
        return status;
    }
    OS_LOG_DEBUG("Found...<%s>", a_path.c_str());
    a_file->path = a_path;
    a_file->size = static_cast<uint64_t>(state.st_size);
    a_file->type = OsFileTypeFromMode(state.st_mode);
    a_file->access = (state.st_mode & 0222) != 0 ? OS_FILEACCESS_READWRITE : OS_FILEACCESS_READ;
    const int64_t accessed = state.st_atime;
    const int64_t modified = state.st_mtime;
    std::ignore = COsTime::ConvertTimetToSystem(&accessed, &a_file->accessed); // 0 if this fails
    std::ignore = COsTime::ConvertTimetToSystem(&modified, &a_file->modified);
    return OS_STS_SUCCESS;
}

EOSSTS OsGetFilePropertiesAndName(const std::string& a_path, OsFileProperties* a_file)
{
    std::string path;
    const EOSSTS status = OsGetAbsolutePath(a_path, &path);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("OsFilePathAbsolute failed...<%s>", a_path.c_str());
        return status;
    }
    a_file->name = a_path.substr(a_path.rfind('/') + 1); // npos + 1 is 0
    return OsGetFileProperties(path, a_file);
}

EOSSTS OsCopyToFileInfo(const OsFileProperties& a_file, OsFileInfo* a_info)
{
    if (OsStrCopyToBuffer(a_info->fullPath, sizeof(a_info->fullPath), a_file.path) !=
            OS_STS_SUCCESS ||
        OsStrCopyToBuffer(a_info->name, sizeof(a_info->name), a_file.name) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("the path is too long for its record...<%s>", a_file.path.c_str());
        return OS_STS_NOROOM;
    }
    std::strcpy(a_info->lowerName, OsToLower(a_info->name).c_str());
    a_info->size = static_cast<uint32_t>(a_file.size);
    a_info->type = a_file.type;
    a_info->access = a_file.access;
    a_info->accessed = a_file.accessed;
    a_info->modified = a_file.modified;
    return OS_STS_SUCCESS;
}

// Opens a folder like opendir(), but doesn't follow untrusted links. Only the system creates links
// in /sys, and the tests simulate this folder by replacing opendir().
static DIR* OpenFolder(const std::string& a_path)
{
    return a_path.starts_with("/sys/")
               ? opendir(a_path.c_str())
               : OsOpenFolderToRead(OsOpenFile(a_path, O_RDONLY | O_DIRECTORY));
}

static void CloseFolder(OsFileInfo* a_info)
{
    if (a_info->folder != nullptr) {
        closedir(static_cast<DIR*>(a_info->folder));
        a_info->folder = nullptr;
    }
}

// Finds the next file or folder that matches the pattern. Skips deleted files, broken links, and
// files whose path is too long for OsFileInfo.
static EOSSTS FindNextMatch(OsFileInfo* a_info, const std::string& a_folder)
{
    while (const dirent* entry = readdir(static_cast<DIR*>(a_info->folder))) {
        OsFileProperties file;
        file.name = entry->d_name;
        if (COsString::StrWildCmp(a_info->pattern, entry->d_name) == 0 &&
            OsGetFileProperties(a_folder + '/' + file.name, &file) == OS_STS_SUCCESS &&
            OsCopyToFileInfo(file, a_info) == OS_STS_SUCCESS) {
            return OS_STS_SUCCESS;
        }
    }
    OS_LOG_DEBUG("readdir failed...<%s>", a_folder.c_str());
    CloseFolder(a_info);
    return OS_STS_FILENOTFOUND;
}

static EOSSTS FindFirstMatch(const std::string& a_pathPattern, OsFileInfo* a_info)
{
    const auto [folder, pattern] = OsSplitPath(a_pathPattern);
    if (OsStrCopyToBuffer(a_info->pattern, sizeof(a_info->pattern), pattern) != OS_STS_SUCCESS ||
        COsFile::PathAbsolute(a_info->fullPath, sizeof(a_info->fullPath), folder.c_str()) !=
            OS_STS_SUCCESS) {
        OS_LOG_DEBUG("OsFilePathAbsolute failed...<%s>", folder.c_str());
        return OS_STS_FILENOTFOUND;
    }
    OS_LOG_DEBUG("FindFirst...<%s> <%s>", a_info->fullPath, a_info->pattern);
    a_info->folder = OpenFolder(a_info->fullPath);
    if (a_info->folder == nullptr) {
        OS_LOG_DEBUG("opendir failed...<%s>", a_info->fullPath);
        return OS_STS_FILENOTFOUND;
    }
    const bool isRoot = std::strcmp(a_info->fullPath, "/") == 0;
    return FindNextMatch(a_info, isRoot ? "" : a_info->fullPath);
}

EOSSTS COsFile::FindFirst(const char* a_name, OsFileInfo* a_info)
try {
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szFilename is null...");
        return OS_STS_BADARGUMENT;
    }
    const std::string name = a_name; // a copy, because a_name may point into *a_info
    if (FindClose(a_info) != OS_STS_SUCCESS) {
        return OS_STS_BADARGUMENT;
    }
    OS_LOG_DEBUG("FindFirst...<%s>", name.c_str());
    if (OsHasWildcards(name)) {
        return FindFirstMatch(name, a_info);
    }
    OsFileProperties file;
    const bool isFound = OsGetFilePropertiesAndName(name, &file) == OS_STS_SUCCESS &&
                         OsCopyToFileInfo(file, a_info) == OS_STS_SUCCESS;
    return isFound ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::FindNext(OsFileInfo* a_info)
try {
    if (a_info == nullptr) {
        OS_LOG_ERROR("a_posfileinfo is NULL...");
        return OS_STS_BADARGUMENT;
    }
    if (a_info->folder == nullptr) {
        return OS_STS_FILENOTFOUND;
    }
    const std::string previous = a_info->fullPath;
    return FindNextMatch(a_info, previous.substr(0, previous.rfind('/')));
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::FindClose(OsFileInfo* a_info)
{
    if (a_info == nullptr) {
        OS_LOG_ERROR("a_posfileinfo is NULL...");
        return OS_STS_BADARGUMENT;
    }
    CloseFolder(a_info);
    *a_info = {};
    return OS_STS_SUCCESS;
}

bool OsPathExists(const std::string& a_path)
{
    struct stat state;
    return stat(a_path.c_str(), &state) == 0;
}

bool COsFile::Exists(const char* a_name)
try {
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szFilename is NULL");
        return false;
    }
    if (!OsHasWildcards(a_name)) {
        return OsPathExists(a_name);
    }
    OsFileInfo info;
    const bool found = FindFirst(a_name, &info) == OS_STS_SUCCESS;
    std::ignore = FindClose(&info); // fails only for a null pointer
    return found;
}
OS_CATCH(false)

EOSSTS OsListFolder(const std::string& a_folder, std::vector<OsFolderEntry>* a_entries)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(OpenFolder(a_folder), closedir);
    if (folder == nullptr) {
        const EOSSTS status = OsStatusFromErrno(errno);
        OS_LOG_DEBUG("opendir failed...<%s>", a_folder.c_str());
        return status;
    }
    errno = 0;
    while (const dirent* entry = readdir(folder.get())) {
        const std::string name = entry->d_name;
        if (name == "." || name == "..") {
            continue;
        }
        const std::string path = a_folder + '/' + name;
        struct stat state = {};
        state.st_mode = DTTOIF(entry->d_type);
        if (entry->d_type == DT_UNKNOWN && lstat(path.c_str(), &state) != 0) {
            errno = 0;
            continue; // the file was deleted after readdir()
        }
        a_entries->push_back(
            {name, path, OsFileTypeFromMode(state.st_mode), S_ISLNK(state.st_mode)});
    }
    if (errno != 0) {
        const EOSSTS status = OsStatusFromErrno(errno);
        OS_LOG_DEBUG("readdir failed...<%s>", a_folder.c_str());
        return status;
    }
    return OS_STS_SUCCESS;
}

bool OsForEachEntry(const std::string& a_folder,
                    const std::function<bool(const OsFolderEntry&)>& a_visit)
{
    std::vector<OsFolderEntry> entries;
    if (OsListFolder(a_folder, &entries) != OS_STS_SUCCESS) {
        return false;
    }
    for (const OsFolderEntry& entry : entries) {
        if (!a_visit(entry)) {
            break;
        }
    }
    return true;
}
