// The implementation of OsWalk. Other programs may change the files and folders during a walk.

#include "os/file/os_treewalk.h"

#include "os/base/text/os_cosstring.h"

// A folder that is being visited.
struct OsWalk::Folder {
    std::string realPath;
    std::string path; // OsWalkEntry::path of everything in this folder begins with this path
    unsigned level = 0;
    const Folder* above = nullptr; // the parent folder

    // Returns true if a_realPath is one of the parent folders.
    bool IsBelow(const std::string& a_realPath) const
    {
        return above != nullptr && (above->realPath == a_realPath || above->IsBelow(a_realPath));
    }
};

// Stores the first error for GetMissing. Ignores files that were deleted during the walk.
void OsWalk::Miss(EOSSTS a_reason, const std::string& a_path)
{
    if (a_reason != OS_STS_SUCCESS && a_reason != OS_STS_FILENOTFOUND) {
        OS_LOG_ERROR("this can't be read, and is left out...%d <%s>", a_reason, a_path.c_str());
        m_missing = m_missing == OS_STS_SUCCESS ? a_reason : m_missing;
    }
}

EOSSTS OsWalk::Run()
{
    const auto [folder, name] = OsSplitPath(pattern);
    Folder first;
    const EOSSTS status = OsAbsolutePath(folder, &first.realPath);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    return OsIsPattern(name) ? List(first, name) : VisitName(first, name);
}

EOSSTS OsWalk::List(const Folder& a_folder, const std::string& a_pattern)
{
    const auto matches = [&a_pattern](const std::string& a_name) {
        return COsString::StrWildCmp(a_pattern.c_str(), a_name.c_str()) == 0;
    };
    std::vector<OsFolderEntry> entries;
    Miss(OsListFolder(a_folder.realPath, &entries), a_folder.realPath);
    bool hasMatch = matches("."); // so that "*" also succeeds in an empty folder
    for (const OsFolderEntry& entry : entries) {
        if (!matches(entry.name)) {
            continue;
        }
        hasMatch = true;
        const EOSSTS status = VisitName(a_folder, entry.name);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    return hasMatch ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND;
}

EOSSTS OsWalk::VisitName(const Folder& a_folder, const std::string& a_name)
{
    OsFoundFile file;
    file.name = a_name;
    const bool isRoot = a_folder.realPath == "/";
    const std::string path = (isRoot ? "" : a_folder.realPath) + '/' + a_name;
    const EOSSTS found = OsLookAt(path, &file);
    if (found != OS_STS_SUCCESS) {
        Miss(found, path);
        return OS_STS_SUCCESS;
    }
    const EOSSTS status = Visit(a_folder, file);
    return status == OS_STS_NOTHING ? OS_STS_SUCCESS : status;
}

EOSSTS OsWalk::Visit(const Folder& a_folder, const OsFoundFile& a_file)
{
    const std::string path = a_folder.path + a_file.name;
    if (a_file.type == OS_FILETYPE_FILE) {
        return visit({OsWalkStep::FILE, a_file, path, a_folder.level});
    }
    if (a_file.type != OS_FILETYPE_FOLDER || !recurse) {
        return OS_STS_SUCCESS;
    }
    if (a_folder.level + 1 >= levels) {
        OS_LOG_ERROR("Directory depth overflow...<%s> %u", pattern.c_str(), levels);
        return OS_STS_FAILED;
    }
    EOSSTS status = visit({OsWalkStep::ENTER, a_file, path, a_folder.level});
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    Folder folder = {"", path + '/', a_folder.level + 1, &a_folder};
    const EOSSTS found = OsAbsolutePath(a_file.path, &folder.realPath);
    if (folder.IsBelow(folder.realPath)) {
        OS_LOG_DEBUG("a link leads back...<%s>", a_file.path.c_str());
    } else if (found == OS_STS_SUCCESS) {
        status = List(folder, "*");
    } else {
        Miss(found, a_file.path);
    }
    return status == OS_STS_SUCCESS ? visit({OsWalkStep::LEAVE, a_file, path, a_folder.level})
                                    : status;
}
