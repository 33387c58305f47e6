// Reads the list of profiles, applies profiles, and reports them to front ends.

#include "db/profile/db_cdbprofilelist.h"

#include <algorithm>
#include <fcntl.h>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_builtinvalues.h"
#include "db/profile/db_cdbprofileini.h"
#include "db/profile/db_cdbprofilevalues.h"
#include "db/profile/db_cdbprofilewriter.h"
#include "db/profile/db_profilesettings.h"
#include "db/values/db_values.h"
#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslog.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfilesuccessor.h"

CDbProfileList::CDbProfileList() : m_folders(DbProfileFolders::Find())
{
    m_profiles.push_back(OS_NEED(CDbProfileItem));
    m_current = &GetBuiltInProfile();
    m_current->isInstalled = true;
}

int CDbProfileList::CheckConfig(int a_bits)
{
    return a_bits & DB_PROFILECONFIG_ALL &
           static_cast<int>(
               COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_PROFILE_CONFIG, 0));
}

// ---- Loading

EDBSTS CDbProfileList::Load()
{
    const OsGuard guard(g_dbLock);
    m_filteredTypes.clear();
    GetBuiltInProfile() = {.isInstalled = true};
    const EDBSTS status = DbLoadBuiltInValues({}, &GetBuiltInProfile());
    LoadProfileFiles(); // the user's profiles can be used even if the built-in values are missing
    return status;
}

// Creates the file that prevents other versions of the driver from copying older profiles to the
// folder.
static void PreventCopyOfOldProfiles(const std::string& a_folder)
{
    const std::string mark = a_folder + "/profilescopied.txt";
    if (OsPathExists(a_folder) && !OsPathExists(mark)) {
        std::ignore = COsFile::WriteFile(mark.c_str(), ""); // logs failures
    }
}

void CDbProfileList::LoadProfileFiles()
{
    m_profiles.resize(1);
    GetBuiltInProfile().SetHidden(false);
    OsUndoInterruptedFolderReplacement(m_folders.user);
    PreventCopyOfOldProfiles(m_folders.user);
    m_sharedSettings.Load(m_folders.user);
    LoadFolder(m_folders.installed, false);
    LoadFolder(m_folders.user, true);
    const std::string extra = m_folders.user + "/profile.shared";
    if (CDbProfileItem* const profile = OsPathExists(extra) ? LoadFile(extra, false) : nullptr) {
        profile->isHidden |= std::ranges::any_of(m_profiles, [&](const Profile& a_other) {
            return a_other->isInUserFolder && a_other->id == profile->id;
        });
    }
    for (const std::string& type : m_filteredTypes) {
        FilterProfilesByType(type.c_str());
    }
    SelectInitialProfile();
    DbGetDatabase().NotifyResetProfiles();
    m_stage = Stage::LOADED;
    m_hasFileValues = false;
}

void CDbProfileList::SelectInitialProfile()
{
    const OsGuard guard(g_dbLock);
    const auto isCopyOfBuiltIn = [this](const Profile& a_profile) {
        return a_profile->isInUserFolder && !a_profile->isHidden &&
               a_profile->id == GetBuiltInProfile().id;
    };
    const auto copy = std::ranges::find_if(m_profiles, isCopyOfBuiltIn);
    m_current = GetBuiltInProfile().isHidden && copy != m_profiles.end()
                    ? copy->get()
                    : FindFirstVisibleProfile();
}

void CDbProfileList::LoadFolder(const std::string& a_folder, bool a_isUserFolder)
{
    const size_t installed = m_profiles.size();
    OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
        if (OsIsTemporaryFileName(a_entry.name)) {
            OsDeleteIfAbandoned(a_entry.path);
        }
        if (!a_entry.name.ends_with(".profile") || a_entry.type != OS_FILETYPE_FILE) {
            return true;
        }
        CDbProfileItem* const profile = LoadFile(a_entry.path, a_isUserFolder);
        if (profile == nullptr) {
            return true;
        }
        profile->isInstalled = !a_isUserFolder;
        profile->isInUserFolder = a_isUserFolder;
        const auto original =
            std::find_if(m_profiles.begin(), m_profiles.begin() + installed,
                         [&](const Profile& a_other) { return a_other->id == profile->id; });
        if (a_isUserFolder && original != m_profiles.begin() + installed) {
            profile->isInstalled = true;
            profile->FixLocale(**original);
            (*original)->SetHidden(true);
        }
        return true;
    });
}

