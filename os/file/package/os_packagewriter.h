// The class OsPackageWriter, which creates packages and adds files to them, and functions that
// prepare files for a package.

#pragma once

#include "os/file/os_cosfileimpl.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/package/os_filecompressor.h"
#include "os/file/package/os_packageformat.h"

// Creates a package, which is an archive of files, or adds files to an existing package. Call
// Create or Append, then Add and AddFile, then Finish. Until Finish succeeds, an existing package
// isn't changed.
class OsPackageWriter {
public:
    ~OsPackageWriter();

    // Starts a new package. If the file a_path already exists, Finish replaces it. If a_isPrivate
    // is true, only the user of this process can access the package.
    EOSSTS Create(const char* a_path, bool a_isPrivate = false);
    // Starts to add files to an existing package, or starts a new package if there is none.
    // *a_firstFolder receives the path of the first folder in the existing package. Waits up to 10
    // minutes while another process adds files to the package.
    EOSSTS Append(const char* a_path, std::string* a_firstFolder);
    bool IsNewPackage() const { return m_isNew; } // returns false if Append has found a package
    // Returns true if a_path leads to the package file or to its temporary file. Callers use this
    // to avoid adding the package to itself.
    bool IsPackagePath(const std::string& a_path) const;

    // Adds a folder or an empty file.
    EOSSTS Add(const OsPackageEntry& a_entry);
    // Compresses a_content and adds it as a file. If a_content can't be read, a_content is replaced
    // by a temporary file with an error message, which is added instead. Also calls
    // a_progress.EndFile().
    EOSSTS AddFile(OsPackageEntry a_entry, COsFile& a_content, EOSFILECOMPRESSION a_method,
                   OsFileProgress& a_progress);

    // Completes the package and gives it its final name. a_uncompressedBytes is the total size of
    // the uncompressed files that were added. If a_overwrite is false and a file with this name
    // exists, returns OS_STS_ALREADYEXISTS.
    EOSSTS Finish(uint64_t a_uncompressedBytes, bool a_overwrite = true);

private:
    EOSSTS CopyExistingPackage(std::string* a_firstFolder);
    EOSSTS Compress(OsPackageEntry* a_entry, COsFile& a_content, EOSFILECOMPRESSION a_method,
                    OsFileProgress& a_progress);

    OsFileReplacer m_replacer;
    COsFile m_file;                // the temporary file
    COsFileImpl m_existingPackage; // the existing package, which Append has locked
    // True if the package didn't exist, and Append has created an empty file to lock it.
    bool m_hasCreatedEmptyPackage = false;
    bool m_isNew = true;
    uint64_t m_endOffset = 0;  // position for the next entry in m_file
    uint64_t m_totalBytes = 0; // size of the uncompressed files in the existing package
    OsFileCompressor m_compressor;
};

// Returns the name that a folder gets in a package. The result is empty if the path of the folder
// was specified with a slash at its end. In this case, only the content of the folder is added to
// the package.
std::string OsGetFolderNameInPackage(const OsFileProperties& a_folder);

// Returns true if the path a_path is short enough for an entry. Otherwise logs an error and returns
// false.
bool OsIsPathShortEnoughForPackage(const std::string& a_path);

// Returns true for files that must not be added to any package, such as sockets and temporary files
// of the imaging component. If a_includeImages is false, also returns true for images, except for
// those in folders of profiles.
bool OsIsExcludedFromPackage(const OsFileProperties& a_file, bool a_includeImages);

// Opens a file that will be added to a package. If this isn't possible, opens a temporary file with
// an error message instead, so that the other files can still be packaged.
EOSSTS OsOpenFileToPack(COsFile* a_file, const std::string& a_path);
// Creates a temporary file with the content a_text and opens it as a_file, so that
// OsPackageWriter::AddFile can add the text to a package. The file is deleted when a_file is
// closed.
EOSSTS OsCreateTemporaryTextFile(COsFile* a_file, std::string_view a_text);
