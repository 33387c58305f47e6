// CDbLabel: all texts that users read, by name, in their language.

#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"

class CDbLookup;

struct DbLabel {
    std::string_view name; // terminated
    const char* text;
};

// Texts that are handed out stay valid as long as the store, also when the language changes.
class CDbLabel {
public:
    // Takes the current language, or the nearest that there is, from the library's resource, or
    // from a text of that form. After a failure the texts stay as they were.
    EOSSTS Open(std::string_view a_resource = {});

    const char* Get(std::string_view a_name) const; // or null
    const DbLabel* GetAt(size_t a_index) const;     // in the order of the names; or null
    // What a capability and its values are called; "???" for what has no label.
    void Attach(CDbLookup& a_lookup) const;

    // TavLabel.txt in a folder; null means that of the log.
    void Dump(const char* a_folder) const;

private:
    struct Language {
        std::vector<char> texts; // what the labels point into, wherever this moves
        std::vector<DbLabel> labels;
    };
    static bool Read(std::string_view a_resource, Language* a_language);

    std::map<std::string, Language, std::less<>> m_languages; // all that were wanted until now
    const Language* m_current = nullptr;
};
