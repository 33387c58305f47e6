// What a package consists of: a header, then entries, each with the compressed file that it names
// behind it. A folder has an entry in front of all that it holds, and the same again at its end.

#pragma once

#include <string>

#include "os/file/package/os_cosfilepackage.h"

struct OsPackageHeader {
    static constexpr uint32_t ms_size = 24;
    uint32_t headerSize = ms_size;
    uint32_t entrySize = 0;
    uint64_t totalBytes = 0; // of the files as they were
};

struct OsPackageEntry {
    static constexpr uint32_t ms_size = 304;
    static constexpr size_t ms_mostName = 255;
    uint64_t size = 0; // of what follows
    std::string name;  // with the names of the folders above it
    EOSFILETYPE type = OS_FILETYPE_FOLDER;
    EOSFILEACCESS access = OS_FILEACCESS_READWRITE;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
};

// At the position of the file.
EOSSTS OsWritePackageHeader(COsFile& a_package, uint64_t a_totalBytes);
EOSSTS OsWritePackageEntry(COsFile& a_package, const OsPackageEntry& a_entry);

// Reads a package from its beginning to its end, or to where it is damaged.
class OsPackageReader {
public:
    // The package stays the caller's, and open.
    explicit OsPackageReader(COsFile& a_package) : m_package(a_package) {}

    EOSSTS ReadHeader();
    // Leaves the file at what follows the entry. OS_STS_NOTHING at the end.
    EOSSTS ReadEntry(OsPackageEntry* a_entry);

    const OsPackageHeader& GetHeader() const { return m_header; }
    uint64_t GetOffset() const { return m_offset; } // of the entry that was read last
    uint64_t GetSize() const { return m_size; }

private:
    COsFile& m_package;
    OsPackageHeader m_header;
    uint64_t m_size = 0;
    uint64_t m_offset = 0;
    uint64_t m_next = 0;
};
