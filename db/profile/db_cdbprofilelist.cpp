// Reads the list of profiles, applies profiles, and reports them to front ends.

#include "db/profile/db_cdbprofilelist.h"

#include <algorithm>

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
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfilesuccessor.h"

CDbProfileList::CDbProfileList() : m_folders(DbProfileFolders::Find())
{
    m_profiles.push_back(OS_NEED(CDbProfileItem));
    m_current = &BuiltIn();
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
    BuiltIn() = {.isInstalled = true};
    const EDBSTS status = DbLoadBuiltInValues({}, &BuiltIn());
    LoadFiles(); // the user's profiles can be used even if the built-in values are missing
    return status;
}

// Creates a file that marks the folder as copied. Without this file, other versions of the driver
// would copy older profiles to the folder.
static void MarkAsCopied(const std::string& a_folder)
{
    const std::string mark = a_folder + "/profilescopied.txt";
    if (OsIsThere(a_folder) && !OsIsThere(mark)) {
        std::ignore = COsFile::WriteFile(mark.c_str(), ""); // logs failures
    }
}

void CDbProfileList::LoadFiles()
{
    m_profiles.resize(1);
    BuiltIn().SetHidden(false);
    OsTakeBackFolder(m_folders.user);
    MarkAsCopied(m_folders.user);
    m_share.Load(m_folders.user);
    LoadFolder(m_folders.installed, false);
    LoadFolder(m_folders.user, true);
    const std::string extra = m_folders.user + "/profile.shared";
    if (CDbProfileItem* const profile = OsIsThere(extra) ? LoadFile(extra, false) : nullptr) {
        profile->isHidden |= std::ranges::any_of(m_profiles, [&](const Profile& a_other) {
            return a_other->isUser && a_other->id == profile->id;
        });
    }
    for (const std::string& type : m_filteredTypes) {
        FilterProfilesByType(type.c_str());
    }
    StartOver();
    Db().NotifyResetProfiles();
    m_stage = Stage::LOADED;
    m_isCovered = false;
}

void CDbProfileList::StartOver()
{
    const OsGuard guard(g_dbLock);
    const auto isCopyOfBuiltIn = [this](const Profile& a_profile) {
        return a_profile->isUser && !a_profile->isHidden && a_profile->id == BuiltIn().id;
    };
    const auto copy = std::ranges::find_if(m_profiles, isCopyOfBuiltIn);
    m_current = BuiltIn().isHidden && copy != m_profiles.end() ? copy->get() : FirstVisible();
}

void CDbProfileList::LoadFolder(const std::string& a_folder, bool a_isUser)
{
    const size_t installed = m_profiles.size();
    OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
        if (OsIsSuccessor(a_entry.name)) {
            OsDropSuccessor(a_entry.path);
        }
        if (!a_entry.name.ends_with(".profile") || a_entry.type != OS_FILETYPE_FILE) {
            return true;
        }
        CDbProfileItem* const profile = LoadFile(a_entry.path, a_isUser);
        if (profile == nullptr) {
            return true;
        }
        profile->isInstalled = !a_isUser;
        profile->isUser = a_isUser;
        const auto original =
            std::find_if(m_profiles.begin(), m_profiles.begin() + installed,
                         [&](const Profile& a_other) { return a_other->id == profile->id; });
        if (a_isUser && original != m_profiles.begin() + installed) {
            profile->isInstalled = true;
            profile->FixLocale(**original);
            (*original)->SetHidden(true);
        }
        return true;
    });
}

// Replaces an INI file by the converted profile, and keeps the INI file as a backup. If this fails,
// the file is converted again the next time.
static void KeepConverted(const std::string& a_file, const std::string& a_text)
{
    const std::string old(OsMappedFile(a_file.c_str()).GetContent());
    if (DbIsProfileIni(old) && !DbKeepFile(a_file + ".bck", old).empty()) {
        std::ignore = OsReplaceFile(a_file, a_text);
    }
}

