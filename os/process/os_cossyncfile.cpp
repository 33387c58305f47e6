// Creates, maps and deletes the files in which processes share events and mutexes.

#include "os/process/os_cossyncfile.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

#include "os/base/os_costime.h"
#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"

namespace {

OsFd OpenExisting(const std::string& a_path) { return OsOpenFile(a_path, O_RDWR); }

OsFd OpenPrivate(const std::string& a_path)
{
    OsFd file = OpenExisting(a_path);
    if (file && !OsIsProtectedFile(a_path, file)) {
        file.Reset();
        errno = EACCES;
    }
    return file;
}

// Creates a file with these permissions, regardless of the umask of this process.
OsFd OpenNew(const std::string& a_path, int a_flags = O_EXCL, mode_t a_mode = 0666)
{
    OsFd file = OsOpenFile(a_path, O_RDWR | O_CREAT | a_flags, a_mode);
    if (file) {
        OsSetModeIfEmpty(file.Get(), a_mode);
    }
    return file;
}

OsFd OpenLockFile(const std::string& a_path)
{
    OsFd file = OpenExisting(a_path);
    // Don't use O_EXCL, because another process may create the lock file first.
    return file ? std::move(file) : OpenNew(a_path, 0);
}

} // namespace

std::string OsGetPrivateSyncFolder(const std::string& a_sharedFolder)
{
    OsCreateFolderIfMissing(a_sharedFolder);
    // Without the shared folder, the driver can't save anything. So let the caller fail there.
    if (access(a_sharedFolder.c_str(), W_OK) != 0 ||
        OsIsProtectedFile(a_sharedFolder, OsOpenFile(a_sharedFolder, O_PATH | O_DIRECTORY))) {
        return a_sharedFolder;
    }
    // All users can create folders here, but not replace those of others.
    for (const std::string parent : {"/dev/shm", "/tmp"}) {
        const std::string folder = parent + "/scancore." + std::to_string(geteuid());
        struct stat state = {};
        OsCreateFolderWithMode(folder, 0700);
        if (lstat(folder.c_str(), &state) == 0 && S_ISDIR(state.st_mode) &&
            state.st_uid == geteuid()) {
            return folder;
        }
    }
    return a_sharedFolder;
}

bool OsSyncFolderLock::Open(const std::string& a_path)
{
    const OsBlockForkScope alone;
    m_file = OpenLockFile(a_path);
    if (m_file) {
        m_lockForkGuard.emplace(m_file.Get());
    }
    return static_cast<bool>(m_file);
}

// Unlocks the file here, because closing it isn't enough. m_lockForkGuard is destroyed before
// m_file is closed. A child process that is forked in between inherits the open file, and would
// keep it locked.
OsSyncFolderLock::~OsSyncFolderLock()
{
    if (m_isHeld) {
        flock(m_file.Get(), LOCK_UN);
    }
}

OsSyncFolderLock::OsSyncFolderLock(const std::string& a_folder)
{
    const std::string path = a_folder + "/ossync.lock";
    if (!Open(path) && errno == ENOENT) {
        OsCreateFolderIfMissing(a_folder);
        std::ignore = Open(path);
    }
    if (!m_file) {
        OS_LOG_ERROR("sync>>> fopen failed...<%s>", path.c_str());
        return;
    }
    constexpr int limit = 10'000; // in milliseconds; the owner of the lock may be suspended
    for (int waited = 0; flock(m_file.Get(), LOCK_EX | LOCK_NB) != 0; ++waited) {
        if (waited == limit) {
            OS_LOG_ERROR("sync>>> Lock failed...<%s>", path.c_str());
            return;
        }
        COsTime::Sleep(1);
    }
    m_isHeld = true;
}

OsFd OsSyncFile::OpenAllowed(const std::string& a_path) const
{
    return m_isPrivate ? OpenPrivate(a_path) : OpenExisting(a_path);
}

EOSSTS OsSyncFile::Map(int a_fd)
{
    struct stat state;
    if (fstat(a_fd, &state) != 0 || state.st_size < static_cast<off_t>(sizeof(OsSyncGroup))) {
        return OS_STS_FAILED;
    }
    void* memory = mmap(nullptr, sizeof(OsSyncGroup), PROT_READ | PROT_WRITE, MAP_SHARED, a_fd, 0);
    if (memory == MAP_FAILED) {
        OS_LOG_ERROR("sync>>> mmap failed...<%s>", m_path.c_str());
        return OS_STS_FAILED;
    }
    m_group = static_cast<OsSyncGroup*>(memory);
    m_device = state.st_dev;
    m_inode = state.st_ino;
    return OS_STS_SUCCESS;
}

