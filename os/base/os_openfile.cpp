#include "os/base/os_openfile.h"

#include <climits>
#include <fcntl.h>
#include <sys/stat.h>

static std::string FolderOf(const std::string& a_path)
{
    const size_t slash = a_path.rfind('/');
    return slash == std::string::npos ? "./" : a_path.substr(0, slash + 1);
}

static bool IsInSharedFolder(const std::string& a_path)
{
    struct stat folder = {};
    return stat(FolderOf(a_path).c_str(), &folder) == 0 && (folder.st_mode & S_IWOTH) != 0;
}

namespace {

// A link itself, whatever it leads to. It is asked while it is open: its name may already mean
// another one.
class Link {
public:
    explicit Link(const std::string& a_path)
        : m_path(a_path), m_link(open(a_path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC))
    {
        if (!m_link || fstat(m_link.Get(), &m_state) != 0 || !S_ISLNK(m_state.st_mode)) {
            m_link.Reset();
        }
    }
    bool IsForeign() const
    {
        return m_link && m_state.st_uid != 0 && m_state.st_uid != geteuid() &&
               IsInSharedFolder(m_path);
    }
    std::string Target() const // empty: it is none, or one that doesn't count
    {
        char target[PATH_MAX];
        const ssize_t length =
            !m_link || IsForeign() ? -1 : readlinkat(m_link.Get(), "", target, sizeof target);
        if (length <= 0) {
            return {};
        }
        const std::string path(target, static_cast<size_t>(length));
        return path.starts_with('/') ? path : FolderOf(m_path) + path;
    }

private:
    const std::string& m_path;
    OsFd m_link;
    struct stat m_state = {};
};

} // namespace

std::string OsBehindLinks(std::string a_path)
{
    constexpr int most = 40; // as the system follows
    for (int i = 0; i < most; ++i) {
        std::string target = Link(a_path).Target();
        if (target.empty()) {
            break;
        }
        a_path = std::move(target);
    }
    return a_path;
}

OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode)
{
    OsFd file(open(a_path.c_str(), a_flags | O_NOFOLLOW | O_CLOEXEC, a_mode));
    if (file || errno != ELOOP) {
        return file;
    }
    if (!IsInSharedFolder(a_path)) {
        return OsFd(open(a_path.c_str(), a_flags | O_CLOEXEC, a_mode));
    }
    const std::string place = OsBehindLinks(a_path);
    for (;;) {
        file = OsFd(open(place.c_str(), a_flags | O_NOFOLLOW | O_CLOEXEC, a_mode));
        if (file || errno != ELOOP) {
            return file;
        }
        if ((a_flags & O_ACCMODE) == O_RDONLY || unlink(place.c_str()) != 0) {
            errno = ENOENT;
            return file;
        }
    }
}

void OsRemoveForeignLinks(const std::string& a_path)
{
    for (size_t end = 0; end != a_path.npos;) {
        end = a_path.find('/', end + 1);
        const std::string part = a_path.substr(0, end);
        struct stat state = {};
        if (lstat(part.c_str(), &state) == 0 && S_ISLNK(state.st_mode) && Link(part).IsForeign()) {
            unlink(part.c_str());
        }
    }
}
