// The records and enumerations of packages: files that hold whole trees of folders and compressed
// files.

#pragma once

#include <cstdint>

#include "os/file/os_cosfile.h"

enum EOSFILECOMPRESSION : uint32_t {
    OS_FILECOMPRESSION_STORED = 0,    // can be read, is never written
    OS_FILECOMPRESSION_AUTOMATIC = 1, // by the name, the size and the beginning of the file
    OS_FILECOMPRESSION_TEXT = 2,      // small, and not so fast
    OS_FILECOMPRESSION_RUNS = 3,      // fast; shortens only what repeats a byte
};

// How far the work on a package is. The sizes count the bytes of the files, not of the package.
struct OsFilePackageProgress {
    uint32_t size = sizeof(OsFilePackageProgress);
    void* argument = nullptr; // the caller's own
    uint32_t totalFiles = 0;
    uint64_t totalBytes = 0;
    uint32_t filesDone = 0;
    uint64_t bytesDone = 0;
    char currentFile[g_osPathSize] = {};
};

// An answer other than OS_STS_SUCCESS ends the work, which gives it as its own result:
// OS_STS_CANCELLED when the user has had enough.
using OsFilePackageCallback = EOSSTS (*)(OsFilePackageProgress* a_progress);
