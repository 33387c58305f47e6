// What happens to files on real machines, for this process alone.

#pragma once

#include <functional>
#include <string>
#include <sys/resource.h>

// From here on no file can grow above a_bytes, as on a full disk.
void FillDisk(rlim_t a_bytes);

// Whoever makes a file grow above a_bytes is killed half-way.
void DieWhenWriting(rlim_t a_bytes);

// The disk can't read this file any more, though it is there.
void BreakFile(const std::string& a_path);

// Two names can't be exchanged, as on network disks, and before the next rename but so many that
// happens; else the process ends instead.
void RenamePlainly(int a_renames, std::function<void()> a_meanwhile = nullptr);

// The process ends instead of its next change of permissions.
void DieWhenSharing();

// The administrator may read and write everything. After this the permissions hold for him too, in
// this thread and those that it starts.
void ObeyPermissions();
