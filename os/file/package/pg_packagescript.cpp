// Reads the script of a package. A script contains a section [PACKAGE], and a section [FILE] for
// each file. The sections consist of lines of the form KEY=value.

#include "os/file/package/pg_package.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "os/base/os_coslog.h"
#include "os/file/package/pg_cpackage.h"

namespace {

constexpr std::string_view s_blanks = " \t";

// A type of packages or files, and its name in scripts.
struct TypeName {
    std::string_view word;
    uint32_t type;
    bool isForPackages;         // false if only files can have this type
    std::string_view extension; // extension of package files with this type
};
constexpr TypeName s_types[] = {
    {"COLORTABLE", 1, true, ".qnpgct"}, {"FIRMWARE", 2, true, ".qnpgfw"},
    {"GAMMATABLE", 3, false, ""},       {"INFO", 4, false, ""},
    {"LANGUAGE", 5, true, ".qnpglg"},   {"MISCELLANEOUS", 6, true, ""},
    {"REBOOT", 7, false, ""},           {"GAMMA", 8, false, ""},
    {"COLOR_YCC", 9, false, ""},        {"COLOR_CC", 10, false, ""},
    {"ECDO", 11, true, ".qnpgcd"},      {"MCDO", 12, true, ".qnpgcd"},
};

struct DestinationName {
    std::string_view word;
    uint32_t destination;
};
constexpr DestinationName s_destinations[] = {
    {"SCANNER", PG_DESTINATION_SCANNER},
    {"MIREL", PG_DESTINATION_MIREL},
    {"NONE", PG_DESTINATION_NONE},
};

template <class Table>
auto FindRowByKeyword(const Table& a_table, std::string_view a_keyword)
{
    const auto found =
        std::find_if(std::begin(a_table), std::end(a_table),
                     [a_keyword](const auto& a_row) { return a_row.word == a_keyword; });
    return found == std::end(a_table) ? nullptr : &*found;
}

std::string_view Trim(std::string_view a_text)
{
    const size_t begin = a_text.find_first_not_of(s_blanks);
    return begin == a_text.npos
               ? ""
               : a_text.substr(begin, a_text.find_last_not_of(s_blanks) + 1 - begin);
}

std::string_view Unquote(std::string_view a_text)
{
    a_text.remove_prefix(a_text.starts_with('"'));
    a_text.remove_suffix(a_text.ends_with('"'));
    return a_text;
}

// Reads a script line by line and stores its values in a PgPackage. Stops at the first error.
class ScriptReader {
public:
    explicit ScriptReader(PgPackage* a_package) : m_package(a_package) {}

    bool Read(std::string_view a_script);
    const std::string& GetError() const { return m_error; }

private:
    bool ParseLine();
    bool ParseSectionLine();
    bool ParsePackageKey(std::string_view a_key, std::string_view a_value);
    bool ParseFileKey(PgFile* a_file, std::string_view a_key, std::string_view a_value);
    bool ParseType(uint32_t* a_type, std::string_view a_value);
    bool CheckRequiredKeys();

    // Stores a value. Ignores a value that is too long for the table of the package file, so that
    // CheckRequiredKeys reports it as missing if it is required.
    static bool StoreIfShortEnough(std::string* a_field, size_t a_maxLength,
                                   std::string_view a_value);
    bool Fail(std::string_view a_what, std::string_view a_text);

