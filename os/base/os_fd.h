// OsFd, which owns a file descriptor, and functions for writing files and for the permissions of
// shared files.

#pragma once

#include <cerrno>
#include <cstddef>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <unistd.h>
#include <utility>

struct stat;

// Owns a file descriptor and closes it. The object converts to false if it owns no descriptor.
class OsFd {
public:
    OsFd() = default;
    explicit OsFd(int a_fd) : m_fd(a_fd) {}
    OsFd(OsFd&& a_other) noexcept : m_fd(a_other.Release()) {}
    OsFd& operator=(OsFd&& a_other) noexcept
    {
        Reset(a_other.Release());
        return *this;
    }
    ~OsFd() { Reset(); }

    int Get() const { return m_fd; }
    explicit operator bool() const { return m_fd >= 0; }
    int Release() { return std::exchange(m_fd, -1); }
    void Reset(int a_fd = -1)
    {
        const int old = std::exchange(m_fd, a_fd);
        if (old >= 0) {
            close(old);
        }
    }

private:
    int m_fd = -1;
};

// Writes all a_count bytes; continues after interruptions and partial writes. On failure returns
// false and sets errno. Part of the data may have been written then.
inline bool OsWriteAll(int a_fd, const void* a_data, size_t a_count)
{
    const char* data = static_cast<const char*>(a_data);
    while (a_count > 0) {
        const ssize_t written = write(a_fd, data, a_count);
        if (written < 0 && errno != EINTR) {
            return false;
        }
        if (written > 0) {
            data += written;
            a_count -= static_cast<size_t>(written);
        }
    }
    return true;
}

// Returns a path that leads to the open file or folder, even if it was renamed or replaced.
std::string OsGetPathOfFd(int a_fd);
// Returns whether a_path is in a shared folder, that is, whether a_path contains the configured
// root path, such as /var/morva.
bool OsIsInSharedFolder(std::string_view a_path);
// Returns true if a_path is the configured root path or begins with it. Unlike OsIsInSharedFolder,
// returns false for a copy of the shared folder, such as /srv/anna/var/morva. Use this function
// before you give all users access to a file or folder.
bool OsIsBelowSharedRoot(std::string_view a_path);
// Returns the permissions of the files and folders that the programs of all users share.
mode_t OsGetSharedFileMode();
// Gives an open file the permissions a_mode if it is empty. A file with content keeps its
// permissions: another user could have moved a private file of this user to the path that was
// opened.
void OsSetModeIfEmpty(int a_fd, mode_t a_mode);
// Calls OsSetModeIfEmpty with the permissions that OsGetSharedFileMode returns. a_path is the path
// of the file. Does nothing if OsIsBelowSharedRoot returns false. Never makes a .buttons file of
// root writable for other users (see OsIsScannerButtonsFile).
void OsSetSharedFileMode(std::string_view a_path, int a_fd);
// Returns whether the file has the extension ".buttons". Such a file contains programs that a
// service starts with the rights of the file's owner. So a user who saves the file must become its
// owner.
bool OsIsScannerButtonsFile(std::string_view a_path);
// Returns a_file.st_mode. If a_path is a .buttons file of root, the result contains no write
// permissions for other users, because this file tells a service which programs to start as root.
mode_t OsGetModeWithoutUnsafeWrite(std::string_view a_path, const struct stat& a_file);