// Replaces an INI file by the converted profile, and keeps the INI file as a backup. If this fails,
// the file is converted again the next time.
static void ReplaceIniFileByXml(const std::string& a_path, const std::string& a_xml)
{
    // Another user could have replaced the file by a private file in the meantime.
    const OsFd opened = OsOpenFile(a_path, O_RDONLY);
    const OsMappedFile file(opened);
    if (DbIsIniProfile(file.GetContent()) && !OsIsClosedSharedFile(a_path, opened) &&
        !DbWriteToFreePath(a_path + ".bck", file.GetContent()).empty()) {
        std::ignore = OsWriteFileAtomically(a_path, a_xml);
    }
}

CDbProfileItem* CDbProfileList::LoadFile(const std::string& a_path, bool a_isInUserFolder)
{
    if (!m_document.ReadHeader(a_path)) {
        return nullptr;
    }
    if (!m_document.GetXmlConvertedFromIni().empty()) {
        if (!a_isInUserFolder) {
            OS_LOG_SEVERE("profile: not a standard profile...<%s>", a_path.c_str());
            return nullptr;
        }
        ReplaceIniFileByXml(a_path, m_document.GetXmlConvertedFromIni());
    }
    Profile profile = OS_NEED(CDbProfileItem);
    profile->file = a_path;
    profile->LoadHeader(m_document.Xml(), *m_document.Header(), m_folders);
    m_profiles.push_back(std::move(profile));
    return m_profiles.back().get();
}

void CDbProfileList::FilterProfilesByType(const char* a_type)
{
    const OsGuard guard(g_dbLock);
    const std::string type = OsStrOrDefault(a_type);
    if (type.empty()) {
        OS_LOG_DEBUG("FilterProfilesByType(): a_szProfileType cannot be empty!");
        return;
    }
    m_filteredTypes.insert(type);
    for (const Profile& profile : m_profiles) {
        if (profile->type == type) {
            OS_LOG_DEBUG("FilterProfilesByType(): Removing <%s>", profile->name.c_str());
            profile->isHidden = profile->isUnsupported = true;
        }
    }
}

// ---- Selecting a profile

CDbProfileItem* CDbProfileList::FindFirstVisibleProfile() const
{
    const auto found = std::ranges::find(m_profiles, false,
                                         [](const Profile& a_each) { return a_each->isHidden; });
    return found == m_profiles.end() ? &GetBuiltInProfile() : found->get();
}

CDbProfileItem* CDbProfileList::FindVisibleProfile(std::string_view a_name) const
{
    const std::string name = DbConvertToValidUtf8(a_name);
    const auto found = std::ranges::find_if(m_profiles, [&](const Profile& a_profile) {
        return !a_profile->isHidden && a_profile->name == name;
    });
    return found == m_profiles.end() ? nullptr : found->get();
}

// Updates the current window, and other settings that depend on the values of an applied profile.
static void UpdateAfterProfileChange()
{
    std::ignore = DbGetDatabase().SetCurrentWindowBin(); // logs failures
    DbGetDatabase().FixImagesDifferent(true);
    const DbSetting height = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST);
    if (height && height.GetNumber() > height.GetLimits().max) {
        height.SetIfSupported(height.GetLimits().max);
    }
}

EDBSTS CDbProfileList::SetCurrent(const char* a_name)
{
    const OsGuard guard(g_dbLock);
    if (m_stage == Stage::LOADED && a_name != nullptr) {
        OS_LOG_SEVERE("m_blLoadedButNotSet error...");
        m_stage = Stage::REFUSED;
        return DB_STS_FAILED;
    }
    if (*OsStrOrDefault(a_name) == '\0') {
        return SelectProfileOrBuiltIn(m_current->isUnsupported ? *FindFirstVisibleProfile()
                                                               : *m_current);
    }
    CDbProfileItem* const profile = FindVisibleProfile(a_name);
    if (profile == nullptr) {
        OS_LOG_ERROR("name not found...<%s>", a_name);
        return DB_STS_FAILED;
    }
    if (profile != m_current || HasUnsavedChanges()) {
        return Select(*profile);
    }
    UpdateAfterProfileChange();
    return DB_STS_SUCCESS;
}

