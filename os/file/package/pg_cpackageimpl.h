// The inside of CPackage: what the package holds, the file that is asked for, and the stream.

#pragma once

#include <string>

#include "os/file/os_cosfile.h"
#include "os/file/package/pg_cpackage.h"
#include "os/file/package/pg_package.h"

class CPackageImpl {
public:
    static constexpr const char* ms_missing = "m_ppackageimpl is null...";

    EPGSTS OpenFile(const char* a_path);
    EPGSTS OpenScript(const char* a_path);
    EPGSTS OpenPackage(const char* a_path);
    EPGSTS Close();
    void Cleanup();
    EPGSTS Pack();
    EPGSTS Unpack();
    EPGSTS FileFirst();
    EPGSTS FileNext();
    EPGSTS Get(EPGFIELD a_field, char* a_buffer, int a_size);
    EPGSTS Set(EPGFIELD a_field, const char* a_text);
    EPGSTS GetPacket(unsigned char* a_buffer, int a_size, int* a_read, int* a_percent,
                     unsigned char* a_fileDone, EPGDESTINATION a_destination);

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
