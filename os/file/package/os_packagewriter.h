// Writes a package, or adds to one. It is a new file in any case, which takes the place of the old
// one when it is complete: what isn't finished leaves everything as it was.

#pragma once

#include "os/file/os_cosfileimpl.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/package/os_filecompressor.h"
#include "os/file/package/os_packageformat.h"

class OsPackageWriter {
public:
    ~OsPackageWriter();

    EOSSTS Create(const char* a_path);
    // Makes a new package when there is no file, or an empty one. a_firstFolder gets the name of
    // the first folder in an old one. Others who add to it wait until we have finished.
    EOSSTS Append(const char* a_path, std::string* a_firstFolder);
    bool IsNew() const { return m_isNew; }
    // True for the absolute path of the old package or of the new one.
    bool IsPackage(const std::string& a_path) const;

    EOSSTS Add(const OsPackageEntry& a_entry);
    // Tells a_progress also of the end of the file. When the content can't be read, a_content
    // becomes a file that says why.
    EOSSTS AddFile(OsPackageEntry a_entry, COsFile& a_content, EOSFILECOMPRESSION a_method,
                   OsFileProgress& a_progress);

    // a_bytes is the size of all files that were added.
    EOSSTS Finish(uint64_t a_bytes, bool a_mayReplace = true);

private:
    EOSSTS CopyOld(std::string* a_firstFolder);
    EOSSTS Compress(OsPackageEntry* a_entry, COsFile& a_content, EOSFILECOMPRESSION a_method,
                    OsFileProgress& a_progress);

    OsSuccessor m_successor;
    COsFile m_file;        // the successor
    COsFileImpl m_old;     // locked while we add to it
    bool m_isMade = false; // m_old is an empty file of ours, which only holds the lock
    bool m_isNew = true;
    uint64_t m_end = 0;
    uint64_t m_totalBytes = 0;
    OsFileCompressor m_compressor;
};

// What a folder is called in a package. Empty when its path ended with a slash: then only what it
// holds is wanted.
std::string OsNameInPackage(const OsFoundFile& a_folder);

// False, with a line in the log, when a name has no room in an entry.
bool OsFitsInPackage(const std::string& a_name);

// What no package takes, whoever makes it. Pictures that belong to profiles are no images.
bool OsIsLeftOut(const OsFoundFile& a_file, bool a_withImages);

// Opens a file that goes into a package. One that can't be read doesn't stop the package: a line
// that says why stands for it.
EOSSTS OsOpenForPackage(COsFile* a_file, const std::string& a_path);
// A text that goes there in place of a file. It lies in one that vanishes when it is closed.
EOSSTS OsOpenTextForPackage(COsFile* a_file, std::string_view a_text);
