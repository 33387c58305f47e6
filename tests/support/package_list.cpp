#include "tests/support/package_list.h"

std::vector<OsPackageEntry> ReadPackageEntries(const std::string& a_packagePath,
                                               OsPackageHeader* a_header)
{
    COsFile file;
    std::ignore = file.Open(a_packagePath.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                            OS_FILESHARE_READWRITE);
    OsPackageReader reader(file);
    OsPackageEntry entry;
    std::vector<OsPackageEntry> entries;
    if (reader.ReadHeader() == OS_STS_SUCCESS) {
        while (reader.ReadNextEntryHeader(&entry) == OS_STS_SUCCESS) {
            entries.push_back(entry);
        }
    }
    if (a_header != nullptr) {
        *a_header = reader.GetHeader();
    }
    return entries;
}
