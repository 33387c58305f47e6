// The implementation of OsFolderWalker. Other programs may change the files and folders during a
// walk.

#include "os/file/os_treewalk.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"

// A folder that is being visited.
struct OsFolderWalker::Folder {
    std::string realPath;
    std::string path; // OsWalkEntry::path of everything in this folder begins with this path
    unsigned level = 0;
    const Folder* parent = nullptr; // null for the folder in which the walk starts

    // Returns true if the walk has passed through the folder a_realPath on its way to this folder.
    bool IsInFolder(const std::string& a_realPath) const
    {
        return parent != nullptr &&
               (parent->realPath == a_realPath || parent->IsInFolder(a_realPath));
    }
};

// Finds the path of a folder without symbolic links. Fails if the path contains an untrusted link
// (see OsOpenFile), because another user could get copies of private files with it.
static EOSSTS GetRealPath(const std::string& a_folder, std::string* a_realPath)
{
    const OsFd folder = OsOpenFile(a_folder, O_PATH | O_DIRECTORY);
    if (!folder) {
        return errno == ELOOP || errno == ENOTDIR ? OS_STS_FILENOTFOUND : OsStatusFromErrno(errno);
    }
    std::error_code error;
    *a_realPath = std::filesystem::read_symlink(OsGetPathOfFd(folder.Get()), error);
    return error ? OS_STS_FAILED : OS_STS_SUCCESS;
}

// Stores the first error for GetFirstReadError. Ignores files that were deleted during the walk.
void OsFolderWalker::StoreFirstReadError(EOSSTS a_error, const std::string& a_path)
{
    if (a_error != OS_STS_SUCCESS && a_error != OS_STS_FILENOTFOUND) {
        OS_LOG_ERROR("this can't be read, and is left out...%d <%s>", a_error, a_path.c_str());
        m_firstReadError = m_firstReadError == OS_STS_SUCCESS ? a_error : m_firstReadError;
    }
}

EOSSTS OsFolderWalker::Run()
{
    const auto [folder, name] = OsSplitPath(pattern);
    Folder first;
    const EOSSTS status = GetRealPath(folder, &first.realPath);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    return OsHasWildcards(name) ? VisitFolderContent(first, name) : VisitEntry(first, name);
}

EOSSTS OsFolderWalker::VisitFolderContent(const Folder& a_folder, const std::string& a_pattern)
{
    const auto matches = [&a_pattern](const std::string& a_name) {
        return COsString::StrWildCmp(a_pattern.c_str(), a_name.c_str()) == 0;
    };
    std::vector<OsFolderEntry> entries;
    StoreFirstReadError(OsListFolder(a_folder.realPath, &entries), a_folder.realPath);
    bool hasMatch = matches("."); // so that "*" also succeeds in an empty folder
    for (const OsFolderEntry& entry : entries) {
        if (!matches(entry.name)) {
            continue;
        }
        hasMatch = true;
        const EOSSTS status = VisitEntry(a_folder, entry.name);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    return hasMatch ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND;
}

EOSSTS OsFolderWalker::VisitEntry(const Folder& a_folder, const std::string& a_name)
{
    OsFileProperties file;
    file.name = a_name;
    const bool isRoot = a_folder.realPath == "/";
    const std::string path = (isRoot ? "" : a_folder.realPath) + '/' + a_name;
    const EOSSTS found = OsGetFileProperties(path, &file);
    if (found != OS_STS_SUCCESS) {
        StoreFirstReadError(found, path);
        return OS_STS_SUCCESS;
    }
    const EOSSTS status = Visit(a_folder, file);
    return status == OS_STS_NOTHING ? OS_STS_SUCCESS : status;
}

EOSSTS OsFolderWalker::Visit(const Folder& a_folder, const OsFileProperties& a_file)
{
    const std::string path = a_folder.path + a_file.name;
    if (a_file.type == OS_FILETYPE_FILE) {
        return visit({OsWalkStep::FILE, a_file, path, a_folder.level});
    }
    if (a_file.type != OS_FILETYPE_FOLDER || !recurse) {
        return OS_STS_SUCCESS;
    }
    if (a_folder.level + 1 >= maxDepth) {
        OS_LOG_ERROR("Directory depth overflow...<%s> %u", pattern.c_str(), maxDepth);
        return OS_STS_FAILED;
    }
    EOSSTS status = visit({OsWalkStep::ENTER, a_file, path, a_folder.level});
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    Folder folder = {"", path + '/', a_folder.level + 1, &a_folder};
    const EOSSTS found = GetRealPath(a_file.path, &folder.realPath);
    if (folder.IsInFolder(folder.realPath)) {
        OS_LOG_DEBUG("a link leads back...<%s>", a_file.path.c_str());
    } else if (found == OS_STS_SUCCESS) {
        status = VisitFolderContent(folder, "*");
    } else {
        StoreFirstReadError(found, a_file.path);
    }
    return status == OS_STS_SUCCESS ? visit({OsWalkStep::LEAVE, a_file, path, a_folder.level})
                                    : status;
}
