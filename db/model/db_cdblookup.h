// CDbLookup: how each capability and each of its values is called, in tasks, profiles and the
// user's language.

#pragma once

#include <array>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "db/model/db_types.h"

// Texts are never null; they stay where they are until the lookup tables go.
struct DbLookupEnum {
    const char* name = ""; // DB_ID_ADDBORDER_ENUM_TRUE
    int value = 0;
    const char* lexicon = ""; // its word in tasks, profiles and towards the device
    const char* label = "";   // in the user's language
};
struct DbLookup2 {
    const char* name = ""; // DB_ID_ADDBORDER
    EDBID id = DB_ID_UNDEFINED;
    const char* lexicon = "";       // the element in tasks and towards the device; some have none
    unsigned group = 0;             // of EDBGROUP
    const char* driverLexicon = ""; // the word in profiles and commands; some have none
    const char* label = "";
    std::vector<DbLookupEnum> values = {};

    bool IsInGroup(unsigned a_groups) const { return (group & a_groups) != 0; }
};

class CDbLookup {
public:
    // Reads the library's own resource, or a text like it. What was loaded before is gone.
    EDBSTS Open(std::string_view a_text = {});

    // All give null for what isn't there.
    DbLookup2* FindEdbid(int a_id);
    DbLookup2* FindLexicon(std::string_view a_word);
    DbLookup2* FindDriverLexicon(std::string_view a_word);
    static DbLookupEnum* FindDbEnum(DbLookup2* a_record, int a_value);
    static DbLookupEnum* FindLexiconEnum(DbLookup2* a_record, std::string_view a_word);

    // A text for a record, which the tables then own.
    const char* Keep(std::string_view a_text) { return m_kept.emplace(a_text).first->c_str(); }
    std::span<DbLookup2> Records() { return m_records; }

    // A file in the log folder, or that folder's TavDbLookup with the time.
    void Dump(const char* a_name);

private:
    using Word = std::pair<std::string_view, DbLookup2*>;

    void Index();
    static DbLookup2* Find(const std::vector<Word>& a_index, std::string_view a_word);

    std::string m_text; // what the records point into
    std::set<std::string, std::less<>> m_kept;
    std::vector<DbLookup2> m_records;
    std::array<DbLookup2*, DB_ID_LAST> m_ids = {};
    std::vector<Word> m_lexicon;
    std::vector<Word> m_driverLexicon;
};
