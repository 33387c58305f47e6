// Reads and writes the directory of resources in a library file. This file must not need any other
// .cpp file, because the build also uses it in a tool that appends the resources to the library.

#include "os/file/resource/os_resourcedirectory.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <strings.h>

#include "os/base/os_bytes.h"

// The directory is at the end of the file. It consists of 64 entries of 56 bytes. The last entry
// contains only s_mark. The entries before it, from the last to the first, contain the name, the
// offset and the size of a resource. An empty name ends the list.
static constexpr size_t s_entrySize = 56;
static constexpr size_t s_entryCount = 64;
static constexpr size_t s_size = s_entrySize * s_entryCount;
static constexpr size_t s_maxResources = s_entryCount - 2;
static constexpr size_t s_nameSize = 32;
static constexpr size_t s_offsetAt = 32;
static constexpr size_t s_sizeAt = 40;
static constexpr std::string_view s_mark = "@!@tav@!@";

EOSSTS OsResourceDirectory::Read(std::string_view a_fileContent)
{
    image = a_fileContent;
    resources.clear();
    if (a_fileContent.size() < s_size ||
        !a_fileContent.substr(a_fileContent.size() - s_entrySize).starts_with(s_mark)) {
        return OS_STS_NOTAVAILABLE;
    }
    const std::string_view content = a_fileContent.substr(0, a_fileContent.size() - s_size);
    image = content;
    for (size_t index = 1; index <= s_maxResources; ++index) {
        const char* entry = a_fileContent.data() + a_fileContent.size() - (index + 1) * s_entrySize;
        const size_t nameLength = strnlen(entry, s_nameSize);
        if (nameLength == 0) {
            break;
        }
        const uint64_t offset = OsReadLittleEndian<uint64_t>(entry + s_offsetAt);
        const uint64_t size = OsReadLittleEndian<uint64_t>(entry + s_sizeAt);
        if (offset > content.size() || size > content.size() - offset) {
            return OS_STS_FAILED;
        }
        resources.push_back(
            {std::string(entry, nameLength),
             content.substr(static_cast<size_t>(offset), static_cast<size_t>(size))});
        image = content.substr(0, std::min(image.size(), static_cast<size_t>(offset)));
    }
    return OS_STS_SUCCESS;
}

OsResource* OsResourceDirectory::Find(std::string_view a_name)
{
    for (OsResource& resource : resources) {
        if (resource.name.size() == a_name.size() &&
            strncasecmp(resource.name.data(), a_name.data(), a_name.size()) == 0) {
            return &resource;
        }
    }
    return nullptr;
}

bool OsResourceDirectory::Set(std::string_view a_name, std::string_view a_data)
{
    if (OsResource* resource = Find(a_name)) {
        resource->data = a_data;
        return true;
    }
    if (a_name.empty() || a_name.size() >= s_nameSize || resources.size() == s_maxResources) {
        return false;
    }
    resources.push_back({std::string(a_name), a_data});
    return true;
}

std::string OsResourceDirectory::Write() const
{
    std::string file(image);
    std::string directory(s_size, '\0');
    s_mark.copy(directory.data() + s_size - s_entrySize, s_mark.size());
    char* entry = directory.data() + s_size - s_entrySize;
    for (const OsResource& resource : resources) {
        entry -= s_entrySize;
        resource.name.copy(entry, s_nameSize - 1);
        OsWriteLittleEndian<uint64_t>(entry + s_offsetAt, file.size());
        OsWriteLittleEndian<uint64_t>(entry + s_sizeAt, resource.data.size());
        file += resource.data;
    }
    return file + directory;
}
