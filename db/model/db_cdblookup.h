// CDbLookup: the names, keywords and labels of all settings and their values.

#pragma once

#include <array>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "db/model/db_types.h"

// A value of a setting. The strings are never null. They are valid until CDbLookup::Open is called
// again.
struct DbValueNames {
    const char* name = ""; // such as DB_ID_ADDBORDER_ENUM_TRUE
    int value = 0;
    const char* lexicon = ""; // the keyword in tasks and profiles, and for the device
    const char* label = "";   // for users, in their language
};
// A setting with all its values. The strings are valid until CDbLookup::Open is called again.
struct DbLookup2 {
    const char* name = ""; // such as DB_ID_ADDBORDER
    EDBID id = DB_ID_UNDEFINED;
    const char* lexicon = "";       // the name in tasks for the device library, or ""
    unsigned group = 0;             // bits of EDBGROUP
    const char* driverLexicon = ""; // the name in profiles and in commands of front ends, or ""
    const char* label = "";         // for users, in their language
    std::vector<DbValueNames> values = {};

    bool IsInAnyGroup(unsigned a_groups) const { return (group & a_groups) != 0; }
};

class CDbLookup {
public:
    // Loads the records of all settings from a_xml. If a_xml is empty, loads the records that
    // `scancore.so` contains. If an error occurs, the previous records remain.
    EDBSTS Open(std::string_view a_xml = {});

    // Returns the record of the setting with the number a_id, or null if there is none.
    DbLookup2* FindEdbid(int a_id);
    // Returns the record of the setting that is called a_keyword in tasks for the device library,
    // or null if there is none.
    DbLookup2* FindLexicon(std::string_view a_keyword);
    // Returns the record of the setting that is called a_keyword in profiles and in commands of
    // front ends, or null if there is none.
    DbLookup2* FindDriverLexicon(std::string_view a_keyword);
    // Returns the names of the value a_value of the setting a_record, or null if the setting has no
    // such value.
    static DbValueNames* FindDbEnum(DbLookup2* a_record, int a_value);
    // Returns the value with the keyword a_keyword of the setting a_record, or null if the setting
    // has no such value.
    static DbValueNames* FindLexiconEnum(DbLookup2* a_record, std::string_view a_keyword);

    // Returns a copy of a_text for a DbLookup2 or DbValueNames. The copy is valid until Open is
    // called again.
    const char* StoreString(std::string_view a_text)
    {
        return m_storedStrings.emplace(a_text).first->c_str();
    }
    std::span<DbLookup2> GetRecords() { return m_records; }

    // Writes all records to a file in the log folder. a_fileName is the name of the file, or null
    // for TavDbLookup.txt. The time is added to the name.
    void Dump(const char* a_fileName);

private:
    using KeywordEntry = std::pair<std::string_view, DbLookup2*>;

    void BuildIndexes();
    static DbLookup2* Find(const std::vector<KeywordEntry>& a_index, std::string_view a_keyword);

    std::string m_text;                                 // the strings of the records
    std::set<std::string, std::less<>> m_storedStrings; // the copies that StoreString has made
    std::vector<DbLookup2> m_records;
    std::array<DbLookup2*, DB_ID_LAST> m_recordsById = {};
    std::vector<KeywordEntry> m_recordsByLexicon;
    std::vector<KeywordEntry> m_recordsByDriverLexicon;
};
