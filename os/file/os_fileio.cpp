// Functions that read, truncate and close file descriptors.

#include "os/file/os_fileio.h"

#include <sys/stat.h>

bool OsReadAll(int a_fd, void* a_buffer, size_t a_count, size_t* a_read)
{
    *a_read = 0;
    while (*a_read < a_count) {
        const ssize_t got = read(a_fd, static_cast<char*>(a_buffer) + *a_read, a_count - *a_read);
        if (got == 0) {
            return true;
        }
        if (got > 0) {
            *a_read += static_cast<size_t>(got);
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

bool OsTruncateFileToZero(int a_fd)
{
    struct stat state;
    return fstat(a_fd, &state) == 0 && (state.st_size == 0 || ftruncate(a_fd, 0) == 0);
}

bool OsCloseFile(OsFd& a_file)
{
    // Even if close() fails with EINTR, the descriptor is closed. A second close() could close a
    // file that another thread has opened in the meantime.
    return !a_file || close(a_file.Release()) == 0 || errno == EINTR;
}