CDbProfileItem* CDbProfileList::LoadFile(const std::string& a_file, bool a_isUser)
{
    if (!m_document.ReadHeader(a_file)) {
        return nullptr;
    }
    if (!m_document.Converted().empty()) {
        if (!a_isUser) {
            OS_LOG_SEVERE("profile: not a standard profile...<%s>", a_file.c_str());
            return nullptr;
        }
        KeepConverted(a_file, m_document.Converted());
    }
    Profile profile = OS_NEED(CDbProfileItem);
    profile->file = a_file;
    profile->LoadHeader(m_document.Xml(), *m_document.Header(), m_folders);
    m_profiles.push_back(std::move(profile));
    return m_profiles.back().get();
}

void CDbProfileList::FilterProfilesByType(const char* a_type)
{
    const OsGuard guard(g_dbLock);
    const std::string type = OsStrOr(a_type);
    if (type.empty()) {
        OS_LOG_DEBUG("FilterProfilesByType(): a_szProfileType cannot be empty!");
        return;
    }
    m_filteredTypes.insert(type);
    for (const Profile& profile : m_profiles) {
        if (profile->type == type) {
            OS_LOG_DEBUG("FilterProfilesByType(): Removing <%s>", profile->name.c_str());
            profile->isHidden = profile->isFiltered = true;
        }
    }
}

// ---- Selecting a profile

CDbProfileItem* CDbProfileList::FirstVisible() const
{
    const auto found = std::ranges::find(m_profiles, false,
                                         [](const Profile& a_each) { return a_each->isHidden; });
    return found == m_profiles.end() ? &BuiltIn() : found->get();
}

CDbProfileItem* CDbProfileList::FindVisible(std::string_view a_name) const
{
    const std::string name = DbReadableName(a_name);
    const auto found = std::ranges::find_if(m_profiles, [&](const Profile& a_profile) {
        return !a_profile->isHidden && a_profile->name == name;
    });
    return found == m_profiles.end() ? nullptr : found->get();
}

