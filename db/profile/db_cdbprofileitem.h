// CDbProfileItem: a profile as lists show it: its names, its picture, and whose it is. Its settings
// are in its file.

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

// What an installation doesn't let its users do; a bit set.
enum EDBPROFILECONFIG : int {
    DB_PROFILECONFIG_HIDEDEFAULT = 1,
    DB_PROFILECONFIG_READONLY = 8, // nothing is saved, renamed, deleted or imported
    DB_PROFILECONFIG_NOEXPORT = 16,
    DB_PROFILECONFIG_RESTORE = 32, // what can't be saved doesn't stay
    DB_PROFILECONFIG_ALL = 63,
};

// Which no XML document can hold, whatever stands around it.
constexpr bool DbIsControl(uint32_t a_character)
{
    return a_character < ' ' && a_character != '\t' && a_character != '\n' && a_character != '\r';
}

// As replies can hold it. Old files have names in Latin-1, and some with characters that no
// document can hold; callers may remember them so.
std::string DbReadableName(std::string_view a_text);

struct CDbProfileItem {
    struct Translation {
        std::string language; // "l_en_usa"
        std::string name;
    };

    std::string file = {};    // "": the built-in one has none
    std::string id = {};      // a user's copy of an installed profile has the same
    std::string name = {};    // by which it is chosen
    std::string graphic = {}; // the path of its picture
    std::string type = {};    // such as "velbrook"; mostly ""
    std::vector<Translation> translations = {};
    bool isReadonly = false;
    bool isHidden = false;
    bool isFiltered = false;  // hidden for good, since the scanner lacks something
    bool isInstalled = false; // or a user's copy of one that is
    bool isUser = false;

    static constexpr size_t ms_longestName = 180; // in bytes: files hold no longer ones

    bool IsBuiltIn() const { return file.empty(); }
    bool IsCopy() const { return isUser && isInstalled; }
    // Which an installation may keep hidden for the built-in one and its copies.
    void SetHidden(bool a_isHidden);

    // Values that are too long are left out. a_folders is where its picture is.
    void LoadHeader(const OsXmlDocument& a_document, const OsXmlAtom& a_header,
                    const DbProfileFolders& a_folders);

    // What people see: its name in their language.
    const std::string& GetLocaleText() const;
    // A copy that is called as its original is called so in every language.
    void SetName(const std::string& a_name, const CDbProfileItem* a_original);
    void FixLocale(const CDbProfileItem& a_original); // the same for one that was read

    // What stands in its element of a report.
    void AddTo(COsXmlTask& a_report, const char* a_state, const DbProfileFolders& a_folders) const;
};
