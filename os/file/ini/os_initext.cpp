// The implementation of OsIniText, which reads and changes the text of INI files.

#include "os/file/ini/os_initext.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_utf8.h"
#include "os/file/os_fileio.h"

static bool IsSectionLine(std::string_view a_line) { return a_line.starts_with('['); }

static bool IsKeyLine(std::string_view a_line)
{
    return !a_line.starts_with(';') && a_line.find('=') != std::string_view::npos;
}

static std::string FormatSectionLine(std::string_view a_section)
{
    return '[' + std::string(a_section) + ']';
}

static std::string FormatKeyPrefix(std::string_view a_key) { return std::string(a_key) + '='; }

// Returns the line number in a key such as "@2", or std::nullopt for other keys. If the number is
// too large for size_t, returns SIZE_MAX, which is greater than any line number.
static std::optional<size_t> ParseLineNumber(std::string_view a_key)
{
    size_t number = SIZE_MAX;
    const char* const end = a_key.data() + a_key.size();
    const bool isNumber = a_key.size() > 1 && a_key.front() == '@' &&
                          std::from_chars(a_key.data() + 1, end, number).ptr == end;
    return isNumber ? std::optional(number) : std::nullopt;
}

std::optional<std::string> OsReadIniFile(const std::string& a_path, size_t a_maxBytes,
                                         bool* a_isProtected)
{
    // Another process may replace the file at any time. So the size and the owner are read from the
    // open file, and not from the path.
    const OsFd file = OsOpenFile(a_path, O_RDONLY | O_NONBLOCK);
    struct stat state = {};
    if (!file || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) {
        return std::nullopt;
    }
    if (a_isProtected != nullptr) {
        *a_isProtected = OsIsProtectedFile(a_path, file);
    }
    std::string content(std::min<uint64_t>(static_cast<uint64_t>(state.st_size), a_maxBytes) + 1,
                        '\0');
    size_t length = 0;
    if (!OsReadAll(file.Get(), content.data(), content.size(), &length)) {
        return std::nullopt;
    }
    content.resize(length);
    // A closed file with a NUL is no INI file, but a private file that another user has moved here.
    const bool isPrivate = content.find('\0') != content.npos && OsIsClosedSharedFile(a_path, file);
    return isPrivate ? "" : content;
}

OsIniText::OsIniText(std::string_view a_fileContent, size_t a_maxBytes)
    : m_isTruncated(a_fileContent.size() > a_maxBytes)
{
    // Drop an incomplete last line, because its value would look complete.
    if (m_isTruncated) {
        a_fileContent =
            a_fileContent.substr(0, a_fileContent.substr(0, a_maxBytes).rfind('\n') + 1);
    }
    a_fileContent = OsUtf8SkipByteOrderMark(a_fileContent);
    while (!a_fileContent.empty()) {
        std::string line(OsStrPopToken(&a_fileContent, '\n'));
        std::erase(line, '\r');
        if (!line.empty()) {
            m_lines.push_back(std::move(line));
        }
    }
}

bool OsIniText::IsValidKey(std::string_view a_key)
{
    return !a_key.empty() && !a_key.starts_with('[') && !a_key.starts_with(';') &&
           !ParseLineNumber(a_key);
}

void OsIniText::ForEachKey(const Visit& a_visit) const
{
    std::string section;
    for (const std::string& line : m_lines) {
        if (IsSectionLine(line)) {
            section = line.substr(1, line.find(']') - 1);
        } else if (IsKeyLine(line)) {
            const size_t sign = line.find('=');
            a_visit(section, line.substr(0, sign), std::string_view(line).substr(sign + 1));
        }
    }
}