// Updates the current window, and other settings that depend on the values of an applied profile.
static void Finish()
{
    std::ignore = Db().SetCurrentWindowBin(); // logs failures
    Db().FixImagesDifferent(true);
    const DbSetting height = DbAt(DB_ID_PHYSICALHEIGHTADJUST);
    if (height && height.Number() > height.Limits().max) {
        height.Try(height.Limits().max);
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
    if (*OsStrOr(a_name) == '\0') {
        return SelectOrBuiltIn(m_current->isFiltered ? *FirstVisible() : *m_current);
    }
    CDbProfileItem* const profile = FindVisible(a_name);
    if (profile == nullptr) {
        OS_LOG_ERROR("name not found...<%s>", a_name);
        return DB_STS_FAILED;
    }
    if (profile != m_current || IsChanged()) {
        return Select(*profile);
    }
    Finish();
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
    m_isCovered = true; // remains true if Apply throws an exception
    Apply(g_dbProfileSave, !a_profile.IsBuiltIn());
    Finish();
    // Rules may have changed some values of the profile. These don't count as changes by the user.
    DbResetAllProfileNotifications();
    m_isCovered = false;
    return DB_STS_SUCCESS;
}

// Selects a_profile, or the built-in profile if a_profile can't be read. Used after changes of the
// list or the settings, because the settings may then match no profile at all.
EDBSTS CDbProfileList::SelectOrBuiltIn(CDbProfileItem& a_profile)
{
    const EDBSTS status = Select(a_profile);
    if (status != DB_STS_SUCCESS) {
        std::ignore = Select(BuiltIn()); // can't fail, since the built-in profile has no file
    }
    return status;
}

// Returns true if DB_ID_IMAGESDIFFERENT depends on a_changed. Files don't contain
// DB_ID_IMAGESDIFFERENT, so its value must then be determined again.
static bool DecidesOnImages(const CDbDatum* a_changed)
{
    const std::vector<CDbDatum*>& reacting = g_dbTable.ReactingTo(*a_changed).all;
    return std::ranges::count(reacting, DB_ID_IMAGESDIFFERENT, &CDbDatum::GetId) != 0;
}

EDBSTS CDbProfileList::SetCurrent(const char* a_group, const char* a_file, int a_size)
{
    const OsGuard guard(g_dbLock);
    const DbProfileGroup* const found = DbFindProfileGroup(OsStrOr(a_group));
    const DbProfileGroup& group = found == nullptr ? g_dbProfileAll : *found;
    // a_size comes from the front end and may be wrong. If it is too large, the complete file is
    // read.
    if (!m_document.Read(OsStrOr(a_file), static_cast<unsigned>(a_size))) {
        OS_LOG_SEVERE("SetCurrent failed...<%s>", OsStrOr(a_file));
        return DB_STS_FAILED;
    }
    m_isCovered = true;
    std::vector<CDbDatum*> changed = Apply(group, true);
    // Apply the file again, because it may have changed the size of the sheet. Some values, such as
    // frames, didn't fit the old size and were reduced.
    if (group.isPart && !changed.empty()) {
        const std::vector<CDbDatum*> more = Apply(group, true);
        changed.insert(changed.end(), more.begin(), more.end());
    }
    if (!group.isPart || std::ranges::any_of(changed, DecidesOnImages)) {
        const int current = Db().GetWindowBin();
        if (!DbIsCameraUsed(DbWindowOf(current), DbBinOf(current))) {
            std::ignore = Db().SetCurrentWindowBin(); // logs failures
        }
        Db().FixImagesDifferent(true);
    }
    if (!group.isPart) {
        DbResetAllProfileNotifications();
    }
    return DB_STS_SUCCESS;
}

// Applies the values in m_document to the settings in a_group, and returns the settings that have
// changed. If a_hasDocument is false, applies the built-in values. This can't fail, because the
// file has been checked before.
std::vector<CDbDatum*> CDbProfileList::Apply(const DbProfileGroup& a_group, bool a_hasDocument)
{
    const DbProfileState state;
    CDbProfileShare::Values shared;
    if (a_group.isPart) {
        shared = CDbProfileShare::Now();
    } else {
        DbResetToBuiltInValues(false);
    }
    DbTaken taken;
    if (a_hasDocument) {
        taken = DbTakeProfileValues(m_document, *m_current, m_folders);
        if (a_group.sorting != 0) {
            const OsXmlAtom* const element = m_document.Sorting();
            const std::string rules(element == nullptr ? "" : m_document.Text(*element));
            Db().GetDbSorter()->Clear(a_group.sorting);
            DbSetSortingRules(a_group.sorting, rules, rules);
        }
    }
    m_share.Apply(shared);
    DbSetProfileContainer();
    DbSettle(taken, a_group.isPart);
    return taken.changed;
}

EDBSTS CDbProfileList::Reset(bool a_isAll)
{
    const OsGuard guard(g_dbLock);
    if (!a_isAll) {
        return Select(*m_current);
    }
    const DbProfileState state;
    DbResetToBuiltInValues(true);
    DbFixCurrentAccessAll();
    if (m_current->IsBuiltIn()) {
        DbResetAllProfileNotifications();
        m_isCovered = false;
    }
    return DB_STS_SUCCESS;
}

// Returns the profile's sorting rules. Remember has to store them here, because the database
// restores only settings, and rules aren't settings.
static std::string SavedRules()
{
    std::string rules;
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        rules += Db().GetDbSorter()->Get(feature, DB_SORTER_DATATYPE_PROFILE);
    }
    return rules;
}

void CDbProfileList::Remember(DbMemory a_for)
{
    const OsGuard guard(g_dbLock);
    m_remembered[a_for] = {m_current->name, Db().GetDbSorter()->GetAll(false), SavedRules()};
}

void CDbProfileList::Restore(DbMemory a_for)
{
    const OsGuard guard(g_dbLock);
    const auto& [name, rules, savedRules] = m_remembered[a_for];
    if (m_current->name != name) {
        std::ignore = SetCurrent(name.c_str()); // logs failures
    }
    if (Db().GetDbSorter()->GetAll(false) != rules || SavedRules() != savedRules) {
        DbSetSortingRules(g_dbSorterAll, rules, savedRules);
    }
}

