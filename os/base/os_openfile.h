// Opens files without following untrusted symbolic links, and tells which files can be trusted. In
// a folder that all users can write to, any user can create a link that leads a program with more
// rights to another file, and can replace or move the files of others.
//
// To delete, rename or create other things in such a folder, use os/base/os_fileactions.h.

#pragma once

#include <string>

#include "os/base/os_fd.h"

// Opens a file like open(), with O_CLOEXEC, but doesn't follow untrusted symbolic links. A link is
// untrusted if it belongs neither to root nor to the user of this process, and if its owner could
// have put it there himself.
//
// In a shared folder, other users can also move links of root and of this user. Such a link is
// followed only if all users may do with its target what the caller wants to do. Otherwise errno is
// EACCES.
//
// On failure returns an empty OsFd and sets errno. If a_path contains an untrusted link, errno is
// EACCES. Exception: if a_path itself is the untrusted link, O_CREAT without O_EXCL replaces the
// link by a new file, provided that this process may delete the link.
//
// Normally, a new file in a shared folder gets the permissions that OsGetSharedFileMode returns,
// instead of a_mode. With O_EXCL, it gets a_mode.
OsFd OsOpenFile(const std::string& a_path, int a_flags, mode_t a_mode = 0);
// Returns whether a_path, or one of the folders that lead to it, is an untrusted symbolic link (see
// OsOpenFile). If so, also logs the link and sets errno to EACCES.
//
// If a_target isn't null and there is no such link, *a_target receives the path without any links.
bool OsHasUntrustedSymlink(const std::string& a_path, std::string* a_target = nullptr);
// Returns true if the open file a_file, whose path is a_path, is in a shared folder, but no other
// user can read it. Such a file must not be copied for others: it may contain passwords or scanned
// pages, and another user could have moved it to a_path. Also logs this.
bool OsIsClosedSharedFile(const std::string& a_path, const OsFd& a_file);
// Returns true if no other user, except root, can change the open file a_file or replace it at its
// absolute path a_path. Checks the owners and permissions of the file and of all folders that lead
// to it. The file alone proves nothing: in a folder that others can write to, they can also move a
// file of this user to a_path, into which they have written before.
bool OsIsProtectedFile(const std::string& a_path, const OsFd& a_file);
