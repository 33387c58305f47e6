// Listing folders: the record that FindFirst and FindNext fill, and the plain walk.

#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <memory>
#include <sys/stat.h>
#include <vector>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"

EOSFILETYPE OsFileTypeFromMode(mode_t a_mode)
{
    if (S_ISDIR(a_mode)) {
        return OS_FILETYPE_FOLDER;
    }
    const bool isOther = S_ISBLK(a_mode) || S_ISFIFO(a_mode) || S_ISSOCK(a_mode);
    return isOther ? OS_FILETYPE_OTHER : OS_FILETYPE_FILE;
}

static bool IsPattern(const char* a_name) { return std::strpbrk(a_name, "*?") != nullptr; }

// Fills the record for the file at a_path; false when there is none, or no room for its path. The
// name is the one that led there: a link to a folder has another.
static bool Fill(OsFileInfo* a_info, const std::string& a_path, const char* a_name)
{
    struct stat state;
    if (a_path.size() >= sizeof(a_info->fullPath) || stat(a_path.c_str(), &state) != 0) {
        OS_LOG_DEBUG("stat failed...<%s>", a_path.c_str());
        return false;
    }
    OS_LOG_DEBUG("Found...<%s>", a_path.c_str());
    std::strcpy(a_info->fullPath, a_path.c_str());
    OsStrCut(a_info->name, sizeof(a_info->name), a_name);
    std::strcpy(a_info->lowerName, OsStrLower(a_info->name).c_str());
    a_info->size = static_cast<uint32_t>(state.st_size);
    a_info->type = OsFileTypeFromMode(state.st_mode);
    a_info->access = (state.st_mode & 0222) != 0 ? OS_FILEACCESS_READWRITE : OS_FILEACCESS_READ;
    const int64_t accessed = state.st_atime;
    const int64_t modified = state.st_mtime;
    COsTime::ConvertTimetToSystem(&accessed, &a_info->accessed);
    COsTime::ConvertTimetToSystem(&modified, &a_info->modified);
    return true;
}

static void CloseListing(OsFileInfo* a_info)
{
    if (a_info->folder != nullptr) {
        closedir(static_cast<DIR*>(a_info->folder));
        a_info->folder = nullptr;
    }
}

// Goes on to the next entry that matches. One that vanished meanwhile, or a link to nothing, is
// passed over.
static EOSSTS NextMatch(OsFileInfo* a_info, const std::string& a_folder)
{
    while (const dirent* entry = readdir(static_cast<DIR*>(a_info->folder))) {
        if (COsString::StrWildCmp(a_info->pattern, entry->d_name) == 0 &&
            Fill(a_info, a_folder + '/' + entry->d_name, entry->d_name)) {
            return OS_STS_SUCCESS;
        }
    }
    OS_LOG_DEBUG("readdir failed...<%s>", a_folder.c_str());
    CloseListing(a_info);
    return OS_STS_FILENOTFOUND;
}

static EOSSTS FindPattern(const std::string& a_name, OsFileInfo* a_info)
{
    const auto [folder, pattern] = OsSplitPath(a_name);
    if (pattern.size() >= sizeof(a_info->pattern) ||
        COsFile::PathAbsolute(a_info->fullPath, sizeof(a_info->fullPath), folder.c_str()) !=
            OS_STS_SUCCESS) {
        OS_LOG_DEBUG("OsFilePathAbsolute failed...<%s>", folder.c_str());
        return OS_STS_FILENOTFOUND;
    }
    std::strcpy(a_info->pattern, pattern.c_str());
    OS_LOG_DEBUG("FindFirst...<%s> <%s>", a_info->fullPath, a_info->pattern);
    a_info->folder = opendir(a_info->fullPath);
    if (a_info->folder == nullptr) {
        OS_LOG_DEBUG("opendir failed...<%s>", a_info->fullPath);
        return OS_STS_FILENOTFOUND;
    }
    const bool isRoot = std::strcmp(a_info->fullPath, "/") == 0;
    return NextMatch(a_info, isRoot ? "" : a_info->fullPath);
}

EOSSTS COsFile::FindFirst(const char* a_name, OsFileInfo* a_info)
{
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szFilename is null...");
        return OS_STS_BADARGUMENT;
    }
    const std::string name = a_name; // may lie in the record
    if (FindClose(a_info) != OS_STS_SUCCESS) {
        return OS_STS_BADARGUMENT;
    }
    OS_LOG_DEBUG("FindFirst...<%s>", name.c_str());
    if (IsPattern(name.c_str())) {
        return FindPattern(name, a_info);
    }
    char path[g_osPathSize] = {};
    if (PathAbsolute(path, sizeof(path), name.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("OsFilePathAbsolute failed...<%s>", name.c_str());
        return OS_STS_FILENOTFOUND;
    }
    const char* const last = name.c_str() + name.rfind('/') + 1; // npos + 1 is 0
    return Fill(a_info, path, last) ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND;
}

EOSSTS COsFile::FindNext(OsFileInfo* a_info)
{
    if (a_info == nullptr) {
        OS_LOG_ERROR("a_posfileinfo is NULL...");
        return OS_STS_BADARGUMENT;
    }
    if (a_info->folder == nullptr) {
        return OS_STS_FILENOTFOUND;
    }
    const std::string previous = a_info->fullPath;
    return NextMatch(a_info, previous.substr(0, previous.rfind('/')));
}

EOSSTS COsFile::FindClose(OsFileInfo* a_info)
{
    if (a_info == nullptr) {
        OS_LOG_ERROR("a_posfileinfo is NULL...");
        return OS_STS_BADARGUMENT;
    }
    CloseListing(a_info);
    *a_info = {};
    return OS_STS_SUCCESS;
}

bool COsFile::Exists(const char* a_name)
{
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szFilename is NULL");
        return false;
    }
    if (!IsPattern(a_name)) {
        struct stat state;
        return stat(a_name, &state) == 0;
    }
    OsFileInfo info;
    const bool found = FindFirst(a_name, &info) == OS_STS_SUCCESS;
    FindClose(&info);
    return found;
}

static bool ReadFolder(const std::string& a_folder, std::vector<OsFolderEntry>* a_entries)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(a_folder.c_str()), closedir);
    if (folder == nullptr) {
        OS_LOG_DEBUG("opendir failed...<%s>", a_folder.c_str());
        return false;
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
            continue; // it vanished meanwhile
        }
        a_entries->push_back(
            {name, path, OsFileTypeFromMode(state.st_mode), S_ISLNK(state.st_mode)});
    }
    if (errno != 0) {
        OS_LOG_DEBUG("readdir failed...<%s>", a_folder.c_str());
        return false;
    }
    return true;
}

bool OsForEachEntry(const std::string& a_folder,
                    const std::function<bool(const OsFolderEntry&)>& a_visit)
{
    std::vector<OsFolderEntry> entries;
    if (!ReadFolder(a_folder, &entries)) {
        return false;
    }
    for (const OsFolderEntry& entry : entries) {
        if (!a_visit(entry)) {
            break;
        }
    }
    return true;
}
