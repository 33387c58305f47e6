// Creates, saves, renames and deletes profiles, and exports and imports them.

#include <algorithm>
#include <array>
#include <filesystem>

#include "db/core/db_cdatabase.h"
#include "db/print/db_cdbstamps.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/profile/db_cdbprofilepackage.h"
#include "db/profile/db_cdbprofilewriter.h"
#include "db/profile/db_profilesettings.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"

// ---- Names

// Returns false if the name is empty, too long or not allowed in XML.
static bool IsValidProfileName(const std::string& a_name)
{
    static constexpr int s_mostCharacters = 60;
    const int characters = COsString::SUtf8Len(a_name.c_str());
    if (characters > s_mostCharacters || a_name.size() > CDbProfileItem::ms_maxNameBytes) {
        OS_LOG_ERROR("Profile name is greater 60 chars %s", a_name.c_str());
        return false;
    }
    if (characters == 0 || a_name.find(g_osCdataClose) != a_name.npos ||
        std::ranges::any_of(a_name,
                            [](unsigned char a_byte) { return DbIsForbiddenInXml(a_byte); })) {
        OS_LOG_ERROR("this can't be a profile's name...<%s>", a_name.c_str());
        return false;
    }
    return true;
}

static bool CheckGraphicExists(const std::string& a_graphicPath)
{
    const bool isThere = a_graphicPath.empty() || OsPathExists(a_graphicPath);
    if (!isThere) {
        OS_LOG_ERROR("Invalid graphic filename...<%s>", a_graphicPath.c_str());
    }
    return isThere;
}

// Returns true if another profile already has this name. If a_ignoresSameId is true, profiles with
// the id of the current profile don't count.
bool CDbProfileList::IsNameUsedByOtherProfile(const std::string& a_name, bool a_ignoresSameId) const
{
    const auto isIt = [&](const CDbProfileItem& a_profile) {
        const bool isOwn =
            a_profile.file == m_current->file || (a_ignoresSameId && a_profile.id == m_current->id);
        // Hidden installed profiles can be restored, so their names can't be used again.
        return !isOwn && !(a_profile.isHidden && a_profile.isInUserFolder) &&
               (a_profile.name == a_name || a_profile.GetLocaleText() == a_name);
    };
    bool isTaken =
        std::ranges::any_of(m_profiles, [&](const Profile& a_each) { return isIt(*a_each); });
    // Also search the files for this name, because another process may have saved a profile since
    // the list was read.
    CDbProfileDocument document;
    OsForEachEntry(m_folders.user, [&](const OsFolderEntry& a_entry) {
        if (!isTaken && a_entry.name.ends_with(".profile") && document.ReadHeader(a_entry.path)) {
            CDbProfileItem profile = {.file = a_entry.path, .isInUserFolder = true};
            profile.LoadHeader(document.Xml(), *document.Header(), m_folders);
            isTaken = !m_filteredTypes.contains(profile.type) && isIt(profile);
        }
        return !isTaken;
    });
    if (isTaken) {
        OS_LOG_ERROR("Name is already in use...<%s>", a_name.c_str());
    }
    return isTaken;
}

bool CDbProfileList::HasAppliedProfile() const
{
    const bool isReady = m_stage == Stage::SELECTED;
    if (!isReady) {
        OS_LOG_ERROR("no profile has been applied yet...");
    }
    return isReady;
}

// ---- Files

// Writes the current settings to the profile's file, which must be in the user's folder. An
// existing file is only replaced if a_replacesExisting is true, and not before the new file is
// complete.
EDBSTS CDbProfileList::Write(CDbProfileItem& a_profile, bool a_replacesExisting)
{
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        OS_LOG_DEBUG("Save denied by ProfileConfig...");
        return DB_STS_NOTMODIFIABLE;
    }
    OsCreateFolderIfMissing(m_folders.user);
    a_profile.graphic = m_folders.CopyGraphic(a_profile.graphic);
    if (const EDBSTS status = m_sharedSettings.Save(GetBuiltInProfile().id);
        status != DB_STS_SUCCESS) {
        return status;
    }
    const std::string text = DbCreateProfileXml(g_dbProfileSave, a_profile);
    const EOSSTS status = text.empty()
                              ? OS_STS_FAILED
                              : OsWriteFileAtomically(a_profile.file, text, a_replacesExisting);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", a_profile.file.c_str());
        // True if another process has created a file with this name or replaced the folder.
        // SaveAsNewProfile then tries again.
        const bool isTaken = status == OS_STS_ALREADYEXISTS || status == OS_STS_FILENOTFOUND;
        return isTaken ? DB_STS_ALREADYEXISTS : DB_STS_FAILED;
    }
    DbMarkSettingsAsMatchingProfile();
    DbGetDatabase().GetDbSorter()->SaveProfile();
    m_hasFileValues = false;
    return DB_STS_SUCCESS;
}

