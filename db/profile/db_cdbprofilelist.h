// CDbProfileList: the profiles that were installed with the driver, and those of the user.

#pragma once

#include <set>
#include <string>
#include <vector>

#include "db/profile/db_cdbprofiledocument.h"
#include "db/profile/db_cdbprofileitem.h"
#include "db/profile/db_cdbprofileshare.h"
#include "os/base/os_object.h"

struct DbProfileGroup;

// The list of profiles. One of them is the current profile. The settings have its values until the
// user changes them.
//
// The files of installed profiles are never changed. Instead, the user's folder gets a changed copy
// with the same id, which hides the original. The built-in profile is treated like an installed
// one, but has no file.
//
// Rename, Delete, RestoreInstalledProfiles, Export and Import return DB_STS_NOTMODIFIABLE if the
// current profile counts as modified (IsProfileModified).
//
// Functions that need the database lock acquire it themselves.
class CDbProfileList {
public:
    CDbProfileList();

    // Sets all settings to their built-in values and reads the list of profiles. The first call of
    // SetCurrent after Load must be SetCurrent(nullptr), which applies the initial profile.
    EDBSTS Load();
    // Selects the profile with which a new session starts, without applying its values.
    void SelectInitialProfile();
    // Hides all profiles of type a_type, because the scanner can't use them.
    void FilterProfilesByType(const char* a_type);

    // Makes the profile a_name current and applies its values. If its file can't be read, no
    // setting is changed. If a_name is null or empty, applies the current profile again, or another
    // one if the current one can't be used.
    EDBSTS SetCurrent(const char* a_name);
    // Applies the values in a file that ReportDataFile has created. The current profile remains
    // selected. a_groupName is the name of the DbProfileGroup that the file contains.
    EDBSTS SetCurrent(const char* a_groupName, const char* a_path, int a_fileBytes);
    // If a_toBuiltIn is false, applies the current profile again. If a_toBuiltIn is true, resets
    // the settings with DbResetToBuiltInValues and runs the rules. In both cases, the current
    // profile remains selected.
    EDBSTS Reset(bool a_toBuiltIn);
    // Remembers the name of the current profile and the rules for sorting sheets, separately for
    // each a_purpose. Restore applies them again.
    void Remember(DbSnapshotKind a_purpose);
    // Applies the profile and the sorting rules that Remember has stored for the same purpose.
    void Restore(DbSnapshotKind a_purpose);

    // Saves the settings as a new profile, which becomes the current one. a_graphicPath is the path
    // of its picture, or empty.
    //
    // To save the settings in the current profile instead, pass null or "" as a_name. a_graphicPath
    // is then ignored. Don't pass the name of the current profile: Create can refuse a name that is
    // already in use.
    EDBSTS Create(const char* a_name, const char* a_graphicPath);
    // Changes the name and the picture of the current profile. An argument that is null or empty
    // changes nothing.
    EDBSTS Rename(const char* a_name, const char* a_graphicPath);
    // Deletes the current profile. The profile a_nextProfileName becomes the current one, or the
    // first visible profile if a_nextProfileName is null or empty.
    EDBSTS Delete(const char* a_nextProfileName);
    // Restores the installed profiles by deleting the user's copies of them, and selects the
    // built-in profile. Also restores installed image files for stamps that the user has deleted.
    //
    // If a_resetsShared is true, also resets the settings that all profiles share.
    EDBSTS RestoreInstalledProfiles(bool a_resetsShared);

    // Writes the files in the folder of the user's profiles to the file a_packagePath. a_userName
    // selects the folder of another user, and may be null or empty.
    EDBSTS Export(const char* a_packagePath, const char* a_userName);
    // Replaces the folder of the user's profiles with the content of a_packagePath, a file that
    // Export has written. a_userName selects the folder of another user, and may be null or empty.
    //
    // Afterwards, reads the list of profiles again and selects the first visible profile, unless
    // a_keepsList is true.
    EDBSTS Import(const char* a_packagePath, bool a_keepsList, const char* a_userName);

    // Sets the setting a_id to the value that all profiles share (see
    // CDbProfileShare::ApplySharedValue). Only DB_ID_TRANSPORTTIMEOUTRESPONSE is supported.
    void UpdateShare(int a_id);

