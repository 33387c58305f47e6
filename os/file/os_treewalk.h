// The walk through a folder tree that packages and copies share.

#pragma once

#include <functional>
#include <string>

#include "os/file/os_cosfileimpl.h"

enum class OsWalkStep { FILE, ENTER, LEAVE };

struct OsWalkEntry {
    OsWalkStep step;
    const OsFoundFile& file; // at LEAVE as it was at ENTER
    const std::string& path; // from where the walk began
    unsigned level;          // 0 where it began
};

class OsWalk {
public:
    std::string pattern; // of what it begins with: a file, or several by "*" and "?"
    bool recurse = true;
    unsigned levels = UINT32_MAX; // a folder below the last one ends the walk: OS_STS_FAILED

    // What it does with an entry. OS_STS_NOTHING passes over it, a folder with all that it holds;
    // everything else but OS_STS_SUCCESS ends the walk, which gives it as its result.
    std::function<EOSSTS(const OsWalkEntry& a_entry)> visit;

    // In the order of the system, each folder with all below it, also through links, but never
    // round in a circle. What vanishes meanwhile is passed over.
    EOSSTS Run();
    // What nobody lets us read doesn't end the walk, but it is missing: the first reason.
    EOSSTS GetMissing() const { return m_missing; }

private:
    struct Folder;
    EOSSTS List(const Folder& a_folder, const std::string& a_pattern);
    EOSSTS VisitName(const Folder& a_folder, const std::string& a_name);
    EOSSTS Visit(const Folder& a_folder, const OsFoundFile& a_file);
    void Miss(EOSSTS a_reason, const std::string& a_path);

    EOSSTS m_missing = OS_STS_SUCCESS;
};
