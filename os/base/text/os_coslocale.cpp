// COsLocale: the language of the user interface, and the languages that were registered.

#include "os/base/text/os_coslocale.h"

#include <algorithm>
#include <clocale>
#include <cstring>
#include <string_view>

#include "os/base/os_coslog.h"
#include "os/base/os_object.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"

namespace {

struct Language {
    EOSLANGUAGE id;
    EOSLANGUAGE neutral;
    const char* lexicon;
    int codePage;
    uint32_t twain;
    const char* iso;
    const char* folder;
    const char* locales; // beginnings of locale names, separated by ";"

    constexpr bool IsNeutral() const { return neutral == id; }
    constexpr bool IsRtl() const { return (twain & 0x10000) != 0; }
    constexpr bool HasFolder() const { return folder[0] != 0; }
};

constexpr Language s_languages[] = {
#define OS_LANGUAGEROW(a_id, a_neutral, ...)                                                       \
    {OS_LANGUAGE_##a_id, OS_LANGUAGE_##a_neutral, __VA_ARGS__},
#include "os/base/text/os_coslanguages.inc"
#undef OS_LANGUAGEROW
};

constexpr bool HasRowForEachLanguage()
{
    for (size_t i = 0; i < std::size(s_languages); ++i) {
        if (s_languages[i].id != static_cast<int>(i)) {
            return false;
        }
    }
    return std::size(s_languages) == OS_LANGUAGE_LAST + 1;
}
static_assert(HasRowForEachLanguage(), "a row for each EOSLANGUAGE, in its order");

// Returns whether the table has a row for this language. OS_LANGUAGE_LAST has a row, too.
bool IsInLanguageTable(int a_language) { return a_language >= 0 && a_language <= OS_LANGUAGE_LAST; }
// Returns whether the language can be selected. This is true for all languages in the table except
// OS_LANGUAGE_LAST.
bool IsSelectable(int a_language)
{
    return IsInLanguageTable(a_language) && a_language != OS_LANGUAGE_LAST;
}

// Searches from a_first on for a language whose column a_column is equal to a_text, ignoring case.
// Returns OS_LANGUAGE_LAST if there is none.
EOSLANGUAGE FindLanguageByColumn(const char* Language::*a_column, const char* a_text,
                                 EOSLANGUAGE a_first)
{
    for (int i = a_first; a_text != nullptr && i < OS_LANGUAGE_LAST; ++i) {
        if (strcasecmp(s_languages[i].*a_column, a_text) == 0) {
            return s_languages[i].id;
        }
    }
    return OS_LANGUAGE_LAST;
}

} // namespace

// The first object becomes g_poslocale. Programs can create additional objects, which don't replace
// it.
COsLocale::COsLocale()
{
    if (g_poslocale == nullptr) {
        g_poslocale = this;
    }
}

COsLocale::~COsLocale()
{
    if (g_poslocale == this) {
        g_poslocale = nullptr;
    }
}

const char* COsLocale::GetLanguageName() const { return s_languages[m_language].lexicon; }

// Returns the language of the process's locale, which the library never changes. The language is
// determined only once.
EOSLANGUAGE COsLocale::GetCurrentLanguage()
{
    if (m_systemLanguage != OS_LANGUAGE_NONE) {
        OS_LOG_DEBUG("GetCurrentLanguage: already set to %d", m_systemLanguage);
        return m_systemLanguage;
    }
    const char* locale = std::setlocale(LC_MESSAGES, nullptr);
    m_systemLanguage = OS_LANGUAGE_EN_USA;
    for (int i = OS_LANGUAGE_LAST - 1; i > OS_LANGUAGE_AUTO; --i) {
        if (SearchSemiColonString(s_languages[i].locales, locale)) {
            m_systemLanguage = s_languages[i].id;
            break;
        }
    }
    return m_systemLanguage;
}

EOSSTS COsLocale::SetLanguage(EOSLANGUAGE a_language)
{
    if (m_isSet && a_language == m_language) {
        OS_LOG_DEBUG("SetLanguage already %d", a_language);
        return OS_STS_SUCCESS;
    }
    if (!IsSelectable(a_language)) {
        OS_LOG_ERROR("SetLanguage bad arg...");
        return OS_STS_BADARGUMENT;
    }
    const bool isSystem = a_language == OS_LANGUAGE_NONE || a_language == OS_LANGUAGE_AUTO;
    m_language = CheckLanguage(isSystem ? GetCurrentLanguage() : a_language, true);
    if (m_language == OS_LANGUAGE_NONE) {
        OS_LOG_DEBUG("SetLanguage: not supported, so use English");
        m_language = OS_LANGUAGE_EN_USA;
    }
    m_isSet = true;
    return OS_STS_SUCCESS;
}

EOSSTS COsLocale::SetLanguage(uint16_t a_twainCode)
{
    for (const Language& language : s_languages) {
        if (static_cast<uint16_t>(language.twain) == a_twainCode) {
            return SetLanguage(language.id);
        }
    }
    OS_LOG_ERROR("SetLanguageFromTwain could not find TWAIN language %d", a_twainCode);
    return OS_STS_FAILED;
}

EOSSTS COsLocale::SetLanguage(const char* a_lexicon)
{
    const EOSLANGUAGE language =
        FindLanguageByColumn(&Language::lexicon, a_lexicon, OS_LANGUAGE_AUTO);
    if (language == OS_LANGUAGE_LAST) {
        OS_LOG_ERROR("SetLanguage could not find language %s", OsStrOrDefault(a_lexicon));
        return OS_STS_FAILED;
    }
    return SetLanguage(language);
}

EOSLANGUAGE COsLocale::CheckLanguage(EOSLANGUAGE a_language, bool a_followParents) const
{
    if (!IsInLanguageTable(a_language)) {
        OS_LOG_SEVERE("SetLanguage overflow...");
        return OS_LANGUAGE_NONE;
    }
    if (IsUsable(a_language)) {
        return a_language;
    }
    const EOSLANGUAGE neutral = s_languages[a_language].neutral;
    return a_followParents && IsUsable(neutral) ? neutral : OS_LANGUAGE_NONE;
}

EOSLANGUAGE COsLocale::CheckLanguageAndNeutral(EOSLANGUAGE a_language, bool a_tryNeutral,
                                               const char** a_lexicon) const
{
    if (!IsSelectable(a_language) || (a_lexicon != nullptr && *a_lexicon == nullptr)) {
        OS_LOG_ERROR("CheckLanguageAndNeutral bad arg (%d)...", a_language);
        return OS_LANGUAGE_NONE;
    }
    EOSLANGUAGE found = a_language;
    if (m_states[found] != REGISTERED) {
        found = s_languages[a_language].neutral;
        if (!a_tryNeutral || m_states[found] != REGISTERED) {
            OS_LOG_DEBUG("CheckLanguageAndNeutral: at neutral and it is not supported");
            return OS_LANGUAGE_NONE;
        }
        OS_LOG_DEBUG("CheckLanguageAndNeutral: neutral is supported (%d)", found);
    }
    if (a_lexicon != nullptr) {
        *a_lexicon = s_languages[found].lexicon;
    }
    return found;
}

EOSLANGUAGE COsLocale::CheckLanguageAndNeutral(const char* a_name, bool a_tryNeutral,
                                               const char** a_lexicon) const
{
    const EOSLANGUAGE language = FindLanguageByColumn(&Language::lexicon, a_name, OS_LANGUAGE_NONE);
    if (language == OS_LANGUAGE_LAST) {
        OS_LOG_ERROR("CheckLanguageAndNeutral not found (%s)...", OsStrOrDefault(a_name));
        return OS_LANGUAGE_NONE;
    }
    return CheckLanguageAndNeutral(language, a_tryNeutral, a_lexicon);
}

EOSSTS COsLocale::RegisterLanguage(EOSLANGUAGE a_language, int a_flags, bool a_reset)
{
    if (!IsInLanguageTable(a_language)) {
        OS_LOG_ERROR("RegisterLanguage bad arg (%d)...", a_language);
        return OS_STS_BADARGUMENT;
    }
    if (a_reset) {
        m_states.fill(UNSUPPORTED);
        m_states[OS_LANGUAGE_AUTO] = INCLUDED;
    }
    const bool needsFolder = (a_flags & OS_LANGREGISTER_DOCUMENTATION) != 0;
    if (needsFolder && !s_languages[a_language].HasFolder()) {
        OS_LOG_DEBUG("RegisterLanguage: documentation name is blank");
        return OS_STS_SUCCESS;
    }
    m_states[a_language] = REGISTERED;
    if ((a_flags & OS_LANGREGISTER_SUBLANGUAGES) == 0) {
        OS_LOG_DEBUG("RegisterLanguage: caller doesn't want sublangs");
        return OS_STS_SUCCESS;
    }
    if (!s_languages[a_language].IsNeutral()) {
        OS_LOG_DEBUG("RegisterLanguage: at sublangs, so we are done");
        return OS_STS_SUCCESS;
    }
    for (int i = a_language + 1; i < OS_LANGUAGE_LAST; ++i) {
        const Language& language = s_languages[i];
        if (language.neutral != a_language || m_states[i] == REGISTERED) {
            continue;
        }
        if (needsFolder && !language.HasFolder()) {
            OS_LOG_DEBUG("RegisterLanguage: sublang %d's documentation name is blank", i);
            continue;
        }
        OS_LOG_DEBUG("RegisterLanguage: include sublang at %d (%s)", i, language.lexicon);
        m_states[i] = INCLUDED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsLocale::RegisterLanguage(const char* a_name, int a_flags, bool a_reset)
{
    const bool isFolder = (a_flags & OS_LANGREGISTER_DOCUMENTATION) != 0;
    const EOSLANGUAGE language = FindLanguageByColumn(
        isFolder ? &Language::folder : &Language::lexicon, a_name, OS_LANGUAGE_NONE);
    if (language == OS_LANGUAGE_LAST) {
        OS_LOG_DEBUG("RegisterLanguage not found (%s)...", OsStrOrDefault(a_name));
        return OS_STS_BADARGUMENT;
    }
    return RegisterLanguage(language, a_flags, a_reset);
}

EOSLANGUAGE COsLocale::GetRegisteredLanguage(EOSLANGUAGE a_after) const
{
    if (!IsSelectable(a_after)) {
        OS_LOG_ERROR("GetRegisteredLanguage bad arg (%d)...", a_after);
        return OS_LANGUAGE_NONE;
    }
    for (int i = a_after + 1; i < OS_LANGUAGE_LAST; ++i) {
        if (m_states[i] == INCLUDED || m_states[i] == REGISTERED) {
            return s_languages[i].id;
        }
    }
    OS_LOG_DEBUG("GetRegisteredLanguage no more supported languages (%d)...", a_after);
    return OS_LANGUAGE_NONE;
}

// Returns the languages in which to search for a text, the best first: the current language, its
// neutral language, the other variants of this neutral language, and English. a_mode determines
// where the list ends (see EOSLANGFIND).
std::vector<EOSLANGUAGE> COsLocale::Candidates(EOSLANGFIND a_mode) const
{
    std::vector<EOSLANGUAGE> candidates = {m_language};
    const auto add = [&candidates](EOSLANGUAGE a_language) {
        if (std::find(candidates.begin(), candidates.end(), a_language) == candidates.end()) {
            candidates.push_back(a_language);
        }
    };
    const EOSLANGUAGE neutral = s_languages[m_language].neutral;
    if (IsUsable(neutral)) {
        add(neutral);
    }
    for (int i = neutral + 1; a_mode != OS_LANGFIND_NEUTRAL && i < OS_LANGUAGE_LAST; ++i) {
        if (s_languages[i].neutral == neutral && IsUsable(s_languages[i].id)) {
            add(s_languages[i].id);
        }
    }
    if (a_mode == OS_LANGFIND_ENGLISH) {
        add(OS_LANGUAGE_EN_USA);
    }
    return candidates;
}

EOSLANGUAGE COsLocale::FindLanguageId(int a_index, EOSLANGFIND a_mode) const
try {
    const std::vector<EOSLANGUAGE> candidates = Candidates(a_mode);
    return a_index >= 0 && static_cast<size_t>(a_index) < candidates.size() ? candidates[a_index]
                                                                            : OS_LANGUAGE_NONE;
}
OS_CATCH(OS_LANGUAGE_NONE)

const char* COsLocale::FindLanguageName(int a_index, EOSLANGFIND a_mode) const
{
    const EOSLANGUAGE language = FindLanguageId(a_index, a_mode);
    return language == OS_LANGUAGE_NONE ? nullptr : s_languages[language].lexicon;
}

const char* COsLocale::FindLanguageDocumentation(int a_index, EOSLANGFIND a_mode) const
{
    const EOSLANGUAGE language = FindLanguageId(a_index, a_mode);
    return language == OS_LANGUAGE_NONE ? nullptr : s_languages[language].folder;
}

const char* COsLocale::GetLanguageLexicon(EOSLANGUAGE a_language) const
{
    const EOSLANGUAGE language = a_language == OS_LANGUAGE_NONE ? m_language : a_language;
    if (!IsSelectable(language)) {
        OS_LOG_ERROR("SetLanguage out of range...");
        return s_languages[OS_LANGUAGE_EN_USA].lexicon;
    }
    for (const EOSLANGUAGE tried : {language, s_languages[language].neutral}) {
        if (m_states[tried] == UNREGISTERED || m_states[tried] == REGISTERED) {
            return s_languages[tried].lexicon;
        }
    }
    OS_LOG_SEVERE("GetLanguageLexicon: language not supported %d", language);
    return s_languages[OS_LANGUAGE_EN_USA].lexicon;
}

EOSLANGUAGE COsLocale::GetLanguageId(const char* a_lexicon) const
{
    if (a_lexicon == nullptr) {
        return m_language;
    }
    const EOSLANGUAGE language =
        FindLanguageByColumn(&Language::lexicon, a_lexicon, OS_LANGUAGE_NONE);
    if (language == OS_LANGUAGE_LAST) {
        OS_LOG_ERROR("GetLanguageId: not found (%s)...", a_lexicon);
        return OS_LANGUAGE_NONE;
    }
    return language;
}

bool COsLocale::GetLanguageRtl(const char* a_lexicon) const
{
    const EOSLANGUAGE language =
        a_lexicon == nullptr
            ? m_language
            : FindLanguageByColumn(&Language::lexicon, a_lexicon, OS_LANGUAGE_AUTO);
    if (language == OS_LANGUAGE_LAST) {
        OS_LOG_SEVERE("GetLanguageRtl: language not found %s", a_lexicon);
        return false;
    }
    return s_languages[language].IsRtl();
}

// Windows language ids don't exist on this platform, so *a_id is always 0.
int COsLocale::GetLanguageWindowsLangId(const char* a_lexicon, int* a_id) const
{
    *a_id = 0;
    return FindLanguageByColumn(&Language::lexicon, a_lexicon, OS_LANGUAGE_NONE) == OS_LANGUAGE_LAST
               ? 1
               : 0;
}

const char* COsLocale::GetLangInfo()
try {
    if (m_langInfoLanguage == m_language) {
        return m_langInfo;
    }
    const Language& language = s_languages[m_language];
    COsString::SStrPrintf(m_langInfo, sizeof(m_langInfo),
                          "\t\t<languageinfo>\n"
                          "\t\t\t<language>%s</language>\n"
                          "\t\t\t<languagefolder><![CDATA[%s]]></languagefolder>\n"
                          "\t\t\t<languageiso>%s</languageiso>\n"
                          "\t\t\t<languageneutral>%s</languageneutral>\n"
                          "\t\t\t<languagertl>%s</languagertl>\n"
                          "\t\t</languageinfo>\n",
                          language.lexicon, language.folder, language.iso,
                          s_languages[Candidates(OS_LANGFIND_NEUTRAL).back()].lexicon,
                          language.IsRtl() ? "true" : "false");
    m_langInfoLanguage = m_language;
    return m_langInfo;
}
OS_CATCH(nullptr)

bool COsLocale::SearchSemiColonString(const char* a_list, const char* a_value)
{
    std::string_view left = OsStrOrDefault(a_list);
    while (!left.empty()) {
        const std::string_view name = OsStrPopToken(&left, ';');
        if (!name.empty() && strncasecmp(name.data(), OsStrOrDefault(a_value), name.size()) == 0) {
            return true;
        }
    }
    return false;
}
