// Opens files, and checks the owners of the files, folders and symbolic links in their paths.

#include "os/base/os_openfile.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>
#include <linux/openat2.h>
#include <optional>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <tuple>
#include <utility>

#include "os/base/os_cfgvalue.h"
#include "os/base/os_coslog.h"
#include "os/base/os_fileactions.h"

namespace {

// Follows a path, one part after the other. Each part is opened in the folder before it, so another
// user can't lead the walk elsewhere by exchanging a folder.
class PathWalk {
public:
    // Why Run has refused to follow a link.
    enum class Refusal {
        NONE,
        UNTRUSTED, // see OsOpenFile. GetPath is then the path of the link
        // Other users could have moved the link to its folder, and not all of them are allowed to
        // do what the caller wants to do with the target. GetPath is the path of the target
        PRIVATE_TARGET
    };

    // a_isChanged is true if the caller wants to change the file, or something in the folder.
    PathWalk(const std::string& a_path, bool a_isChanged);

    // Goes to the folder that contains the last part of the path, and follows all links. If
    // a_followsLast is false, doesn't follow the last part. Returns false and sets errno on
    // failure.
    bool Run(bool a_followsLast = true);

    int GetFolder() const { return m_folder.Get(); }
    // Returns the name of the last part, which may not exist. In /proc, this can be a path: links
    // there can lead to objects without a path, such as pipes, so only the system can follow them.
    const std::string& GetName() const { return m_name; }
    bool IsInProc() const { return m_place == "/proc/"; }
    std::string GetPath() const { return m_place + m_name; } // without links
    bool IsAtLastPart() const { return m_rest.empty(); }

    Refusal GetRefusal() const { return m_refusal; }
    // Returns true if the last part is the open file a_file, and no other user can change the file
    // or anything that leads to it.
    bool IsProtected(const OsFd& a_file) const;

private:
    void Restart(const char* a_folder);
    void TakeNextName();
    bool FollowLink(const OsFd& a_link);
    bool IsAllowedToAll(bool a_exists) const;
    bool DoAllHave(mode_t a_access) const;
    void CheckPermissions();
    bool IsOurs() const { return m_part.st_uid == 0 || m_part.st_uid == geteuid(); }
    bool CanOthersPlaceFiles() const { return m_canOthersAdd || m_canOthersReplace; }

