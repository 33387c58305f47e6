// CDbLabel: reads the texts in one language and finds them by their names.

#include "db/model/db_cdblabel.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "db/model/db_cdblookup.h"
#include "db/model/db_resourcerow.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"

static unsigned ParseColumn(std::string_view a_languageInfo)
{
    const size_t comma = a_languageInfo.find(',');
    if (comma == a_languageInfo.npos) {
        OS_LOG_SEVERE("Couldn't find the comma, using first language..");
        return 1;
    }
    // strtoul stops at the tag after the number.
    const unsigned long column = std::strtoul(a_languageInfo.data() + comma + 1, nullptr, 16);
    return static_cast<unsigned>(std::max(column, 1UL));
}

// Each text in the resource has one element for each language, always in the same order. Returns
// the position of the user's language in this order. If the resource lacks this language, returns
// the position of a similar language or of English, or 0 if it lacks these, too.
//
// The resource begins with a list of the languages and their positions (COLUMN):
// <en_usa>bytes=SIZE,COLUMN</en_usa>. SIZE isn't used.
static unsigned FindLanguageColumn(DbXmlElementReader& a_reader)
{
    std::map<std::string_view, std::string_view> places;
    while (a_reader.Next() && a_reader.Name() != "endlangs") {
        places.emplace(a_reader.Name(), a_reader.Text());
    }
    const char* name = nullptr;
    for (int index = 0;
         g_poslocale != nullptr &&
         (name = g_poslocale->FindLanguageName(index, OS_LANGFIND_ENGLISH)) != nullptr;
         ++index) {
        OS_LOG_DEBUG("Open: check for language %s", name);
        if (const auto place = places.find(name); place != places.end()) {
            return ParseColumn(place->second);
        }
    }
    OS_LOG_SEVERE("Load: English not found, so bail...");
    return 0;
}

// Reads the texts in one language. a_xml first lists all languages, and then all texts. Each text
// consists of an element <a> with its name, and an element for each language.
bool CDbLabel::Read(std::string_view a_xml, Language* a_language)
{
    DbXmlElementReader row(a_xml.substr(std::min(a_xml.find('>') + 1, a_xml.size())));
    if (!a_xml.starts_with("<labels") || !row.Next() || !row.Text().starts_with("bytes=")) {
        OS_LOG_SEVERE("Load: Invalid file format");
        return false;
    }
    const unsigned wanted = FindLanguageColumn(row);
    if (wanted == 0) {
        return false;
    }
    constexpr size_t usual = 2048; // slightly more than the number of texts in the resource
    std::vector<std::pair<std::string_view, std::string_view>> found;
    found.reserve(usual);
    size_t size = 0;
    unsigned column = 0;
    while (row.Next()) {
        ++column;
        if (row.Name() == "a") {
            column = 0;
            found.emplace_back(row.Text(), "");
        } else if (column == wanted && !found.empty()) {
            found.back().second = row.Text();
            row.SkipToElement('a');
        } else {
            continue;
        }
        size += row.Text().size();
    }
    if (!row.GetRemainingText().starts_with("</labels>")) {
        OS_LOG_SEVERE("Load: damaged behind %zu labels", found.size());
        return false;
    }

    std::vector<char>& texts = a_language->texts;
    // Reserves memory for all texts, so that they never move. The labels point to them.
    texts.reserve(size + 2 * found.size());
    const auto keep = [&texts](std::string_view a_text) {
        const char* begin = texts.data() + texts.size();
        texts.insert(texts.end(), a_text.begin(), a_text.end());
        texts.push_back('\0');
        return std::string_view(begin, a_text.size());
    };
    a_language->labels.reserve(found.size());
    for (const auto& [name, text] : found) {
        const std::string_view kept = keep(name);
        a_language->labels.push_back({kept, keep(text).data()});
    }
    // The labels are usually sorted already. Get requires sorted labels, because it uses a binary
    // search.
    if (!std::ranges::is_sorted(a_language->labels, {}, &DbLabel::name)) {
        std::ranges::sort(a_language->labels, {}, &DbLabel::name);
    }
    return true;
}

EOSSTS CDbLabel::Open(std::string_view a_xml)
{
    const std::string name = g_poslocale == nullptr ? "en_usa" : g_poslocale->GetLanguageName();
    if (const auto known = m_languages.find(name); known != m_languages.end()) {
        OS_LOG_DEBUG("Language strings already loaded %s", name.c_str());
        m_current = &known->second;
        return OS_STS_SUCCESS;
    }
    COsResource resource;
    std::string_view text = a_xml;
    if (text.empty()) {
        if (resource.Open(g_osResourceLocal, "LABELS") != OS_STS_SUCCESS) {
            OS_LOG_SEVERE("Error finding LABELS resource...");
            return OS_STS_FAILED;
        }
        text = resource.GetText();
    }
    Language language;
    if (!Read(text, &language)) {
        return OS_STS_FAILED;
    }
    m_current = &(m_languages[name] = std::move(language));
    if (g_poslog != nullptr && g_poslog->GetIsDump()) {
        Dump(nullptr);
    }
    return OS_STS_SUCCESS;
}

static const char* Find(std::span<const DbLabel> a_labels, std::string_view a_name)
{
    const auto place = std::ranges::lower_bound(a_labels, a_name, {}, &DbLabel::name);
    return place != a_labels.end() && place->name == a_name ? place->text : nullptr;
}

const char* CDbLabel::Get(std::string_view a_name) const
{
    return m_current == nullptr ? nullptr : Find(m_current->labels, a_name);
}

const DbLabel* CDbLabel::FindByIndex(size_t a_index) const
{
    return m_current != nullptr && a_index < m_current->labels.size() ? &m_current->labels[a_index]
                                                                      : nullptr;
}

void CDbLabel::CopyLabelsTo(CDbLookup& a_lookup) const
{
    constexpr const char* missing = "???";
    const std::span<const DbLabel> all =
        m_current == nullptr ? std::span<const DbLabel>() : m_current->labels;
    std::string name;
    for (DbLookup2& record : a_lookup.GetRecords()) {
        record.label = OsStrOrDefault(Find(all, record.lexicon), missing);
        // The labels are sorted by name. So the labels of a setting's values are next to each
        // other, and only these are searched.
        name.assign("enum_").append(record.lexicon).append("_");
        const auto first = std::ranges::lower_bound(all, name, {}, &DbLabel::name);
        const auto last = std::find_if(first, all.end(), [&name](const DbLabel& a_label) {
            return !a_label.name.starts_with(name);
        });
        const size_t stem = name.size();
        for (DbValueNames& value : record.values) {
            name.resize(stem);
            value.label = OsStrOrDefault(Find({first, last}, name.append(value.lexicon)), missing);
        }
    }
}

void CDbLabel::Dump(const char* a_folder) const
{
    if (m_current == nullptr) {
        return;
    }
    const std::string path =
        std::string(a_folder == nullptr ? COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) : a_folder) +
        "/TavLabel.txt";
    std::string text;
    for (const DbLabel& label : m_current->labels) {
        constexpr size_t width = 40;
        std::string name(label.name.substr(0, width));
        name.resize(width, ' ');
        text += name + " 0000 <" + label.text + ">\r\n"; // the number is always 0
    }
    if (COsFile::WriteFile(path.c_str(), text.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error creating...<%s>", path.c_str());
    }
}
