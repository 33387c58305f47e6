#include "os/base/text/os_coslocale.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "os/base/os_coslog.h"
#include "tests/support/installed_tree.h"

namespace {

std::vector<std::string> GetCandidateNames(const COsLocale& a_locale, EOSLANGFIND a_mode)
{
    std::vector<std::string> names;
    while (const char* name = a_locale.FindLanguageName(static_cast<int>(names.size()), a_mode)) {
        names.emplace_back(name);
    }
    return names;
}

TEST(Language, IsChosenByNameOrTwainCode)
{
    COsLocale locale;
    EXPECT_EQ(&locale, g_poslocale);
    EXPECT_STREQ("en_usa", locale.GetLanguageName());
    const struct {
        uint16_t code;
        const char* name;
    } codes[] = {{13, "twain_en_usa"}, {2, "en_usa"}, {0, "da_dnk"}, {6, "de_deu"}, {68, "jp_jpn"}};
    for (const auto& row : codes) {
        EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(row.code));
        EXPECT_STREQ(row.name, locale.GetLanguageName());
    }
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage("FR_CHE"));
    EXPECT_EQ(OS_LANGUAGE_FR_CHE, locale.GetLanguageId(nullptr));
    EXPECT_EQ(OS_STS_FAILED, locale.SetLanguage("xx"));
    EXPECT_EQ(OS_STS_FAILED, locale.SetLanguage(uint16_t{1234}));
    EXPECT_EQ(OS_STS_BADARGUMENT, locale.SetLanguage(OS_LANGUAGE_LAST));
    EXPECT_STREQ("fr_che", locale.GetLanguageName());

    EXPECT_TRUE(locale.GetLanguageRtl("HE_ISR"));
    EXPECT_FALSE(locale.GetLanguageRtl("xx"));
    EXPECT_FALSE(locale.GetLanguageRtl(nullptr));
}

TEST(Language, FallsBackToARegisteredLanguage)
{
    COsLocale locale;
    ASSERT_EQ(OS_STS_SUCCESS,
              locale.RegisterLanguage(OS_LANGUAGE_FR_FRA, OS_LANGREGISTER_SUBLANGUAGES, true));
    std::vector<int> registered;
    for (EOSLANGUAGE next = OS_LANGUAGE_NONE;
         (next = locale.GetRegisteredLanguage(next)) != OS_LANGUAGE_NONE;) {
        registered.push_back(next);
    }
    EXPECT_EQ((std::vector<int>{1, 59, 60, 61, 62, 63, 64}), registered);

    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_DE_DEU));
    EXPECT_STREQ("en_usa", locale.GetLanguageName());
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_FR_CAN));
    EXPECT_STREQ("fr_can", locale.GetLanguageName());
    EXPECT_STREQ("fr_fra", locale.GetLanguageLexicon(OS_LANGUAGE_NONE));
    EXPECT_STREQ("en_usa", locale.GetLanguageLexicon(OS_LANGUAGE_DE_CHE));

    const char* lexicon = "";
    EXPECT_EQ(OS_LANGUAGE_FR_FRA, locale.CheckLanguageAndNeutral("fr_can", true, &lexicon));
    EXPECT_STREQ("fr_fra", lexicon);
    EXPECT_EQ(OS_LANGUAGE_NONE, locale.CheckLanguageAndNeutral("fr_can", false, &lexicon));

    // A language can be registered by the name of its folder.
    EXPECT_EQ(OS_STS_SUCCESS,
              locale.RegisterLanguage("Dutch_Belgian", OS_LANGREGISTER_DOCUMENTATION, true));
    EXPECT_EQ(OS_LANGUAGE_NL_BEL, locale.GetRegisteredLanguage(OS_LANGUAGE_AUTO));
    // OS_LANGUAGE_TWAIN_EN_USA has no folder. The call succeeds, but doesn't register the language,
    // so OS_LANGUAGE_NL_BEL remains the only one.
    EXPECT_EQ(OS_STS_SUCCESS, locale.RegisterLanguage(OS_LANGUAGE_TWAIN_EN_USA,
                                                      OS_LANGREGISTER_DOCUMENTATION, false));
    EXPECT_EQ(OS_LANGUAGE_NONE, locale.GetRegisteredLanguage(OS_LANGUAGE_NL_BEL));
}

