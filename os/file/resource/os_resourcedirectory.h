// Reads and writes the resources in a library file. The resource directory, a table at the end of
// the file, contains the name and the position of each resource.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"

// A resource, which is a named block of data. Names aren't case-sensitive.
struct OsResource {
    std::string name;
    std::string_view data;
};

// The resources of a library file. To change them, call Read, then Set, then Write. The file
// content and the data that are passed to Read and Set aren't copied, so they must remain valid as
// long as this object is used.
struct OsResourceDirectory {
    std::string_view image; // the content of the file without its resources
    std::vector<OsResource> resources;

    // Reads the resources of a library file. a_fileContent is the complete content of the file.
    // Returns OS_STS_NOTAVAILABLE if the file has no table of resources at its end, and
    // OS_STS_FAILED if the table contains a position outside the file.
    EOSSTS Read(std::string_view a_fileContent);
    // Returns the resource with this name, or null.
    OsResource* Find(std::string_view a_name);
    // Replaces the resource with this name, or adds it. Returns false if there are too many
    // resources, or if the name is empty or too long.
    bool Set(std::string_view a_name, std::string_view a_data);
    // Returns the new content of the library file, including the resources.
    std::string Write() const;
};
