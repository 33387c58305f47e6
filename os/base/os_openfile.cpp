// Opens files, and checks the owners of the files, folders and symbolic links in their paths.

#include "os/base/os_openfile.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"

namespace {

bool IsOurs(const struct stat& a_state)
{
    return a_state.st_uid == 0 || a_state.st_uid == geteuid();
}

bool CanOthersWrite(const struct stat& a_state)
{
    return (a_state.st_mode & (S_IWGRP | S_IWOTH)) != 0;
}

// Returns true if other users can create links in a_folder, because they can write to it or replace
// a folder that leads to it. a_folder must end with a slash.
bool IsOpenToOthers(const std::string& a_folder)
{
    bool isSticky = false;
    for (size_t end = a_folder.find('/'); end != std::string::npos;
         end = a_folder.find('/', end + 1)) {
        struct stat folder = {};
        if (stat(a_folder.substr(0, end + 1).c_str(), &folder) != 0) {
            continue;
        }
        if (isSticky && !IsOurs(folder)) {
            return true;
        }
        // In a folder with the sticky bit, other users can create folders, but not replace them.
        const bool isWritable = CanOthersWrite(folder);
        isSticky = isWritable && (folder.st_mode & S_ISVTX) != 0;
        if (isWritable && (end + 1 == a_folder.size() || !isSticky)) {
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
        m_folder = OsGetParentFolder(a_path);
        m_link = OsFd(open(a_path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        if (!m_link || fstat(m_link.Get(), &link) != 0 || !S_ISLNK(link.st_mode)) {
            m_link.Reset();
        }
        m_isOurs = ::IsOurs(link);
    }
    explicit operator bool() const { return static_cast<bool>(m_link); }
    bool IsOurs() const { return m_isOurs; } // the link belongs to root or to this user
    bool IsUntrusted() const { return !m_isOurs && IsOpenToOthers(m_folder); }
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
    bool m_isOurs = false;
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

// Opens a file or folder in an open folder. If a_name is a symbolic link, sets errno to ELOOP.
static OsFd OpenInFolder(const OsFd& a_folder, const std::string& a_name, int a_flags,
                         mode_t a_mode = 0)
{
    const char* const name = a_name.empty() ? "." : a_name.c_str();
    struct stat state = {};
    if (fstatat(a_folder.Get(), name, &state, AT_SYMLINK_NOFOLLOW) == 0 && S_ISLNK(state.st_mode)) {
        errno = ELOOP;
        return {};
    }
    return OsFd(openat(a_folder.Get(), name, a_flags | O_NOFOLLOW | O_CLOEXEC, a_mode));
}

// Opens a path that contains no symbolic links. If there is one, sets errno to ELOOP.
static OsFd OpenWithoutLinks(const std::string& a_path, int a_flags, mode_t a_mode)
{
    open_how how = {};
    // Unlike open(), openat2() doesn't add O_LARGEFILE by itself.
    const int size = (a_flags & O_PATH) != 0 ? 0 : O_LARGEFILE;
    how.flags = static_cast<unsigned>(a_flags | O_CLOEXEC | size);
    how.mode = (a_flags & O_CREAT) != 0 ? a_mode : 0;
    how.resolve = RESOLVE_NO_SYMLINKS;
    OsFd file(static_cast<int>(syscall(SYS_openat2, AT_FDCWD, a_path.c_str(), &how, sizeof how)));
    if (file || (errno != ENOSYS && errno != EPERM)) {
        return file;
    }
    // openat2() may be unavailable. Open one folder after the other instead.
    OsFd folder(open(a_path.starts_with('/') ? "/" : ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    size_t start = 0;
    for (size_t end = 0; folder && (end = a_path.find('/', start)) != std::string::npos;
         start = end + 1) {
        folder = OpenInFolder(folder, a_path.substr(start, end - start), O_PATH | O_DIRECTORY);
    }
    return folder ? OpenInFolder(folder, a_path.substr(start), a_flags, a_mode) : OsFd();
}

// Creates an empty file in a shared folder, with the right permissions from the start. Does nothing
// on file systems that don't support O_TMPFILE.
static void CreateSharedFile(const std::string& a_path)
{
    const OsOpenParent folder(a_path);
    const OsFd file(openat(folder.Get(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (file) {
        OsSetSharedFileMode(a_path, file.Get());
        linkat(AT_FDCWD, OsGetPathOfFd(file).c_str(), folder.Get(), folder.GetName(),
               AT_SYMLINK_FOLLOW);
    }
}

OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode)
{
    if ((a_flags & O_NOFOLLOW) != 0) {
        const OsOpenParent folder(a_path);
        return folder ? OsFd(openat(folder.Get(), folder.GetName(), a_flags | O_CLOEXEC, a_mode))
                      : OsFd();
    }
    struct stat old = {};
    const bool isMade = (a_flags & O_CREAT) != 0;
    const bool isNewInSharedFolder = isMade && (a_flags & O_EXCL) == 0 &&
                                     OsIsInSharedFolder(a_path) && lstat(a_path.c_str(), &old) != 0;
    if (isNewInSharedFolder) {
        CreateSharedFile(a_path);
    }
    OsFd file = OpenWithoutLinks(a_path, a_flags, a_mode);
    if (isNewInSharedFolder && file) {
        OsSetSharedFileMode(a_path, file.Get()); // in case CreateSharedFile did nothing
    }
    if (file || errno != ELOOP) {
        return file;
    }
    std::string place = a_path;
    size_t end = 0;
    if (!ResolveTrustedLinks(&place, &end) && !(isMade && end == place.size() && OsUnlink(place))) {
        LogUntrustedLink(place.substr(0, end));
        return file;
    }
    // `place` now contains no links, except in /proc. If another user creates a new one,
    // OpenWithoutLinks fails.
    return IsInProc(place) ? OsFd(open(place.c_str(), a_flags | O_CLOEXEC, a_mode))
                           : OpenWithoutLinks(place, a_flags, a_mode);
}

// Checks the path from the top: if nobody else can change the folders so far, nobody else can
// replace what the next part of the path leads to.
bool OsIsProtectedFile(const std::string& a_path, const OsFd& a_file)
{
    std::string path = a_path;
    int links = 40; // maximum number of links, the same as in the Linux kernel
    bool isSticky = false;
    bool isClosed = false; // other users can't enter one of the folders so far
    struct stat part = {};
    for (size_t end = 0; end < path.size();) {
        end = std::min(path.find('/', end + 1), path.size());
        if (const SymbolicLink link{path.substr(0, end)}) {
            if (!link.IsOurs() || --links == 0) {
                return false;
            }
            path = link.GetTarget() + path.substr(end);
            end = 0;
            isSticky = isClosed = false;
            continue;
        }
        // In a folder with the sticky bit, other users can't replace the folders of this user. But
        // they can move a file of this user there, into which they have written before.
        if (lstat(path.substr(0, end).c_str(), &part) != 0 || !IsOurs(part)) {
            return false;
        }
        const bool isFolder = S_ISDIR(part.st_mode);
        const bool canBeMovedHere = isSticky && !isFolder;
        isSticky = isFolder && CanOthersWrite(part) && (part.st_mode & S_ISVTX) != 0;
        isClosed = isClosed || (isFolder && (part.st_mode & (S_IXGRP | S_IXOTH)) == 0);
        if (!isClosed && (canBeMovedHere || (CanOthersWrite(part) && !isSticky))) {
            return false;
        }
    }
    struct stat opened = {};
    return a_path.starts_with('/') && fstat(a_file.Get(), &opened) == 0 &&
           part.st_dev == opened.st_dev && part.st_ino == opened.st_ino;
}
