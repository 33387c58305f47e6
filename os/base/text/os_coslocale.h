// COsLocale: the language of the user interface, the list of all languages, and conversions between
// character encodings.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_status.h"

// All languages, in the order of the rows in os_coslanguages.inc. Write each constant on its own
// line, because CDbcSymbols reads this header line by line.
enum EOSLANGUAGE : int {
    OS_LANGUAGE_NONE = 0,
    OS_LANGUAGE_AUTO = 1,
    OS_LANGUAGE_AF_ZAF = 2,
    OS_LANGUAGE_SQ_ALB = 3,
    OS_LANGUAGE_AR_ARB = 4,
    OS_LANGUAGE_AR_DZA = 5,
    OS_LANGUAGE_AR_BHR = 6,
    OS_LANGUAGE_AR_EGY = 7,
    OS_LANGUAGE_AR_IRQ = 8,
    OS_LANGUAGE_AR_JOR = 9,
    OS_LANGUAGE_AR_KWT = 10,
    OS_LANGUAGE_AR_LBN = 11,
    OS_LANGUAGE_AR_LBY = 12,
    OS_LANGUAGE_AR_MAR = 13,
    OS_LANGUAGE_AR_OMN = 14,
    OS_LANGUAGE_AR_QAT = 15,
    OS_LANGUAGE_TWAIN_AR_ARB = 16,
    OS_LANGUAGE_AR_SYR = 17,
    OS_LANGUAGE_AR_TUN = 18,
    OS_LANGUAGE_AR_ARE = 19,
    OS_LANGUAGE_AR_YEM = 20,
    OS_LANGUAGE_AS_IND = 21,
    OS_LANGUAGE_EU_ESP = 22,
    OS_LANGUAGE_BE_BLR = 23,
    OS_LANGUAGE_BG_BGR = 24,
    OS_LANGUAGE_CA_ESP = 25,
    OS_LANGUAGE_CH_CHN = 26,
    OS_LANGUAGE_TWAIN_CH_PRC = 27,
    OS_LANGUAGE_TWAIN_CH_CHN = 28,
    OS_LANGUAGE_CH_SGP = 29,
    OS_LANGUAGE_CH_TWN = 30,
    OS_LANGUAGE_CH_HKG = 31,
    OS_LANGUAGE_CH_MAC = 32,
    OS_LANGUAGE_TWAIN_CH_TWN = 33,
    OS_LANGUAGE_HR_HRV = 34,
    OS_LANGUAGE_CS_CZE = 35,
    OS_LANGUAGE_DA_DNK = 36,
    OS_LANGUAGE_NL_NLD = 37,
    OS_LANGUAGE_NL_BEL = 38,
    OS_LANGUAGE_EN_USA = 39,
    OS_LANGUAGE_EN_AUS = 40,
    OS_LANGUAGE_EN_BLZ = 41,
    OS_LANGUAGE_EN_CAN = 42,
    OS_LANGUAGE_EN_029 = 43,
    OS_LANGUAGE_EN_IND = 44,
    OS_LANGUAGE_EN_IRL = 45,
    OS_LANGUAGE_EN_JAM = 46,
    OS_LANGUAGE_EN_MYS = 47,
    OS_LANGUAGE_EN_NZL = 48,
    OS_LANGUAGE_EN_PHL = 49,
    OS_LANGUAGE_EN_SGP = 50,
    OS_LANGUAGE_EN_ZAF = 51,
    OS_LANGUAGE_EN_TTO = 52,
    OS_LANGUAGE_EN_GBR = 53,
    OS_LANGUAGE_TWAIN_EN_USA = 54,
    OS_LANGUAGE_EN_ZWE = 55,
    OS_LANGUAGE_ET_EST = 56,
    OS_LANGUAGE_FO_FAO = 57,
    OS_LANGUAGE_FI_FIN = 58,
    OS_LANGUAGE_FR_FRA = 59,
    OS_LANGUAGE_FR_BEL = 60,
    OS_LANGUAGE_FR_CAN = 61,
    OS_LANGUAGE_FR_LUX = 62,
    OS_LANGUAGE_FR_MCO = 63,
    OS_LANGUAGE_FR_CHE = 64,
    OS_LANGUAGE_DE_DEU = 65,
    OS_LANGUAGE_DE_AUT = 66,
    OS_LANGUAGE_DE_LIE = 67,
    OS_LANGUAGE_DE_LUX = 68,
    OS_LANGUAGE_DE_CHE = 69,
    OS_LANGUAGE_EL_GRC = 70,
    OS_LANGUAGE_HE_ISR = 71,
    OS_LANGUAGE_HI_IND = 72,
    OS_LANGUAGE_HU_HUN = 73,
    OS_LANGUAGE_IS_ISL = 74,
    OS_LANGUAGE_ID_IDN = 75,
    OS_LANGUAGE_IT_ITA = 76,
    OS_LANGUAGE_IT_CHE = 77,
    OS_LANGUAGE_JP_JPN = 78,
    OS_LANGUAGE_KO_KOR = 79,
    OS_LANGUAGE_TWAIN_KO_KOR = 80,
    OS_LANGUAGE_LV_LAV = 81,
    OS_LANGUAGE_LT_LIT = 82,
    OS_LANGUAGE_NO_NOR = 83,
    OS_LANGUAGE_NB_NOR = 84,
    OS_LANGUAGE_NN_NOR = 85,
    OS_LANGUAGE_FA_IRN = 86,
    OS_LANGUAGE_PL_POL = 87,
    OS_LANGUAGE_PT_BRA = 88,
    OS_LANGUAGE_PT_PRT = 89,
    OS_LANGUAGE_RO_ROM = 90,
    OS_LANGUAGE_RU_RUS = 91,
    OS_LANGUAGE_SR_CYRL = 92,
    OS_LANGUAGE_SR_CYRL_BIH = 93,
    OS_LANGUAGE_SR_CYRL_MNE = 94,
    OS_LANGUAGE_SR_CYRL_SRB = 95,
    OS_LANGUAGE_SR_LATN = 96,
    OS_LANGUAGE_SR_LATN_BIH = 97,
    OS_LANGUAGE_SR_LATN_MNE = 98,
    OS_LANGUAGE_SR_LATN_SRB = 99,
    OS_LANGUAGE_SK_SVK = 100,
    OS_LANGUAGE_SL_SVN = 101,
    OS_LANGUAGE_ES_ESP = 102,
    OS_LANGUAGE_ES_ARG = 103,
    OS_LANGUAGE_ES_BOL = 104,
    OS_LANGUAGE_ES_CHL = 105,
    OS_LANGUAGE_ES_COL = 106,
    OS_LANGUAGE_ES_CRI = 107,
    OS_LANGUAGE_ES_DOM = 108,
    OS_LANGUAGE_ES_ECU = 109,
    OS_LANGUAGE_ES_SLV = 110,
    OS_LANGUAGE_ES_GTM = 111,
    OS_LANGUAGE_ES_HND = 112,
    OS_LANGUAGE_ES_MEX = 113,
    OS_LANGUAGE_TWAIN_ES_ESP = 114,
    OS_LANGUAGE_ES_NIC = 115,
    OS_LANGUAGE_ES_PAN = 116,
    OS_LANGUAGE_ES_PRY = 117,
    OS_LANGUAGE_ES_PER = 118,
    OS_LANGUAGE_ES_PRI = 119,
    OS_LANGUAGE_ES_URY = 120,
    OS_LANGUAGE_ES_USA = 121,
    OS_LANGUAGE_ES_VEN = 122,
    OS_LANGUAGE_SV_SWE = 123,
    OS_LANGUAGE_SV_FIN = 124,
    OS_LANGUAGE_TH_THA = 125,
    OS_LANGUAGE_TR_TUR = 126,
    OS_LANGUAGE_UK_UKR = 127,
    OS_LANGUAGE_UR_PAK = 128,
    OS_LANGUAGE_UR_IND = 129,
    OS_LANGUAGE_VI_VNM = 130,
    OS_LANGUAGE_LAST = 131,
};

