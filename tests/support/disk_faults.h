// Simulates faults of disks and file systems. They affect only this process.

#pragma once

#include <functional>
#include <string>
#include <sys/resource.h>

// From now on, files of this process can't grow beyond a_bytes: writing more fails, as on a full
// disk.
void LimitFileSize(rlim_t a_bytes);

// From now on, this process is killed when it writes to a file beyond a_bytes.
void KillWhenFileExceeds(rlim_t a_bytes);

// From now on, reading this file fails with EIO, as on a damaged disk. Only one file can be broken
// at a time.
void MakeFileUnreadable(const std::string& a_path);

// Simulates a file system that can't exchange two names in one step, such as a network disk.
//
// The next a_successfulRenames renames succeed. Before the rename that follows them,
// a_beforeNextRename is called, or the process ends if a_beforeNextRename is null. After that,
// exchanging names works again.
void DisableNameExchange(int a_successfulRenames,
                         std::function<void()> a_beforeNextRename = nullptr);

// Calls a_function when the process is about to change the permissions of a file for the next time.
void CallBeforePermissionChange(std::function<void()> a_function);

// From now on, changing the permissions of an open file fails, as in a network folder whose files
// all belong to another user.
void RefusePermissionChanges();

// From now on, inotify_init1() fails, as if other programs had used up the instances of this user.
void UseUpInotifyInstances();

// Makes file permissions apply to root as well, who can otherwise read and write everything. This
// affects the calling thread and the threads that it starts afterwards.
void DropCapabilities();
