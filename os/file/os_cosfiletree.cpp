// Functions that create folders, delete files and folders, and set their permissions.

#include "os/base/os_fileactions.h"
#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"

// Returns the type of a file or folder. For a symbolic link, returns the type of its target, or
// OS_FILETYPE_FILE if the target doesn't exist.
static EOSFILETYPE GetFileType(const std::string& a_path)
{
    struct stat state;
    const bool exists = stat(a_path.c_str(), &state) == 0 || lstat(a_path.c_str(), &state) == 0;
    return exists ? OsFileTypeFromMode(state.st_mode) : OS_FILETYPE_UNDEFINED;
}

// If the environment variable TAV_TRACE_COSFILE_CREATE contains the path of a file, appends a line
// to this file. The line reports that COsFile::Create was called for an existing folder.
static void TraceCreateOfExistingFolder(const char* a_folder)
{
    static const std::string s_trace = [] {
        const char* name = std::getenv("TAV_TRACE_COSFILE_CREATE");
        return std::string(OsStrOrDefault(name));
    }();
    if (s_trace.empty()) {
        return;
    }
    COsFileImpl file;
    if (file.Open(s_trace.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE,
                  OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        return;
    }
    // Each line of the trace file has two columns for the caller of COsFile::Create, each with 15
    // characters and a space. On Linux, these columns are empty.
    const std::string noCaller(32, ' ');
    const std::string line = "exists: " + noCaller + a_folder + "\r\n";
    if (file.SetFilePointer(OS_FILEPOINTER_END, 0) == OS_STS_SUCCESS) {
        std::ignore = file.Write(line.data(), line.size(), nullptr); // errors don't matter
    }
}

// Creates a single folder. All users can access it, regardless of the umask of the process, because
// users and services share these folders. Succeeds if the folder already exists.
static EOSSTS CreateSingleFolder(const std::string& a_path)
{
    const int error = OsCreateFolderWithMode(a_path) ? 0 : errno;
    struct stat state = {};
    if (error == 0 || (stat(a_path.c_str(), &state) == 0 && S_ISDIR(state.st_mode))) {
        return OS_STS_SUCCESS;
    }
    return error == EEXIST ? OS_STS_FAILED : OsStatusFromErrno(error);
}

EOSSTS OsCreateFolder(const std::string& a_path)
{
    OS_LOG_DEBUG("Creating directory...<%s>", a_path.c_str());
    size_t end = a_path.find_first_not_of("./");
    if (end == std::string::npos) {
        return OS_STS_ALREADYEXISTS;
    }
    EOSSTS status = OS_STS_SUCCESS;
    while (status == OS_STS_SUCCESS && end != std::string::npos) {
        end = a_path.find('/', end + 1);
        status = CreateSingleFolder(a_path.substr(0, end));
    }
    return status;
}

EOSSTS COsFile::Create(const char* a_folder, void*)
try {
    if (a_folder == nullptr) {
        OS_LOG_ERROR("a_szDirectory is NULL...");
        return OS_STS_FAILED;
    }
    if (OsHasUntrustedSymlink(a_folder)) {
        return OS_STS_ACCESSDENIED;
    }
    if (OsPathExists(a_folder)) {
        TraceCreateOfExistingFolder(a_folder);
        return OS_STS_ALREADYEXISTS;
    }
    std::string path = a_folder;
    path.resize(static_cast<size_t>(PathNormalize(path.data(), '/') - path.data()));
    return OsCreateFolder(path);
}
OS_CATCH(OS_STS_FAILED)

// Deletes a file, an empty folder, or, if a_recurse is true, a folder with its content. For a
// symbolic link, deletes the link but not its target.
static EOSSTS DeleteFileOrFolder(const std::string& a_path, EOSFILETYPE a_type, bool a_recurse)
{
    OS_LOG_DEBUG("Delete: <%s> %d %d", a_path.c_str(), a_type, a_recurse);
    const bool isFolder = a_type == OS_FILETYPE_FOLDER;
    if ((!isFolder && a_type != OS_FILETYPE_FILE) || GetFileType(a_path) != a_type) {
        return OS_STS_FAILED;
    }
    if (!(isFolder && a_recurse ? OsRemoveAll(a_path) : OsRemove(a_path))) {
        OS_LOG_DEBUG("%s failed...%s", isFolder ? "RemoveDirectory" : "DeleteFile", a_path.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Delete(const char* a_name, EOSFILETYPE a_type, EOSBOOL a_recurse, bool a_pattern)
try {
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szFilename is null...");
        return OS_STS_BADARGUMENT;
    }
    const std::string name = a_name;
    const bool recurse = a_recurse != OS_BOOL_FALSE;
    if (a_pattern) {
        const auto [folder, pattern] = OsSplitPath(name);
        std::vector<OsFolderEntry> entries;
        std::ignore = OsListFolder(folder, &entries); // a missing folder contains no match
        for (const OsFolderEntry& entry : entries) {
            if (COsString::StrWildCmp(pattern.c_str(), entry.name.c_str()) == 0) {
                // After an error, continue with the next file.
                std::ignore = DeleteFileOrFolder(entry.path, a_type, recurse);
            }
        }
        return OS_STS_SUCCESS;
    }
    if (name.find('*') != std::string::npos) {
        OS_LOG_DEBUG("we don't support deleting with wildcards...");
        return OS_STS_BADARGUMENT;
    }
    return DeleteFileOrFolder(name, a_type, recurse);
}
OS_CATCH(OS_STS_FAILED)

void OsCreateFolderIfMissing(const std::string& a_folder)
{
    std::ignore = COsFile::Create(a_folder.c_str());
}

void OsDeleteFile(const std::string& a_file)
{
    std::ignore = COsFile::Delete(a_file.c_str(), OS_FILETYPE_FILE);
}

void OsDeleteFiles(const std::string& a_pattern)
{
    std::ignore = COsFile::Delete(a_pattern.c_str(), OS_FILETYPE_FILE, OS_BOOL_FALSE, true);
}

void OsDeleteFolder(const std::string& a_folder)
{
    std::ignore = COsFile::Delete(a_folder.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE);
}

EOSSTS OsSetFileAccess(const std::string& a_path, EOSFILEACCESS a_access, bool a_recurse)
{
    const bool isFolder = GetFileType(a_path) == OS_FILETYPE_FOLDER;
    if (a_recurse && isFolder) {
        OsForEachEntry(a_path, [a_access](const OsFolderEntry& a_entry) {
            if (!a_entry.isLink) {
                // After an error, continue with the next file.
                std::ignore = OsSetFileAccess(a_entry.path, a_access, true);
            }
            return true;
        });
    }
    // A folder also needs the execute permission, otherwise the files in it can't be opened.
    const mode_t readOnly = isFolder ? 0555 : 0444;
    const mode_t mode = a_access == OS_FILEACCESS_READ ? readOnly : 0770;
    return OsSetPermissions(a_path, mode) ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsFile::SetFileAccess(const char* a_path, EOSFILEACCESS a_access, bool a_recurse, int)
try {
    if (a_path == nullptr) {
        OS_LOG_ERROR("a_szFilename is null...");
        return OS_STS_BADARGUMENT;
    }
    std::string path = a_path;
    path.resize(path.find_last_not_of("/\\") + 1); // npos + 1 is 0
    if (GetFileType(path) == OS_FILETYPE_UNDEFINED) {
        OS_LOG_ERROR("Can't find file to set its access: %s", a_path);
        return OS_STS_FILENOTFOUND;
    }
    if (a_access != OS_FILEACCESS_READ && a_access != OS_FILEACCESS_READWRITE) {
        OS_LOG_DEBUG("Invalid file access for SetFileAccess: %d", a_access);
        return OS_STS_BADARGUMENT;
    }
    return OsSetFileAccess(path, a_access, a_recurse);
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::SetAccess(const char* a_path, EOSFILEACCESS a_access)
{
    return COsCfg::SetAccess(a_path, a_access);
}
