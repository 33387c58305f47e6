// The content and the file format of the packages of CPackage. The description of a package comes
// from a script when the package is created, and later from the package file.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The type of a package, or of a file in it. pg_packagescript.cpp contains the complete list of
// types.
enum EPGTYPE : uint32_t {
    PG_TYPE_NONE = 0,
    PG_TYPE_COLORTABLE = 1,
    PG_TYPE_FIRMWARE = 2,
    PG_TYPE_LANGUAGE = 5,
    PG_TYPE_ECDO = 11,
};

// The description of a file in a package (see CPackage).
struct PgFile {
    std::string name;
    std::string description;
    std::string version;
    uint32_t type = 0;
    uint32_t destination = 0; // an EPGDESTINATION
    uint32_t offset = 0;      // position of its data in the package file
    uint32_t size = 0;
    std::array<char, 16> tag = {}; // a copy of an identification in the file's data, if it has one
};

// The description of a package (see CPackage), with the list of its files.
struct PgPackage {
    uint32_t model = 0;
    uint32_t type = 0;
    std::string description;
    std::string version;
    std::vector<PgFile> files;
};

// A package file consists of the byte g_pgFormat, a table with the description of the package, and
// the data of all files in succession.
inline constexpr char g_pgFormat = 1;
inline constexpr size_t g_pgTableSize = 32'768;
inline constexpr size_t g_pgDataStart = 1 + g_pgTableSize;
inline constexpr size_t g_pgMaxFiles = 127;
// The maximum length of strings in the table of a package file.
inline constexpr size_t g_pgMaxNameLength = 63; // for names and descriptions
inline constexpr size_t g_pgMaxVersionLength = 31;

// Converts a_package to the binary table that describes the package in its package file.
std::string PgFormatPackageTable(const PgPackage& a_package);
// Converts the table in a package file back to the description of the package. a_table must have
// g_pgTableSize bytes.
PgPackage PgParsePackageTable(std::string_view a_table);

// Reads the description of a package from the text of a script. If the script contains an error,
// returns false and stores a message in *a_error.
bool PgParseScript(std::string_view a_scriptText, PgPackage* a_package, std::string* a_error);

// Returns the file name extension of a package of this type, such as ".qnpgfw". Returns an empty
// string for types that have none.
std::string_view PgGetFileExtension(uint32_t a_packageType);

// Reads a complete file. After an error, returns false and stores a message with the path in
// *a_error.
bool PgReadFile(const std::string& a_path, std::string* a_content, std::string* a_error);
// Like PgReadFile, but reads only a_size bytes, starting at a_offset.
bool PgReadFilePart(const std::string& a_path, uint32_t a_offset, size_t a_size, char* a_buffer,
                    std::string* a_error);
// Reads the description of a package from the package file. Also fails if the file is incomplete.
bool PgReadPackageDescription(const std::string& a_packagePath, PgPackage* a_package,
                              std::string* a_error);
