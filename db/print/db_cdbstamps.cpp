// CDbStamps: manages the folders that contain the graphics for stamps.

#include "db/print/db_cdbstamps.h"

#include <algorithm>
#include <cstring>
#include <endian.h>
#include <filesystem>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_folders.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"

namespace fs = std::filesystem;

// The file NAME_deleted marks the installed stamp graphic NAME as deleted.
static constexpr std::string_view s_deleted = "_deleted";

// ---- Folders

static fs::path GetInstalledStampsPath() { return DbInstalledFolderPath("stamps"); }
static fs::path GetUserStampsPath() { return DbUserFolderPath("stamps"); }

// Returns the paths of the files that can mark an installed graphic as deleted. New marks are
// created at the first path, in the folder that all users share.
static std::array<fs::path, 2> GetDeletionMarkPaths(const std::string& a_fileName)
{
    const std::string mark = a_fileName + std::string(s_deleted);
    return {DbSharedFolderPath("stamps") / mark, GetUserStampsPath() / mark};
}

static bool IsMarkedAsDeleted(const std::string& a_fileName)
{
    return std::ranges::any_of(GetDeletionMarkPaths(a_fileName), [](const fs::path& a_mark) {
        return COsFile::Exists(a_mark.c_str());
    });
}

static bool IsInFolder(const fs::path& a_file, const fs::path& a_folder)
{
    std::error_code error; // set if a path can't be read; equivalent then returns false
    return fs::equivalent(a_file.parent_path(), a_folder, error);
}

// ---- Graphics

static bool CanStamp()
{
    const bool canStamp = DbGetDatabase().Config().Exists("stamp");
    if (!canStamp) {
        OS_LOG_ERROR("stamp not supported...");
    }
    return canStamp;
}

static bool HasSupportedFileFormat(const std::string& a_fileName)
{
    const std::string name = OsToLower(a_fileName); // also accept LOGO.PNG
    const char* const list = "stampgraphicfileformat";
    for (const char* format = DbGetDatabase().Config().EnumGetFirst(list); format != nullptr;
         format = DbGetDatabase().Config().EnumGetNext(list, format)) {
        if (name.find("." + std::string(format)) != name.npos) {
            return true;
        }
    }
    return false;
}

static bool ReadFirstBytes(const char* a_path, unsigned char (&a_bytes)[32])
{
    if (!COsFile::Exists(a_path)) {
        OS_LOG_ERROR("Stamp Graphic file does not exist..%s", a_path);
        return false;
    }
    COsFile file;
    size_t count = 0;
    if (file.Open(a_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ) !=
            OS_STS_SUCCESS ||
        file.Read(a_bytes, sizeof a_bytes, &count) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Stamp Graphic file cannot be opened..%s", a_path);
        return false;
    }
    return true;
}

bool CDbStamps::IsStampGraphicSizeValid(const char* a_path)
{
    const OsGuard guard(g_dbLock);
    if (!CanStamp()) {
        return false;
    }
    if (!DbGetDatabase().Config().Exists("stampgraphicsize_rangemax")) {
        OS_LOG_ERROR("Stamp Graphic Max Size was not found. Graphic size is not valid");
        return false;
    }
    unsigned char head[32] = {};
    if (!ReadFirstBytes(a_path, head)) {
        return false;
    }
    static constexpr unsigned char png[] = {137, 'P', 'N', 'G', '\r', '\n', 26, '\n'};
    if (std::memcmp(head, png, sizeof png) != 0) {
        OS_LOG_ERROR("Unrecognized image file type...%s", a_path);
        return false;
    }
    uint32_t sides[2]; // width and height in big-endian order
    std::memcpy(sides, head + 16, sizeof sides);
    const uint64_t size = uint64_t{be32toh(sides[0])} * be32toh(sides[1]);
    const uint64_t max = DbGetDatabase().Config().RangeGetMax("stampgraphicsize");
    if (size > max) {
        OS_LOG_ERROR("Stamp Graphic Size exceeds the max size. (Graphic Size...%llu) > (Max "
                     "Size...%llu)",
                     static_cast<unsigned long long>(size), static_cast<unsigned long long>(max));
    }
    return size <= max;
}

