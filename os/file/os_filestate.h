// OsFileState: tells one state of a file or folder from another without reading it.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <sys/stat.h>

// A folder's state changes with the names in it.
struct OsFileState {
    uint64_t device = 0;
    uint64_t file = 0;
    int64_t size = -1; // there is none, or nobody may look at it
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
    explicit operator bool() const { return size >= 0; }

    // Whether the next change gets another time. That of files is told by a slow clock: within one
    // of its ticks, what has just been read may have changed again.
    bool IsSettled() const
    {
        constexpr std::chrono::milliseconds tick(20);
        return std::chrono::system_clock::now().time_since_epoch() - modified > tick;
    }
};
