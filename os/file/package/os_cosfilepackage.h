// The types for the package functions of COsFile, such as COsFile::Package. A package is a single
// file that contains compressed files and folders.

#pragma once

#include <cstdint>

#include "os/file/os_cosfile.h"

// How the files in a package are compressed.
enum EOSFILECOMPRESSION : uint32_t {
    OS_FILECOMPRESSION_STORED = 0,    // not compressed; supported only for unpacking
    OS_FILECOMPRESSION_AUTOMATIC = 1, // TEXT or RUNS, depending on the file
    OS_FILECOMPRESSION_TEXT = 2,      // best for text; slower than RUNS
    OS_FILECOMPRESSION_RUNS = 3,      // only shortens sequences of equal bytes
};

// The progress while a package is created or unpacked. All sizes are those of the uncompressed
// files. Folders are counted like files. While a package is unpacked, totalFiles is 0, and
// totalBytes can be 0.
struct OsFilePackageProgress {
    uint32_t size = sizeof(OsFilePackageProgress); // size of this structure
    void* argument = nullptr;                      // the a_argument of PackageBegin
    uint32_t totalFiles = 0;
    uint64_t totalBytes = 0;
    uint32_t filesDone = 0;
    uint64_t bytesDone = 0;
    char currentFile[g_osPathSize] = {};
};

// Called repeatedly while a package is created or unpacked. Return OS_STS_SUCCESS to continue. To
// end the operation, return an error such as OS_STS_CANCELLED. The operation then returns this
// error.
using OsFilePackageCallback = EOSSTS (*)(OsFilePackageProgress* a_progress);

// Whether COsFile::Package replaces an existing package or adds files to it.
//
// The last three values also define where an added folder is stored. Their comments show an
// example: the package was created from the folder "logs", and now the folder "a" is added.
enum EOSFILEPACKAGE : uint32_t {
    OS_FILEPACKAGE_NEW = 1,             // replaces the package
    OS_FILEPACKAGE_APPEND = 2,          // adds files to the package
    OS_FILEPACKAGE_APPEND_EXTRA = 3,    // adds the folder as "logs/extra/a"
    OS_FILEPACKAGE_APPEND_LOCALLOW = 4, // adds the folder as "logs_locallow/a"
    OS_FILEPACKAGE_APPEND_NORMAL = 5,   // adds the folder as "logs_normal/a"
};

// Describes a file or folder to the callback of COsFile::CopyDirectory.
//
// For a file, the callback returns OS_STS_SUCCESS to copy the file, or OS_STS_CANCELLED to skip it.
// For a folder, it returns:
// - OS_STS_SUCCESS to be called for each file and subfolder in the folder. The folder is created
//   only if a file in it is copied.
// - OS_STS_NOTHING to copy the folder with its whole content.
// - OS_STS_CANCELLED to skip the folder.
struct OsFileCopyDirectoryInfo {
    uint32_t size = sizeof(OsFileCopyDirectoryInfo); // size of this structure
    const OsFileInfo* info = nullptr;                // null for a folder
    const char* path = nullptr;                      // absolute path of the file or folder
    void* argument = nullptr;                        // the a_argument of CopyDirectory
};
using OsFileCopyDirectoryCallback = EOSSTS (*)(OsFileCopyDirectoryInfo* a_info);

class OsFilePackageData;
// A package that is being created with COsFile::PackageBegin, PackageAdd and PackageCreate.
// PackageBegin initializes all members.
struct OsFilePackageDetails {
    static constexpr uint32_t ms_everyLevel = UINT32_MAX;
    // Excludes the folders with a certain name. PackageAdd doesn't add them to the package.
    struct Exclusion {
        uint32_t level; // 0: directly in the added folder, 1: one level below, ...
        char name[64];  // not case-sensitive; empty if this element is unused
    };

    uint32_t size = sizeof(OsFilePackageDetails); // size of this structure
    uint32_t reserved[3] = {};
    OsFilePackageData* data = nullptr; // internal
    Exclusion exclusions[4] = {};      // for the next PackageAdd; can be changed after it
};
