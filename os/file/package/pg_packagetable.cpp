// Reads and writes the table at the start of a package file. It consists of 128 records of 256
// bytes. The first record describes the package, and the others describe its files.

#include "os/file/package/pg_package.h"

#include <cstring>

#include "os/base/os_bytes.h"

namespace {

constexpr size_t s_recordSize = 256;
static_assert((1 + g_pgMaxFiles) * s_recordSize == g_pgTableSize);

// The positions of the fields in the first record, which describes the package.
enum PackageField : size_t {
    MODEL = 0,
    PACKAGETYPE = 4,
    PACKAGEDESCRIPTION = 8,
    PACKAGEVERSION = 72
};
// The positions of the fields in a record that describes a file.
enum FileField : size_t {
    NAME = 0,
    TYPE = 64,
    DESTINATION = 68,
    OFFSET = 72,
    SIZE = 76,
    DESCRIPTION = 80,
    VERSION = 144,
    TAG = 176,
};

// Reads a string of up to a_maxLength characters, which ends with a NUL if it is shorter.
std::string ReadText(const char* a_field, size_t a_maxLength)
{
    return {a_field, strnlen(a_field, a_maxLength)};
}

void WriteText(char* a_field, size_t a_maxLength, const std::string& a_text)
{
    a_text.copy(a_field, a_maxLength);
}

} // namespace

std::string PgFormatPackageTable(const PgPackage& a_package)
{
    std::string table(g_pgTableSize, '\0');
    char* record = table.data();
    OsWriteLittleEndian<uint32_t>(record + MODEL, a_package.model);
    OsWriteLittleEndian<uint32_t>(record + PACKAGETYPE, a_package.type);
    WriteText(record + PACKAGEDESCRIPTION, g_pgMaxNameLength, a_package.description);
    WriteText(record + PACKAGEVERSION, g_pgMaxVersionLength, a_package.version);
    for (const PgFile& file : a_package.files) {
        record += s_recordSize;
        WriteText(record + NAME, g_pgMaxNameLength, file.name);
        OsWriteLittleEndian<uint32_t>(record + TYPE, file.type);
        OsWriteLittleEndian<uint32_t>(record + DESTINATION, file.destination);
        OsWriteLittleEndian<uint32_t>(record + OFFSET, file.offset);
        OsWriteLittleEndian<uint32_t>(record + SIZE, file.size);
        WriteText(record + DESCRIPTION, g_pgMaxNameLength, file.description);
        WriteText(record + VERSION, g_pgMaxVersionLength, file.version);
        std::memcpy(record + TAG, file.tag.data(), file.tag.size());
    }
    return table;
}

PgPackage PgParsePackageTable(std::string_view a_table)
{
    PgPackage package;
    const char* record = a_table.data();
    package.model = OsReadLittleEndian<uint32_t>(record + MODEL);
    package.type = OsReadLittleEndian<uint32_t>(record + PACKAGETYPE);
    package.description = ReadText(record + PACKAGEDESCRIPTION, g_pgMaxNameLength);
    package.version = ReadText(record + PACKAGEVERSION, g_pgMaxVersionLength);
    while (package.files.size() < g_pgMaxFiles) {
        record += s_recordSize;
        PgFile file;
        file.name = ReadText(record + NAME, g_pgMaxNameLength);
        if (file.name.empty()) {
            break;
        }
        file.type = OsReadLittleEndian<uint32_t>(record + TYPE);
        file.destination = OsReadLittleEndian<uint32_t>(record + DESTINATION);
        file.offset = OsReadLittleEndian<uint32_t>(record + OFFSET);
        file.size = OsReadLittleEndian<uint32_t>(record + SIZE);
        file.description = ReadText(record + DESCRIPTION, g_pgMaxNameLength);
        file.version = ReadText(record + VERSION, g_pgMaxVersionLength);
        std::memcpy(file.tag.data(), record + TAG, file.tag.size());
        package.files.push_back(file);
    }
    return package;
}
