// CPackage: colour tables, firmware and the like, bundled for download to a scanner. Who builds a
// package opens its script and packs; who uses it opens the package and asks, unpacks, or streams
// what is meant for one destination.

#pragma once

#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"

enum EPGSTS : int { PG_STS_SUCCESS = 1, PG_STS_FAILED = 2 };

enum EPGFIELD : int {
    PG_FIELD_FILEDATA = 1, // the current file's, like the next seven
    PG_FIELD_FILETAG = 2,
    PG_FIELD_FILEDESCRIPTION = 3,
    PG_FIELD_FILEDESTINATION = 4,
    PG_FIELD_FILENAME = 5,
    PG_FIELD_FILESIZE = 6,
    PG_FIELD_FILETYPE = 7,
    PG_FIELD_FILEVERSION = 8,
    PG_FIELD_LASTERROR = 9, // what the last failure was
    PG_FIELD_MODEL = 10,    // the package's, like the rest
    PG_FIELD_DESCRIPTION = 11,
    PG_FIELD_TYPE = 12,
    PG_FIELD_VERSION = 13,
};

enum EPGDESTINATION : uint32_t {
    PG_DESTINATION_MIREL = 1, // the imaging component
    PG_DESTINATION_NONE = 2,
    PG_DESTINATION_SCANNER = 3,
};

class CPackageImpl;

class OS_EXPORT CPackage {
public:
    CPackage();
    ~CPackage();

    EPGSTS OpenFile(const char* a_path); // a script, or any file, which becomes a test firmware
    EPGSTS OpenScript(const char* a_path);
    EPGSTS OpenPackage(const char* a_path);
    EPGSTS Close();
    void Cleanup(); // as Close, but the last error stays

    EPGSTS Pack();   // beside the script
    EPGSTS Unpack(); // beside the package

    EPGSTS FileFirst();
    EPGSTS FileNext();
    // Copies what fits into the buffer. A text ends with a zero when there is room for it.
    EPGSTS Get(EPGFIELD a_field, char* a_buffer, int a_size);
    EPGSTS Set(EPGFIELD a_field, const char* a_text); // not supported

    // The next piece of the files for one destination, until a_percent is 100. With size 0 the
    // stream ends early, and the next call begins a new one.
    EPGSTS GetPacket(unsigned char* a_buffer, int a_size, int* a_read, int* a_percent,
                     unsigned char* a_fileDone, EPGDESTINATION a_destination);

    // The last part of a folder's name with backslashes; it has room for g_osPathSize bytes.
    static void BaseNameFromDir(char* a_folder, char* a_out);

private:
    OsPtr<CPackageImpl> m_impl;
};
