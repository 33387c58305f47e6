// CDbLabel: the texts that users read, in their language.

#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"

class CDbLookup;

struct DbLabel {
    std::string_view name; // followed by a null character
    const char* text;
};

// Finds texts by their names. Returned texts are valid as long as this object exists, even if the
// language changes.
class CDbLabel {
public:
    // Loads the texts in the current language, or in the most similar language available. If an
    // error occurs, the previous texts remain.
    //
    // The texts are read from the library's resource, or from a_xml, which has the same format. A
    // language that was loaded before isn't read again.
    EOSSTS Open(std::string_view a_xml = {});

    const char* Get(std::string_view a_name) const; // null if there is no such text
    // Returns a text by its index in alphabetical order, or null after the last one.
    const DbLabel* FindByIndex(size_t a_index) const;
    // Sets the labels of all settings and values in a_lookup. A missing label becomes "???".
    void CopyLabelsTo(CDbLookup& a_lookup) const;

    // Writes the texts in the current language to the file TavLabel.txt in a_folder, or in the log
    // folder if a_folder is null.
    void Dump(const char* a_folder) const;

private:
    struct Language {
        std::vector<char> texts; // the memory to which the labels point
        std::vector<DbLabel> labels;
    };
    static bool Read(std::string_view a_xml, Language* a_language);

    // All languages that were loaded so far.
    std::map<std::string, Language, std::less<>> m_languages;
    const Language* m_current = nullptr;
};
