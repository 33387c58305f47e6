#include "tests/support/disk_faults.h"

#include <cerrno>
#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

static void SetFileSizeLimit(rlim_t a_bytes)
{
    const rlimit limit = {a_bytes, a_bytes};
    setrlimit(RLIMIT_FSIZE, &limit);
}

void LimitFileSize(rlim_t a_bytes)
{
    signal(SIGXFSZ, SIG_IGN);
    SetFileSizeLimit(a_bytes);
}

void KillWhenFileExceeds(rlim_t a_bytes)
{
    const rlimit noDump = {0, 0};
    setrlimit(RLIMIT_CORE, &noDump);
    signal(SIGXFSZ, SIG_DFL);
    SetFileSizeLimit(a_bytes);
}

static ino_t s_unreadableFile = 0;

void MakeFileUnreadable(const std::string& a_path)
{
    struct stat state = {};
    stat(a_path.c_str(), &state);
    s_unreadableFile = state.st_ino;
}

// The functions that are declared as extern "C" replace those of the C library.
extern "C" ssize_t read(int a_fd, void* a_buffer, size_t a_count)
{
    static const auto s_read =
        reinterpret_cast<ssize_t (*)(int, void*, size_t)>(dlsym(RTLD_NEXT, "read"));
    struct stat state = {};
    if (s_unreadableFile != 0 && fstat(a_fd, &state) == 0 && state.st_ino == s_unreadableFile) {
        errno = EIO;
        return -1;
    }
    return s_read(a_fd, a_buffer, a_count);
}

// The number of renames that are still executed normally. Before the next one, s_beforeNextRename
// is called. With -1, all renames are normal.
static int s_renamesBeforeCall = -1;

static std::function<void()> s_beforeNextRename;

void DisableNameExchange(int a_successfulRenames, std::function<void()> a_beforeNextRename)
{
    s_renamesBeforeCall = a_successfulRenames;
    s_beforeNextRename = a_beforeNextRename ? std::move(a_beforeNextRename) : [] { _exit(0); };
}

extern "C" int renameat2(int a_fromFolder, const char* a_from, int a_toFolder, const char* a_to,
                         unsigned a_flags)
{
    if (s_renamesBeforeCall >= 0 && a_flags != 0) {
        errno = EINVAL;
        return -1;
    }
    if (s_renamesBeforeCall >= 0 && s_renamesBeforeCall-- == 0) {
        s_beforeNextRename();
    }
    return static_cast<int>(
        syscall(SYS_renameat2, a_fromFolder, a_from, a_toFolder, a_to, a_flags));
}

extern "C" int rename(const char* a_from, const char* a_to)
{
    return renameat2(AT_FDCWD, a_from, AT_FDCWD, a_to, 0);
}

static std::function<void()> s_beforePermissionChange;

void CallBeforePermissionChange(std::function<void()> a_function)
{
    s_beforePermissionChange = std::move(a_function);
}

extern "C" int fchmodat(int a_folder, const char* a_path, mode_t a_mode, int a_flags)
{
    static const auto s_fchmodat =
        reinterpret_cast<int (*)(int, const char*, mode_t, int)>(dlsym(RTLD_NEXT, "fchmodat"));
    if (s_beforePermissionChange) {
        std::exchange(s_beforePermissionChange, nullptr)();
    }
    return s_fchmodat(a_folder, a_path, a_mode, a_flags);
}

extern "C" int chmod(const char* a_path, mode_t a_mode)
{
    return fchmodat(AT_FDCWD, a_path, a_mode, 0);
}

static bool s_refusesPermissionChanges = false;

void RefusePermissionChanges() { s_refusesPermissionChanges = true; }

extern "C" int fchmod(int a_fd, mode_t a_mode)
{
    static const auto s_fchmod = reinterpret_cast<int (*)(int, mode_t)>(dlsym(RTLD_NEXT, "fchmod"));
    if (s_beforePermissionChange) {
        std::exchange(s_beforePermissionChange, nullptr)();
    }
    if (s_refusesPermissionChanges) {
        errno = EPERM;
        return -1;
    }
    return s_fchmod(a_fd, a_mode);
}

static bool s_isInotifyUsedUp = false;

void UseUpInotifyInstances() { s_isInotifyUsedUp = true; }

extern "C" int inotify_init1(int a_flags)
{
    if (s_isInotifyUsedUp) {
        errno = EMFILE;
        return -1;
    }
    return static_cast<int>(syscall(SYS_inotify_init1, a_flags));
}

void DropCapabilities()
{
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct data[2] = {};
    syscall(SYS_capset, &header, data);
}