EDBSTS CDbProfileList::Select(CDbProfileItem& a_profile)
{
    if (!a_profile.IsBuiltIn() && !m_document.Read(a_profile.file)) {
        OS_LOG_SEVERE("SetCurrent failed...<%s>", a_profile.name.c_str());
        return DB_STS_FAILED;
    }
    m_current = &a_profile;
    m_stage = Stage::SELECTED;
    m_hasFileValues = true; // remains true if the next call throws an exception
    ApplyProfileAndGetChanges(g_dbProfileSave, !a_profile.IsBuiltIn());
    UpdateAfterProfileChange();
    // Rules may have changed some values of the profile. These don't count as changes by the user.
    DbMarkSettingsAsMatchingProfile();
    m_hasFileValues = false;
    return DB_STS_SUCCESS;
}

// Selects the built-in profile if a_profile can't be read, so that the settings match a profile in
// any case.
EDBSTS CDbProfileList::SelectProfileOrBuiltIn(CDbProfileItem& a_profile)
{
    const EDBSTS status = Select(a_profile);
    if (status != DB_STS_SUCCESS) {
        // This can't fail, because the built-in profile has no file.
        std::ignore = Select(GetBuiltInProfile());
    }
    return status;
}

// Returns true if the value of DB_ID_IMAGESDIFFERENT depends on a_changed. The caller must then
// determine this value again, because profiles don't contain it.
static bool AffectsImagesDifferent(const CDbDatum* a_changed)
{
    const std::vector<CDbDatum*>& reacting = g_dbSettingTable.GetReactingSettings(*a_changed).all;
    return std::ranges::count(reacting, DB_ID_IMAGESDIFFERENT, &CDbDatum::GetId) != 0;
}

EDBSTS CDbProfileList::SetCurrent(const char* a_groupName, const char* a_path, int a_fileBytes)
{
    const OsGuard guard(g_dbLock);
    const DbProfileGroup* const found = DbFindProfileGroup(OsStrOrDefault(a_groupName));
    const DbProfileGroup& group = found == nullptr ? g_dbProfileAll : *found;
    // a_fileBytes comes from the front end and may be wrong. If it is too large, the complete file
    // is read.
    if (!m_document.Read(OsStrOrDefault(a_path), static_cast<unsigned>(a_fileBytes))) {
        OS_LOG_SEVERE("SetCurrent failed...<%s>", OsStrOrDefault(a_path));
        return DB_STS_FAILED;
    }
    m_hasFileValues = true;
    std::vector<CDbDatum*> changed = ApplyProfileAndGetChanges(group, true);
    // Apply the values in a_path a second time. The first time, values such as frames were limited
    // by the old size of the sheet, which the file may have changed.
    if (group.isAppliedOnTop && !changed.empty()) {
        const std::vector<CDbDatum*> more = ApplyProfileAndGetChanges(group, true);
        changed.insert(changed.end(), more.begin(), more.end());
    }
    if (!group.isAppliedOnTop || std::ranges::any_of(changed, AffectsImagesDifferent)) {
        const int current = DbGetDatabase().GetWindowBin();
        if (!DbIsCameraOnAndInPaperSource(DbGetWindow(current), DbGetBin(current))) {
            std::ignore = DbGetDatabase().SetCurrentWindowBin(); // logs failures
        }
        DbGetDatabase().FixImagesDifferent(true);
    }
    if (!group.isAppliedOnTop) {
        DbMarkSettingsAsMatchingProfile();
    }
    return DB_STS_SUCCESS;
}

