// CDbProfileList: the saved settings, those that came with the driver and the user's own.

#pragma once

#include <set>
#include <string>
#include <vector>

#include "db/profile/db_cdbprofiledocument.h"
#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_cdbprofileshare.h"
#include "os/base/os_object.h"

struct DbProfileGroup;

// Profiles that came with the driver are never written to: who changes, renames or deletes one gets
// a copy with the same id, which hides it. The built-in profile is one of them, without a file. Any
// thread may call it: each operation takes the database's lock.
class CDbProfileList {
public:
    CDbProfileList();

    // Gives all settings their built-in values. The first selection after it is that without a
    // name, once the scanner is known.
    EDBSTS Load();
    void StartOver(); // the current one is that of a first session
    // The scanner can't use profiles of that type.
    void FilterProfilesByType(const char* a_type);

    // Without a name the current one is applied again. What can't be read changes nothing.
    EDBSTS SetCurrent(const char* a_name);
    // A file's settings are laid over the current profile, which doesn't become another one.
    EDBSTS SetCurrent(const char* a_group, const char* a_file, int a_size);
    EDBSTS Reset(bool a_isAll); // else only to the current profile
    void Remember(DbMemory a_for);
    void Restore(DbMemory a_for);

    // All of these are about the current profile. Pictures are the paths of files, or "".
    EDBSTS Create(const char* a_name, const char* a_graphic); // without a name: saves
    EDBSTS Rename(const char* a_name, const char* a_graphic);
    EDBSTS Delete(const char* a_next); // which becomes the current one
    EDBSTS RestoreInstalledProfiles(bool a_isWithShared);

    // The whole folder in one file. A user's name means his folder instead of ours; the list stays
    // as it is then, if the caller wants that.
    EDBSTS Export(const char* a_package, const char* a_user);
    EDBSTS Import(const char* a_package, bool a_isKeepingList, const char* a_user);

    // What all profiles share has a value for it: puts it there, if it can be chosen.
    void UpdateShare(int a_id);

    // Elements, at a depth of their document.
    std::string ReportProfileList();
    std::string ProfileItem(int a_depth);
    std::string ReportProfileItem(int a_depth);
    std::string ReportDataFile(const char* a_group); // "" when there is none

    const DbProfileFolders& Folders() const { return m_folders; }

    static int CheckConfig(int a_bits); // which of them the installation's policy has

private:
    using Profile = OsPtr<CDbProfileItem>;

    // db_cdbprofilelist.cpp
    void LoadFiles();
    void LoadFolder(const std::string& a_folder, bool a_isUser);
    CDbProfileItem* LoadFile(const std::string& a_file, bool a_isUser);
    CDbProfileItem* FirstVisible() const; // or the built-in one
    CDbProfileItem* FindVisible(std::string_view a_name) const;
    EDBSTS Select(CDbProfileItem& a_profile);
    EDBSTS SelectOrBuiltIn(CDbProfileItem& a_profile); // when it can't be read, which is a failure
    std::vector<CDbDatum*> Apply(const DbProfileGroup& a_group, bool a_hasDocument);
    bool IsProfileModified() const;
    bool IsChanged() const { return m_isCovered || IsProfileModified(); }
    const char* StateOf(const CDbProfileItem& a_profile) const;

    // db_cdbprofilelistchange.cpp
    bool IsReady() const; // before the first selection the settings aren't the profile's
    EDBSTS CheckChange(const char* a_operation, bool a_isWriting) const;
    EDBSTS CheckFiles(const char* a_operation, bool a_isWriting) const;
    bool IsTaken(const std::string& a_name, bool a_isRenaming) const;
    bool IsNewGraphic(const std::string& a_graphic) const;
    bool IsOnlyShareChanged() const;
    EDBSTS Save();
    EDBSTS SaveInstalled(const std::string& a_graphic);
    EDBSTS SaveNew(const std::string& a_name, const std::string& a_graphic);
    EDBSTS SaveCopy(const std::string& a_name, const std::string& a_graphic, bool a_isHidden);
    std::string FileForCopy(const std::string& a_id) const;
    EDBSTS Write(CDbProfileItem& a_profile, bool a_mayReplace);
    Profile MakeProfile(const CDbProfileItem& a_item);
    EDBSTS Adopt(Profile a_profile, bool a_mayReplace); // writes it, and makes it the current one
    EDBSTS Hide();

    CDbProfileItem& BuiltIn() const { return *m_profiles.front(); }

    const DbProfileFolders m_folders;
    std::vector<Profile> m_profiles; // the built-in one first
    CDbProfileItem* m_current;
    CDbProfileShare m_share;
    CDbProfileDocument m_document; // the one that is being read
    std::set<std::string, std::less<>> m_filteredTypes;
    // The settings are those of the current profile, and what the user has changed, once one was
    // selected. A name that comes too early is refused once.
    enum class Stage { LOADED, REFUSED, SELECTED } m_stage = Stage::LOADED;
    bool m_isCovered = false; // a file's settings lie over it

    struct Remembered {
        std::string name;
        std::string rules; // of sorting, and as the profile has them
        std::string savedRules;
    };
    DbRemembered<Remembered> m_remembered;
};
