// Functions that replace complete files. Other programs read either the old or the new content, but
// never a part of the new content.

#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <unistd.h>

#include "os/base/os_openfile.h"
#include "os/file/os_cosfileimpl.h"
#include "os/file/os_cosfilesuccessor.h"

// Writes a_content, and fills the file with zeros up to a_size bytes.
static EOSSTS Write(const OsFileReplacer& a_file, std::string_view a_content, size_t a_size)
{
    if (OsWriteAll(a_file.GetFd(), a_content.data(), a_content.size()) &&
        (a_size <= a_content.size() ||
         ftruncate(a_file.GetFd(), static_cast<off_t>(a_size)) == 0)) {
        return OS_STS_SUCCESS;
    }
    const EOSSTS reason = OsStatusFromErrno(errno);
    OS_LOG_ERROR("Write failed...<%s>", a_file.GetTargetPath().c_str());
    return reason;
}

EOSSTS OsWriteFileAtomically(const std::string& a_path, std::string_view a_content,
                             bool a_overwrite)
{
    if (!a_overwrite && OsPathExists(a_path)) {
        return OS_STS_ALREADYEXISTS;
    }
    OsFileReplacer file;
    EOSSTS status = file.CreateTemporary(a_path, OS_FILETYPE_FILE);
    status = status == OS_STS_SUCCESS ? Write(file, a_content, 0) : status;
    return status == OS_STS_SUCCESS ? file.Commit(a_overwrite) : status;
}

// To save time, doesn't search for abandoned temporary files if the previous call replaced the same
// file.
EOSSTS OsWriteFileAtomicallyUnsynced(const std::string& a_path, std::string_view a_content,
                                     size_t a_paddedSize)
{
    static std::atomic<size_t> s_lastWritten{0};
    const size_t path = std::hash<std::string>()(a_path);
    const bool isAgain = s_lastWritten.exchange(0) == path && a_path.starts_with('/');
    OsFileReplacer file;
    EOSSTS status = file.CreateTemporary(a_path, OS_FILETYPE_FILE, isAgain);
    status = status == OS_STS_SUCCESS ? Write(file, a_content, a_paddedSize) : status;
    status = status == OS_STS_SUCCESS ? file.Commit(true, false) : status;
    if (status == OS_STS_SUCCESS) {
        s_lastWritten = path;
    }
    return status;
}

EOSSTS COsFile::ReplaceFile(const char* a_name, const void* a_data, size_t a_length)
try {
    if (a_name == nullptr || (a_data == nullptr && a_length > 0)) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    return OsWriteFileAtomically(a_name, {static_cast<const char*>(a_data), a_length});
}
OS_CATCH(OS_STS_FAILED)

EOSSTS OsCopyFileAtomically(const std::string& a_source, const std::string& a_destination)
{
    const OsFd source = OsOpenFile(a_source, O_RDONLY);
    if (!source) {
        return OsStatusFromErrno(errno);
    }
    OsFileReplacer file;
    if (OsIsClosedSharedFile(a_source, source)) {
        file.SetPermissions(0600);
    }
    const EOSSTS status = file.CreateTemporary(a_destination, OS_FILETYPE_FILE);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    return OsCopyFileContent(source.Get(), file.GetFd()) ? file.Commit() : OS_STS_FAILED;
}