TEST(Language, CandidatesEndInEnglish)
{
    COsLocale locale;
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_NL_BEL));
    EXPECT_EQ((std::vector<std::string>{"nl_bel", "nl_nld"}),
              GetCandidateNames(locale, OS_LANGFIND_NEUTRAL));
    EXPECT_EQ((std::vector<std::string>{"nl_bel", "nl_nld", "en_usa"}),
              GetCandidateNames(locale, OS_LANGFIND_ENGLISH));

    // "fr_fra", the main language of this family, isn't registered. The other languages are found
    // anyway.
    EXPECT_EQ(OS_STS_SUCCESS, locale.RegisterLanguage(OS_LANGUAGE_FR_CHE, 0, true));
    EXPECT_EQ(OS_STS_SUCCESS, locale.RegisterLanguage(OS_LANGUAGE_FR_BEL, 0, false));
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_FR_CHE));
    EXPECT_EQ((std::vector<std::string>{"fr_che", "fr_bel"}),
              GetCandidateNames(locale, OS_LANGFIND_FAMILY));
    EXPECT_EQ((std::vector<std::string>{"fr_che", "fr_bel", "en_usa"}),
              GetCandidateNames(locale, OS_LANGFIND_ENGLISH));
}

TEST(Language, DescribesItselfInXml)
{
    COsLocale locale;
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_AR_EGY));
    EXPECT_STREQ("\t\t<languageinfo>\n"
                 "\t\t\t<language>ar_egy</language>\n"
                 "\t\t\t<languagefolder><![CDATA[Arabic_Egypt]]></languagefolder>\n"
                 "\t\t\t<languageiso>ar-EG</languageiso>\n"
                 "\t\t\t<languageneutral>ar_arb</languageneutral>\n"
                 "\t\t\t<languagertl>true</languagertl>\n"
                 "\t\t</languageinfo>\n",
                 locale.GetLangInfo());
    EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_EN_USA));
    EXPECT_NE(nullptr, strstr(locale.GetLangInfo(), "<languageneutral>en_usa<"));
}

TEST(SystemLanguage, FollowsTheLocaleOfTheProcess)
{
    const struct {
        const char* locale;
        const char* lexicon;
    } cases[] = {
        {"C", "en_usa"},           {"en_US.UTF-8", "en_usa"},  {"en_GB.UTF-8", "en_gbr"},
        {"de_DE.UTF-8", "de_deu"}, {"de_AT.UTF-8", "de_aut"},  {"de_BE.UTF-8", "de_deu"},
        {"ja_JP.UTF-8", "jp_jpn"}, {"zh_CN.UTF-8", "ch_chn"},  {"zh_TW.UTF-8", "ch_twn"},
        {"pt_BR.UTF-8", "pt_bra"}, {"pt_PT.UTF-8", "pt_prt"},  {"nb_NO.UTF-8", "nb_nor"},
        {"fi_FI.UTF-8", "fi_fin"}, {"fil_PH.UTF-8", "en_usa"}, {"sr_RS.UTF-8@latin", "sr_latn_srb"},
    };
    // COsLocale reads only the name of the system's locale. Links to one existing locale are
    // therefore enough for all names.
    const TemporaryRoot tree;
    setenv("LOCPATH", tree.RootPath().c_str(), 1);
    for (const auto& row : cases) {
        if (std::string(row.locale) != "C") {
            std::filesystem::create_symlink("/usr/lib/locale/C.utf8", tree.Path(row.locale));
        }
        ASSERT_STREQ(row.locale, std::setlocale(LC_ALL, row.locale));
        COsLocale locale;
        EXPECT_EQ(OS_STS_SUCCESS, locale.SetLanguage(OS_LANGUAGE_AUTO));
        EXPECT_STREQ(row.lexicon, locale.GetLanguageName()) << row.locale;
    }
    std::setlocale(LC_ALL, "C");
}

