// Reads the headers of profiles, renames profiles, and writes their descriptions into replies.

#include "db/profile/db_cdbprofileitem.h"

#include <algorithm>
#include <filesystem>
#include <strings.h>

#include "db/profile/db_cdbprofilelist.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_utf8.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"

// ---- The header

void CDbProfileItem::SetHidden(bool a_isHidden)
{
    static constexpr std::string_view s_builtIn = "20060526175022900";
    isHidden = a_isHidden ||
               (id == s_builtIn && CDbProfileList::CheckConfig(DB_PROFILECONFIG_HIDEDEFAULT) != 0);
}

std::string DbConvertToValidUtf8(std::string_view a_text)
{
    // The copy ends with a NUL, at which OsUtf8Decode stops if the last character is incomplete.
    const std::string text(a_text);
    if (std::ranges::all_of(a_text, [](char a_byte) { return a_byte >= ' ' && a_byte <= '~'; })) {
        return text; // plain ASCII, like most names
    }
    std::string readable;
    for (size_t at = 0; at < text.size();) {
        uint32_t value = 0;
        int bytes = OsUtf8Decode(text.c_str() + at, &value);
        if (bytes == 0 || bytes != OsGetUtf8Size(value) || value > 0x10FFFF ||
            OsIsSurrogate(value)) {
            value = static_cast<uint8_t>(text[at]);
            bytes = 1;
        }
        char character[OS_UTF8_MAXBYTES];
        if (!DbIsForbiddenInXml(value)) {
            readable.append(character, OsUtf8Encode(value, character));
        }
        at += bytes;
    }
    return readable;
}

void CDbProfileItem::LoadHeader(const OsXmlDocument& a_document, const OsXmlAtom& a_header,
                                const DbProfileFolders& a_folders)
{
    static constexpr struct {
        std::string_view element;
        std::string CDbProfileItem::*field;
        size_t most;
    } s_texts[] = {
        {"id", &CDbProfileItem::name, ms_maxNameBytes},
        {"profileid", &CDbProfileItem::id, 31},
        {"type", &CDbProfileItem::type, 31},
    };
    static constexpr size_t s_mostLanguages = 32;
    static constexpr size_t s_longestLanguage = 15;

    bool isToHide = false;
    for (const OsXmlAtom* child = a_header.FirstChild(); child != nullptr;
         child = child->NextSibling()) {
        const std::string_view element = a_document.Name(*child);
        const std::string text = DbConvertToValidUtf8(a_document.Data(*child));
        for (const auto& row : s_texts) {
            if (element == row.element && text.size() <= row.most) {
                this->*row.field = text;
            }
        }
        if (element == "readonly") {
            isReadonly = text == "true";
        } else if (element == "hidden") {
            isToHide = text == "true";
        } else if (element == "graphicfilename" && !text.empty()) {
            // Ignore folders: a profile of another user could name a private file, which saving the
            // profile would then copy for all users.
            graphic = a_folders.GetGraphicsPath() + "/" +
                      std::filesystem::path(a_document.Data(*child)).filename().string();
        } else if (element.starts_with("l_") && element.size() <= s_longestLanguage &&
                   text.size() <= ms_maxNameBytes && translations.size() < s_mostLanguages) {
            // This element contains the profile's name in one language. For Japanese, some profiles
            // use <l_ja_jpn> instead of <l_jp_jpn>.
            const std::string_view language = element == "l_ja_jpn" ? "l_jp_jpn" : element;
            if (std::ranges::count(translations, language, &Translation::language) == 0) {
                translations.push_back({std::string(language), text});
            }
        }
    }
    SetHidden(isToHide);
}

// ---- Names

const std::string& CDbProfileItem::GetLocaleText() const
{
    for (int i = 0; !translations.empty(); ++i) {
        const char* const language = g_poslocale->FindLanguageName(i, OS_LANGFIND_ENGLISH);
        if (language == nullptr) {
            break;
        }
        for (const Translation& translation : translations) {
            if (strcasecmp(translation.language.c_str() + 2, language) == 0) {
                return translation.name;
            }
        }
    }
    return name;
}

void CDbProfileItem::SetName(const std::string& a_name, const CDbProfileItem* a_original)
{
    const bool isSame = a_original != nullptr && a_original->GetLocaleText() == a_name;
    // The name is copied first, because a_original may be this object.
    std::string chosen = isSame ? a_original->name : a_name;
    translations = isSame ? a_original->translations : std::vector<Translation>();
    name = std::move(chosen);
}

void CDbProfileItem::FixLocale(const CDbProfileItem& a_original)
{
    if (a_original.translations.empty() || a_original.GetLocaleText() != GetLocaleText()) {
        translations.clear(); // the user has renamed the copy
    } else if (translations.empty()) {
        translations = a_original.translations;
    }
}

// ---- Reports

void CDbProfileItem::AddToReport(COsXmlTask& a_report, const char* a_state,
                                 const DbProfileFolders& a_folders) const
{
    const std::string picture = a_folders.FindGraphic(graphic);
    if (picture.empty() && !graphic.empty()) {
        OS_LOG_DEBUG("We had problems finding this graphic file, so we're clearing it...<%s>",
                     graphic.c_str());
    }
    a_report.AddArgumentSafe("value", name.c_str());
    a_report.AddArgumentSafe("text", GetLocaleText().c_str());
    a_report.AddArgument("profilestate", a_state);
    a_report.AddArgument("readonly", isReadonly ? "true" : "false");
    a_report.AddArgument("default", IsBuiltIn() ? "true" : "false");
    a_report.AddArgumentCheck("profileid", id.c_str());
    a_report.AddArgumentSafe("graphicfilename", picture.c_str());
}
