// Making, saving, renaming and deleting profiles.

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
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"

// ---- Names

// What no file could hold would be lost at the next start.
static bool CanBeName(const std::string& a_name)
{
    static constexpr int s_mostCharacters = 60;
    const int characters = COsString::SUtf8Len(a_name.c_str());
    if (characters > s_mostCharacters || a_name.size() > CDbProfileItem::ms_longestName) {
        OS_LOG_ERROR("Profile name is greater 60 chars %s", a_name.c_str());
        return false;
    }
    if (characters == 0 || a_name.find(g_osCdataClose) != a_name.npos ||
        std::ranges::any_of(a_name, [](unsigned char a_byte) { return DbIsControl(a_byte); })) {
        OS_LOG_ERROR("this can't be a profile's name...<%s>", a_name.c_str());
        return false;
    }
    return true;
}

static bool CanBeGraphic(const std::string& a_graphic)
{
    const bool isThere = a_graphic.empty() || OsIsThere(a_graphic);
    if (!isThere) {
        OS_LOG_ERROR("Invalid graphic filename...<%s>", a_graphic.c_str());
    }
    return isThere;
}

// Whether another profile is called or chosen so. Those of the user that he has deleted don't
// count; those that came with the driver always do, since they can come back.
bool CDbProfileList::IsTaken(const std::string& a_name, bool a_isRenaming) const
{
    const auto isIt = [&](const CDbProfileItem& a_profile) {
        const bool isOwn =
            a_profile.file == m_current->file || (a_isRenaming && a_profile.id == m_current->id);
        return !isOwn && !(a_profile.isHidden && a_profile.isUser) &&
               (a_profile.name == a_name || a_profile.GetLocaleText() == a_name);
    };
    bool isTaken =
        std::ranges::any_of(m_profiles, [&](const Profile& a_each) { return isIt(*a_each); });
    // Another driver may have saved one since the list was read.
    CDbProfileDocument document;
    OsForEachEntry(m_folders.user, [&](const OsFolderEntry& a_entry) {
        if (!isTaken && a_entry.name.ends_with(".profile") && document.ReadHeader(a_entry.path)) {
            CDbProfileItem profile = {.file = a_entry.path, .isUser = true};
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

bool CDbProfileList::IsReady() const
{
    const bool isReady = m_stage == Stage::SELECTED;
    if (!isReady) {
        OS_LOG_ERROR("no profile has been applied yet...");
    }
    return isReady;
}

// ---- Files

// A user's profile, from what is set now. Its old file stays until the new one is whole.
EDBSTS CDbProfileList::Write(CDbProfileItem& a_profile, bool a_mayReplace)
{
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        OS_LOG_DEBUG("Save denied by ProfileConfig...");
        return DB_STS_NOTMODIFIABLE;
    }
    OsNeedFolder(m_folders.user);
    a_profile.graphic = m_folders.KeepGraphic(a_profile.graphic);
    if (const EDBSTS status = m_share.Save(BuiltIn().id); status != DB_STS_SUCCESS) {
        return status;
    }
    const std::string text = DbWriteProfile(g_dbProfileSave, a_profile);
    const EOSSTS status =
        text.empty() ? OS_STS_FAILED : OsReplaceFile(a_profile.file, text, a_mayReplace);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", a_profile.file.c_str());
        // A file has that name, or the folder has just been replaced.
        const bool isTaken = status == OS_STS_ALREADYEXISTS || status == OS_STS_FILENOTFOUND;
        return isTaken ? DB_STS_TAKEN : DB_STS_FAILED;
    }
    DbResetAllProfileNotifications();
    Db().GetDbSorter()->SaveProfile();
    m_isCovered = false;
    return DB_STS_SUCCESS;
}

// Made before it is written: what is in a file is in the list, too, however short memory is.
CDbProfileList::Profile CDbProfileList::MakeProfile(const CDbProfileItem& a_item)
{
    m_profiles.reserve(m_profiles.size() + 1);
    return OS_NEED(CDbProfileItem, a_item);
}

EDBSTS CDbProfileList::Adopt(Profile a_profile, bool a_mayReplace)
{
    const EDBSTS status = Write(*a_profile, a_mayReplace);
    if (status != DB_STS_SUCCESS) {
        return status;
    }
    // One that was deleted, and now comes back, has the same file.
    std::erase_if(m_profiles,
                  [&](const Profile& a_other) { return a_other->file == a_profile->file; });
    m_current = a_profile.get();
    m_profiles.push_back(std::move(a_profile));
    return status;
}

// ---- New ones

// Its id is the time, and so is its file's name. Others may make one at the same moment.
EDBSTS CDbProfileList::SaveNew(const std::string& a_name, const std::string& a_graphic)
{
    static constexpr int s_tries = 100;
    static constexpr int s_pause = 1; // in milliseconds
    CDbProfileItem profile = {.graphic = a_graphic, .type = m_current->type, .isUser = true};
    profile.name = a_name;
    for (int i = 0; i < s_tries; ++i) {
        profile.id = OsTimeDigits(OsSystemTime()).text;
        profile.file = m_folders.user + "/" + profile.id + ".profile";
        const EDBSTS status =
            OsIsThere(profile.file) ? DB_STS_TAKEN : Adopt(MakeProfile(profile), false);
        if (status != DB_STS_TAKEN) {
            return status;
        }
        COsTime::Sleep(s_pause);
    }
    OS_LOG_SEVERE("File already exists...<%s> <%s>", a_name.c_str(), profile.file.c_str());
    return DB_STS_FAILED;
}

// Copies are called as their id. One that another process has saved meanwhile is replaced; any
// other file, also one that can't be read, stays.
std::string CDbProfileList::FileForCopy(const std::string& a_id) const
{
    const std::string file = m_folders.user + "/" + a_id + ".profile";
    if (!OsIsPlainName(a_id + ".profile")) {
        return m_folders.user + "/" + OsTimeDigits(OsSystemTime()).text + ".profile";
    }
    CDbProfileDocument there;
    CDbProfileItem other;
    if (OsIsThere(file) && there.ReadHeader(file)) {
        other.LoadHeader(there.Xml(), *there.Header(), m_folders);
    }
    return !OsIsThere(file) || other.id == a_id
               ? file
               : m_folders.user + "/" + a_id + "_" + OsTimeDigits(OsSystemTime()).text + ".profile";
}

// In the place of the current one, which came with the driver.
EDBSTS CDbProfileList::SaveCopy(const std::string& a_name, const std::string& a_graphic,
                                bool a_isHidden)
{
    if (m_current->isReadonly) {
        OS_LOG_ERROR("profile is readonly...%s", m_current->name.c_str());
        return DB_STS_NOTMODIFIABLE;
    }
    CDbProfileItem copy = *m_current;
    copy.SetName(a_name, m_current);
    copy.graphic = a_graphic.empty() ? copy.graphic : a_graphic;
    copy.file = FileForCopy(copy.id);
    copy.isUser = true;
    copy.SetHidden(a_isHidden);
    CDbProfileItem& original = *m_current;
    const EDBSTS status = Adopt(MakeProfile(copy), true);
    if (status == DB_STS_SUCCESS) {
        original.SetHidden(true);
    }
    return status;
}

// What all profiles share needs no profile.
bool CDbProfileList::IsOnlyShareChanged() const
{
    if (m_isCovered || Db().GetDbSorter()->IsProfileModified()) {
        return false;
    }
    DbSetting setting = Db().NotifyGetFirst(DB_NOTIFY_PROFILES);
    const bool isAny{setting};
    while (setting && (CDbProfileShare::IsShared(setting->GetId()) ||
                       !DbIsInGroup(*setting, g_dbProfileGroups))) {
        setting = Db().NotifyGetNext(DB_NOTIFY_PROFILES, setting);
    }
    return isAny && !setting;
}

bool CDbProfileList::IsNewGraphic(const std::string& a_graphic) const
{
    std::error_code error; // what isn't there is another one
    return !a_graphic.empty() && !std::filesystem::equivalent(
                                     a_graphic, m_folders.FindGraphic(m_current->graphic), error);
}

// The user's changes of a profile that came with the driver.
EDBSTS CDbProfileList::SaveInstalled(const std::string& a_graphic)
{
    if (!m_current->isHidden && !IsNewGraphic(a_graphic)) {
        if (!IsChanged()) {
            return DB_STS_SUCCESS;
        }
        if (IsOnlyShareChanged()) {
            const EDBSTS status = m_share.Save(BuiltIn().id);
            if (status == DB_STS_SUCCESS) {
                DbResetAllProfileNotifications();
            }
            return status;
        }
    }
    return SaveCopy(m_current->GetLocaleText(), a_graphic, false);
}

EDBSTS CDbProfileList::Create(const char* a_name, const char* a_graphic)
{
    const OsGuard guard(g_dbLock);
    const std::string name = OsStrOr(a_name);
    if (name.empty()) {
        return Save();
    }
    const std::string graphic = OsStrOr(a_graphic);
    if (!IsReady() || !CanBeName(name) || !CanBeGraphic(graphic)) {
        return DB_STS_BADVALUE;
    }
    const bool isCurrent = m_current->GetLocaleText() == name;
    if (isCurrent && m_current->isInstalled && !m_current->isUser) {
        return SaveInstalled(graphic);
    }
    const bool isThere = isCurrent && !m_current->isHidden;
    if (isThere && !IsChanged() && !IsNewGraphic(graphic)) {
        return DB_STS_SUCCESS;
    }
    if (isThere || m_current->name == name || IsTaken(name, false)) {
        OS_LOG_ERROR("Name is inuse...<%s>", name.c_str());
        return DB_STS_BADVALUE;
    }
    return SaveNew(name, graphic);
}

EDBSTS CDbProfileList::Save()
{
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        return DB_STS_SUCCESS;
    }
    return !IsReady()          ? DB_STS_FAILED
           : m_current->isUser ? Write(*m_current, true)
                               : SaveInstalled("");
}

// ---- Others

EDBSTS CDbProfileList::CheckChange(const char* a_operation, bool a_isWriting) const
{
    return IsReady() ? CheckFiles(a_operation, a_isWriting) : DB_STS_NOTMODIFIABLE;
}

// Enough for who leaves the list as it is: he may have no profile applied.
EDBSTS CDbProfileList::CheckFiles(const char* a_operation, bool a_isWriting) const
{
    if (IsProfileModified() || (m_isCovered && a_isWriting)) {
        OS_LOG_DEBUG("%s denied, profile has been modified...", a_operation);
        return DB_STS_NOTMODIFIABLE;
    }
    if (CheckConfig(DB_PROFILECONFIG_READONLY) != 0) {
        OS_LOG_DEBUG("%s denied by ProfileConfig...", a_operation);
        return DB_STS_NOTMODIFIABLE;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbProfileList::Rename(const char* a_name, const char* a_graphic)
{
    const OsGuard guard(g_dbLock);
    if (const EDBSTS status = CheckChange("Rename", true); status != DB_STS_SUCCESS) {
        return status;
    }
    const std::string wanted = OsStrOr(a_name);
    const std::string graphic = OsStrOr(a_graphic);
    if (wanted.empty() && graphic.empty()) {
        OS_LOG_DEBUG("Rename failed, no new name or graphic is specified...");
        return DB_STS_BADVALUE;
    }
    if (m_current->isHidden) {
        OS_LOG_DEBUG("All profiles have been deleted, rename isn't allowed...");
        return DB_STS_BADVALUE;
    }
    const std::string name = wanted.empty() ? m_current->GetLocaleText() : wanted;
    if (!CanBeName(name) || !CanBeGraphic(graphic) || IsTaken(name, true)) {
        return DB_STS_BADVALUE;
    }
    if (!m_current->isUser) {
        return name == m_current->GetLocaleText() && graphic.empty()
                   ? DB_STS_SUCCESS
                   : SaveCopy(name, graphic, false);
    }
    const auto original = std::ranges::find_if(m_profiles, [this](const Profile& a_profile) {
        return !a_profile->isUser && a_profile->id == m_current->id;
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

// What came with the driver stays where it is: a copy that is hidden hides it, also from now on.
EDBSTS CDbProfileList::Hide()
{
    if (!m_current->isUser) {
        return SaveCopy(m_current->GetLocaleText(), "", true);
    }
    CDbProfileItem hidden = *m_current;
    hidden.SetHidden(true);
    const EDBSTS status = Write(hidden, true);
    if (status == DB_STS_SUCCESS) {
        *m_current = hidden;
    }
    return status;
}

static bool DeleteFile(const std::string& a_file)
{
    std::error_code error; // none when another process was faster
    std::filesystem::remove(a_file, error);
    if (error) {
        OS_LOG_SEVERE("failed to delete file...<%s>", a_file.c_str());
    }
    return !error;
}

EDBSTS CDbProfileList::Delete(const char* a_next)
{
    const OsGuard guard(g_dbLock);
    if (const EDBSTS status = CheckChange("Delete", false); status != DB_STS_SUCCESS) {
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
    const std::string name = OsStrOr(a_next);
    CDbProfileItem* const next = name.empty() ? nullptr : FindVisible(name);
    if (!name.empty() && (next == nullptr || next == m_current)) {
        OS_LOG_ERROR("profile not found...<%s>", name.c_str());
        return DB_STS_BADVALUE;
    }
    if (next != nullptr && !next->IsBuiltIn() && !CDbProfileDocument().Read(next->file)) {
        return DB_STS_FAILED;
    }

    if (m_current->isInstalled) {
        if (const EDBSTS status = Hide(); status != DB_STS_SUCCESS) {
            return status;
        }
    } else if (!DeleteFile(m_current->file)) {
        return DB_STS_FAILED;
    } else {
        std::erase_if(m_profiles,
                      [this](const Profile& a_each) { return a_each.get() == m_current; });
        m_current = &BuiltIn();
    }
    return SelectOrBuiltIn(next == nullptr ? *FirstVisible() : *next);
}

EDBSTS CDbProfileList::RestoreInstalledProfiles(bool a_isWithShared)
{
    const OsGuard guard(g_dbLock);
    if (IsProfileModified()) {
        OS_LOG_DEBUG("RestoreInstalledProfiles denied, profile has been modified...");
        return DB_STS_NOTMODIFIABLE;
    }
    m_current = &BuiltIn();
    const bool isWhole = std::ranges::count_if(m_profiles, [](const Profile& a_profile) {
                             return a_profile->IsCopy() && !DeleteFile(a_profile->file);
                         }) == 0;
    std::erase_if(m_profiles, [](const Profile& a_profile) {
        return a_profile->IsCopy() && !OsIsThere(a_profile->file);
    });
    for (const Profile& profile : m_profiles) {
        if (profile->isInstalled && !profile->isUser && !profile->isFiltered) {
            profile->SetHidden(false);
        }
    }
    if (a_isWithShared) {
        m_share.Remove();
    }
    Db().GetDbStamps()->StampGraphicRestore(false, false, false);
    const EDBSTS status = Select(BuiltIn());
    return isWhole ? status : DB_STS_FAILED;
}

// ---- Packages

// The folder of a user's driver, or our own; "" when there is no such user.
static std::string FolderOf(const char* a_user, const DbProfileFolders& a_folders)
{
    if (*OsStrOr(a_user) == '\0') {
        return a_folders.user;
    }
    std::array<char, g_osPathSize> folder = {};
    if (OsIsPlainName(a_user)) {
        COsCfg::GetUsersFolder(a_user, folder.data(), folder.size(), true); // it may be new
    } else {
        OS_LOG_ERROR("unknown user...<%s>", a_user);
    }
    return folder[0] == '\0' ? "" : std::string(folder.data()) + "/profiles";
}

EDBSTS CDbProfileList::Export(const char* a_package, const char* a_user)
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
    return DbExportProfiles(FolderOf(a_user, m_folders), OsStrOr(a_package));
}

EDBSTS CDbProfileList::Import(const char* a_package, bool a_isKeepingList, const char* a_user)
{
    const OsGuard guard(g_dbLock);
    const EDBSTS allowed =
        a_isKeepingList ? CheckFiles("Import", false) : CheckChange("Import", false);
    if (allowed != DB_STS_SUCCESS) {
        return allowed;
    }
    const std::string package = OsStrOr(a_package);
    if (!OsIsThere(package)) {
        OS_LOG_ERROR("Import failed, file not found...<%s>", package.c_str());
        return DB_STS_BADVALUE;
    }
    const EDBSTS status = DbImportProfiles(FolderOf(a_user, m_folders), package);
    if (status != DB_STS_SUCCESS || a_isKeepingList) {
        return status;
    }
    LoadFiles();
    if (const DbSetting graphic = DbAt(DB_ID_STAMPGRAPHICFILENAME)) {
        graphic->FixDefault(); // others have come
    }
    return SelectOrBuiltIn(BuiltIn().isHidden ? *FirstVisible() : BuiltIn());
}