// Creates the profile and reserves memory for it in the list. Call this before writing the file, so
// that no saved profile is missing in the list if memory runs out.
CDbProfileList::Profile CDbProfileList::CreateListEntry(const CDbProfileItem& a_item)
{
    m_profiles.reserve(m_profiles.size() + 1);
    return OS_NEED(CDbProfileItem, a_item);
}

EDBSTS CDbProfileList::WriteAndSelect(Profile a_profile, bool a_replacesExisting)
{
    const EDBSTS status = Write(*a_profile, a_replacesExisting);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    // If users have deleted this profile before, the list still contains a hidden copy with the
    // same file.
    std::erase_if(m_profiles,
                  [&](const Profile& a_other) { return a_other->file == a_profile->file; });
    m_current = a_profile.get();
    m_profiles.push_back(std::move(a_profile));
    return status;
}

// ---- New profiles

// The id of a new profile is the current time, and the file is named after the id. If another
// process uses the same id, this function waits and tries again with a new one.
EDBSTS CDbProfileList::SaveAsNewProfile(const std::string& a_name, const std::string& a_graphicPath)
{
    static constexpr int s_tries = 100;
    static constexpr int s_pause = 1; // in ms
    CDbProfileItem profile = {
        .graphic = a_graphicPath, .type = m_current->type, .isInUserFolder = true};
    profile.name = a_name;
    for (int i = 0; i < s_tries; ++i) {
        profile.id = OsTimeDigits(OsSystemTime()).text;
        profile.file = m_folders.user + "/" + profile.id + ".profile";
        const EDBSTS status = OsPathExists(profile.file)
                                  ? DB_STS_ALREADYEXISTS
                                  : WriteAndSelect(CreateListEntry(profile), false);
        if (status != DB_STS_ALREADYEXISTS) {
            return status;
        }
        COsTime::Sleep(s_pause);
    }
    OS_LOG_SEVERE("File already exists...<%s> <%s>", a_name.c_str(), profile.file.c_str());
    return DB_STS_FAILED;
}

// Returns the path for a copy of the installed profile a_profileId. The file is named after the id
// if possible. An existing file is only replaced if it is a copy of the same profile.
std::string CDbProfileList::ChoosePathForCopy(const std::string& a_profileId) const
{
    const std::string file = m_folders.user + "/" + a_profileId + ".profile";
    if (!OsIsSafeFileName(a_profileId + ".profile")) {
        return m_folders.user + "/" + OsTimeDigits(OsSystemTime()).text + ".profile";
    }
    CDbProfileDocument there;
    CDbProfileItem other;
    if (OsPathExists(file) && there.ReadHeader(file)) {
        other.LoadHeader(there.Xml(), *there.Header(), m_folders);
    }
    return !OsPathExists(file) || other.id == a_profileId
               ? file
               : m_folders.user + "/" + a_profileId + "_" + OsTimeDigits(OsSystemTime()).text +
                     ".profile";
}

// Saves the current settings as a copy of the current profile, which must be an installed one. The
// copy becomes the current profile and hides the original.
EDBSTS CDbProfileList::SaveCopyOfInstalledProfile(const std::string& a_name,
                                                  const std::string& a_graphicPath, bool a_isHidden)
{
    if (m_current->isReadonly) {
        OS_LOG_ERROR("profile is readonly...%s", m_current->name.c_str());
        return DB_STS_NOTMODIFIABLE;
    }
    CDbProfileItem copy = *m_current;
    copy.SetName(a_name, m_current);
    copy.graphic = a_graphicPath.empty() ? copy.graphic : a_graphicPath;
    copy.file = ChoosePathForCopy(copy.id);
    copy.isInUserFolder = true;
    copy.SetHidden(a_isHidden);
    CDbProfileItem& original = *m_current;
    const EDBSTS status = WriteAndSelect(CreateListEntry(copy), true);
    if (status == DB_STS_SUCCESS) {
        original.SetHidden(true);
    }
    return status;
}

