// The text of an INI file as lines: sections, keys and what else stands there.

#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Names of sections and keys are compared without regard to case, to the letter otherwise: a
// blank before "=" belongs to the key.
class OsIniText {
public:
    // Files are read so far and no farther. A longer one can be read, not changed: writing it
    // would lose its rest.
    static constexpr size_t ms_most = 8192;

    OsIniText() = default;
    explicit OsIniText(std::string_view a_file, size_t a_most = ms_most);

    // False for a key that would read back as something else.
    static bool CanHold(std::string_view a_key);

    // Every key in its order, with the section that it stands in; before the first one that is "".
    using Visit = std::function<void(const std::string& a_section, const std::string& a_key,
                                     std::string_view a_value)>;
    void ForEachKey(const Visit& a_visit) const;

    // A key "@2" is the line with that number in the section, counted from 0, whatever its name.
    std::optional<std::string_view> Get(std::string_view a_section, std::string_view a_key) const;
    bool Has(std::string_view a_section, std::string_view a_key) const;
    // False when the file is, or would become, too long; nothing is changed then.
    bool Set(std::string_view a_section, std::string_view a_key, std::string_view a_value);
    bool Delete(std::string_view a_section, std::string_view a_key);

    std::string ToFile() const;

private:
    // The lines of a section, without its name.
    struct Range {
        size_t begin;
        size_t end;
    };
    std::optional<Range> FindSection(std::string_view a_section) const;
    std::optional<size_t> FindKey(Range a_range, std::string_view a_key) const;
    size_t PlaceForKey(Range a_range) const;

    std::vector<std::string> m_lines;
    bool m_isCut = false;
};

// What a file holds: a_most bytes, and one more when there are more. Nothing when there is no such
// file, or it can't be read. a_isRoots: nobody but root could have written it.
std::optional<std::string> OsIniRead(const std::string& a_path, size_t a_most,
                                     bool* a_isRoots = nullptr);
