// The class CPackage, which creates and reads packages of files for a scanner, such as color tables
// and firmware. These packages have nothing to do with those of COsFile::Package.

#pragma once

#include <cstdint>

#include "os/base/os_export.h"
#include "os/base/os_object.h"

enum EPGSTS : int { PG_STS_SUCCESS = 1, PG_STS_FAILED = 2 };

// The values that CPackage::Get returns. Those whose names begin with PG_FIELD_FILE belong to the
// current file, which FileFirst and FileNext select. The others belong to the package.
enum EPGFIELD : int {
    PG_FIELD_FILEDATA = 1, // the content of the file
    PG_FIELD_FILETAG = 2,  // 16 bytes without a terminating NUL
    PG_FIELD_FILEDESCRIPTION = 3,
    PG_FIELD_FILEDESTINATION = 4,
    PG_FIELD_FILENAME = 5,
    PG_FIELD_FILESIZE = 6,
    PG_FIELD_FILETYPE = 7,
    PG_FIELD_FILEVERSION = 8,
    PG_FIELD_LASTERROR = 9, // the message of the last error
    PG_FIELD_MODEL = 10,    // the number of the scanner model
    PG_FIELD_DESCRIPTION = 11,
    PG_FIELD_TYPE = 12,
    PG_FIELD_VERSION = 13,
};

// Whether a file in a package is intended for the scanner or for the imaging component.
enum EPGDESTINATION : uint32_t {
    PG_DESTINATION_MIREL = 1, // the imaging component
    PG_DESTINATION_NONE = 2,
    PG_DESTINATION_SCANNER = 3,
};

class CPackageImpl;

// Creates and reads packages of files for a scanner.
//
// To create a package, call OpenScript, then Pack. To use a package, call OpenPackage. Then Get
// returns its properties, Unpack extracts its files, and GetPacket reads the files for one
// component, such as the scanner, in parts. After a failure, Get(PG_FIELD_LASTERROR) returns a
// message.
class OS_EXPORT CPackage {
public:
    CPackage();
    ~CPackage();

    // If a_path is a script, does the same as OpenScript. Otherwise prepares a test package that
    // contains the file a_path as firmware. Call Pack to write the package.
    EPGSTS OpenFile(const char* a_path);
    // Reads a script, which describes a package and lists its files.
    EPGSTS OpenScript(const char* a_path);
    // Opens an existing package. Fails if the file is incomplete.
    EPGSTS OpenPackage(const char* a_path);
    EPGSTS Close();
    void Cleanup(); // like Close, but keeps the message of the last error

    EPGSTS Pack();   // writes the package to the folder of the script
    EPGSTS Unpack(); // writes the files to the folder of the package

    // Selects the first file in the package as the current file.
    EPGSTS FileFirst();
    // Selects the next file as the current file. Fails after the last file.
    EPGSTS FileNext();
    // Copies a value to a_buffer. Numbers are returned as decimal strings. A value that doesn't fit
    // is cut off and has no terminating NUL.
    EPGSTS Get(EPGFIELD a_field, char* a_buffer, int a_size);
    EPGSTS Set(EPGFIELD a_field, const char* a_text); // not supported

    // Reads the next part of those files in the package that are intended for a_destination, such
    // as the scanner. Call this function until *a_percent is 100. *a_read receives the number of
    // bytes. *a_fileDone is 1 if the part is the last one of a file, otherwise 0.
    //
    // To cancel, call the function with a_size 0. The next call then starts again with the first
    // file.
    EPGSTS GetPacket(unsigned char* a_buffer, int a_size, int* a_read, int* a_percent,
                     unsigned char* a_fileDone, EPGDESTINATION a_destination);

    // Copies the last part of the path a_path to a_out, which must have g_osPathSize bytes. The
    // parts of the path are separated by backslashes. Also removes a backslash at the end of
    // a_path.
    static void BaseNameFromDir(char* a_path, char* a_out);

private:
    OsPtr<CPackageImpl> m_impl;
};
