// A file descriptor that closes itself, and transfers that end early only at the end of the file
// or at an error.

#pragma once

#include <cstddef>
#include <utility>

#include "os/process/os_cosspin.h"

class OsDescriptor {
public:
    OsDescriptor() = default;
    explicit OsDescriptor(int a_fd) : m_fd(a_fd) {}
    OsDescriptor(OsDescriptor&& a_other) noexcept : m_fd(a_other.Release()) {}
    OsDescriptor& operator=(OsDescriptor&& a_other) noexcept
    {
        OsDescriptor taken(std::move(a_other));
        std::swap(m_fd, taken.m_fd);
        return *this;
    }
    ~OsDescriptor()
    {
        const OsNoCancel guard;
        Close();
    }

    int Get() const { return m_fd; }
    explicit operator bool() const { return m_fd >= 0; }
    int Release() { return std::exchange(m_fd, -1); }
    // False when the system could not bring everything that was written to the file.
    bool Close();

private:
    int m_fd = -1;
};

// Give the number of bytes moved. False, with errno set, when an error ended the transfer.
bool OsReadFully(int a_fd, void* a_buffer, size_t a_count, size_t* a_read);
bool OsWriteFully(int a_fd, const void* a_buffer, size_t a_count, size_t* a_written);
// Cuts a file to nothing. Devices have nothing to cut.
bool OsEmptyFile(int a_fd);
