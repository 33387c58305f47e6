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
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"

namespace fs = std::filesystem;

// The end of the names of files that mark a graphic as deleted.
static constexpr std::string_view s_deleted = "_deleted";

// ---- Folders

static fs::path FactoryFolder() { return DbFactoryFolder("stamps"); }
static fs::path UserFolder() { return DbUserFolder("stamps"); }

// Returns the paths of the files that can mark an installed graphic as deleted. New marks are
// created at the first path, in the folder that all users share. There can also be marks at the
// second path, in the user's own folder.
static std::array<fs::path, 2> Marks(const std::string& a_name)
{
    const std::string mark = a_name + std::string(s_deleted);
    return {DbSharedFolder("stamps") / mark, UserFolder() / mark};
}

static bool IsDeleted(const std::string& a_name)
{
    return std::ranges::any_of(
        Marks(a_name), [](const fs::path& a_mark) { return COsFile::Exists(a_mark.c_str()); });
}

static bool IsIn(const fs::path& a_file, const fs::path& a_folder)
{
    std::error_code error; // set if a path can't be read; the result is then false
    return fs::equivalent(a_file.parent_path(), a_folder, error);
}

// ---- Graphics

static bool CanStamp()
{
    const bool canStamp = Db().Config().Exists("stamp");
    if (!canStamp) {
        OS_LOG_ERROR("stamp not supported...");
    }
    return canStamp;
}

static bool HasFormat(const std::string& a_name)
{
    const char* const list = "stampgraphicfileformat";
    for (const char* format = Db().Config().EnumGetFirst(list); format != nullptr;
         format = Db().Config().EnumGetNext(list, format)) {
        if (a_name.find("." + std::string(format)) != a_name.npos) {
            return true;
        }
    }
    return false;
}

static bool ReadHead(const char* a_path, unsigned char (&a_head)[32])
{
    if (!COsFile::Exists(a_path)) {
        OS_LOG_ERROR("Stamp Graphic file does not exist..%s", a_path);
        return false;
    }
    COsFile file;
    size_t count = 0;
    if (file.Open(a_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ) !=
            OS_STS_SUCCESS ||
        file.Read(a_head, sizeof a_head, &count) != OS_STS_SUCCESS) {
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
    if (!Db().Config().Exists("stampgraphicsize_rangemax")) {
        OS_LOG_ERROR("Stamp Graphic Max Size was not found. Graphic size is not valid");
        return false;
    }
    unsigned char head[32] = {};
    if (!ReadHead(a_path, head)) {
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
    const uint64_t max = Db().Config().RangeGetMax("stampgraphicsize");
    if (size > max) {
        OS_LOG_ERROR("Stamp Graphic Size exceeds the max size. (Graphic Size...%llu) > (Max "
                     "Size...%llu)",
                     static_cast<unsigned long long>(size), static_cast<unsigned long long>(max));
    }
    return size <= max;
}

bool CDbStamps::See(const std::string& a_path)
{
    const OsFileState state(a_path);
    m_seen.push_back({a_path, state});
    m_isSettled = m_isSettled && state.IsSettled();
    return static_cast<bool>(state);
}

bool CDbStamps::IsAsSeen() const
{
    return m_isSettled && std::ranges::all_of(m_seen, [](const Seen& a_seen) {
               return OsFileState(a_seen.path) == a_seen.state;
           });
}

std::vector<std::string> CDbStamps::List()
{
    m_seen.clear();
    m_isSettled = true;
    std::vector<std::string> paths;
    const auto add = [&](const fs::path& a_folder, bool a_isFactory) {
        OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
            See(a_entry.path);
            const bool isGraphic =
                a_entry.type != OS_FILETYPE_FOLDER && !a_entry.name.ends_with(s_deleted) &&
                !(a_isFactory && IsDeleted(a_entry.name)) && HasFormat(a_entry.name) &&
                IsStampGraphicSizeValid(a_entry.path.c_str());
            if (isGraphic) {
                paths.push_back(a_entry.path);
            }
            return true;
        });
    };
    const fs::path user = UserFolder();
    See(user);
    if (const fs::path factory = FactoryFolder(); See(factory)) {
        See(DbSharedFolder("stamps")); // marks in this folder also change the list
        add(factory, true);
    }
    add(user, false);
    m_count = static_cast<int>(paths.size());
    return paths;
}

int CDbStamps::CountFolderContents()
{
    if (!CanStamp()) {
        return 0;
    }
    if (!IsAsSeen()) {
        List();
    }
    return m_count;
}

// ---- The setting for the graphic