    // Returns the element <reportprofilelist>, which describes all visible profiles, for a reply.
    std::string ReportProfileList();
    // Returns the element <profileitem>, which describes the current profile, for a reply. a_depth
    // is the depth of the element in the reply, which determines the indentation.
    std::string ProfileItem(int a_depth);
    // Like ProfileItem, but returns the element <reportprofileitem>, which contains <profileitem>.
    std::string ReportProfileItem(int a_depth);
    // Writes the values of a group of settings (DbProfileGroup) to a new file, which isn't deleted
    // automatically. Returns a <reportdatafile> element with the path, or an empty string if
    // writing fails.
    std::string ReportDataFile(const char* a_groupName);

    const DbProfileFolders& Folders() const { return m_folders; }

    // Returns the bits of a_bits (EDBPROFILECONFIG) that the installation's configuration contains.
    static int CheckConfig(int a_bits);

private:
    using Profile = OsPtr<CDbProfileItem>;

    // ---- Defined in db_cdbprofilelist.cpp

    void LoadProfileFiles();
    void LoadFolder(const std::string& a_folder, bool a_isUserFolder);
    CDbProfileItem* LoadFile(const std::string& a_path, bool a_isInUserFolder);
    CDbProfileItem* FindFirstVisibleProfile() const; // or the built-in profile if all are hidden
    CDbProfileItem* FindVisibleProfile(std::string_view a_name) const;
    EDBSTS Select(CDbProfileItem& a_profile);
    // Selects a profile. If its file can't be read, selects the built-in profile and returns the
    // error.
    EDBSTS SelectProfileOrBuiltIn(CDbProfileItem& a_profile);
    std::vector<CDbDatum*> ApplyProfileAndGetChanges(const DbProfileGroup& a_group,
                                                     bool a_usesProfileDocument);
    bool IsProfileModified() const;
    bool HasUnsavedChanges() const { return m_hasFileValues || IsProfileModified(); }
    const char* GetProfileStateKeyword(const CDbProfileItem& a_profile) const;

    // ---- Defined in db_cdbprofilelistchange.cpp

    bool HasAppliedProfile() const; // false until a profile has been selected after Load
    EDBSTS CheckProfileListChangeAllowed(const char* a_operationName,
                                         bool a_savesCurrentSettings) const;
    EDBSTS CheckProfileFileChangeAllowed(const char* a_operationName,
                                         bool a_savesCurrentSettings) const;
    bool IsNameUsedByOtherProfile(const std::string& a_name, bool a_ignoresSameId) const;
    bool DiffersFromCurrentGraphic(const std::string& a_graphicPath) const;
    bool HasOnlyChangesOfSharedSettings() const;
    EDBSTS Save();
    EDBSTS SaveChangesToInstalledProfile(const std::string& a_graphicPath);
    EDBSTS SaveAsNewProfile(const std::string& a_name, const std::string& a_graphicPath);
    EDBSTS SaveCopyOfInstalledProfile(const std::string& a_name, const std::string& a_graphicPath,
                                      bool a_isHidden);
    std::string ChoosePathForCopy(const std::string& a_profileId) const;
    EDBSTS Write(CDbProfileItem& a_profile, bool a_replacesExisting);
    Profile CreateListEntry(const CDbProfileItem& a_item);
    // Writes the file of a new profile and makes the profile current.
    EDBSTS WriteAndSelect(Profile a_profile, bool a_replacesExisting);
    EDBSTS HideCurrentProfile();

    CDbProfileItem& GetBuiltInProfile() const { return *m_profiles.front(); }

    const DbProfileFolders m_folders;
    std::vector<Profile> m_profiles; // the built-in profile is the first
    CDbProfileItem* m_current;
    CDbProfileShare m_sharedSettings;
    CDbProfileDocument m_document; // the file that is being read
    std::set<std::string, std::less<>> m_filteredTypes;
    // LOADED: SetCurrent hasn't been called since the list of profiles was read. The first call
    // fails if it passes a name.
    // REFUSED: the first call has failed for this reason. The next calls may pass names.
    // SELECTED: a profile has been applied.
    enum class Stage { LOADED, REFUSED, SELECTED } m_stage = Stage::LOADED;
    bool m_hasFileValues = false; // values from another file than the current profile were applied

    struct StoredState {
        std::string name;
        std::string rules;      // the current sorting rules
        std::string savedRules; // the profile's sorting rules
    };
    DbSnapshots<StoredState> m_snapshots;
};