void CDbProfileList::UpdateShare(int a_id)
{
    const OsGuard guard(g_dbLock);
    if (a_id != DB_ID_TRANSPORTTIMEOUTRESPONSE) {
        OS_LOG_SEVERE("UpdateShare - unsupported Database type...%d", a_id);
    } else {
        m_share.ApplyTo(DB_ID_TRANSPORTTIMEOUTRESPONSE);
    }
}

// ---- Changes by the user

// Returns true if the settings window shows the profile as modified after a change of this setting.
// The number of sheets is ignored, and so are frames that the user can't draw.
static bool CountsInWindow(const DbSetting& a_setting)
{
    const auto hasBox = [](int a_bin) {
        return CDatabase::IsCroppingBoxAllow(DbAt(DB_ID_CROPPINGMODE, a_bin).Number());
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
    for (DbSetting setting = Db().NotifyGetFirst(DB_NOTIFY_PROFILES); setting;
         setting = Db().NotifyGetNext(DB_NOTIFY_PROFILES, setting)) {
        if (!isForWindow || CountsInWindow(setting)) {
            OS_LOG_DEBUG("Modified ID = %d...", setting->GetId());
            return true;
        }
    }
    return Db().GetDbSorter()->IsProfileModified();
}

// ---- Reports

const char* CDbProfileList::StateOf(const CDbProfileItem& a_profile) const
{
    return &a_profile != m_current ? "normal" : IsProfileModified() ? "modified" : "current";
}

static std::string Finished(COsXmlTask& a_report, const char* a_name)
{
    a_report.FinalizeNonTask(a_name);
    return a_report.IsError(false) ? "" : a_report.GetTaskBuffer();
}

std::string CDbProfileList::ReportProfileList()
{
    const OsGuard guard(g_dbLock);
    static constexpr size_t s_roomForEach = 2048;
    COsXmlTask report(nullptr, m_profiles.size() * s_roomForEach);
    report.StartNonTask("reportprofilelist", 1);
    const bool isModified = m_share.IsThere() || std::ranges::any_of(m_profiles, [](const auto& a) {
                                return a->IsCopy();
                            });
    report.AddArgument("suppliedmodified", isModified ? "true" : "false");
    for (const Profile& profile : m_profiles) {
        if (!profile->isHidden) {
            report.StartCommand("profileitem", 2);
            profile->AddTo(report, StateOf(*profile), m_folders);
            report.FinalizeCommand("profileitem");
        }
    }
    return Finished(report, "reportprofilelist");
}

std::string CDbProfileList::ProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    COsXmlTask report(nullptr, 0);
    report.StartNonTask("profileitem", a_depth);
    if (m_current->isHidden) {
        report.AddArgumentSafe("value", "");
    } else {
        m_current->AddTo(report, StateOf(*m_current), m_folders);
    }
    return Finished(report, "profileitem");
}

std::string CDbProfileList::ReportProfileItem(int a_depth)
{
    const OsGuard guard(g_dbLock);
    COsXmlTask report(nullptr, 0);
    report.StartNonTask("reportprofileitem", a_depth);
    if (!m_current->isHidden) {
        report.StartCommand("profileitem", a_depth + 1);
        m_current->AddTo(report, StateOf(*m_current), m_folders);
        report.FinalizeCommand("profileitem");
    }
    return Finished(report, "reportprofileitem");
}

std::string CDbProfileList::ReportDataFile(const char* a_group)
{
    const OsGuard guard(g_dbLock);
    const std::string name = OsStrOr(a_group);
    const DbProfileGroup* group = DbFindProfileGroup(name);
    if (group == nullptr) {
        OS_LOG_SEVERE("unrecognized group...<%s>", name.c_str());
        group = &g_dbProfileAll;
    }
    const std::string text = DbWriteProfile(*group, *m_current);
    const std::string path = OsNameNewFile(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), "rdf");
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
    return Finished(report, "reportdatafile");
}
