// The lookup tables, read from the resource LOOKUP.

#include "db/model/db_cdblookup.h"

#include <algorithm>

#include "db/model/db_dumptext.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmldocument.h"
#include "os/file/resource/os_cosresource.h"

namespace {

// Fills the records from the elements of the resource. The first letter of a name says enough: a
// new record or value begins with its own name, the rest follows.
class DbLookupReader {
public:
    DbLookupReader(std::vector<DbLookup2>& a_records, std::string& a_texts)
        : m_records(a_records), m_texts(a_texts)
    {
    }

    bool Read(std::string_view a_text)
    {
        const OsXmlAtom* const root =
            m_document.Load(a_text.data(), a_text.size()) == OS_STS_SUCCESS ? m_document.Root()
                                                                            : nullptr;
        if (root == nullptr || m_document.Name(*root) != "lookup") {
            return false;
        }
        m_texts.reserve(a_text.size()); // what is kept of it fits, so the texts never move
        m_records.reserve(DB_ID_LAST);
        for (const OsXmlAtom* atom = root->FirstChild(); atom != nullptr; atom = atom->Sibling()) {
            ReadElement(*atom);
        }
        return !m_records.empty();
    }

private:
    void ReadElement(const OsXmlAtom& a_atom)
    {
        const char letter = m_document.Name(a_atom)[0];
        if (letter == 'a') {
            m_records.push_back({.name = Keep(a_atom)});
        }
        if (m_records.empty()) {
            return;
        }
        DbLookup2& record = m_records.back();
        switch (letter) {
        case 'b':
            record.id = static_cast<EDBID>(Number(a_atom));
            break;
        case 'c':
            record.lexicon = Keep(a_atom);
            break;
        case 'k':
            record.group |= Number(a_atom);
            break;
        case 'l':
            record.driverLexicon = Keep(a_atom);
            break;
        case 'Z':
            ReadValues(a_atom, record.values);
            break;
        }
    }

    void ReadValues(const OsXmlAtom& a_atom, std::vector<DbLookupEnum>& a_values)
    {
        constexpr uint32_t atomsOfOne = 3;
        a_values.reserve(a_atom.span / atomsOfOne);
        for (const OsXmlAtom* atom = a_atom.FirstChild(); atom != nullptr; atom = atom->Sibling()) {
            const char letter = m_document.Name(*atom)[0];
            if (letter == 'l') {
                a_values.push_back({.name = Keep(*atom)});
            } else if (a_values.empty()) {
                continue;
            } else if (letter == 'm') {
                a_values.back().value = static_cast<int>(Number(*atom));
            } else if (letter == 'n') {
                a_values.back().lexicon = Keep(*atom);
            }
        }
    }

    const char* Keep(const OsXmlAtom& a_atom)
    {
        const size_t begin = m_texts.size();
        m_texts.append(m_document.Data(a_atom)).push_back('\0');
        return m_texts.data() + begin;
    }

    unsigned Number(const OsXmlAtom& a_atom)
    {
        return COsString::StrToFastHex(m_document.Data(a_atom).data()); // up to its end tag
    }

    OsXmlDocument m_document;
    std::vector<DbLookup2>& m_records;
    std::string& m_texts;
};

} // namespace

EDBSTS CDbLookup::Open2(EDBAPI a_api, const char* a_file, std::string_view a_text)
{
    if (a_api != DB_API_1) {
        OS_LOG_ERROR("Unrecognized API...%d", a_api);
        return DB_STS_BADARGUMENT;
    }
    COsResource resource;
    if (a_text.empty()) {
        if (resource.Open(a_file, "LOOKUP") != OS_STS_SUCCESS) {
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

// Most words differ in their first letter.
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
    // Nearly all lists count from their first value on.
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

DbLookupEnum* CDbLookup::FindDbEnumIndex(DbLookup2* a_record, int a_index)
{
    if (a_record == nullptr) {
        OS_LOG_ERROR("a_pdblookup2 is NULL...");
        return nullptr;
    }
    return static_cast<size_t>(a_index) < a_record->values.size() ? &a_record->values[a_index]
                                                                  : nullptr;
}

DbLookupEnum* CDbLookup::FindLexiconEnum(DbLookup2* a_record, std::string_view a_word)
{
    return FindValue(a_record, [a_word](const DbLookupEnum& a_value) {
        return IsWord(a_value.lexicon, a_word);
    });
}

DbLookupEnum* CDbLookup::FindLabelEnum(DbLookup2* a_record, std::string_view a_label)
{
    return FindValue(a_record, [a_label](const DbLookupEnum& a_value) {
        return IsWord(a_value.label, a_label);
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