bool CDbStamps::RecordFileAndCheckExists(const std::string& a_path)
{
    const OsFileState state(a_path);
    m_fileSnapshots.push_back({a_path, state});
    m_areChangesDetectable = m_areChangesDetectable && state.CanDetectNextChange();
    return static_cast<bool>(state);
}

bool CDbStamps::AreGraphicsUnchangedSinceListing() const
{
    return m_areChangesDetectable &&
           std::ranges::all_of(m_fileSnapshots, [](const FileSnapshot& a_seen) {
               return OsFileState(a_seen.path) == a_seen.state;
           });
}

std::vector<std::string> CDbStamps::ListGraphicPaths()
{
    m_fileSnapshots.clear();
    m_areChangesDetectable = true;
    std::vector<std::string> paths;
    const auto add = [&](const fs::path& a_folder, bool a_isFactory) {
        OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
            RecordFileAndCheckExists(a_entry.path);
            const bool isGraphic = a_entry.type != OS_FILETYPE_FOLDER &&
                                   !a_entry.name.ends_with(s_deleted) &&
                                   !(a_isFactory && IsMarkedAsDeleted(a_entry.name)) &&
                                   HasSupportedFileFormat(a_entry.name) &&
                                   IsStampGraphicSizeValid(a_entry.path.c_str());
            if (isGraphic) {
                paths.push_back(a_entry.path);
            }
            return true;
        });
    };
    const fs::path user = GetUserStampsPath();
    RecordFileAndCheckExists(user);
    if (const fs::path factory = GetInstalledStampsPath(); RecordFileAndCheckExists(factory)) {
        // Files in this folder mark installed graphics as deleted, so a change of this folder can
        // also change the list of graphics.
        RecordFileAndCheckExists(DbSharedFolderPath("stamps"));
        add(factory, true);
    }
    add(user, false);
    m_graphicCount = static_cast<int>(paths.size());
    return paths;
}

int CDbStamps::CountFolderContents()
{
    if (!CanStamp()) {
        return 0;
    }
    if (!AreGraphicsUnchangedSinceListing()) {
        ListGraphicPaths();
    }
    return m_graphicCount;
}

// ---- The setting for the graphic

void CDbStamps::BuildListFromFolderContents(CDbEnum* a_setting)
{
    if (!CanStamp()) {
        return;
    }
    DbLookup2* const record = a_setting->GetLookupRecord();
    if (record == nullptr) {
        OS_LOG_SEVERE("pdblookup2 is NULL (%d)", a_setting->GetId());
        return;
    }
    const auto getPath = [record](int a_value) -> std::string {
        const DbValueNames* const graphic = CDbLookup::FindDbEnum(record, a_value);
        return graphic == nullptr ? "" : graphic->lexicon;
    };
    const std::string selected = getPath(a_setting->GetCurrentLong());
    const std::string selectedInProfile = getPath(a_setting->GetProfileLong());

    a_setting->DeleteAllDefaultItems();
    record->values = {{}, {}}; // 0 and 1 stand for no graphic
    for (const std::string& path : ListGraphicPaths()) {
        const char* const text = DbGetDatabase().GetSettingLookup()->StoreString(path);
        const int value = static_cast<int>(record->values.size());
        record->values.push_back({.name = text, .value = value, .lexicon = text});
        a_setting->AddDefaultItem(value);
    }
    a_setting->FixDefaultReset();

    // The number of a graphic can change, but this isn't a change of the profile.
    const DbValueNames* const saved = CDbLookup::FindLexiconEnum(record, selectedInProfile);
    a_setting->SetProfilesLong(saved == nullptr ? 0 : saved->value);

    const DbValueNames* const again = CDbLookup::FindLexiconEnum(record, selected);
    int value = 0;
    if (again != nullptr && a_setting->HasCurrentItem(again->value)) {
        value = again->value;
    } else if (a_setting->GetCurrentItemCount() > 0) {
        value = a_setting->GetCurrentItem(0);
    }
    a_setting->SetDefaultLong(value);
    a_setting->ForceCurrentLong(value);
}

