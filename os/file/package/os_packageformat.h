// The format of packages. A package consists of a header and a sequence of entries.
//
// The entry of a file is followed by the compressed content of the file. The entry of a folder
// comes before the entries of its content, and is usually repeated after them.

#pragma once

#include <string>

#include "os/file/package/os_cosfilepackage.h"

// The header at the start of a package.
struct OsPackageHeader {
    static constexpr uint32_t ms_size = 24;
    uint32_t headerSize = ms_size; // in bytes
    uint32_t entrySize = 0;        // size of each entry without the content that follows it
    // Total size of the uncompressed files. 0 if COsFile::PackageCreate created the package.
    uint64_t totalBytes = 0;
};

// The entry for a file or folder.
struct OsPackageEntry {
    static constexpr uint32_t ms_size = 304;
    static constexpr size_t ms_maxNameLength = 255;
    uint64_t size = 0; // of the compressed content that follows this entry
    std::string name;  // the path of the file or folder in the package
    EOSFILETYPE type = OS_FILETYPE_FOLDER;
    EOSFILEACCESS access = OS_FILEACCESS_READWRITE;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
};

// Writes the header of a package to the current position of a_package. For a_uncompressedBytes, see
// OsPackageHeader::totalBytes.
EOSSTS OsWritePackageHeader(COsFile& a_package, uint64_t a_uncompressedBytes);
// Writes an entry to the current position of a_package, without the content that follows it.
EOSSTS OsWritePackageEntryHeader(COsFile& a_package, const OsPackageEntry& a_entry);

// Reads the header and the entries of a package. Call ReadHeader first, then ReadNextEntryHeader
// until it no longer returns OS_STS_SUCCESS.
class OsPackageReader {
public:
    // a_package must remain open as long as this object is used.
    explicit OsPackageReader(COsFile& a_package) : m_package(a_package) {}

    EOSSTS ReadHeader();
    // Reads the next entry, and moves the position of the package file to the content that follows
    // the entry. Returns OS_STS_NOTHING at the end of the package.
    EOSSTS ReadNextEntryHeader(OsPackageEntry* a_entry);

    const OsPackageHeader& GetHeader() const { return m_header; }
    // Returns the position of the last entry that ReadNextEntryHeader has tried to read.
    uint64_t GetCurrentEntryOffset() const { return m_entryOffset; }
    uint64_t GetSize() const { return m_size; } // size of the package in bytes

private:
    COsFile& m_package;
    OsPackageHeader m_header;
    uint64_t m_size = 0;
    uint64_t m_entryOffset = 0;
    uint64_t m_nextEntryOffset = 0;
};
