// The directory at the end of a file that holds resources: where each of them lies.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"

// Names are compared without regard to case.
struct OsResource {
    std::string name;
    std::string_view data;
};

struct OsResourceDirectory {
    std::string_view image; // the file without its resources
    std::vector<OsResource> resources;

    // OS_STS_NOTAVAILABLE: the file has no directory, all of it is image. OS_STS_FAILED: it has
    // one that points out of the file. The file must outlive what is read.
    EOSSTS Read(std::string_view a_file);
    OsResource* Find(std::string_view a_name);
    // Replaces the resource of that name, or adds it. False when there is no room in the
    // directory, or in it for the name.
    bool Set(std::string_view a_name, std::string_view a_data);
    // The whole file with its resources behind it.
    std::string Write() const;
};
