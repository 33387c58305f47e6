// Functions that create, rename and delete files and folders, and change their permissions. Like
// OsOpenFile, they don't follow untrusted symbolic links. Use them instead of the functions of the
// system, such as unlink(), because another user can replace a folder by a link at any moment.
//
// On failure, the functions return false and set errno. If an untrusted link leads to the folder of
// the file, errno is EACCES. If there isn't enough memory, errno is ENOMEM.

#pragma once

#include <dirent.h>
#include <filesystem>
#include <string>

#include "os/base/os_fd.h"

// Returns the part of a_path up to and including the last slash, or "./" if there is no slash.
std::string OsGetParentFolder(const std::string& a_path);

// The open folder that contains a file. Pass Get and GetName to functions such as unlinkat(). If
// the folder can't be opened, the object converts to false.
class OsOpenParent {
public:
    explicit OsOpenParent(std::string_view a_path);
    explicit operator bool() const { return static_cast<bool>(m_folder); }
    int Get() const { return m_folder.Get(); }
    const char* GetName() const { return m_name.c_str(); }

private:
    OsFd m_folder;
    std::string m_name;
};

// Opens a folder like fdopendir(), but always takes ownership of a_folder. Returns null on failure.
DIR* OsOpenFolderToRead(OsFd a_folder);

bool OsUnlink(const std::string& a_path); // deletes a file or a symbolic link
// Deletes a file, a symbolic link or an empty folder. Succeeds if there is nothing at a_path.
bool OsRemove(const std::string& a_path);
bool OsRemoveAll(const std::string& a_path); // like OsRemove, but also deletes the folder's content
// a_flags are those of renameat2(), such as RENAME_NOREPLACE.
bool OsRename(const std::string& a_from, const std::string& a_to, unsigned a_flags = 0);
bool OsCreateHardLink(const std::string& a_file, const std::string& a_link);
// Sets the permissions of a file or folder. Follows trusted links.
bool OsSetPermissions(const std::string& a_path, mode_t a_mode);
// Creates a file for reading and writing that only the user of this process can access. Deletes any
// file or link with this name first. The new file contains a byte, so that OsSetModeIfEmpty doesn't
// open it to others if they move it. Returns an empty OsFd and sets errno on failure.
OsFd OsCreatePrivateFile(const std::string& a_path);
// Creates a folder with the default permissions of this process.
bool OsMakeFolder(const std::string& a_path);
// Like OsMakeFolder, but also creates missing parent folders, and succeeds if the folder exists.
bool OsMakeFolders(const std::filesystem::path& a_path);
// Creates a folder with the permissions a_mode, regardless of the umask of the process. Other
// processes never see the folder without these permissions. Fails if the folder already exists.
bool OsCreateFolderWithMode(const std::string& a_path, mode_t a_mode = 0777);