TEST(Utf8, ConvertsOnlyWhatFits)
{
    wchar_t wide[3];
    EXPECT_EQ(1, COsLocale::CopyUnicodeFromUtf8(wide, 3, "\xC3\xBC"));
    EXPECT_EQ(std::wstring(L"\u00FC"), wide);
    EXPECT_EQ(0, COsLocale::CopyUnicodeFromUtf8(wide, 2, "\xC3\xBC"));
    EXPECT_EQ(std::wstring(), wide);

    // An incomplete UTF-8 sequence ends the text. The bytes after the NUL must not be read.
    const char cut[] = {'a', '\xE6', '\x97', 0, '\xA5', '\xA5', 0};
    wchar_t room[16];
    EXPECT_EQ(1, COsLocale::CopyUnicodeFromUtf8(room, 16, cut));
    EXPECT_EQ(std::wstring(L"a"), room);

    uint16_t units[4];
    EXPECT_EQ(3, COsLocale::CopyUnicode2FromUtf8(units, 4, "\xE6\x97\xA5\xC3\xBCx"));
    EXPECT_EQ(0x65E5, units[0]);
    EXPECT_EQ(0, units[3]);
    EXPECT_EQ(5, COsLocale::CopyUnicode2FromUtf8(units, 3, "\xE6\x97\xA5\xC3\xBCx"));
    EXPECT_EQ(1, COsLocale::CopyUnicode2FromUtf8(units, 4, "x\xF0\x9F\x96\xA8"));
    EXPECT_EQ(0, units[1]);
}

TEST(Utf8, CanBeConvertedBack)
{
    const wchar_t text[] = L"a\u00FC\u65E5\U0001F5A8";
    char utf8[16];
    EXPECT_EQ(10, COsLocale::CopyUtf8FromUnicode(utf8, 11, text, -1));
    EXPECT_STREQ("a\xC3\xBC\xE6\x97\xA5\xF0\x9F\x96\xA8", utf8);
    EXPECT_EQ(10, COsLocale::GetUtf8LengthFromUnicode(text, -1));
    EXPECT_EQ(3, COsLocale::CopyUtf8FromUnicode(utf8, 11, text, 2));
    EXPECT_EQ(0, COsLocale::CopyUtf8FromUnicode(utf8, 10, text, -1));
    wchar_t wide[16];
    EXPECT_EQ(4, COsLocale::CopyUnicodeFromUtf8(wide, 16, "a\xC3\xBC\xE6\x97\xA5\xF0\x9F\x96\xA8"));
    EXPECT_EQ(std::wstring(text), wide);

    const wchar_t lone[] = {'a', 0xD800, 0};
    EXPECT_EQ(1, COsLocale::CopyUtf8FromUnicode(utf8, 16, lone, -1));
    EXPECT_EQ(1, COsLocale::GetUtf8LengthFromUnicode(lone, -1));
    const uint16_t units[] = {'a', 0x65E5, 0xD800, 'b', 0};
    EXPECT_EQ(2, COsLocale::CopyUtf8FromUnicode2(utf8, 16, units, -1));
    EXPECT_STREQ("a\xE6\x97\xA5", utf8);
}

TEST(Multibyte, FollowsTheLocaleOfTheProcess)
{
    wchar_t wide[8];
    char text[4];
    EXPECT_EQ(3, COsLocale::CopyUnicodeFromMultibyte(wide, 8, "ab"));
    EXPECT_EQ(1, COsLocale::CopyUnicodeFromMultibyte(wide, 8, ""));
    EXPECT_EQ(0, COsLocale::CopyUnicodeFromString(wide, 8, ""));
    EXPECT_EQ(4, COsLocale::CopyMultibyteFromUnicode(text, 4, L"abcdef"));
    EXPECT_STREQ("abc", text);
    // The locale "C" doesn't have this character.
    EXPECT_EQ(0, COsLocale::CopyMultibyteFromUnicode(text, 4, L"\u65E5"));
    EXPECT_EQ(4, COsLocale::CopyMultibyteFromString(text, 4, "abc"));
    EXPECT_EQ(0, COsLocale::CopyStringFromUtf8(text, 4, ""));
    EXPECT_STREQ("", text);
}

TEST(Multibyte, LogsWhatCannotBeConverted)
{
    const TemporaryRoot tree;
    const std::string path = tree.Path("tav.log");
    COsLog log("test", path.c_str(), 0, nullptr);
    g_poslog = &log;
    const wchar_t wide[] = {'a', 0x65E5, static_cast<wchar_t>(0xFFFFFFFF), 0};
    char text[8];
    EXPECT_EQ(0, COsLocale::CopyMultibyteFromUnicode(text, 8, wide));
    EXPECT_TRUE(TemporaryRoot::Read(path).ends_with("wcstombs failed <a\xE6\x97\xA5?>\r\n"));
}

} // namespace
