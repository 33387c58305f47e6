// The class OsFileState, which shows whether a file or folder has changed, without reading its
// content.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <sys/stat.h>

// The state of a file or folder when this object was created. If two objects for the same path
// differ, the file or folder has changed in between. A folder changes when files in it are created,
// deleted or renamed, but not when their content changes.
struct OsFileState {
    uint64_t device = 0;
    uint64_t file = 0; // inode number
    int64_t size = -1; // -1 if the file doesn't exist or can't be accessed
    std::chrono::nanoseconds modified{};

    OsFileState() = default;
    explicit OsFileState(const std::string& a_path)
    {
        struct stat state;
        if (stat(a_path.c_str(), &state) == 0) {
            device = state.st_dev;
            file = state.st_ino;
            size = state.st_size;
            modified = std::chrono::seconds(state.st_mtim.tv_sec) +
                       std::chrono::nanoseconds(state.st_mtim.tv_nsec);
        }
    }
    bool operator==(const OsFileState&) const = default;
    explicit operator bool() const { return size >= 0; } // false if the file doesn't exist

    // Returns true if another change of the file would result in a different OsFileState. Within 20
    // milliseconds after a change, another change can get the same time, because the system's clock
    // for file times is coarse.
    bool CanDetectNextChange() const
    {
        constexpr std::chrono::milliseconds tick(20);
        return std::chrono::system_clock::now().time_since_epoch() - modified > tick;
    }
};