std::optional<std::string_view> OsIniText::Get(std::string_view a_section,
                                               std::string_view a_key) const
{
    const std::optional<LineRange> range = FindSection(a_section);
    if (!range || a_key.empty()) {
        return std::nullopt;
    }
    if (const std::optional<size_t> number = ParseLineNumber(a_key)) {
        std::string_view line; // not a copy, because the result refers to the line
        if (*number < range->end - range->begin) {
            line = m_lines[range->begin + *number];
        }
        const size_t sign = line.find('=');
        return sign == std::string_view::npos ? std::nullopt : std::optional(line.substr(sign + 1));
    }
    const std::optional<size_t> line = FindKey(*range, a_key);
    return line ? std::optional(std::string_view(m_lines[*line]).substr(a_key.size() + 1))
                : std::nullopt;
}

bool OsIniText::HasKey(std::string_view a_section, std::string_view a_key) const
{
    const std::optional<LineRange> range = FindSection(a_section);
    return range && FindKey(*range, a_key);
}

bool OsIniText::Set(std::string_view a_section, std::string_view a_key, std::string_view a_value)
{
    OsIniText changed = *this;
    std::vector<std::string>& lines = changed.m_lines;
    const std::string line = FormatKeyPrefix(a_key).append(a_value);
    const std::optional<LineRange> range = FindSection(a_section);
    const std::optional<size_t> found = range ? FindKey(*range, a_key) : std::nullopt;
    if (found) {
        lines[*found].replace(a_key.size() + 1, std::string::npos, a_value);
    } else if (range) {
        lines.insert(lines.begin() + FindLineForNewKey(*range), line);
    } else {
        lines.insert(lines.end(), {FormatSectionLine(a_section), line});
    }
    if (m_isTruncated || changed.ToFileContent().size() > ms_maxFileSize) {
        return false;
    }
    *this = std::move(changed);
    return true;
}

bool OsIniText::Delete(std::string_view a_section, std::string_view a_key)
{
    const std::optional<LineRange> range = FindSection(a_section);
    const std::optional<size_t> line = range ? FindKey(*range, a_key) : std::nullopt;
    if (line && !m_isTruncated) {
        m_lines.erase(m_lines.begin() + *line);
    }
    return !m_isTruncated;
}

// Inserts an empty line between sections, and between a key and a comment that follows it.
std::string OsIniText::ToFileContent() const
{
    std::string file;
    bool isInSection = false;
    bool isAfterKey = false;
    for (const std::string& line : m_lines) {
        const bool isSection = IsSectionLine(line);
        const bool isKey = !isSection && IsKeyLine(line);
        if ((isSection && isInSection) || (!isKey && isAfterKey)) {
            file += '\n';
        }
        file.append(line) += '\n';
        isInSection = isInSection || isSection;
        isAfterKey = isKey;
    }
    return file;
}

std::optional<OsIniText::LineRange> OsIniText::FindSection(std::string_view a_section) const
{
    const std::string wanted = FormatSectionLine(a_section);
    const auto name = std::find_if(m_lines.begin(), m_lines.end(), [&](const std::string& a_line) {
        return strcasecmp(a_line.c_str(), wanted.c_str()) == 0;
    });
    if (name == m_lines.end()) {
        return std::nullopt;
    }
    const auto next = std::find_if(name + 1, m_lines.end(), IsSectionLine);
    return LineRange{static_cast<size_t>(name + 1 - m_lines.begin()),
                     static_cast<size_t>(next - m_lines.begin())};
}

std::optional<size_t> OsIniText::FindKey(LineRange a_section, std::string_view a_key) const
{
    const std::string start = FormatKeyPrefix(a_key);
    for (size_t i = a_section.begin; i < a_section.end; ++i) {
        if (strncasecmp(m_lines[i].c_str(), start.c_str(), start.size()) == 0) {
            return i;
        }
    }
    return std::nullopt;
}

// Returns the index at which a new key is inserted: after the last key of the section. Comments
// after the last key usually belong to the next section. If there is no next section, the new key
// is inserted after these comments.
size_t OsIniText::FindLineForNewKey(LineRange a_section) const
{
    if (a_section.end == m_lines.size()) {
        return a_section.end;
    }
    size_t place = a_section.end;
    while (place > a_section.begin && !IsKeyLine(m_lines[place - 1])) {
        place--;
    }
    return place;
}
