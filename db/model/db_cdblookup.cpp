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

// Reads the names and keywords of all settings and their values from an XML text. The names of the
// elements are single letters. For example, each setting begins with an element <a>, which contains
// its name.
class DbLookupReader {
public:
    DbLookupReader(std::vector<DbLookup2>& a_records, std::string& a_texts)
        : m_records(a_records), m_texts(a_texts)
    {
    }

    bool Read(std::string_view a_xml)
    {
        const size_t begin = a_xml.find('>');
        if (!a_xml.starts_with("<lookup") || begin == a_xml.npos) {
            return false;
        }
        m_texts.reserve(a_xml.size()); // large enough that the strings never move
        m_records.reserve(DB_ID_LAST);
        DbXmlElementReader row(a_xml.substr(begin + 1));
        while (row.SkipTag("<Z>") ? ReadValues(&row) : ReadElement(&row)) {
        }
        return row.SkipTag("</lookup>") && !m_records.empty();
    }

private:
    // ReadElement and ReadValues return false if nothing more can be read.
    bool ReadElement(DbXmlElementReader* a_reader)
    {
        if (!a_reader->Next()) {
            return false;
        }
        const char letter = a_reader->Name()[0];
        if (letter == 'a') {
            m_records.push_back({.name = StoreText(*a_reader)});
        }
        if (m_records.empty()) {
            return true;
        }
        DbLookup2& record = m_records.back();
        switch (letter) {
        case 'b':
            record.id = static_cast<EDBID>(ParseNumber(*a_reader));
            break;
        case 'c':
            record.lexicon = StoreText(*a_reader);
            break;
        case 'k':
            record.group |= ParseNumber(*a_reader);
            break;
        case 'l':
            record.driverLexicon = StoreText(*a_reader);
            break;
        }
        return true;
    }

    // Reads all values of a setting, which are in one element.
    bool ReadValues(DbXmlElementReader* a_reader)
    {
        m_values.clear();
        while (a_reader->Next()) {
            const char letter = a_reader->Name()[0];
            if (letter == 'l') {
                m_values.push_back({.name = StoreText(*a_reader)});
            } else if (m_values.empty()) {
                continue;
            } else if (letter == 'm') {
                m_values.back().value = static_cast<int>(ParseNumber(*a_reader));
            } else if (letter == 'n') {
                m_values.back().lexicon = StoreText(*a_reader);
            }
        }
        if (!m_records.empty()) {
            m_records.back().values = m_values;
        }
        return a_reader->SkipTag("</Z>");
    }

    const char* StoreText(const DbXmlElementReader& a_reader)
    {
        const size_t begin = m_texts.size();
        m_texts.append(a_reader.Text()).push_back('\0');
        return m_texts.data() + begin;
    }

    static unsigned ParseNumber(const DbXmlElementReader& a_reader)
    {
        return COsString::StrToFastHex(a_reader.Text().data()); // stops at the end tag
    }

    std::vector<DbLookup2>& m_records;
    std::string& m_texts;
    std::vector<DbValueNames> m_values; // the values of the current setting
};

} // namespace

EDBSTS CDbLookup::Open(std::string_view a_xml)
{
    COsResource resource;
    if (a_xml.empty()) {
        if (resource.Open(g_osResourceLocal, "LOOKUP") != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Error finding API...%s", "LOOKUP");
            return DB_STS_BADARGUMENT;
        }
        a_xml = resource.GetText();
    }
    std::vector<DbLookup2> records;
    std::string texts;
    if (!DbLookupReader(records, texts).Read(a_xml)) {
        OS_LOG_ERROR("Parse failed...");
        return DB_STS_FAILED;
    }
    m_records = std::move(records);
    m_text = std::move(texts);
    m_storedStrings.clear();
    BuildIndexes();
    if (g_poslog != nullptr && g_poslog->GetIsDump()) {
        Dump(nullptr);
    }
    return DB_STS_SUCCESS;
}

void CDbLookup::BuildIndexes()
{
    m_recordsById = {};
    m_recordsByLexicon.clear();
    m_recordsByDriverLexicon.clear();
    for (DbLookup2& record : m_records) {
        if (!DbIsSettingId(record.id)) {
            continue;
        }
        m_recordsById[record.id] = &record;
        if (*record.lexicon != '\0') {
            m_recordsByLexicon.emplace_back(record.lexicon, &record);
        }
        if (*record.driverLexicon != '\0') {
            m_recordsByDriverLexicon.emplace_back(record.driverLexicon, &record);
        }
    }
    std::ranges::sort(m_recordsByLexicon);
    std::ranges::sort(m_recordsByDriverLexicon);
}

DbLookup2* CDbLookup::Find(const std::vector<KeywordEntry>& a_index, std::string_view a_keyword)
{
    const auto found = std::ranges::lower_bound(a_index, a_keyword, {}, &KeywordEntry::first);
    return found != a_index.end() && found->first == a_keyword ? found->second : nullptr;
}

DbLookup2* CDbLookup::FindEdbid(int a_id)
{
    return DbIsSettingId(a_id) ? m_recordsById[a_id] : nullptr;
}

DbLookup2* CDbLookup::FindLexicon(std::string_view a_keyword)
{
    return Find(m_recordsByLexicon, a_keyword);
}

DbLookup2* CDbLookup::FindDriverLexicon(std::string_view a_keyword)
{
    return Find(m_recordsByDriverLexicon, a_keyword);
}

// Most keywords differ in their first letter, so this is compared first.
static bool IsSameKeyword(const char* a_keyword, std::string_view a_otherKeyword)
{
    return (a_otherKeyword.empty() || *a_keyword == a_otherKeyword[0]) &&
           std::string_view(a_keyword) == a_otherKeyword;
}

template <class Function>
static DbValueNames* FindValue(DbLookup2* a_record, Function a_isWanted)
{
    if (a_record == nullptr) {
        OS_LOG_ERROR("a_pdblookup2 is NULL...");
        return nullptr;
    }
    const auto found = std::ranges::find_if(a_record->values, a_isWanted);
    return found == a_record->values.end() ? nullptr : &*found;
}

DbValueNames* CDbLookup::FindDbEnum(DbLookup2* a_record, int a_value)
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
                     [a_value](const DbValueNames& a_each) { return a_each.value == a_value; });
}

DbValueNames* CDbLookup::FindLexiconEnum(DbLookup2* a_record, std::string_view a_keyword)
{
    return FindValue(a_record, [a_keyword](const DbValueNames& a_value) {
        return IsSameKeyword(a_value.lexicon, a_keyword);
    });
}

void CDbLookup::Dump(const char* a_fileName)
{
    OS_LOG_DEBUG(">>> CDbLookupImpl::Dump(%s)", OsStrOrDefault(a_fileName));
    if (m_records.empty()) {
        return;
    }
    std::string text;
    for (const DbLookup2& record : m_records) {
        DbAppendFormattedLine(&text, "%-40.40s(%4d) %-40.40s %-40.40s 0x%04x %-40.40s %4zu\r\n",
                              record.name, record.id, record.lexicon, record.driverLexicon,
                              record.group, record.label, record.values.size());
        for (const DbValueNames& value : record.values) {
            DbAppendFormattedLine(&text, "\t%-40.40s %-40.40s %-40.40s\r\n", value.name,
                                  value.lexicon, value.label);
        }
    }
    DbWriteDumpFile(OsStrOrDefault(a_fileName, "TavDbLookup.txt"), text);
}
