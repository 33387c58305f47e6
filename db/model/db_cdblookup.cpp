// CDbLookup: loads the records of all settings from the resource LOOKUP and finds them.

#include "db/model/db_cdblookup.h"

#include <algorithm>

#include "db/model/db_dumptext.h"
#include "db/model/db_resourcerow.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/file/resource/os_cosresource.h"

namespace {

// Fills the records from the resource. The names of the elements are letters that specify their
// meaning. A new record begins with the element that contains the name of the setting or value.
class DbLookupReader {
public:
    DbLookupReader(std::vector<DbLookup2>& a_records, std::string& a_texts)
        : m_records(a_records), m_texts(a_texts)
    {
    }

    bool Read(std::string_view a_text)
    {
        const size_t begin = a_text.find('>');
        if (!a_text.starts_with("<lookup") || begin == a_text.npos) {
            return false;
        }
        m_texts.reserve(a_text.size()); // large enough that the strings never move
        m_records.reserve(DB_ID_LAST);
        DbResourceRow row(a_text.substr(begin + 1));
        while (row.Skip("<Z>") ? ReadValues(&row) : ReadElement(&row)) {
        }
        return row.Skip("</lookup>") && !m_records.empty();
    }

private:
    // ReadElement and ReadValues return false if nothing more can be read.
    bool ReadElement(DbResourceRow* a_row)
    {
        if (!a_row->Next()) {
            return false;
        }
        const char letter = a_row->Name()[0];
        if (letter == 'a') {
            m_records.push_back({.name = Keep(*a_row)});
        }
        if (m_records.empty()) {
            return true;
        }
        DbLookup2& record = m_records.back();
        switch (letter) {
        case 'b':
            record.id = static_cast<EDBID>(Number(*a_row));
            break;
        case 'c':
            record.lexicon = Keep(*a_row);
            break;
        case 'k':
            record.group |= Number(*a_row);
            break;
        case 'l':
            record.driverLexicon = Keep(*a_row);
            break;
        }
        return true;
    }

    // Reads all values of a setting, which are in one element.
    bool ReadValues(DbResourceRow* a_row)
    {
        m_values.clear();
        while (a_row->Next()) {
            const char letter = a_row->Name()[0];
            if (letter == 'l') {
                m_values.push_back({.name = Keep(*a_row)});
            } else if (m_values.empty()) {
                continue;
            } else if (letter == 'm') {
                m_values.back().value = static_cast<int>(Number(*a_row));
            } else if (letter == 'n') {
                m_values.back().lexicon = Keep(*a_row);
            }
        }
        if (!m_records.empty()) {
            m_records.back().values = m_values;
        }
        return a_row->Skip("</Z>");
    }

    const char* Keep(const DbResourceRow& a_row)
    {
        const size_t begin = m_texts.size();
        m_texts.append(a_row.Text()).push_back('\0');
        return m_texts.data() + begin;
    }

    static unsigned Number(const DbResourceRow& a_row)
    {
        return COsString::StrToFastHex(a_row.Text().data()); // stops at the end tag
    }

    std::vector<DbLookup2>& m_records;
    std::string& m_texts;
    std::vector<DbLookupEnum> m_values; // the values of the current setting
};

} // namespace

EDBSTS CDbLookup::Open(std::string_view a_text)
{
    COsResource resource;
    if (a_text.empty()) {
        if (resource.Open(g_osResourceLocal, "LOOKUP") != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Error finding API...%s", "LOOKUP");
            return DB_STS_BADARGUMENT;
        }
        a_text = resource.GetText();
    }
    std::vector<DbLookup2> records;
    std::string texts;
    if (!DbLookupReader(records, texts).Read(a_text)) {
        OS_LOG_ERROR("Parse failed...");
        return DB_STS_FAILED;
    }
    m_records = std::move(records);
    m_text = std::move(texts);
    m_kept.clear();
    Index();
    if (g_poslog != nullptr && g_poslog->GetIsDump()) {
        Dump(nullptr);
    }
    return DB_STS_SUCCESS;
}

void CDbLookup::Index()
{
    m_ids = {};
    m_lexicon.clear();
    m_driverLexicon.clear();
    for (DbLookup2& record : m_records) {
        if (!DbIsId(record.id)) {
            continue;
        }
        m_ids[record.id] = &record;
        if (*record.lexicon != '\0') {
            m_lexicon.emplace_back(record.lexicon, &record);
        }
        if (*record.driverLexicon != '\0') {
            m_driverLexicon.emplace_back(record.driverLexicon, &record);
        }
    }
    std::ranges::sort(m_lexicon);
    std::ranges::sort(m_driverLexicon);
}

DbLookup2* CDbLookup::Find(const std::vector<Word>& a_index, std::string_view a_word)
{
    const auto found = std::ranges::lower_bound(a_index, a_word, {}, &Word::first);
    return found != a_index.end() && found->first == a_word ? found->second : nullptr;
}

DbLookup2* CDbLookup::FindEdbid(int a_id) { return DbIsId(a_id) ? m_ids[a_id] : nullptr; }

DbLookup2* CDbLookup::FindLexicon(std::string_view a_word) { return Find(m_lexicon, a_word); }

DbLookup2* CDbLookup::FindDriverLexicon(std::string_view a_word)
{
    return Find(m_driverLexicon, a_word);
}

// Most keywords differ in their first letter, so this is compared first.
static bool IsWord(const char* a_text, std::string_view a_word)
{
    return (a_word.empty() || *a_text == a_word[0]) && std::string_view(a_text) == a_word;
}

template <class Function>
static DbLookupEnum* FindValue(DbLookup2* a_record, Function a_isWanted)
{
    if (a_record == nullptr) {
        OS_LOG_ERROR("a_pdblookup2 is NULL...");
        return nullptr;
    }
    const auto found = std::ranges::find_if(a_record->values, a_isWanted);
    return found == a_record->values.end() ? nullptr : &*found;
}

DbLookupEnum* CDbLookup::FindDbEnum(DbLookup2* a_record, int a_value)
{
    // In nearly all lists, the values are consecutive numbers. The position then follows from the
    // first value.
    if (a_record != nullptr && !a_record->values.empty()) {
        const size_t guess = static_cast<size_t>(a_value) - a_record->values[0].value;
        if (guess < a_record->values.size() && a_record->values[guess].value == a_value &&
            a_record->values[0].value != 0) {
            return &a_record->values[guess];
        }
    }
    return FindValue(a_record,
                     [a_value](const DbLookupEnum& a_each) { return a_each.value == a_value; });
}

DbLookupEnum* CDbLookup::FindLexiconEnum(DbLookup2* a_record, std::string_view a_word)
{
    return FindValue(a_record, [a_word](const DbLookupEnum& a_value) {
        return IsWord(a_value.lexicon, a_word);
    });
}

void CDbLookup::Dump(const char* a_name)
{
    OS_LOG_DEBUG(">>> CDbLookupImpl::Dump(%s)", OsStrOr(a_name));
    if (m_records.empty()) {
        return;
    }
    std::string text;
    for (const DbLookup2& record : m_records) {
        DbDumpLine(&text, "%-40.40s(%4d) %-40.40s %-40.40s 0x%04x %-40.40s %4zu\r\n", record.name,
                   record.id, record.lexicon, record.driverLexicon, record.group, record.label,
                   record.values.size());
        for (const DbLookupEnum& value : record.values) {
            DbDumpLine(&text, "\t%-40.40s %-40.40s %-40.40s\r\n", value.name, value.lexicon,
                       value.label);
        }
    }
    DbDumpWrite(OsStrOr(a_name, "TavDbLookup.txt"), text);
}
