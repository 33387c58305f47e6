// A file descriptor that closes itself, and what everybody who has one needs.

#pragma once

#include <cerrno>
#include <cstddef>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <unistd.h>
#include <utility>

struct stat;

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

// False, with errno, when not everything could be written.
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

// The programs of all users share what lies below the product's root: the mode of files and
// folders there, and giving it to an open file, which stays as it is when it lies elsewhere.
bool OsIsShared(std::string_view a_path);
mode_t OsSharedFileMode();
void OsShareFile(std::string_view a_path, int a_fd);
// A folder that others may look into at once, and also when its maker was killed: it has its mode
// before its name, whatever mask the process has. False, with errno, when it is there already.
bool OsMakeFolder(const std::string& a_path, mode_t a_mode = 0777);
// What a .buttons file says, root's services start as the owner of the file. So it belongs to
// whoever saved it last, and root's own is written by root alone: the mode, as far as others may
// have it.
bool OsBelongsToWriter(std::string_view a_path);
mode_t OsWithoutOthers(std::string_view a_path, const struct stat& a_file);
