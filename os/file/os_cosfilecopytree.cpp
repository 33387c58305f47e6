// Implements COsFile::CopyDirectory, which copies the content of a folder, or the part of it that
// the caller's callback selects.

#include <filesystem>

#include "os/file/os_treewalk.h"
#include "os/file/package/os_cosfilepackage.h"

namespace fs = std::filesystem;

namespace {

class TreeCopier {
public:
    TreeCopier(const char* a_destination, OsFileCopyDirectoryCallback a_callback, void* a_argument)
        : m_destination(a_destination), m_callback(a_callback), m_argument(a_argument)
    {
    }

    EOSSTS Run(const char* a_source, bool a_recurse);

private:
    EOSSTS EnterFolder(const OsWalkEntry& a_entry);
    void CopyFile(const OsWalkEntry& a_entry);
    bool IsCallbackUsed() const
    {
        return m_callback != nullptr && m_completeFolderLevel == ms_none;
    }
    EOSSTS CallCopyCallback(const OsFileInfo* a_fileInfo, const std::string& a_path) const;
    EOSSTS CallCopyCallbackForFile(const OsFileProperties& a_file) const;
    void CreateFolder(const fs::path& a_folder);
    void StoreFirstError(EOSSTS a_status)
    {
        m_status = m_status == OS_STS_SUCCESS ? a_status : m_status;
    }

    static constexpr unsigned ms_none = UINT32_MAX;
    const fs::path m_destination;
    const OsFileCopyDirectoryCallback m_callback;
    void* const m_argument;
    // The level of the folder that is being copied completely, without calling m_callback.
    unsigned m_completeFolderLevel = ms_none;
    EOSSTS m_status = OS_STS_SUCCESS; // the first error
};

EOSSTS TreeCopier::CallCopyCallback(const OsFileInfo* a_fileInfo, const std::string& a_path) const
{
    if (!IsCallbackUsed()) {
        return OS_STS_SUCCESS;
    }
    OsFileCopyDirectoryInfo question;
    question.info = a_fileInfo;
    question.path = a_path.c_str();
    question.argument = m_argument;
    const EOSSTS answer = m_callback(&question);
    const bool isFolder = a_fileInfo == nullptr;
    if (answer != OS_STS_SUCCESS && answer != OS_STS_CANCELLED &&
        !(isFolder && answer == OS_STS_NOTHING)) {
        OS_LOG_SEVERE("Unexpected callback status: %d", answer);
    }
    return answer;
}

EOSSTS TreeCopier::CallCopyCallbackForFile(const OsFileProperties& a_file) const
{
    OsFileInfo info;
    const EOSSTS status = IsCallbackUsed() ? OsCopyToFileInfo(a_file, &info) : OS_STS_SUCCESS;
    return status == OS_STS_SUCCESS ? CallCopyCallback(&info, a_file.path) : status;
}

void TreeCopier::CreateFolder(const fs::path& a_folder)
{
    const EOSSTS status = OsCreateFolder(a_folder);
    if (status != OS_STS_SUCCESS && status != OS_STS_ALREADYEXISTS) {
        OS_LOG_ERROR("OsFileCreateDirectory failed...<%s>", a_folder.c_str());
        StoreFirstError(status);
    }
}

void TreeCopier::CopyFile(const OsWalkEntry& a_entry)
{
    const fs::path target = m_destination / a_entry.path;
    EOSSTS status = CallCopyCallbackForFile(a_entry.file);
    if (status == OS_STS_CANCELLED) {
        return;
    }
    if (status == OS_STS_SUCCESS) {
        if (m_callback != nullptr && !OsPathExists(target.parent_path())) {
            CreateFolder(target.parent_path());
        }
        status = COsFile::Copy(a_entry.file.path.c_str(), target.c_str());
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsFileCopy failed...<%s> <%s>", a_entry.file.path.c_str(), target.c_str());
        StoreFirstError(status);
    }
}

EOSSTS TreeCopier::EnterFolder(const OsWalkEntry& a_entry)
{
    std::error_code missing;
    if (fs::equivalent(a_entry.file.path, m_destination, missing)) {
        return OS_STS_NOTHING; // copying the destination folder into itself would never end
    }
    const EOSSTS answer = CallCopyCallback(nullptr, a_entry.file.path);
    if (answer == OS_STS_NOTHING) {
        m_completeFolderLevel = a_entry.level;
    } else if (answer != OS_STS_SUCCESS) {
        StoreFirstError(answer == OS_STS_CANCELLED ? OS_STS_SUCCESS : answer);
        return OS_STS_NOTHING;
    }
    if (!IsCallbackUsed()) {
        CreateFolder(m_destination / a_entry.path);
    }
    return OS_STS_SUCCESS;
}

EOSSTS TreeCopier::Run(const char* a_source, bool a_recurse)
{
    if (!IsCallbackUsed()) {
        CreateFolder(m_destination);
    }
    OsFolderWalker walk;
    walk.pattern = std::string(a_source) + "/*";
    walk.recurse = a_recurse;
    walk.visit = [this](const OsWalkEntry& a_entry) {
        switch (a_entry.step) {
        case OsWalkStep::FILE:
            CopyFile(a_entry);
            break;
        case OsWalkStep::ENTER:
            return EnterFolder(a_entry);
        case OsWalkStep::LEAVE:
            m_completeFolderLevel =
                a_entry.level == m_completeFolderLevel ? ms_none : m_completeFolderLevel;
        }
        return OS_STS_SUCCESS;
    };
    const EOSSTS status = walk.Run();
    // A missing source folder is no error.
    StoreFirstError(status == OS_STS_FILENOTFOUND ? OS_STS_SUCCESS : status);
    StoreFirstError(walk.GetFirstReadError());
    return m_status;
}

} // namespace

EOSSTS COsFile::CopyDirectory(const char* a_source, const char* a_destination, bool a_recurse,
                              OsFileCopyDirectoryCallback a_callback, void* a_argument)
try {
    if (a_source == nullptr || a_destination == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    return TreeCopier(a_destination, a_callback, a_argument).Run(a_source, a_recurse);
}
OS_CATCH(OS_STS_FAILED)