// Applies the values in m_document, or the built-in values if a_usesProfileDocument is false.
// Returns the settings that m_document has changed.
std::vector<CDbDatum*> CDbProfileList::ApplyProfileAndGetChanges(const DbProfileGroup& a_group,
                                                                 bool a_usesProfileDocument)
{
    const DbProfileStateScope state;
    CDbProfileShare::Values shared;
    if (a_group.isAppliedOnTop) {
        shared = CDbProfileShare::GetValuesOfSharedSettings();
    } else {
        DbResetToBuiltInValues(false);
    }
    DbAppliedValues taken;
    if (a_usesProfileDocument) {
        taken = DbApplyProfileValues(m_document, *m_current, m_folders);
        if (a_group.sortingScope != 0) {
            const OsXmlAtom* const element = m_document.FindSortingRules();
            const std::string rules(element == nullptr ? "" : m_document.Text(*element));
            CDbSorter& sorter = *DbGetDatabase().GetDbSorter();
            sorter.Clear(a_group.sortingScope);
            if (DbSetSortingRules(a_group.sortingScope, rules, rules) && !a_group.isAppliedOnTop) {
                // If numbers were outside their limits, they have been changed. This doesn't count
                // as a change by the user.
                sorter.SaveProfile();
            }
        }
    }
    m_sharedSettings.Apply(shared);
    DbMarkValueListsAsMatchingProfile();
    DbRunRulesForProfileValues(taken, a_group.isAppliedOnTop);
    return taken.changed;
}

EDBSTS CDbProfileList::Reset(bool a_toBuiltIn)
{
    const OsGuard guard(g_dbLock);
    if (!a_toBuiltIn) {
        return Select(*m_current);
    }
    const DbProfileStateScope state;
    DbResetToBuiltInValues(true);
    DbRunRules();
    if (m_current->IsBuiltIn()) {
        DbMarkSettingsAsMatchingProfile();
        m_hasFileValues = false;
    }
    return DB_STS_SUCCESS;
}

// Returns the current profile's rules for sorting sheets into trays.
static std::string GetProfileSortingRules()
{
    std::string rules;
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        rules += DbGetDatabase().GetDbSorter()->Get(feature, DB_SORTER_DATATYPE_PROFILE);
    }
    return rules;
}

void CDbProfileList::Remember(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    m_snapshots[a_purpose] = {m_current->name, DbGetDatabase().GetDbSorter()->GetAll(false),
                              GetProfileSortingRules()};
}

void CDbProfileList::Restore(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    const auto& [name, rules, savedRules] = m_snapshots[a_purpose];
    if (m_current->name != name) {
        std::ignore = SetCurrent(name.c_str()); // logs failures
    }
    if (DbGetDatabase().GetDbSorter()->GetAll(false) != rules ||
        GetProfileSortingRules() != savedRules) {
        // Restore the length of the longest sheet first, because it limits the numbers in the
        // rules.
        DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST)->Restore(a_purpose);
        DbSetSortingRules(g_dbSorterAll, rules, savedRules);
    }
}

void CDbProfileList::UpdateShare(int a_id)
{
    const OsGuard guard(g_dbLock);
    if (a_id != DB_ID_TRANSPORTTIMEOUTRESPONSE) {
        OS_LOG_SEVERE("UpdateShare - unsupported Database type...%d", a_id);
    } else {
        m_sharedSettings.ApplySharedValue(DB_ID_TRANSPORTTIMEOUTRESPONSE);
    }
}

// ---- Changes by the user

// Returns true if the settings window shows the profile as modified after a change of this setting.
// The number of sheets is ignored, and so are frames if the cropping mode doesn't use them.
static bool IsChangeForSettingsWindow(const DbSetting& a_setting)
{
    const auto hasBox = [](int a_bin) {
        return CDatabase::IsCroppingBoxAllow(DbGetSetting(DB_ID_CROPPINGMODE, a_bin).GetNumber());
    };
    switch (a_setting->GetId()) {
    case DB_ID_FRAMEHEIGHT:
    case DB_ID_FRAMEWIDTH:
    case DB_ID_FRAMEXOFFSET:
    case DB_ID_FRAMEYOFFSET:
    case DB_ID_IMAGESKEWANGLE:
    case DB_ID_WINDOWSIZE:
        return hasBox(a_setting->GetBin());
    case DB_ID_SUPPORTEDSIZES:
        return hasBox(DB_BIN_BITONAL_FRONT) || hasBox(DB_BIN_BITONAL_REAR) ||
               hasBox(DB_BIN_COLOR_FRONT) || hasBox(DB_BIN_COLOR_REAR);
    default:
        return a_setting->GetId() != DB_ID_PAGECOUNT;
    }
}

