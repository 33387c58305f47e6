// CDbProfileItem: the description of a profile for lists: its names, its picture, and whether it
// was installed or created by the user. The values of its settings are only in its file.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_types.h"
#include "db/profile/db_folders.h"

class COsXmlTask;
class OsXmlDocument;
struct OsXmlAtom;

// Restrictions for users, as bits. Administrators can turn them on in the driver's configuration.
enum EDBPROFILECONFIG : int {
    DB_PROFILECONFIG_HIDEDEFAULT = 1, // hides the built-in profile
    DB_PROFILECONFIG_READONLY = 8,    // profiles can't be saved, renamed, deleted or imported
    DB_PROFILECONFIG_NOEXPORT = 16,
    // If the user closes the settings window with OK, the changes are undone as with Cancel. Only
    // used together with DB_PROFILECONFIG_READONLY.
    DB_PROFILECONFIG_RESTORE = 32,
    DB_PROFILECONFIG_ALL = 63,
};

// Returns true if a_character is a control character that XML documents can't contain.
constexpr bool DbIsForbiddenInXml(uint32_t a_character)
{
    return a_character < ' ' && a_character != '\t' && a_character != '\n' && a_character != '\r';
}

// Returns a_text, which may be Latin-1, as UTF-8 without the characters that are forbidden in XML.
// The names in CDbProfileItem are converted, so convert a name before you compare it with them.
std::string DbConvertToValidUtf8(std::string_view a_text);

struct CDbProfileItem {
    struct Translation {
        std::string language; // "l_en_usa"
        std::string name;
    };

    std::string file = {};    // the path; empty for the built-in profile
    std::string id = {};      // a user's copy of an installed profile has the id of the original
    std::string name = {};    // the name by which front ends select the profile
    std::string graphic = {}; // the profile's picture; the folder may be wrong, so use FindGraphic
    std::string type = {};    // such as "velbrook"; empty for most profiles
    std::vector<Translation> translations = {};
    bool isReadonly = false;
    bool isHidden = false;
    bool isUnsupported = false;  // hidden because the scanner can't use profiles of this type
    bool isInstalled = false;    // installed with the driver, or a user's copy of such a profile
    bool isInUserFolder = false; // the file belongs to the user and can be changed

    // The longest name in bytes. Longer names in files are ignored.
    static constexpr size_t ms_maxNameBytes = 180;

    bool IsBuiltIn() const { return file.empty(); }
    // Returns true if this is a user's copy of an installed profile.
    bool IsCopyOfInstalledProfile() const { return isInUserFolder && isInstalled; }
    // Sets isHidden. The built-in profile and its copies always stay hidden if the installation is
    // configured so (DB_PROFILECONFIG_HIDEDEFAULT).
    void SetHidden(bool a_isHidden);

    // Reads the fields from the header of a profile's file. Ignores values that are too long.
    // a_folders contains the folder with the pictures of profiles.
    void LoadHeader(const OsXmlDocument& a_document, const OsXmlAtom& a_header,
                    const DbProfileFolders& a_folders);

    // Returns the name to show to the user: the name in the user's language, or else in English. If
    // there is neither, returns `name`.
    const std::string& GetLocaleText() const;
    // Renames this profile to a_name. a_original is the installed profile of which this profile is
    // a copy, or null. If a_name is the name of a_original in the user's language, this profile
    // gets the names of a_original in all languages.
    void SetName(const std::string& a_name, const CDbProfileItem* a_original);
    // Corrects the translations of this profile's name. The profile must be a user's copy of
    // a_original that was read from a file. If the user has renamed the copy, removes its
    // translations. Otherwise, if the copy has no translations, copies those of a_original.
    void FixLocale(const CDbProfileItem& a_original);

    // Adds the fields of a <profileitem> element to a_report. a_state is "normal", "current" or
    // "modified".
    void AddToReport(COsXmlTask& a_report, const char* a_state,
                     const DbProfileFolders& a_folders) const;
};