// Returns true if the user has changed only settings that all profiles share.
bool CDbProfileList::HasOnlyChangesOfSharedSettings() const
{
    if (m_hasFileValues || DbGetDatabase().GetDbSorter()->IsProfileModified()) {
        return false;
    }
    DbSetting setting = DbGetDatabase().NotifyGetFirst(DB_NOTIFY_PROFILES);
    const bool isAny{setting};
    while (setting && (CDbProfileShare::IsSharedByProfiles(setting->GetId()) ||
                       !DbIsInAnyGroup(*setting, g_dbProfileGroups))) {
        setting = DbGetDatabase().NotifyGetNext(DB_NOTIFY_PROFILES, setting);
    }
    return isAny && !setting;
}

bool CDbProfileList::DiffersFromCurrentGraphic(const std::string& a_graphicPath) const
{
    std::error_code error; // set if a file doesn't exist, so the pictures differ
    return !a_graphicPath.empty() &&
           !std::filesystem::equivalent(a_graphicPath, m_folders.FindGraphic(m_current->graphic),
                                        error);
}

// Saves the user's changes to an installed profile in a copy of this profile. Changes to settings
// that all profiles share don't need a copy.
EDBSTS CDbProfileList::SaveChangesToInstalledProfile(const std::string& a_graphicPath)
{
    if (!m_current->isHidden && !DiffersFromCurrentGraphic(a_graphicPath)) {
        if (!HasUnsavedChanges()) {
            return DB_STS_SUCCESS;
        }
        if (HasOnlyChangesOfSharedSettings()) {
            const EDBSTS status = m_sharedSettings.Save(GetBuiltInProfile().id);
            if (status == DB_STS_SUCCESS) {
                DbMarkSettingsAsMatchingProfile();
            }
            return status;
        }
    }
    return SaveCopyOfInstalledProfile(m_current->GetLocaleText(), a_graphicPath, false);
}

EDBSTS CDbProfileList::Create(const char* a_name, const char* a_graphicPath)
{
    const OsGuard guard(g_dbLock);
    const std::string name = OsStrOrDefault(a_name);
    if (name.empty()) {
        return Save();
    }
    const std::string graphic = OsStrOrDefault(a_graphicPath);
    if (!HasAppliedProfile() || !IsValidProfileName(name) || !CheckGraphicExists(graphic)) {
        return DB_STS_BADVALUE;
    }
    const bool isCurrent = m_current->GetLocaleText() == name;
    if (isCurrent && m_current->isInstalled && !m_current->isInUserFolder) {
        return SaveChangesToInstalledProfile(graphic);
    }
    const bool isThere = isCurrent && !m_current->isHidden;
    if (isThere && !HasUnsavedChanges() && !DiffersFromCurrentGraphic(graphic)) {
        return DB_STS_SUCCESS;
    }
    if (isThere || m_current->name == name || IsNameUsedByOtherProfile(name, false)) {
        OS_LOG_ERROR("Name is inuse...<%s>", name.c_str());
        return DB_STS_BADVALUE;
    }
    return SaveAsNewProfile(name, graphic);
}

EDBSTS CDbProfileList::Save()
{
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        return DB_STS_SUCCESS;
    }
    return !HasAppliedProfile()        ? DB_STS_FAILED
           : m_current->isInUserFolder ? Write(*m_current, true)
                                       : SaveChangesToInstalledProfile("");
}

// ---- Other changes

EDBSTS CDbProfileList::CheckProfileListChangeAllowed(const char* a_operationName,
                                                     bool a_savesCurrentSettings) const
{
    return HasAppliedProfile()
               ? CheckProfileFileChangeAllowed(a_operationName, a_savesCurrentSettings)
               : DB_STS_NOTMODIFIABLE;
}