void CDbStamps::BuildListFromFolderContents(CDbEnum* a_datum)
{
    if (!CanStamp()) {
        return;
    }
    DbLookup2* const record = a_datum->GetLookup();
    if (record == nullptr) {
        OS_LOG_SEVERE("pdblookup2 is NULL (%d)", a_datum->GetId());
        return;
    }
    const int current = a_datum->GetCurrentLong();
    const DbLookupEnum* const before = CDbLookup::FindDbEnum(record, current);
    const std::string selected = before == nullptr ? "" : before->lexicon;

    // The first two values stand for no graphic.
    a_datum->DeleteAllDefaultItems();
    record->values = {{}, {}};
    for (const std::string& path : List()) {
        const char* const text = Db().GetDbLookup()->Keep(path);
        const int value = static_cast<int>(record->values.size());
        record->values.push_back({.name = text, .value = value, .lexicon = text});
        a_datum->AddDefaultItem(value);
    }
    a_datum->FixDefaultReset();

    const DbLookupEnum* const again = CDbLookup::FindLexiconEnum(record, selected);
    int value = 0;
    if (again != nullptr && a_datum->HasCurrentItem(again->value)) {
        value = again->value;
    } else if (a_datum->GetCurrentItemCount() > 0) {
        value = a_datum->GetCurrentItem(0);
    }
    a_datum->SetDefaultLong(value);
    a_datum->ForceCurrentLong(value);
}

// Lets the setting read the folders again. Then selects a graphic, unless a_selected is empty.
static void Refresh(const std::string& a_selected)
{
    const DbSetting datum = DbAt(DB_ID_STAMPGRAPHICFILENAME);
    if (!datum) {
        return;
    }
    g_dbTable.FixCurrentAll(datum.Datum());
    const DbLookupEnum* const value = CDbLookup::FindLexiconEnum(datum->GetLookup(), a_selected);
    if (!a_selected.empty() && value != nullptr) {
        datum.Try(value->value);
    }
    Db().NotifySet(DB_NOTIFY_PROFILES | DB_NOTIFY_CONSTRAINT, datum.Datum());
}

static std::string PathIn(const char* a_xml)
{
    return OsXmlElement(a_xml == nullptr ? "" : a_xml, "stampgraphicfilename");
}

EDBSTS CDbStamps::StampGraphicAdd(const char* a_xml)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG(">>> StampGraphicAdd...");
    if (!CanStamp()) {
        return DB_STS_FAILED;
    }
    Db().NotifyResetAll();
    const fs::path source = PathIn(a_xml);
    if (!COsFile::Exists(source.c_str())) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Provided file does not exist...");
        return DB_STS_FAILED;
    }
    if (!HasFormat(source.filename())) { // the list of graphics wouldn't contain this file
        OS_LOG_ERROR("Unrecognized image file type...%s", source.c_str());
        return DB_STS_FAILED;
    }
    if (!IsStampGraphicSizeValid(source.c_str())) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Provided file exceeds max size...");
        return DB_STS_FAILED;
    }
    fs::path copy = UserFolder() / source.filename();
    while (COsFile::Exists(copy.c_str())) {
        copy.replace_filename(copy.stem().string() + "_copy" + copy.extension().string());
    }
    if (copy.native().size() >= g_osPathSize) {
        OS_LOG_ERROR("Error - FileName '_copy' is too long");
        return DB_STS_FAILED;
    }
    if (OsReplaceWithCopy(source, copy) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error - Cannot add StampGraphic. Copy failed...<%s>", copy.c_str());
        return DB_STS_FAILED;
    }
    Refresh(copy);
    return DB_STS_SUCCESS;
}

EDBSTS CDbStamps::StampGraphicDelete(const char* a_xml)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG(">>> StampGraphicDelete...");
    if (!CanStamp()) {
        return DB_STS_FAILED;
    }
    Db().NotifyResetAll();
    const fs::path path = PathIn(a_xml);
    EOSSTS status = OS_STS_SUCCESS;
    if (COsFile::Exists(path.c_str())) {
        if (IsIn(path, FactoryFolder())) {
            status = COsFile::WriteFile(Marks(path.filename())[0].c_str(), "");
        } else if (IsIn(path, UserFolder())) {
            status = COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);
        } else {
            status = OS_STS_ACCESSDENIED; // only delete graphics, never other files
        }
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Error - Cannot delete StampGraphic...%d <%s>", status, path.c_str());
        return DB_STS_FAILED;
    }
    Refresh({});
    return DB_STS_SUCCESS;
}

bool CDbStamps::StampGraphicRestore(bool a_isOnlyAsking, bool a_isWithoutConfig,
                                    bool a_isWithoutRefresh)
{
    if (!a_isWithoutConfig && !Db().Config().Exists("stamp")) {
        return false;
    }
    bool wasDeleted = false;
    OsForEachEntry(FactoryFolder(), [&](const OsFolderEntry& a_entry) {
        for (const fs::path& mark : Marks(a_entry.name)) {
            if (COsFile::Exists(mark.c_str())) {
                wasDeleted = true;
                if (!a_isOnlyAsking) {
                    OsDropFile(mark);
                }
            }
        }
        return true;
    });
    const DbSetting datum = DbAt(DB_ID_STAMPGRAPHICFILENAME);
    if (wasDeleted && !a_isOnlyAsking && !a_isWithoutRefresh && datum) {
        datum->FixDefault();
        Db().NotifySet(DB_NOTIFY_PROFILES, datum.Datum());
    }
    return wasDeleted;
}