// Options of COsLocale::RegisterLanguage; they can be combined.
enum EOSLANGREGISTER : int {
    OS_LANGREGISTER_SUBLANGUAGES = 2,  // include the variants of a neutral language
    OS_LANGREGISTER_DOCUMENTATION = 4, // only languages with documentation
};

// A text is searched for first in the language of the user interface, such as British English, and
// then in the neutral language, such as English. EOSLANGFIND selects the languages to search after
// these two.
enum EOSLANGFIND : int {
    OS_LANGFIND_NEUTRAL = 0, // no others
    OS_LANGFIND_FAMILY = 1,  // the other variants of the neutral language
    OS_LANGFIND_ENGLISH = 2, // these variants, and English last
};

// The current language, that is, the language of the user interface. A neutral language, such as
// English, has variants, such as British English. The keyword of a language, such as "en_usa", is
// its name in XML and in resource files.
class OS_EXPORT COsLocale {
public:
    COsLocale();
    ~COsLocale();

    // Returns the keyword of the language of the user interface, such as "en_usa".
    const char* GetLanguageName() const;
    // Returns 1 for metric units and 2 for US units. Always 2 on this platform.
    int GetMeasurement() const { return 2; }
    // Returns the language of the system, not the language that SetLanguage has set. Returns
    // English if the language of the system is unknown.
    EOSLANGUAGE GetCurrentLanguage();
    // Sets the language of the user interface. OS_LANGUAGE_NONE and OS_LANGUAGE_AUTO stand for the
    // language of the system. If a_language isn't supported, uses its neutral language, such as
    // French for Swiss French, or else English.
    EOSSTS SetLanguage(EOSLANGUAGE a_language);
    // Sets the language of the user interface to the language with the TWAIN code a_twainCode.
    EOSSTS SetLanguage(uint16_t a_twainCode);
    // Sets the language of the user interface to the language with the keyword a_lexicon, such as
    // "en_usa".
    EOSSTS SetLanguage(const char* a_lexicon);

