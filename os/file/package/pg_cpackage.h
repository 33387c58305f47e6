// CPackage: colour tables, firmware and the like, bundled for download to a scanner. Who builds a
// package opens its script and packs; who uses it opens the package and asks, unpacks, or streams
// what is meant for one destination.

#pragma once

#include <string>

#include "os/file/os_cosfile.h"
#include "os/file/package/pg_package.h"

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

class CPackage {
public:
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
    struct Stream {
        size_t file = 0; // index of the file that is being read
        uint32_t fileRead = 0;
        uint64_t read = 0; // of all files
        uint64_t total = 0;
    };

    EPGSTS Fail(const char* a_operation, const std::string& a_what);
    void UseFolderNames(const std::string& a_path);
    std::string GetText(EPGFIELD a_field, const PgFile& a_file) const;
    std::string PathBeside(const std::string& a_name) const;
    bool IsOwnName(const std::string& a_name) const;
    bool BeginStream(EPGDESTINATION a_destination);
    EPGSTS ReadPacket(const PgFile& a_file, unsigned char* a_buffer, size_t a_size);
    void EndStream();

    std::string m_path;
    std::string m_error;
    PgPackage m_package;
    size_t m_current = 0; // index of the file that the questions are about
    COsFile m_packets;    // open while a stream runs
    Stream m_stream;
};
