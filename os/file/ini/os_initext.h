// The class OsIniText, which reads and changes the text of an INI file.

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The text of an INI file. Names of sections and keys aren't case-sensitive. A blank before "=" is
// part of the key's name.
class OsIniText {
public:
    // INI files with more bytes than this can't be changed. This is also the default for the
    // constructor's a_maxBytes.
    static constexpr size_t ms_maxFileSize = 8192;

    OsIniText() = default;
    // a_fileContent is the content of the file. If it is longer than a_maxBytes bytes, the end is
    // ignored.
    explicit OsIniText(std::string_view a_fileContent, size_t a_maxBytes = ms_maxFileSize);

    // Returns false if a_key isn't a valid name for a key: if it is empty, begins with '[' or ';',
    // or is a line number such as "@2" (see Get).
    static bool IsValidKey(std::string_view a_key);

    // The function that ForEachKey calls for each key. For keys before the first section, a_section
    // is an empty string.
    using Visit = std::function<void(const std::string& a_section, const std::string& a_key,
                                     std::string_view a_value)>;
    // Calls a_visit for each key, in the order of the file.
    void ForEachKey(const Visit& a_visit) const;

    // Returns the value of a key, or std::nullopt if the key doesn't exist. The result is valid
    // until this object is changed.
    //
    // If a_key is a line number such as "@2", returns the value in this line of the section,
    // regardless of the key's name. The first line is "@0". Empty lines aren't counted.
    std::optional<std::string_view> Get(std::string_view a_section, std::string_view a_key) const;
    bool HasKey(std::string_view a_section, std::string_view a_key) const;
    // Adds a key or changes its value. If the file is too large, or would become too large, returns
    // false and changes nothing.
    bool Set(std::string_view a_section, std::string_view a_key, std::string_view a_value);
    // Deletes a key if it exists. If the file is longer than the constructor's a_maxBytes, returns
    // false and changes nothing.
    bool Delete(std::string_view a_section, std::string_view a_key);

    // Returns the text to write to the file.
    std::string ToFileContent() const;

private:
    // The indexes of the lines of a section, without the line that contains its name. end is the
    // index after the last line.
    struct LineRange {
        size_t begin;
        size_t end;
    };
    std::optional<LineRange> FindSection(std::string_view a_section) const;
    std::optional<size_t> FindKey(LineRange a_section, std::string_view a_key) const;
    size_t FindLineForNewKey(LineRange a_section) const;

    std::vector<std::string> m_lines;
    bool m_isTruncated = false; // the file is too large, and its end is missing
};

// Reads a file, but at most a_maxBytes + 1 bytes. The additional byte shows the caller that the
// file is larger than a_maxBytes. Returns std::nullopt if the file doesn't exist or can't be read.
// *a_isProtected receives true if no other user, except root, can change or replace the file.
std::optional<std::string> OsReadIniFile(const std::string& a_path, size_t a_maxBytes,
                                         bool* a_isProtected = nullptr);
