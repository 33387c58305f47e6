// Writes a package, or adds to one. What isn't finished leaves nothing behind: a new package goes
// again, and an old one is as it was.

#pragma once

#include "os/file/package/os_filecompressor.h"
#include "os/file/package/os_packageformat.h"

class OsPackageWriter {
public:
    ~OsPackageWriter();

    EOSSTS Create(const char* a_path);
    // Makes a new package when there is no file, or an empty one. a_firstFolder gets the name of
    // the first folder in an old one.
    EOSSTS Append(const char* a_path, std::string* a_firstFolder);
    bool IsNew() const { return m_start == 0; }
    bool IsPackage(const char* a_path) const; // an absolute path

    EOSSTS Add(const OsPackageEntry& a_entry);
    // Tells a_progress also of the end of the file.
    EOSSTS AddFile(OsPackageEntry a_entry, COsFile& a_content, EOSFILECOMPRESSION a_method,
                   OsFileProgress& a_progress);

    // a_bytes is the size of all files that were added. Flushed, the package outlives the system.
    EOSSTS Finish(uint64_t a_bytes, bool a_flush);

private:
    EOSSTS Open(const char* a_path, EOSFILEOPEN a_open);
    EOSSTS Begin();

    COsFile m_file;
    bool m_isBegun = false; // what is in the file now is ours to take back
    std::string m_path;
    uint64_t m_start = 0; // of what we add
    uint64_t m_end = 0;
    uint64_t m_totalBytes = 0;
    OsFileCompressor m_compressor;
};

// What a folder is called in a package. Empty when its path ended with a slash: then only what it
// holds is wanted.
std::string OsNameInPackage(const OsFileInfo& a_folder);

// False, with a line in the log, when a name has no room in an entry.
bool OsFitsInPackage(const std::string& a_name);

// What no package takes, whoever makes it. Pictures that belong to profiles are no images.
bool OsIsLeftOut(const OsFileInfo& a_file, bool a_withImages);

// Opens a file that goes into a package. One that can't be read doesn't stop the package: a line
// that says why stands for it.
EOSSTS OsOpenForPackage(COsFile* a_file, const char* a_path);