    // Returns a_language if it is supported, otherwise OS_LANGUAGE_NONE.
    //
    // With a_followParents = true, also tries the neutral language. For example, returns English
    // for British English if only English is supported.
    EOSLANGUAGE CheckLanguage(EOSLANGUAGE a_language, bool a_followParents) const;
    // Like CheckLanguage, but returns only languages for which RegisterLanguage was called. If
    // a_tryNeutral is true, also tries the neutral language of a_language.
    //
    // If a_lexicon isn't null, *a_lexicon receives the keyword of the returned language, such as
    // "en_usa". Set *a_lexicon to "" before the call, because null is treated as an error.
    EOSLANGUAGE CheckLanguageAndNeutral(EOSLANGUAGE a_language, bool a_tryNeutral,
                                        const char** a_lexicon) const;
    EOSLANGUAGE CheckLanguageAndNeutral(const char* a_name, bool a_tryNeutral,
                                        const char** a_lexicon) const;
    // Adds a_language to the supported languages. With a_reset = true, first removes all others.
    // Before the first call with a_reset = true, all languages are supported.
    EOSSTS RegisterLanguage(EOSLANGUAGE a_language, int a_flags, bool a_reset);
    // Adds a language to the supported languages, like the other RegisterLanguage. a_name is its
    // keyword, such as "en_usa". With OS_LANGREGISTER_DOCUMENTATION, a_name is the folder of its
    // documentation instead, such as "English".
    EOSSTS RegisterLanguage(const char* a_name, int a_flags, bool a_reset);
    // Returns the first language after a_after that RegisterLanguage has added to the supported
    // languages, or OS_LANGUAGE_NONE if there are no more. To get the first language, pass
    // OS_LANGUAGE_AUTO.
    EOSLANGUAGE GetRegisteredLanguage(EOSLANGUAGE a_after) const;

    // Returns a language in which to search for a text. Call the function with a_index = 0 for the
    // best language, then with 1 and so on, until it returns OS_LANGUAGE_NONE.
    EOSLANGUAGE FindLanguageId(int a_index, EOSLANGFIND a_mode) const;
    // Like FindLanguageId, but returns the keyword of the language, and null after the last
    // language.
    const char* FindLanguageName(int a_index, EOSLANGFIND a_mode) const;
    // Like FindLanguageId, but returns the folder of the language's documentation, such as
    // "English", and null after the last language.
    const char* FindLanguageDocumentation(int a_index, EOSLANGFIND a_mode) const;

    // Returns the keyword of a_language. If a_language is a variant without its own texts, such as
    // British English, returns the keyword of its neutral language instead, such as "en_usa" for
    // English. OS_LANGUAGE_NONE stands for the current language.
    const char* GetLanguageLexicon(EOSLANGUAGE a_language) const;
    // Returns the language with the keyword a_lexicon, such as "en_usa". If a_lexicon is null,
    // returns the current language.
    EOSLANGUAGE GetLanguageId(const char* a_lexicon) const;
    // Returns true if the language with the keyword a_lexicon is written from right to left. If
    // a_lexicon is null, uses the current language.
    bool GetLanguageRtl(const char* a_lexicon) const;
    // Returns 0 if there is a language with the keyword a_lexicon, otherwise 1. On this platform,
    // *a_id is always set to 0.
    int GetLanguageWindowsLangId(const char* a_lexicon, int* a_id) const;
    const char* GetLangInfo(); // <languageinfo> of the current language

    // Returns whether a_value starts with one of the strings in a_list, ignoring case. Semicolons
    // separate the strings.
    static bool SearchSemiColonString(const char* a_list, const char* a_value);