bool CDbProfileList::IsProfileModified() const
{
    if (m_current->isHidden) {
        return false;
    }
    const bool isForWindow = CDbDatum::TestDbState(DB_STATE_UI);
    for (DbSetting setting = DbGetDatabase().NotifyGetFirst(DB_NOTIFY_PROFILES); setting;
         setting = DbGetDatabase().NotifyGetNext(DB_NOTIFY_PROFILES, setting)) {
        if (!isForWindow || IsChangeForSettingsWindow(setting)) {
            OS_LOG_DEBUG("Modified ID = %d...", setting->GetId());
            return true;
        }
    }
    return DbGetDatabase().GetDbSorter()->IsProfileModified();
}

// ---- Reports

const char* CDbProfileList::GetProfileStateKeyword(const CDbProfileItem& a_profile) const
{
    return &a_profile != m_current ? "normal" : IsProfileModified() ? "modified" : "current";
}

static std::string FinishAndGetReport(COsXmlTask& a_report, const char* a_elementName)
{
    a_report.FinalizeNonTask(a_elementName);
    return a_report.IsError(false) ? "" : a_report.GetTaskBuffer();
}

std::string CDbProfileList::ReportProfileList()
{
    const OsGuard guard(g_dbLock);
    static constexpr size_t s_roomForEach = 2048;
    COsXmlTask report(nullptr, m_profiles.size() * s_roomForEach);
    report.StartNonTask("reportprofilelist", 1);
    const bool isModified = m_sharedSettings.HasSharedValuesFile() ||
                            std::ranges::any_of(m_profiles, [](const auto& a) {
                                return a->IsCopyOfInstalledProfile();
                            });
    report.AddArgument("suppliedmodified", isModified ? "true" : "false");
    for (const Profile& profile : m_profiles) {
        if (!profile->isHidden) {
            report.StartCommand("profileitem", 2);
            profile->AddToReport(report, GetProfileStateKeyword(*profile), m_folders);
            report.FinalizeCommand("profileitem");
        }
    }
    return FinishAndGetReport(report, "reportprofilelist");
}

std::string CDbProfileList::ProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    COsXmlTask report(nullptr, 0);
    report.StartNonTask("profileitem", a_depth);
    if (m_current->isHidden) {
        report.AddArgumentSafe("value", "");
    } else {
        m_current->AddToReport(report, GetProfileStateKeyword(*m_current), m_folders);
    }
    return FinishAndGetReport(report, "profileitem");
}

std::string CDbProfileList::ReportProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    COsXmlTask report(nullptr, 0);
    report.StartNonTask("reportprofileitem", a_depth);
    if (!m_current->isHidden) {
        report.StartCommand("profileitem", a_depth + 1);
        m_current->AddToReport(report, GetProfileStateKeyword(*m_current), m_folders);
        report.FinalizeCommand("profileitem");
    }
    return FinishAndGetReport(report, "reportprofileitem");
}

std::string CDbProfileList::ReportDataFile(const char* a_groupName)
{
    const OsGuard guard(g_dbLock);
    const std::string name = OsStrOrDefault(a_groupName);
    const DbProfileGroup* group = DbFindProfileGroup(name);
    if (group == nullptr) {
        OS_LOG_SEVERE("unrecognized group...<%s>", name.c_str());
        group = &g_dbProfileAll;
    }
    const std::string text = DbCreateProfileXml(*group, *m_current);
    const std::string path = OsChooseTemporaryPath(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), "rdf");
    if (text.empty() || path.empty() ||
        COsFile::ReplaceFile(path.c_str(), text.data(), text.size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Write failed...");
        return {};
    }
    COsXmlTask report(nullptr, 0);
    report.StartNonTask("reportdatafile", 1);
    report.AddArgument("id", name.c_str());
    report.AddArgumentCheck("filename", path.c_str());
    report.AddArgument("datasize", text.size());
    return FinishAndGetReport(report, "reportdatafile");
}
