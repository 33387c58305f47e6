// Replacing the content of a file that people keep: at every moment there is the whole old
// content or the whole new one, also after a crash or on a full disk.

#include "os/file/os_cosfileimpl.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Where a link leads, so that the link stays and its target is replaced.
static std::string FollowLinks(const char* a_name)
{
    char resolved[PATH_MAX];
    return realpath(a_name, resolved) == nullptr ? a_name : resolved;
}

static OsFd CreateBeside(const std::string& a_target, mode_t a_mode, std::string* a_name)
{
    static std::atomic<unsigned> s_count{0};
    OsFd file;
    do {
        *a_name = a_target + '.' + std::to_string(getpid()) + '.' + std::to_string(++s_count);
        file = OsFd(open(a_name->c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, a_mode));
    } while (!file && errno == EEXIST);
    return file;
}

// Only the administrator can give a file away; the permissions hold in any case.
static bool KeepOwnerAndMode(const struct stat& a_old, int a_fd)
{
    [[maybe_unused]] const int refused = fchown(a_fd, a_old.st_uid, a_old.st_gid);
    return fchmod(a_fd, a_old.st_mode & 07777) == 0;
}

static void FlushFolder(const std::string& a_file)
{
    const std::string folder = OsSplitPath(a_file).first;
    const OsFd descriptor(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    fsync(descriptor.Get());
}

EOSSTS COsFile::ReplaceFile(const char* a_name, const void* a_data, size_t a_length)
{
    if (a_name == nullptr || (a_data == nullptr && a_length > 0)) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    const std::string target = FollowLinks(a_name);
    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    std::string temporary;
    // Until it has its owner and permissions, a successor is open to us alone.
    OsFd file = CreateBeside(target, exists ? 0600 : 0666, &temporary);
    if (!file) {
        OS_LOG_ERROR("Open failed...<%s>", temporary.c_str());
        return OsStatusFromErrno(errno);
    }
    if (!exists) {
        OsShareFile(target, file.Get());
    }
    const bool isReplaced = (!exists || KeepOwnerAndMode(old, file.Get())) &&
                            OsWriteAll(file.Get(), a_data, a_length) && fsync(file.Get()) == 0 &&
                            OsCloseFile(file) && rename(temporary.c_str(), target.c_str()) == 0;
    if (!isReplaced) {
        const EOSSTS status = OsStatusFromErrno(errno);
        OS_LOG_ERROR("Write failed...%d <%s>", errno, a_name);
        unlink(temporary.c_str());
        return status;
    }
    FlushFolder(target);
    return OS_STS_SUCCESS;
}
