// What a package of colour tables or firmware holds: read from a script by who builds it, from the
// table at the start of its file by who uses it.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum EPGTYPE : uint32_t { // those that the code names
    PG_TYPE_NONE = 0,
    PG_TYPE_COLORTABLE = 1,
    PG_TYPE_FIRMWARE = 2,
    PG_TYPE_LANGUAGE = 5,
    PG_TYPE_ECDO = 11,
};

struct PgFile {
    std::string name;
    std::string description;
    std::string version;
    uint32_t type = 0;
    uint32_t destination = 0;
    uint32_t offset = 0; // of its data, in the package file
    uint32_t size = 0;
    std::array<char, 16> tag = {};
};

struct PgPackage {
    uint32_t model = 0;
    uint32_t type = 0;
    std::string description;
    std::string version;
    std::vector<PgFile> files;
};

// The file: a byte that names the format, the table, and the data of the files one after the other.
inline constexpr char g_pgFormat = 1;
inline constexpr size_t g_pgTableSize = 32'768;
inline constexpr size_t g_pgDataStart = 1 + g_pgTableSize;
inline constexpr size_t g_pgMostFiles = 127;
// The longest texts that the table has room for.
inline constexpr size_t g_pgLongestName = 63; // also of a description
inline constexpr size_t g_pgLongestVersion = 31;

std::string PgWriteTable(const PgPackage& a_package);
PgPackage PgReadTable(std::string_view a_table);

// Fills in what the script says; the error names the line where it went wrong.
bool PgReadScript(std::string_view a_script, PgPackage* a_package, std::string* a_error);

// The ending of a package's file name; some types have none.
std::string_view PgExtension(uint32_t a_packageType);

// Parts of files. Without success the error says what went wrong with which file.
bool PgReadFile(const std::string& a_path, std::string* a_content, std::string* a_error);
bool PgReadPiece(const std::string& a_path, uint32_t a_offset, size_t a_size, char* a_buffer,
                 std::string* a_error);
// The table of a package file that is complete.
bool PgReadHead(const std::string& a_path, PgPackage* a_package, std::string* a_error);