void OsSyncFile::Close()
{
    if (m_group != nullptr) {
        munmap(m_group, sizeof(OsSyncGroup));
        m_group = nullptr;
    }
}

EOSSTS OsSyncFile::CheckMemoryLayout() const
{
    if (!m_group->HasExpectedLayout()) {
        OS_LOG_ERROR("sync>>> made by a program of another word size...<%s>", m_path.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsSyncFile::Create(const std::string& a_path, EOSSYNCSTRUCT a_structure,
                          bool a_replacesExisting)
{
    m_path = a_path;
    const OsFd existing = a_replacesExisting ? OsFd() : OpenAllowed(a_path);
    if (existing && Map(existing.Get()) == OS_STS_SUCCESS && m_group->IsUsedByRunningProcess()) {
        return CheckMemoryLayout();
    }
    // Don't reuse the file if all processes that have used it have ended. The mutex in the file may
    // still be locked, for example if the computer was switched off while a process held the mutex.
    Close();
    OsUnlink(a_path);

    OS_LOG_DEBUG("sync>>> creating %s", a_path.c_str());
    const OsFd file = OpenNew(a_path, O_EXCL, m_isPrivate ? 0600 : 0666);
    if (!file) {
        OS_LOG_ERROR("sync>>> fopen failed...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    // Allocate the disk space of the file now. Otherwise, if the disk gets full, a write to the
    // mapped memory would crash the process.
    if (posix_fallocate(file.Get(), 0, sizeof(OsSyncGroup)) != 0 ||
        Map(file.Get()) != OS_STS_SUCCESS || !m_group->Initialise(a_structure)) {
        OS_LOG_ERROR("sync>>> Create failed...<%s>", a_path.c_str());
        OsUnlink(a_path);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsSyncFile::Open(const std::string& a_path)
{
    m_path = a_path;
    OS_LOG_DEBUG("sync>>> opening %s", a_path.c_str());
    const OsFd file = OpenAllowed(a_path);
    if (!file) {
        const EOSSTS status = OsStatusFromErrno(errno);
        OS_LOG_ERROR("sync>>> fopen failed...<%s>", a_path.c_str());
        return status;
    }
    if (Map(file.Get()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("sync>>> not a file of events...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    // Don't open a file that no process uses any more. Its mutex may still be locked (see Create).
    if (!m_group->IsUsedByRunningProcess()) {
        OS_LOG_ERROR("sync>>> <%s> not found...", a_path.c_str());
        return OS_STS_FILENOTFOUND;
    }
    return CheckMemoryLayout();
}

EOSSTS OsSyncFile::CreateHardLink(const std::string& a_linkPath)
{
    OS_LOG_DEBUG("sync>>> linking <%s> to <%s>", a_linkPath.c_str(), m_path.c_str());
    OsUnlink(a_linkPath);
    if (!OsCreateHardLink(m_path, a_linkPath)) {
        OS_LOG_ERROR("sync>>> link failed...<%s> <%s>", a_linkPath.c_str(), m_path.c_str());
        return OS_STS_FAILED;
    }
    m_hardLinkPath = a_linkPath;
    return OS_STS_SUCCESS;
}

void OsSyncFile::Remove(std::string& a_path) const
{
    struct stat state;
    if (!a_path.empty() && lstat(a_path.c_str(), &state) == 0 && state.st_dev == m_device &&
        state.st_ino == m_inode) {
        OsUnlink(a_path);
    }
    a_path.clear();
}

void OsSyncFile::DeleteHardLink() { Remove(m_hardLinkPath); }
void OsSyncFile::DeleteFile() { Remove(m_path); }

void OsSyncFile::DeleteAbandonedFiles() const
{
    const std::string_view path = m_path;
    const std::string_view beginning = path.substr(0, path.find_last_not_of("0123456789") + 1);
    if (beginning.size() == path.size()) {
        return;
    }
    OsForEachEntry(m_path.substr(0, m_path.rfind('/')), [beginning](const OsFolderEntry& a_entry) {
        OsSyncFile other;
        other.m_path = a_entry.path;
        const OsFd file = a_entry.path.starts_with(beginning) ? OpenExisting(a_entry.path) : OsFd();
        if (file && other.Map(file.Get()) == OS_STS_SUCCESS &&
            !other.m_group->IsUsedByRunningProcess()) {
            other.DeleteFile();
        }
        return true;
    });
}
