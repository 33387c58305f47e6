#include "os/base/os_fileactions.h"

#include <atomic>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <new>
#include <sys/stat.h>
#include <vector>

#include "os/base/os_openfile.h"

std::string OsGetParentFolder(const std::string& a_path)
{
    const size_t slash = a_path.rfind('/');
    return slash == std::string::npos ? "./" : a_path.substr(0, slash + 1);
}

OsOpenParent::OsOpenParent(std::string_view a_path)
{
    while (a_path.size() > 1 && a_path.ends_with('/')) {
        a_path.remove_suffix(1); // the path of a folder may end with slashes
    }
    m_folder = OsOpenFile(OsGetParentFolder(std::string(a_path)), O_PATH | O_DIRECTORY);
    m_name = a_path.substr(a_path.rfind('/') + 1); // npos + 1 is 0
}

// Calls a_action(OsOpenParent) for the folder of a_path. Destructors call the functions of this
// file, so they must not throw an exception if there isn't enough memory.
template <class Action>
static bool CallInFolderOf(const std::string& a_path, Action a_action)
try {
    const OsOpenParent folder(a_path);
    return folder && a_action(folder);
} catch (const std::bad_alloc&) {
    errno = ENOMEM;
    return false;
}

bool OsUnlink(const std::string& a_path)
{
    return CallInFolderOf(a_path, [](const OsOpenParent& a_folder) {
        return unlinkat(a_folder.Get(), a_folder.GetName(), 0) == 0;
    });
}

DIR* OsOpenFolderToRead(OsFd a_folder)
{
    DIR* const stream = a_folder ? fdopendir(a_folder.Get()) : nullptr;
    if (stream != nullptr) {
        a_folder.Release(); // now belongs to `stream`
    }
    return stream;
}

// Returns the names of everything in a folder, except "." and "..".
static std::vector<std::string> ReadNames(DIR* a_folder)
{
    std::vector<std::string> names;
    while (const dirent* entry = a_folder == nullptr ? nullptr : readdir(a_folder)) {
        const std::string name = entry->d_name;
        if (name != "." && name != "..") {
            names.push_back(name);
        }
    }
    return names;
}

// Deletes a file, a symbolic link or a folder. If a_recurse is true, also deletes the content of
// the folder.
static bool DeleteInFolder(int a_folder, const std::string& a_name, bool a_recurse)
{
    const char* const name = a_name.c_str();
    if (unlinkat(a_folder, name, 0) == 0 || errno == ENOENT) {
        return true;
    }
    if (errno != EISDIR) {
        return false;
    }
    if (a_recurse) {
        constexpr int flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        const std::unique_ptr<DIR, int (*)(DIR*)> content(
            OsOpenFolderToRead(OsFd(openat(a_folder, name, flags))), closedir);
        for (const std::string& each : ReadNames(content.get())) {
            DeleteInFolder(dirfd(content.get()), each, true);
        }
    }
    // If something in the folder couldn't be deleted, this fails, too.
    return unlinkat(a_folder, name, AT_REMOVEDIR) == 0 || errno == ENOENT;
}

static bool Delete(const std::string& a_path, bool a_recurse)
{
    const auto deleteIt = [a_recurse](const OsOpenParent& a_folder) {
        return DeleteInFolder(a_folder.Get(), a_folder.GetName(), a_recurse);
    };
    return CallInFolderOf(a_path, deleteIt) || errno == ENOENT;
}

bool OsRemove(const std::string& a_path) { return Delete(a_path, false); }
bool OsRemoveAll(const std::string& a_path) { return Delete(a_path, true); }

bool OsRename(const std::string& a_from, const std::string& a_to, unsigned a_flags)
{
    const size_t name = a_from.rfind('/') + 1; // npos + 1 is 0
    if (name < a_from.size() && a_to.rfind('/') + 1 == name &&
        a_to.compare(0, name, a_from, 0, name) == 0) { // open the folder only once
        return CallInFolderOf(a_from, [&](const OsOpenParent& a_source) {
            return renameat2(a_source.Get(), a_source.GetName(), a_source.Get(),
                             a_to.c_str() + name, a_flags) == 0;
        });
    }
    return CallInFolderOf(a_from, [&](const OsOpenParent& a_source) {
        return CallInFolderOf(a_to, [&](const OsOpenParent& a_target) {
            return renameat2(a_source.Get(), a_source.GetName(), a_target.Get(), a_target.GetName(),
                             a_flags) == 0;
        });
    });
}