    // Conversions between UTF-8, wide characters (Unicode), 16-bit characters (Unicode2), and the
    // encoding of the locale (Multibyte and String).
    //
    // a_size is the number of elements in a_dst. a_length is the number of characters in a_src; -1
    // means that a_src ends with a NUL. The destination is always terminated with a NUL. Errors are
    // logged.

    // Converts UTF-8 to wide characters. Returns the number of characters written, without the NUL.
    // A destination with strlen(a_src) + 1 elements is always large enough.
    //
    // Stops at a character that is invalid or doesn't fit. The function then returns the number of
    // converted bytes, not the number of characters. Callers can't detect this.
    static int CopyUnicodeFromUtf8(wchar_t* a_dst, int a_size, const char* a_src);
    // Like CopyUnicodeFromUtf8, but converts to 16-bit characters. Characters above U+FFFF are
    // invalid.
    static int CopyUnicode2FromUtf8(uint16_t* a_dst, int a_size, const char* a_src);
    // Converts wide characters to UTF-8. Returns the number of bytes written, without the NUL, or 0
    // if they don't fit. Stops at an invalid character.
    static int CopyUtf8FromUnicode(char* a_dst, int a_size, const wchar_t* a_src, int a_length);
    // Converts as many 16-bit characters to UTF-8 as fit into a_dst. Returns the number of
    // converted characters, not the number of bytes written. Stops at an invalid character.
    static int CopyUtf8FromUnicode2(char* a_dst, int a_size, const uint16_t* a_src, int a_length);
    // Returns the number of bytes that the text needs in UTF-8, without the NUL.
    static int GetUtf8LengthFromUnicode(const wchar_t* a_src, int a_length);
    // Converts text in the encoding of the locale to wide characters, and cuts it if a_dst is too
    // small. Returns the number of characters written, including the NUL, or 0 if a character can't
    // be converted.
    static int CopyUnicodeFromMultibyte(wchar_t* a_dst, int a_size, const char* a_src);
    // Like CopyUnicodeFromMultibyte, but returns 0 instead of 1 if the result is an empty string.
    static int CopyUnicodeFromString(wchar_t* a_dst, int a_size, const char* a_src);
    // Converts wide characters to the encoding of the locale, and cuts the text if a_dst is too
    // small. Returns the number of bytes written, including the NUL, or 0 if a character can't be
    // converted.
    static int CopyMultibyteFromUnicode(char* a_dst, int a_size, const wchar_t* a_src);
    // Like CopyMultibyteFromUnicode, but returns 0 if the result is an empty string.
    static int CopyStringFromUnicode(char* a_dst, int a_size, const wchar_t* a_src);
    // Copies the text unchanged, because the encoding of the locale is expected to be UTF-8.
    // Returns the number of bytes written, including the NUL. If the text is empty or doesn't fit,
    // a_dst becomes empty and the function returns 0.
    static int CopyStringFromUtf8(char* a_dst, int a_size, const char* a_src);
    // Does the same as CopyStringFromUtf8, because both texts are expected to be UTF-8.
    static int CopyUtf8FromString(char* a_dst, int a_size, const char* a_src);
    // Copies the text unchanged, like CopyStringFromUtf8, but returns 1 instead of 0 if the text is
    // empty or doesn't fit.
    static int CopyStringFromMultibyte(char* a_dst, int a_size, const char* a_src);
    // Does the same as CopyStringFromMultibyte, because both texts are expected to be UTF-8.
    static int CopyMultibyteFromString(char* a_dst, int a_size, const char* a_src);

private:
    enum State : uint8_t {
        UNREGISTERED = 0, // supported, because RegisterLanguage hasn't reset the list yet
        INCLUDED = 1,     // included with its neutral language
        REGISTERED = 2,
        UNSUPPORTED = 3,
    };
    static constexpr size_t ms_rows = OS_LANGUAGE_LAST + 1;

    bool IsUsable(EOSLANGUAGE a_language) const { return m_states[a_language] != UNSUPPORTED; }
    std::vector<EOSLANGUAGE> Candidates(EOSLANGFIND a_mode) const;

    EOSLANGUAGE m_language = OS_LANGUAGE_EN_USA;
    bool m_isSet = false;
    EOSLANGUAGE m_systemLanguage = OS_LANGUAGE_NONE; // OS_LANGUAGE_NONE: not determined yet
    std::array<State, ms_rows> m_states{};
    char m_langInfo[512] = {};
    EOSLANGUAGE m_langInfoLanguage = OS_LANGUAGE_NONE; // the language that m_langInfo describes
};

OS_GLOBAL(COsLocale, g_poslocale);