// Updates the list of graphics that users can select for stamps. Then selects the graphic
// a_selectedPath, unless a_selectedPath is empty.
static void UpdateGraphicSetting(const std::string& a_selectedPath)
{
    const DbSetting datum = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    if (!datum) {
        return;
    }
    g_dbSettingTable.FixCurrentAll(datum.GetSettingObject());
    const DbValueNames* const value =
        CDbLookup::FindLexiconEnum(datum->GetLookupRecord(), a_selectedPath);
    if (!a_selectedPath.empty() && value != nullptr) {
        datum.SetIfSupported(value->value);
    }
    DbGetDatabase().NotifySet(DB_NOTIFY_PROFILES | DB_NOTIFY_CONSTRAINT, datum.GetSettingObject());
}

static std::string ReadGraphicPath(const char* a_xml)
{
    return OsXmlReadElement(a_xml == nullptr ? "" : a_xml, "stampgraphicfilename");
}

EDBSTS CDbStamps::StampGraphicAdd(const char* a_xml)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG(">>> StampGraphicAdd...");
    if (!CanStamp()) {
        return DB_STS_FAILED;
    }
    DbGetDatabase().NotifyResetAll();
    const fs::path source = ReadGraphicPath(a_xml);
    if (!COsFile::Exists(source.c_str())) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Provided file does not exist...");
        return DB_STS_FAILED;
    }
    // Users couldn't select a graphic in an unsupported format later, so reject it now.
    if (!HasSupportedFileFormat(source.filename())) {
        OS_LOG_ERROR("Unrecognized image file type...%s", source.c_str());
        return DB_STS_FAILED;
    }
    if (!IsStampGraphicSizeValid(source.c_str())) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Provided file exceeds max size...");
        return DB_STS_FAILED;
    }
    fs::path copy = GetUserStampsPath() / source.filename();
    while (COsFile::Exists(copy.c_str())) {
        copy.replace_filename(copy.stem().string() + "_copy" + copy.extension().string());
    }
    if (copy.native().size() >= g_osPathSize) {
        OS_LOG_ERROR("Error - FileName '_copy' is too long");
        return DB_STS_FAILED;
    }
    if (OsCopyFileAtomically(source, copy) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Copy failed...<%s>", copy.c_str());
        return DB_STS_FAILED;
    }
    UpdateGraphicSetting(copy);
    return DB_STS_SUCCESS;
}

EDBSTS CDbStamps::StampGraphicDelete(const char* a_xml)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG(">>> StampGraphicDelete...");
    if (!CanStamp()) {
        return DB_STS_FAILED;
    }
    DbGetDatabase().NotifyResetAll();
    const fs::path path = ReadGraphicPath(a_xml);
    EOSSTS status = OS_STS_SUCCESS;
    if (COsFile::Exists(path.c_str())) {
        if (IsInFolder(path, GetInstalledStampsPath())) {
            status = COsFile::WriteFile(GetDeletionMarkPaths(path.filename())[0].c_str(), "");
        } else if (IsInFolder(path, GetUserStampsPath())) {
            status = COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);
        } else {
            status = OS_STS_ACCESSDENIED; // only delete graphics, never other files
        }
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error - Cannot delete StampGraphic...%d <%s>", status, path.c_str());
        return DB_STS_FAILED;
    }
    UpdateGraphicSetting({});
    return DB_STS_SUCCESS;
}

bool CDbStamps::StampGraphicRestore(bool a_isDryRun, bool a_isModelCheckSkipped,
                                    bool a_isRefreshSkipped)
{
    if (!a_isModelCheckSkipped && !DbGetDatabase().Config().Exists("stamp")) {
        return false;
    }
    bool wasDeleted = false;
    OsForEachEntry(GetInstalledStampsPath(), [&](const OsFolderEntry& a_entry) {
        for (const fs::path& mark : GetDeletionMarkPaths(a_entry.name)) {
            if (COsFile::Exists(mark.c_str())) {
                wasDeleted = true;
                if (!a_isDryRun) {
                    OsDeleteFile(mark);
                }
            }
        }
        return true;
    });
    const DbSetting datum = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    if (wasDeleted && !a_isDryRun && !a_isRefreshSkipped && datum) {
        datum->FixDefault();
        DbGetDatabase().NotifySet(DB_NOTIFY_PROFILES, datum.GetSettingObject());
    }
    return wasDeleted;
}