    PgPackage* const m_package;
    bool m_isInFile = false;
    // The line that was read last, and its number, for error messages. Empty lines and lines that
    // contain only a comment are skipped.
    std::string_view m_line;
    long m_number = 1;
    std::string m_error;
};

bool ScriptReader::Fail(std::string_view a_what, std::string_view a_text)
{
    m_error = std::string(a_what) + ' ' + std::to_string(m_number) + ": " + std::string(a_text);
    return false;
}

bool ScriptReader::StoreIfShortEnough(std::string* a_field, size_t a_maxLength,
                                      std::string_view a_value)
{
    if (a_value.size() > a_maxLength) {
        OS_LOG_SEVERE("SStrCpy failed...<%.*s>", static_cast<int>(a_value.size()), a_value.data());
    } else {
        *a_field = a_value;
    }
    return true;
}

bool ScriptReader::Read(std::string_view a_script)
{
    long number = 1;
    while (!a_script.empty()) {
        const size_t end = std::min(a_script.find_first_of("\r\n"), a_script.size());
        const std::string_view text = a_script.substr(0, end);
        if (const std::string_view line = Trim(text.substr(0, text.find(';'))); !line.empty()) {
            m_line = line;
            m_number = number;
            if (!ParseLine()) {
                return false;
            }
        }
        number += end < a_script.size() && a_script[end] == '\n';
        a_script.remove_prefix(std::min(end + 1, a_script.size()));
    }
    return CheckRequiredKeys();
}

bool ScriptReader::ParseLine()
{
    if (m_line.starts_with('[')) {
        return ParseSectionLine();
    }
    const size_t equals = m_line.find('=');
    if (equals == m_line.npos) {
        return Fail("Unexpected line", m_line);
    }
    const std::string_view key = Trim(m_line.substr(0, equals));
    const std::string_view value = Unquote(Trim(m_line.substr(equals + 1)));
    return m_isInFile ? ParseFileKey(&m_package->files.back(), key, value)
                      : ParsePackageKey(key, value);
}

bool ScriptReader::ParseSectionLine()
{
    m_isInFile = m_line == "[FILE]";
    if (!m_isInFile) {
        return m_line == "[PACKAGE]" || Fail("Unexpected '[' on line", m_line);
    }
    if (m_package->files.size() == g_pgMaxFiles) {
        return Fail("Too many files on line", m_line);
    }
    m_package->files.emplace_back();
    return true;
}

bool ScriptReader::ParsePackageKey(std::string_view a_key, std::string_view a_value)
{
    if (a_key == "MODEL") {
        m_package->model =
            static_cast<uint32_t>(std::strtoul(std::string(a_value).c_str(), nullptr, 10));
        return true;
    }
    if (a_key == "TYPE") {
        return ParseType(&m_package->type, a_value);
    }
    if (a_key == "VERSION") {
        return StoreIfShortEnough(&m_package->version, g_pgMaxVersionLength, a_value);
    }
    if (a_key == "DESCRIPTION") {
        return StoreIfShortEnough(&m_package->description, g_pgMaxNameLength, a_value);
    }
    const bool isForFiles = a_key == "NAME" || a_key == "DESTINATION";
    return Fail(isForFiles ? "Invalid field on line" : "Unrecognized field on line", m_line);
}

bool ScriptReader::ParseFileKey(PgFile* a_file, std::string_view a_key, std::string_view a_value)
{
    if (a_key == "NAME") {
        return StoreIfShortEnough(&a_file->name, g_pgMaxNameLength, a_value);
    }
    if (a_key == "DESTINATION") {
        const DestinationName* found = FindRowByKeyword(s_destinations, a_value);
        if (found == nullptr) {
            return Fail("Unrecognized value on line", a_value);
        }
        a_file->destination = found->destination;
        return true;
    }
    if (a_key == "TYPE") {
        return ParseType(&a_file->type, a_value);
    }
    if (a_key == "VERSION") {
        return StoreIfShortEnough(&a_file->version, g_pgMaxVersionLength, a_value);
    }
    if (a_key == "DESCRIPTION") {
        return StoreIfShortEnough(&a_file->description, g_pgMaxNameLength, a_value);
    }
    return Fail(a_key == "MODEL" ? "Invalid field on line" : "Unrecognized field on line", m_line);
}

bool ScriptReader::ParseType(uint32_t* a_type, std::string_view a_value)
{
    const TypeName* found = FindRowByKeyword(s_types, a_value);
    if (found == nullptr) {
        return Fail("Unrecognized value on line", a_value);
    }
    if (!m_isInFile && !found->isForPackages) {
        return Fail("Invalid value on line", a_value);
    }
    *a_type = found->type;
    return true;
}

bool ScriptReader::CheckRequiredKeys()
{
    if (m_package->description.empty()) {
        return Fail("Missing", m_line);
    }
    long number = 0;
    for (const PgFile& file : m_package->files) {
        ++number;
        const char* missing = file.name.empty()          ? "NAME"
                              : file.destination == 0    ? "DESTINATION"
                              : file.type == 0           ? "TYPE"
                              : file.description.empty() ? "DESCRIPTION"
                              : file.version.empty()     ? "VERSION"
                                                         : nullptr;
        if (missing != nullptr) {
            m_error = std::string("Missing ") + missing + " for file " + std::to_string(number);
            return false;
        }
    }
    return true;
}

} // namespace

bool PgParseScript(std::string_view a_scriptText, PgPackage* a_package, std::string* a_error)
{
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CPackage::ParseScriptData()");
    ScriptReader reader(a_package);
    if (reader.Read(a_scriptText)) {
        return true;
    }
    *a_error = reader.GetError();
    OS_LOG_ERROR("CPackage::ParseScriptData(): %s", a_error->c_str());
    return false;
}

std::string_view PgGetFileExtension(uint32_t a_packageType)
{
    const auto* found = std::find_if(
        std::begin(s_types), std::end(s_types),
        [a_packageType](const TypeName& a_row) { return a_row.type == a_packageType; });
    return found == std::end(s_types) ? "" : found->extension;
}