// Like CheckProfileListChangeAllowed, but doesn't require that a profile has been applied. Use this
// function for changes that only affect files and not the list.
EDBSTS CDbProfileList::CheckProfileFileChangeAllowed(const char* a_operationName,
                                                     bool a_savesCurrentSettings) const
{
    if (IsProfileModified() || (m_hasFileValues && a_savesCurrentSettings)) {
        OS_LOG_DEBUG("%s denied, profile has been modified...", a_operationName);
        return DB_STS_NOTMODIFIABLE;
    }
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        OS_LOG_DEBUG("%s denied by ProfileConfig...", a_operationName);
        return DB_STS_NOTMODIFIABLE;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbProfileList::Rename(const char* a_name, const char* a_graphicPath)
{
    const OsGuard guard(g_dbLock);
    if (const EDBSTS status = CheckProfileListChangeAllowed("Rename", true);
        status != DB_STS_SUCCESS) {
        return status;
    }
    const std::string wanted = OsStrOrDefault(a_name);
    const std::string graphic = OsStrOrDefault(a_graphicPath);
    if (wanted.empty() && graphic.empty()) {
        OS_LOG_DEBUG("Rename failed, no new name or graphic is specified...");
        return DB_STS_BADVALUE;
    }
    if (m_current->isHidden) {
        OS_LOG_DEBUG("All profiles have been deleted, rename isn't allowed...");
        return DB_STS_BADVALUE;
    }
    const std::string name = wanted.empty() ? m_current->GetLocaleText() : wanted;
    if (!IsValidProfileName(name) || !CheckGraphicExists(graphic) ||
        IsNameUsedByOtherProfile(name, true)) {
        return DB_STS_BADVALUE;
    }
    if (!m_current->isInUserFolder) {
        return name == m_current->GetLocaleText() && graphic.empty()
                   ? DB_STS_SUCCESS
                   : SaveCopyOfInstalledProfile(name, graphic, false);
    }
    const auto original = std::ranges::find_if(m_profiles, [this](const Profile& a_profile) {
        return !a_profile->isInUserFolder && a_profile->id == m_current->id;
    });
    CDbProfileItem renamed = *m_current;
    if (!wanted.empty()) {
        renamed.SetName(name, original == m_profiles.end() ? nullptr : original->get());
    }
    renamed.graphic = graphic.empty() ? renamed.graphic : graphic;
    const EDBSTS status = Write(renamed, true);
    if (status == DB_STS_SUCCESS) {
        *m_current = renamed;
    }
    return status;
}

// Hides the current profile instead of deleting it, because the files of installed profiles are
// never deleted. The user's folder then contains a copy that is marked as hidden.
EDBSTS CDbProfileList::HideCurrentProfile()
{
    if (!m_current->isInUserFolder) {
        return SaveCopyOfInstalledProfile(m_current->GetLocaleText(), "", true);
    }
    CDbProfileItem hidden = *m_current;
    hidden.SetHidden(true);
    const EDBSTS status = Write(hidden, true);
    if (status == DB_STS_SUCCESS) {
        *m_current = hidden;
    }
    return status;
}

static bool DeleteFile(const std::string& a_path)
{
    const bool isDeleted = OsRemove(a_path); // also true if another process has deleted the file
    if (!isDeleted) {
        OS_LOG_SEVERE("failed to delete file...<%s>", a_path.c_str());
    }
    return isDeleted;
}

EDBSTS CDbProfileList::Delete(const char* a_nextProfileName)
{
    const OsGuard guard(g_dbLock);
    if (const EDBSTS status = CheckProfileListChangeAllowed("Delete", false);
        status != DB_STS_SUCCESS) {
        return status;
    }
    if (m_current->isHidden) {
        OS_LOG_ERROR("profile is hidden...<%s>", m_current->name.c_str());
        return DB_STS_BADVALUE;
    }
    if (m_current->isReadonly) {
        OS_LOG_ERROR("profile is readonly...<%s>", m_current->name.c_str());
        return DB_STS_NOTMODIFIABLE;
    }
    const std::string name = OsStrOrDefault(a_nextProfileName);
    CDbProfileItem* const next = name.empty() ? nullptr : FindVisibleProfile(name);
    if (!name.empty() && (next == nullptr || next == m_current)) {
        OS_LOG_ERROR("profile not found...<%s>", name.c_str());
        return DB_STS_BADVALUE;
    }
    if (next != nullptr && !next->IsBuiltIn() && !CDbProfileDocument().Read(next->file)) {
        return DB_STS_FAILED;
    }

    if (m_current->isInstalled) {
        if (const EDBSTS status = HideCurrentProfile(); status != DB_STS_SUCCESS) {
            return status;
        }
    } else if (!DeleteFile(m_current->file)) {
        return DB_STS_FAILED;
    } else {
        std::erase_if(m_profiles,
                      [this](const Profile& a_each) { return a_each.get() == m_current; });
        m_current = &GetBuiltInProfile();
    }
    return SelectProfileOrBuiltIn(next == nullptr ? *FindFirstVisibleProfile() : *next);
}

EDBSTS CDbProfileList::RestoreInstalledProfiles(bool a_resetsShared)
{
    const OsGuard guard(g_dbLock);
    if (IsProfileModified()) {
        OS_LOG_DEBUG("RestoreInstalledProfiles denied, profile has been modified...");
        return DB_STS_NOTMODIFIABLE;
    }
    m_current = &GetBuiltInProfile();
    const bool isWhole =
        std::ranges::count_if(m_profiles, [](const Profile& a_profile) {
            return a_profile->IsCopyOfInstalledProfile() && !DeleteFile(a_profile->file);
        }) == 0;
    std::erase_if(m_profiles, [](const Profile& a_profile) {
        return a_profile->IsCopyOfInstalledProfile() && !OsPathExists(a_profile->file);
    });
    for (const Profile& profile : m_profiles) {
        if (profile->isInstalled && !profile->isInUserFolder && !profile->isUnsupported) {
            profile->SetHidden(false);
        }
    }
    if (a_resetsShared) {
        m_sharedSettings.Remove();
    }
    DbGetDatabase().GetDbStamps()->StampGraphicRestore(false, false, false);
    const EDBSTS status = Select(GetBuiltInProfile());
    return isWhole ? status : DB_STS_FAILED;
}

// ---- Packages

// Returns the folder with the profiles of a_userName, or of the current user if a_userName is null
// or empty. Returns an empty string if the user doesn't exist.
static std::string GetProfilesPathOfUser(const char* a_userName, const DbProfileFolders& a_folders)
{
    if (*OsStrOrDefault(a_userName) == '\0') {
        return a_folders.user;
    }
    std::array<char, g_osPathSize> folder = {};
    if (OsIsSafeFileName(a_userName)) {
        // Ignore the error for a folder that doesn't exist yet: its path is returned anyway.
        COsCfg::GetUsersFolder(a_userName, folder.data(), folder.size(), true);
    } else {
        OS_LOG_ERROR("unknown user...<%s>", a_userName);
    }
    return folder[0] == '\0' ? "" : std::string(folder.data()) + "/profiles";
}

EDBSTS CDbProfileList::Export(const char* a_packagePath, const char* a_userName)
{
    const OsGuard guard(g_dbLock);
    if (IsProfileModified()) {
        OS_LOG_DEBUG("Export denied, profile has been modified...");
        return DB_STS_NOTMODIFIABLE;
    }
    if (CheckConfig(DB_PROFILECONFIG_NOEXPORT) != 0) {
        OS_LOG_DEBUG("Export denied by ProfileConfig...");
        return DB_STS_NOTMODIFIABLE;
    }
    return DbExportProfiles(GetProfilesPathOfUser(a_userName, m_folders),
                            OsStrOrDefault(a_packagePath));
}

EDBSTS CDbProfileList::Import(const char* a_packagePath, bool a_keepsList, const char* a_userName)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS allowed = a_keepsList ? CheckProfileFileChangeAllowed("Import", false)
                                       : CheckProfileListChangeAllowed("Import", false);
    if (allowed != DB_STS_SUCCESS) {
        return allowed;
    }
    const std::string package = OsStrOrDefault(a_packagePath);
    if (!OsPathExists(package)) {
        OS_LOG_ERROR("Import failed, file not found...<%s>", package.c_str());
        return DB_STS_BADVALUE;
    }
    const EDBSTS status = DbImportProfiles(GetProfilesPathOfUser(a_userName, m_folders), package);
    if (status != DB_STS_SUCCESS || a_keepsList) {
        return status;
    }
    LoadProfileFiles();
    if (const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME)) {
        graphic->FixDefault(); // the package may have contained other image files for stamps
    }
    return SelectProfileOrBuiltIn(GetBuiltInProfile().isHidden ? *FindFirstVisibleProfile()
                                                               : GetBuiltInProfile());
}
