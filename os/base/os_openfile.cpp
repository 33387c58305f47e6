// Opens files and checks the owners of the symbolic links in their paths.

#include "os/base/os_openfile.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "os/base/os_coslog.h"

namespace {

std::string GetParentFolder(const std::string& a_path)
{
    const size_t slash = a_path.rfind('/');
    return slash == std::string::npos ? "./" : a_path.substr(0, slash + 1);
}

// Returns true if any user could have created a link in a_folder: all users can write to a_folder,
// or can replace a folder that leads to it. a_folder must end with a slash.
bool IsOpenToAll(const std::string& a_folder)
{
    for (size_t end = a_folder.find('/'); end != std::string::npos;
         end = a_folder.find('/', end + 1)) {
        struct stat folder = {};
        const bool isWritable =
            stat(a_folder.substr(0, end + 1).c_str(), &folder) == 0 && (folder.st_mode & S_IWOTH);
        if (isWritable && (end + 1 == a_folder.size() || (folder.st_mode & S_ISVTX) == 0)) {
            return true;
        }
    }
    return false;
}

// The symbolic link at a path. If there is no link, operator bool returns false.
//
// The owner and the target are read from the opened link, because another user could replace the
// link at any time.
class SymbolicLink {
public:
    explicit SymbolicLink(const std::string& a_path)
    {
        struct stat link = {};
        if (lstat(a_path.c_str(), &link) != 0 || !S_ISLNK(link.st_mode)) {
            return; // there is no link, which is the usual case
        }
        m_folder = GetParentFolder(a_path);
        m_link = OsFd(open(a_path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        if (!m_link || fstat(m_link.Get(), &link) != 0 || !S_ISLNK(link.st_mode)) {
            m_link.Reset();
        }
        m_isUntrusted = link.st_uid != 0 && link.st_uid != geteuid() && IsOpenToAll(m_folder);
    }
    explicit operator bool() const { return static_cast<bool>(m_link); }
    bool IsUntrusted() const { return m_isUntrusted; }
    std::string GetTarget() const
    {
        char target[PATH_MAX];
        const ssize_t length = readlinkat(m_link.Get(), "", target, sizeof target);
        const std::string path(target, static_cast<size_t>(std::max<ssize_t>(length, 0)));
        return path.starts_with('/') ? path : m_folder + path;
    }

private:
    std::string m_folder;
    OsFd m_link;
    bool m_isUntrusted = false;
};

// Returns whether a path is below /proc. Links there can lead to objects without a path, such as
// pipes. Only the system can follow them.
bool IsInProc(const std::string& a_path) { return a_path.starts_with("/proc/"); }

// Replaces the symbolic links in a path by their targets. Stops at an untrusted link (see
// OsOpenFile) and returns false. The first *a_linkEnd characters of *a_path are then the path of
// this link.
bool ResolveTrustedLinks(std::string* a_path, size_t* a_linkEnd)
{
    int links = 40; // maximum number of links, the same as in the Linux kernel
    for (*a_linkEnd = 0; *a_linkEnd < a_path->size() && links > 0 && !IsInProc(*a_path);) {
        *a_linkEnd = std::min(a_path->find('/', *a_linkEnd + 1), a_path->size());
        const SymbolicLink link(a_path->substr(0, *a_linkEnd));
        if (link && link.IsUntrusted()) {
            return false;
        }
        if (link) {
            *a_path = link.GetTarget() + a_path->substr(*a_linkEnd);
            *a_linkEnd = 0;
            --links;
        }
    }
    return true;
}

void LogUntrustedLink(const std::string& a_link)
{
    OS_LOG_ERROR("a link of another user isn't followed...<%s>", a_link.c_str());
    errno = EACCES;
}

} // namespace

bool OsHasUntrustedSymlink(std::string a_path, std::string* a_target)
{
    size_t end = 0;
    const bool isForeign = !ResolveTrustedLinks(&a_path, &end);
    if (isForeign) {
        LogUntrustedLink(a_path.substr(0, end));
    } else if (a_target != nullptr) {
        *a_target = a_path;
    }
    return isForeign;
}

// Creates an empty file in a shared folder, with the right permissions from the start. Does nothing
// on file systems that don't support O_TMPFILE.
static void CreateSharedFile(const std::string& a_path)
{
    const OsFd folder = OsOpenFile(GetParentFolder(a_path), O_PATH | O_DIRECTORY);
    const OsFd file(openat(folder.Get(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (file) {
        OsSetSharedFileMode(a_path, file.Get());
        linkat(AT_FDCWD, ("/proc/self/fd/" + std::to_string(file.Get())).c_str(), folder.Get(),
               a_path.c_str() + (a_path.rfind('/') + 1), AT_SYMLINK_FOLLOW);
    }
}

// Deletes a link, so that a new file can be created in its place.
static bool DeleteSymbolicLink(const std::string& a_path)
{
    const OsFd folder = OsOpenFile(GetParentFolder(a_path), O_PATH | O_DIRECTORY);
    return unlinkat(folder.Get(), a_path.c_str() + (a_path.rfind('/') + 1), 0) == 0;
}

OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode)
{
    struct stat old = {};
    const bool isMade = (a_flags & O_CREAT) != 0;
    if (isMade && (a_flags & O_EXCL) == 0 && OsIsInSharedFolder(a_path) &&
        lstat(a_path.c_str(), &old) != 0) {
        CreateSharedFile(a_path);
    }
    open_how how = {};
    // Unlike open(), openat2() doesn't add O_LARGEFILE by itself.
    const int size = (a_flags & O_PATH) != 0 ? 0 : O_LARGEFILE;
    how.flags = static_cast<unsigned>(a_flags | O_CLOEXEC | size);
    how.mode = isMade ? a_mode : 0;
    how.resolve = RESOLVE_NO_SYMLINKS;
    const auto openPlain = [&how](const std::string& a_place) {
        return OsFd(
            static_cast<int>(syscall(SYS_openat2, AT_FDCWD, a_place.c_str(), &how, sizeof how)));
    };
    OsFd file = openPlain(a_path);
    const bool isUnknown = !file && (errno == ENOSYS || errno == EPERM); // openat2() unavailable
    if (file || (errno != ELOOP && !isUnknown)) {
        return file;
    }
    std::string place = a_path;
    size_t end = 0;
    if (!ResolveTrustedLinks(&place, &end) &&
        !(isMade && end == place.size() && DeleteSymbolicLink(place))) {
        LogUntrustedLink(place.substr(0, end));
        return file;
    }
    if (!isUnknown && !IsInProc(place)) {
        // `place` now contains no links. If another user creates a new one, openPlain fails.
        return openPlain(place);
    }
    const int follow = IsInProc(place) ? 0 : O_NOFOLLOW;
    return OsFd(open(place.c_str(), a_flags | follow | O_CLOEXEC, a_mode));
}
