// Replacing the content of a file that people keep.

#include <cerrno>
#include <fcntl.h>

#include "os/file/os_cosfileimpl.h"
#include "os/file/os_cosfilesuccessor.h"

static EOSSTS Replace(const std::string& a_path, std::string_view a_content, bool a_mayReplace,
                      bool a_isFlushed)
{
    OsSuccessor file;
    const EOSSTS status = file.Begin(a_path, OS_FILETYPE_FILE);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (!OsWriteAll(file.GetFd(), a_content.data(), a_content.size())) {
        const EOSSTS reason = OsStatusFromErrno(errno);
        OS_LOG_ERROR("Write failed...<%s>", a_path.c_str());
        return reason;
    }
    return file.TakePlace(a_mayReplace, a_isFlushed);
}

EOSSTS OsReplaceFile(const std::string& a_path, std::string_view a_content, bool a_mayReplace)
{
    return !a_mayReplace && OsIsThere(a_path) ? OS_STS_ALREADYEXISTS
                                              : Replace(a_path, a_content, a_mayReplace, true);
}

EOSSTS OsPublishFile(const std::string& a_path, std::string_view a_content)
{
    return Replace(a_path, a_content, true, false);
}

EOSSTS COsFile::ReplaceFile(const char* a_name, const void* a_data, size_t a_length)
try {
    if (a_name == nullptr || (a_data == nullptr && a_length > 0)) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    return OsReplaceFile(a_name, {static_cast<const char*>(a_data), a_length});
}
OS_CATCH(OS_STS_FAILED)

EOSSTS OsReplaceWithCopy(const std::string& a_source, const std::string& a_destination)
{
    const OsFd source(open(a_source.c_str(), O_RDONLY | O_CLOEXEC));
    if (!source) {
        return OsStatusFromErrno(errno);
    }
    OsSuccessor file;
    const EOSSTS status = file.Begin(a_destination, OS_FILETYPE_FILE);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    return OsCopyContent(source.Get(), file.GetFd()) ? file.TakePlace() : OS_STS_FAILED;
}
