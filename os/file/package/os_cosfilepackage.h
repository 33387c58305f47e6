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

// What becomes of a file that has the name of the package. The last three add a folder beside the
// first one in it, called like that with something behind its name.
enum EOSFILEPACKAGE : uint32_t {
    OS_FILEPACKAGE_NEW = 1,
    OS_FILEPACKAGE_APPEND = 2,
    OS_FILEPACKAGE_APPEND_EXTRA = 3,    // "/extra"
    OS_FILEPACKAGE_APPEND_LOCALLOW = 4, // "_locallow"
    OS_FILEPACKAGE_APPEND_NORMAL = 5,   // "_normal"
};

// Asks whether CopyDirectory shall copy an entry: OS_STS_SUCCESS, or OS_STS_CANCELLED to pass over
// it. OS_STS_NOTHING copies a folder with all that it holds, without asking again.
struct OsFileCopyDirectoryInfo {
    uint32_t size = sizeof(OsFileCopyDirectoryInfo);
    const OsFileInfo* info = nullptr; // null for a folder
    const char* path = nullptr;
    void* argument = nullptr; // the caller's own
};
using OsFileCopyDirectoryCallback = EOSSTS (*)(OsFileCopyDirectoryInfo* a_info);

// What a caller has of a package while it is gathered. PackageBegin clears all but the size.
class OsFilePackageData;
struct OsFilePackageDetails {
    static constexpr uint32_t ms_everyLevel = UINT32_MAX;
    struct Exclusion {
        uint32_t level; // 0 is the folder that is added, 1 the ones in it
        char name[64];  // of folders that stay out, in any letter case; empty: none
    };

    uint32_t size = sizeof(OsFilePackageDetails);
    uint32_t reserved[3] = {};
    OsFilePackageData* data = nullptr;
    Exclusion exclusions[4] = {}; // may change from one addition to the next
};
