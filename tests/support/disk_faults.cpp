#include "tests/support/disk_faults.h"

#include <cerrno>
#include <csignal>
#include <dlfcn.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

static void LimitFiles(rlim_t a_bytes)
{
    const rlimit limit = {a_bytes, a_bytes};
    setrlimit(RLIMIT_FSIZE, &limit);
}

void FillDisk(rlim_t a_bytes)
{
    signal(SIGXFSZ, SIG_IGN);
    LimitFiles(a_bytes);
}

void DieWhenWriting(rlim_t a_bytes)
{
    const rlimit noDump = {0, 0};
    setrlimit(RLIMIT_CORE, &noDump);
    signal(SIGXFSZ, SIG_DFL);
    LimitFiles(a_bytes);
}

static ino_t s_broken = 0;

void BreakFile(const std::string& a_path)
{
    struct stat state = {};
    stat(a_path.c_str(), &state);
    s_broken = state.st_ino;
}

// Stands in front of the system's own.
extern "C" ssize_t read(int a_fd, void* a_buffer, size_t a_count)
{
    static const auto s_read =
        reinterpret_cast<ssize_t (*)(int, void*, size_t)>(dlsym(RTLD_NEXT, "read"));
    struct stat state = {};
    if (s_broken != 0 && fstat(a_fd, &state) == 0 && state.st_ino == s_broken) {
        errno = EIO;
        return -1;
    }
    return s_read(a_fd, a_buffer, a_count);
}

void ObeyPermissions()
{
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct data[2] = {};
    syscall(SYS_capset, &header, data);
}
