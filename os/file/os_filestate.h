// The class OsFileState, which shows whether a file or folder has changed, without reading its
// content.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <sys/stat.h>

// The properties that a file or folder had when this object was created. To find out whether it has
// changed since then, compare this object with a new one for the same path. A folder changes when
// files in it are created, deleted or renamed, but not when their content changes.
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

    // Returns true if any later change of the file will result in a different OsFileState. Returns
    // false for 20 milliseconds after a change, because the system's clock for file times is so
    // coarse that another change can get the same time.
    bool CanDetectNextChange() const
    {
        constexpr std::chrono::milliseconds tick(20);
        return std::chrono::system_clock::now().time_since_epoch() - modified > tick;
    }
};
