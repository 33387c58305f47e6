// The class OsFolderWalker, which visits all files and folders in a folder tree.

#pragma once

#include <functional>
#include <string>

#include "os/file/os_cosfileimpl.h"

// Why OsFolderWalker::visit is called: for a file, before the content of a folder, or after this
// content.
enum class OsWalkStep { FILE, ENTER, LEAVE };

// The argument of OsFolderWalker::visit, which describes a file or folder.
struct OsWalkEntry {
    OsWalkStep step;
    const OsFileProperties& file; // the same data for ENTER and LEAVE
    const std::string& path;      // relative to the folder in which the walk starts
    unsigned level; // depth: 0 for files and folders in the folder in which the walk starts
};

// Visits the files and folders in a folder tree. Set the public members, then call Run.
class OsFolderWalker {
public:
    std::string pattern; // the path to visit; its last part may contain '*' and '?'
    bool recurse = true; // if false, folders are skipped
    // The maximum number of levels in the tree. The last of these levels may contain only files: if
    // there is a folder, Run fails with OS_STS_FAILED.
    unsigned maxDepth = UINT32_MAX;

    // Called once for each file, and twice for each folder: before and after its content.
    // OS_STS_NOTHING from the first call skips the folder. Any other status except OS_STS_SUCCESS
    // ends the walk and is returned by Run.
    std::function<EOSSTS(const OsWalkEntry& a_entry)> visit;

    // Visits the files and folders in no particular order. Follows symbolic links, unless a link
    // leads back to a folder that contains it. Untrusted links to folders count as unreadable.
    // Untrusted links to files are visited, so open all files with OsOpenFile.
    //
    // Returns OS_STS_FILENOTFOUND if the parent folder in `pattern` doesn't exist, or if nothing
    // matches the wildcards in `pattern`. These cases aren't errors:
    // - `pattern` contains no wildcards, and the file doesn't exist.
    // - The last part of `pattern` is "*", and the folder is empty.
    EOSSTS Run();
    // Returns the error for the first file or folder that could not be read, or OS_STS_SUCCESS.
    // Such files and folders are skipped and don't end the walk.
    EOSSTS GetFirstReadError() const { return m_firstReadError; }

private:
    struct Folder;
    EOSSTS VisitFolderContent(const Folder& a_folder, const std::string& a_pattern);
    EOSSTS VisitEntry(const Folder& a_folder, const std::string& a_name);
    EOSSTS Visit(const Folder& a_folder, const OsFileProperties& a_file);
    void StoreFirstReadError(EOSSTS a_error, const std::string& a_path);

    EOSSTS m_firstReadError = OS_STS_SUCCESS;
};