bool OsCreateHardLink(const std::string& a_file, const std::string& a_link)
{
    return CallInFolderOf(a_file, [&](const OsOpenParent& a_source) {
        return CallInFolderOf(a_link, [&](const OsOpenParent& a_target) {
            return linkat(a_source.Get(), a_source.GetName(), a_target.Get(), a_target.GetName(),
                          0) == 0;
        });
    });
}

bool OsSetPermissions(const std::string& a_path, mode_t a_mode)
{
    const OsFd file = OsOpenFile(a_path, O_PATH);
    return file && chmod(OsGetPathOfFd(file.Get()).c_str(), a_mode) == 0;
}

OsFd OsCreatePrivateFile(const std::string& a_path)
{
    const OsOpenParent parent(a_path);
    if (!parent) {
        return {};
    }
    unlinkat(parent.Get(), parent.GetName(), 0);
    // Give the file its name only when it contains the byte, if the file system supports this.
    OsFd file(openat(parent.Get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    const bool isNamed = !file;
    if (isNamed) {
        file = OsFd(openat(parent.Get(), parent.GetName(),
                           O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
    }
    const bool isReady =
        file && ftruncate(file.Get(), 1) == 0 &&
        (isNamed || linkat(AT_FDCWD, OsGetPathOfFd(file.Get()).c_str(), parent.Get(),
                           parent.GetName(), AT_SYMLINK_FOLLOW) == 0);
    return isReady ? std::move(file) : OsFd();
}

bool OsMakeFolder(const std::string& a_path)
{
    return CallInFolderOf(a_path, [](const OsOpenParent& a_folder) {
        return mkdirat(a_folder.Get(), a_folder.GetName(), 0777) == 0;
    });
}

bool OsMakeFolders(const std::filesystem::path& a_path)
{
    std::error_code missing;
    if (a_path.empty() || std::filesystem::is_directory(a_path, missing)) {
        return true;
    }
    return OsMakeFolders(a_path.parent_path()) &&
           (OsMakeFolder(a_path) || std::filesystem::is_directory(a_path, missing));
}

// Renames a folder that was created in a_parent under a temporary name.
static bool RenameNewFolder(const OsOpenParent& a_parent, const std::string& a_temporaryName)
{
    // Some file systems don't support RENAME_NOREPLACE. Without it, the folder replaces another one
    // only if that one is empty.
    for (const unsigned flags : {unsigned{RENAME_NOREPLACE}, 0u}) {
        if (renameat2(a_parent.Get(), a_temporaryName.c_str(), a_parent.Get(), a_parent.GetName(),
                      flags) == 0) {
            return true;
        }
        if (errno != EINVAL && errno != ENOSYS) {
            break;
        }
    }
    return false;
}

static bool CreateFolderAtomically(const OsOpenParent& a_parent, const std::string& a_temporaryName,
                                   mode_t a_mode)
{
    struct stat state = {};
    if (mkdirat(a_parent.Get(), a_temporaryName.c_str(), 0700) != 0) {
        return false;
    }
    {
        // Another user could already have replaced the folder by a link or by a private folder.
        const std::unique_ptr<DIR, int (*)(DIR*)> folder(
            OsOpenFolderToRead(OsFd(openat(a_parent.Get(), a_temporaryName.c_str(),
                                           O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC))),
            closedir);
        if (folder == nullptr || fstat(dirfd(folder.get()), &state) != 0) {
            return false;
        }
        if (!ReadNames(folder.get()).empty()) {
            errno = EEXIST;
            return false;
        }
        fchmod(dirfd(folder.get()),
               (state.st_mode & 07000) | a_mode); // keeps an inherited setgid bit
    }
    if (RenameNewFolder(a_parent, a_temporaryName)) {
        return true;
    }
    const int error = errno;
    unlinkat(a_parent.Get(), a_temporaryName.c_str(), AT_REMOVEDIR);
    errno = error;
    return false;
}

bool OsCreateFolderWithMode(const std::string& a_path, mode_t a_mode)
{
    static std::atomic<unsigned> s_count{0};
    constexpr int tries = 3; // another process may delete the temporary folder, so try again
    const std::string front = '.' + std::to_string(getpid()) + '.';
    const OsOpenParent parent(a_path);
    struct stat state = {};
    const auto exists = [&] {
        return fstatat(parent.Get(), parent.GetName(), &state, AT_SYMLINK_NOFOLLOW) == 0;
    };
    for (int i = 0; parent && i < tries && !exists(); ++i) {
        if (CreateFolderAtomically(parent, front + std::to_string(++s_count) + ".new", a_mode)) {
            return true;
        }
        if (errno != EEXIST && errno != ENOENT) {
            return false;
        }
    }
    errno = parent && exists() ? EEXIST : errno;
    return false;
}
