// Walks through folder trees that others change at the same time.

#include "os/file/os_treewalk.h"

#include <memory>

struct OsWalk::Folder {
    std::string pattern;
    std::string path; // of its entries, up to their names
    unsigned level = 0;
    const Folder* above = nullptr;
    std::string realPath = {};

    bool IsBelow(const std::string& a_realPath) const
    {
        return above != nullptr && (above->realPath == a_realPath || above->IsBelow(a_realPath));
    }
};

EOSSTS OsWalk::Run() const { return List({pattern, ""}); }

EOSSTS OsWalk::List(Folder a_folder) const
{
    const auto info = std::make_unique<OsFileInfo>(); // too large for the stack of a deep tree
    EOSSTS found = COsFile::FindFirst(a_folder.pattern.c_str(), info.get());
    if (found != OS_STS_SUCCESS) {
        return a_folder.level == 0 ? found : OS_STS_SUCCESS;
    }
    a_folder.realPath = info->fullPath;
    a_folder.realPath.resize(a_folder.realPath.rfind('/'));
    EOSSTS status = OS_STS_SUCCESS;
    if (a_folder.IsBelow(a_folder.realPath)) {
        OS_LOG_DEBUG("a link leads back...<%s>", a_folder.pattern.c_str());
        found = OS_STS_FILENOTFOUND;
    }
    while (found == OS_STS_SUCCESS && status == OS_STS_SUCCESS) {
        const std::string_view name = info->name;
        if (name != "." && name != "..") {
            status = Visit(a_folder, *info);
            status = status == OS_STS_NOTHING ? OS_STS_SUCCESS : status;
        }
        found = COsFile::FindNext(info.get());
    }
    COsFile::FindClose(info.get());
    return status;
}

EOSSTS OsWalk::Visit(const Folder& a_folder, const OsFileInfo& a_info) const
{
    const std::string path = a_folder.path + a_info.name;
    if (a_info.type == OS_FILETYPE_FILE) {
        return visit({OsWalkStep::FILE, a_info, path, a_folder.level});
    }
    if (a_info.type != OS_FILETYPE_FOLDER || !recurse) {
        return OS_STS_SUCCESS;
    }
    if (a_folder.level + 1 >= levels) {
        OS_LOG_ERROR("Directory depth overflow...<%s> %u", pattern.c_str(), levels);
        return OS_STS_FAILED;
    }
    EOSSTS status = visit({OsWalkStep::ENTER, a_info, path, a_folder.level});
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    status = List({a_info.fullPath + std::string("/*"), path + '/', a_folder.level + 1, &a_folder});
    return status == OS_STS_SUCCESS ? visit({OsWalkStep::LEAVE, a_info, path, a_folder.level})
                                    : status;
}