    const bool m_isChanged;
    const bool m_isShared; // true if the path is in a shared folder
    std::string m_place; // the path of m_folder without links; ends with a slash unless it is empty
    OsFd m_folder;
    std::string m_name;
    std::string m_rest;      // the path after m_name
    struct stat m_part = {}; // properties of the part m_name
    int m_linksLeft = 40;    // the same limit as in the Linux kernel
    Refusal m_refusal = Refusal::NONE;
    // Set if other users could have moved the last link to its folder: the size of m_rest when the
    // walk reaches the target of this link.
    std::optional<size_t> m_restAtTarget;
    // What at least one other user can do in m_folder:
    bool m_canOthersEnter = true;
    bool m_canOthersAdd = false;     // create files and links, or move them there
    bool m_canOthersReplace = false; // replace m_folder, or a folder that leads there
    // What everybody who can write to the shared folder can do in m_folder, if m_restAtTarget is
    // set:
    bool m_canAllEnter = true;
    bool m_canAllAdd = true;
    bool m_isProtected; // others can change nothing that the walk has passed so far
};

PathWalk::PathWalk(const std::string& a_path, bool a_isChanged)
    : m_isChanged(a_isChanged), m_isShared(OsIsInSharedFolder(a_path)), m_rest(a_path),
      m_isProtected(a_path.starts_with('/'))
{
    Restart(a_path.starts_with('/') ? "/" : "");
}

void PathWalk::Restart(const char* a_folder)
{
    m_place = a_folder;
    m_folder = OsFd(open(*a_folder == '\0' ? "." : a_folder, O_PATH | O_DIRECTORY | O_CLOEXEC));
    m_canOthersEnter = m_canAllEnter = true;
    m_canOthersAdd = m_canOthersReplace = false;
    if (fstat(m_folder.Get(), &m_part) == 0) {
        CheckPermissions();
    }
}

// Moves the next part of m_rest to m_name. "." stands for an empty part, as in "/".
void PathWalk::TakeNextName()
{
    const auto skipSlashes = [this] { m_rest.erase(0, m_rest.find_first_not_of('/')); };
    skipSlashes();
    m_name = m_rest.substr(0, m_rest.find('/'));
    m_rest.erase(0, m_name.size());
    skipSlashes();
    m_name = m_name.empty() ? "." : m_name;
}

bool PathWalk::Run(bool a_followsLast)
{
    for (;;) {
        TakeNextName();
        if (IsInProc()) {
            m_name += '/' + std::exchange(m_rest, "");
            return true;
        }
        OsFd part(openat(m_folder.Get(), m_name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        const bool exists = part && fstat(part.Get(), &m_part) == 0;
        if (!exists && (errno != ENOENT || !m_rest.empty())) {
            return false;
        }
        if (exists && S_ISLNK(m_part.st_mode) && (a_followsLast || !m_rest.empty())) {
            if (!FollowLink(part)) {
                return false;
            }
            continue;
        }
        const bool isTarget = m_restAtTarget && m_rest.size() <= *m_restAtTarget;
        if (isTarget && !IsAllowedToAll(exists)) {
            m_refusal = Refusal::PRIVATE_TARGET;
            errno = EACCES;
            return false;
        }
        if (isTarget) {
            m_restAtTarget.reset();
        }
        if (!exists) {
            m_isProtected = false;
            return true;
        }
        m_canOthersEnter = m_canOthersEnter || m_name == ".."; // leaves a closed folder
        CheckPermissions();
        if (m_rest.empty()) {
            return true;
        }
        m_place += m_name + '/';
        m_folder = std::move(part);
    }
}

bool PathWalk::FollowLink(const OsFd& a_link)
{
    m_isProtected = m_isProtected && IsOurs();
    if (!IsOurs() && CanOthersPlaceFiles()) {
        m_refusal = Refusal::UNTRUSTED;
        errno = EACCES;
        return false;
    }
    if (--m_linksLeft < 0) {
        errno = ELOOP;
        return false;
    }
    if (m_isShared && m_canOthersEnter && CanOthersPlaceFiles()) {
        m_restAtTarget = m_rest.size();
    }
    char target[PATH_MAX];
    const ssize_t length = readlinkat(a_link.Get(), "", target, sizeof target);
    m_rest = std::string(target, static_cast<size_t>(std::max<ssize_t>(length, 0))) +
             (m_rest.empty() ? "" : '/' + m_rest);
    if (m_rest.starts_with('/')) {
        Restart("/");
    }
    return true;
}

// Returns true if everybody who can write to the shared folder can do himself what the caller wants
// to do with the part m_name.
bool PathWalk::IsAllowedToAll(bool a_exists) const
{
    return m_canAllEnter && (a_exists ? DoAllHave(m_isChanged ? S_IWOTH : S_IROTH) : m_canAllAdd);
}

// Returns true if everybody who can write to the shared folder has the permission a_access, such as
// S_IROTH, for the part m_name. If only a group can write there, the group's permissions are
// enough.
bool PathWalk::DoAllHave(mode_t a_access) const
{
    struct stat root = {};
    const bool isForGroup = stat(OsGetCfgText(OS_CFGTAG_ROOT_PATH).c_str(), &root) == 0 &&
                            (root.st_mode & S_IWOTH) == 0 && root.st_gid == m_part.st_gid;
    return (m_part.st_mode & (isForGroup ? a_access << 3 | a_access : a_access)) != 0;
}

// Updates what other users can do, before the walk enters the folder m_part or ends at the file
// m_part.
void PathWalk::CheckPermissions()
{
    const bool isFolder = S_ISDIR(m_part.st_mode);
    const bool isWritable = (m_part.st_mode & (S_IWGRP | S_IWOTH)) != 0;
    // In a folder with the sticky bit, others can't replace what belongs to this user. But they can
    // move a file of this user there, into which they have written before.
    const bool isReplaceable = isWritable && !(isFolder && (m_part.st_mode & S_ISVTX) != 0);
    const bool canBeMovedHere = m_canOthersAdd && !isFolder;
    m_canOthersEnter =
        m_canOthersEnter && !(isFolder && (m_part.st_mode & (S_IXGRP | S_IXOTH)) == 0);
    m_isProtected =
        m_isProtected && IsOurs() && !(m_canOthersEnter && (isReplaceable || canBeMovedHere));
    m_canOthersReplace = m_canOthersReplace || isReplaceable || !IsOurs();
    m_canOthersAdd = isWritable;
    if (m_restAtTarget) {
        m_canAllEnter = m_canAllEnter && (!isFolder || DoAllHave(S_IXOTH));
        m_canAllAdd = isFolder && DoAllHave(S_IWOTH);
    }
}

bool PathWalk::IsProtected(const OsFd& a_file) const
{
    struct stat state = {};
    return m_isProtected && fstat(a_file.Get(), &state) == 0 && state.st_dev == m_part.st_dev &&
           state.st_ino == m_part.st_ino;
}

// If a_walk has refused to follow a link, logs this, sets errno to EACCES, and returns true.
bool LogRefusal(const PathWalk& a_walk)
{
    if (a_walk.GetRefusal() == PathWalk::Refusal::NONE) {
        return false;
    }
    OS_LOG_ERROR(a_walk.GetRefusal() == PathWalk::Refusal::UNTRUSTED
                     ? "a link of another user isn't followed...<%s>"
                     : "a link in a shared folder leads to a private file...<%s>",
                 a_walk.GetPath().c_str());
    errno = EACCES;
    return true;
}

// Opens a path that contains no symbolic links. If there is one, or if the system doesn't support
// this, returns an empty OsFd and sets *a_needsWalk to true.
OsFd OpenWithoutLinks(const std::string& a_path, int a_flags, mode_t a_mode, bool* a_needsWalk)
{
    open_how how = {};
    // Unlike open(), openat2() doesn't add O_LARGEFILE by itself.
    const int size = (a_flags & O_PATH) != 0 ? 0 : O_LARGEFILE;
    how.flags = static_cast<unsigned>(a_flags | O_CLOEXEC | size);
    how.mode = (a_flags & O_CREAT) != 0 ? a_mode : 0;
    how.resolve = RESOLVE_NO_SYMLINKS;
    OsFd file(static_cast<int>(syscall(SYS_openat2, AT_FDCWD, a_path.c_str(), &how, sizeof how)));
    *a_needsWalk =
        !file && !a_path.empty() && (errno == ELOOP || errno == ENOSYS || errno == EPERM);
    return file;
}

// Opens a file for which OpenWithoutLinks isn't enough.
OsFd WalkAndOpen(const std::string& a_path, int a_flags, mode_t a_mode)
{
    PathWalk walk(a_path, (a_flags & (O_ACCMODE | O_PATH | O_CREAT)) != O_RDONLY);
    if (!walk.Run((a_flags & (O_NOFOLLOW | O_EXCL)) == 0)) {
        const bool isReplaced = (a_flags & O_CREAT) != 0 && walk.IsAtLastPart() &&
                                walk.GetRefusal() == PathWalk::Refusal::UNTRUSTED &&
                                unlinkat(walk.GetFolder(), walk.GetName().c_str(), 0) == 0;
        if (!isReplaced) {
            LogRefusal(walk);
            return {};
        }
    }
    const int follow = walk.IsInProc() ? 0 : O_NOFOLLOW;
    return OsFd(
        openat(walk.GetFolder(), walk.GetName().c_str(), a_flags | follow | O_CLOEXEC, a_mode));
}

// Creates an empty file in a shared folder, with the right permissions from the start. Does nothing
// on file systems that don't support O_TMPFILE.
void CreateSharedFile(const std::string& a_path)
{
    const OsOpenParent folder(a_path);
    const OsFd file(openat(folder.Get(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (file) {
        OsSetSharedFileMode(a_path, file.Get());
        linkat(AT_FDCWD, OsGetPathOfFd(file.Get()).c_str(), folder.Get(), folder.GetName(),
               AT_SYMLINK_FOLLOW);
    }
}

} // namespace

OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode)
{
    struct stat old = {};
    const bool isNewInSharedFolder = (a_flags & O_CREAT) != 0 && (a_flags & O_EXCL) == 0 &&
                                     OsIsBelowSharedRoot(a_path) &&
                                     lstat(a_path.c_str(), &old) != 0;
    if (isNewInSharedFolder) {
        CreateSharedFile(a_path);
    }
    bool needsWalk = false;
    OsFd file = OpenWithoutLinks(a_path, a_flags, a_mode, &needsWalk);
    if (needsWalk) {
        file = WalkAndOpen(a_path, a_flags, a_mode);
    }
    if (isNewInSharedFolder && file) {
        OsSetSharedFileMode(a_path, file.Get()); // in case CreateSharedFile did nothing
    }
    // In a folder with the sticky bit, the system may refuse O_CREAT for existing files of others.
    if (!file && errno == EACCES && old.st_mode != 0) {
        return OsOpenFile(a_path, a_flags & ~O_CREAT);
    }
    return file;
}

bool OsHasUntrustedSymlink(const std::string& a_path, std::string* a_target)
{
    bool needsWalk = false;
    OpenWithoutLinks(a_path, O_PATH, 0, &needsWalk);
    if (!needsWalk) { // there are no links, which is the usual case
        if (a_target != nullptr) {
            *a_target = a_path;
        }
        return false;
    }
    PathWalk walk(a_path, true);
    std::ignore = walk.Run(); // the file may not exist
    const bool isRefused = LogRefusal(walk);
    if (!isRefused && a_target != nullptr) {
        *a_target = walk.GetPath();
    }
    return isRefused;
}

bool OsIsClosedSharedFile(const std::string& a_path, const OsFd& a_file)
{
    struct stat state = {};
    const bool isClosed = OsIsInSharedFolder(a_path) && fstat(a_file.Get(), &state) == 0 &&
                          (state.st_mode & (S_IRGRP | S_IROTH)) == 0 &&
                          !OsIsProtectedFile(a_path, a_file);
    if (isClosed) {
        OS_LOG_ERROR("only its owner can read this file, so others get no copy...<%s>",
                     a_path.c_str());
    }
    return isClosed;
}

bool OsIsProtectedFile(const std::string& a_path, const OsFd& a_file)
{
    PathWalk walk(a_path, false);
    return walk.Run() && walk.IsProtected(a_file);
}
