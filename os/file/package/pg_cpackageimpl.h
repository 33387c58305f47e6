// CPackageImpl, the implementation of CPackage.

#pragma once

#include <string>

#include "os/file/os_cosfile.h"
#include "os/file/package/pg_cpackage.h"
#include "os/file/package/pg_package.h"

class CPackageImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_ppackageimpl is null...";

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
    // How far GetPacket has read the files for one component, such as the scanner (see
    // EPGDESTINATION). All sizes are in bytes.
    struct ReadProgress {
        size_t file = 0;            // index of the current file in m_package.files
        uint32_t fileBytesRead = 0; // already read from the current file
        uint64_t read = 0;          // already read from all files
        uint64_t totalBytes = 0;    // total size of these files
    };

    EPGSTS Fail(const char* a_operation, const std::string& a_what); // stores and logs an error
    void SetPackagePropertiesFromPath(const std::string& a_scriptPath);
    std::string GetFieldText(EPGFIELD a_field, const PgFile& a_file) const;
    // Returns the path of the file a_fileName in the folder that contains the package file.
    std::string GetPathInPackageFolder(const std::string& a_fileName) const;
    // Returns true if a_fileName is the name of the package file itself.
    bool IsNameOfThisPackage(const std::string& a_fileName) const;
    bool BeginReadingFilesFor(EPGDESTINATION a_destination);
    EPGSTS ReadNextBytes(const PgFile& a_file, unsigned char* a_buffer, size_t a_size);
    void EndReadingFiles();

    std::string m_path;  // of the package
    std::string m_error; // the message of the last error
    PgPackage m_package;
    size_t m_currentFile = 0; // index of the file to which Get refers
    COsFile m_packageFile;    // the package, which is open while GetPacket reads it
    ReadProgress m_readProgress;
};
