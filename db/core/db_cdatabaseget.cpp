// Reading values, lists and limits; and changing lists and limits.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "db/core/db_cdbrange.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// ---- Numbers and texts

static int ReadNumber(const CDbDatum* a_datum, int (CDbDatum::*a_value)() const)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return 0;
    }
    const OsGuard guard(g_dbLock);
    return (a_datum->*a_value)();
}

int CDatabase::GetCurrentLong(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_SEVERE("Bad a_hdbdatum...");
        return 0;
    }
    const OsGuard guard(g_dbLock);
    return a_datum->GetCurrentLong();
}

int CDatabase::GetCurrentLongNoCallback(const CDbDatum* a_datum)
{
    return ReadNumber(a_datum, &CDbDatum::GetCurrentLongNoCallback);
}

int CDatabase::GetPreviousLong(const CDbDatum* a_datum)
{
    return ReadNumber(a_datum, &CDbDatum::GetPreviousLong);
}

int CDatabase::GetRestoreLong(const CDbDatum* a_datum)
{
    return ReadNumber(a_datum, &CDbDatum::GetRestoreLong);
}

int CDatabase::GetProfileLong(const CDbDatum* a_datum)
{
    return ReadNumber(a_datum, &CDbDatum::GetProfilesLong);
}

int CDatabase::GetDefaultLong(const CDbDatum* a_datum)
{
    return ReadNumber(a_datum, &CDbDatum::GetDefaultLong);
}

int CDatabase::GetCurrentLongFromId(int a_id) { return GetCurrentLong(Find(a_id)); }

int CDatabase::GetCurrentLongFromIdBin(int a_id, int a_bin)
{
    return GetCurrentLong(FindInBin(a_bin, a_id));
}

int CDatabase::GetDefaultLongFromId(int a_id) { return GetDefaultLong(Find(a_id)); }

int CDatabase::GetRestoreLongFromId(int a_id) { return GetRestoreLong(Find(a_id)); }

std::string CDatabase::GetCurrentString(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return {};
    }
    const OsGuard guard(g_dbLock);
    return OsStrOr(a_datum->GetCurrentString());
}

std::string CDatabase::GetCurrentStringFromId(int a_id)
{
    CDbDatum* const datum = Find(a_id);
    if (datum == nullptr) {
        OS_LOG_ERROR("Unsupported id...%d", a_id);
        return {};
    }
    return GetCurrentString(datum);
}

static std::string ReadText(const CDbDatum* a_datum, const char* (CDbDatum::*a_text)() const)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return {};
    }
    const OsGuard guard(g_dbLock);
    return OsStrOr((a_datum->*a_text)());
}

std::string CDatabase::GetCurrentStringNoCallback(int a_id)
{
    const CDbDatum* const datum = Find(a_id);
    return datum == nullptr ? std::string()
                            : ReadText(datum, &CDbDatum::GetCurrentStringNoCallback);
}

std::string CDatabase::GetDefaultString(const CDbDatum* a_datum)
{
    return ReadText(a_datum, &CDbDatum::GetDefaultString);
}

std::string CDatabase::GetProfilesString(const CDbDatum* a_datum)
{
    return ReadText(a_datum, &CDbDatum::GetProfilesString);
}

// ---- Containers. Those of a window's datum are its twin's.

static const char* const s_noEnum = "%s isn't a CENUM...";
static const char* const s_noString = "%s isn't a CSTRING...";

// Whether it is what the operation is for; says why not.
static bool Is(const CDbDatum* a_datum, EDBCONTAINERTYPE a_type, const char* a_otherwise)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return false;
    }
    if (a_datum->GetContainerType() != a_type) {
        OS_LOG_ERROR(a_otherwise, a_datum->GetName());
        return false;
    }
    if (!a_datum->IsSupported()) {
        OS_LOG_ERROR("%s isn't in this database...", a_datum->GetName());
        return false;
    }
    return true;
}

int CDatabase::StringGetMaxLength(const CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    return Is(a_datum, DB_CONTAINERTYPE_STRING, s_noString)
               ? static_cast<int>(a_datum->GetSizetMaxString())
               : 0;
}

int CDatabase::StringGetMaxLengthFromId(int a_id) { return StringGetMaxLength(Find(a_id)); }

static const CDbEnum& EnumOf(const CDbDatum* a_datum)
{
    return static_cast<const CDbEnum&>(a_datum->Twin());
}

// Asks an enumeration; others give the answer for none.
template <class Result, class... Args>
static Result AskEnum(const CDbDatum* a_datum, Result (CDbEnum::*a_question)(Args...) const,
                      Args... a_args)
{
    const OsGuard guard(g_dbLock);
    return Is(a_datum, DB_CONTAINERTYPE_ENUM, s_noEnum) ? (EnumOf(a_datum).*a_question)(a_args...)
                                                        : Result{};
}

static EDBSTS ChangeEnum(CDbDatum* a_datum, auto a_change)
{
    if (a_datum == nullptr) {
        OS_LOG_SEVERE("a_hdbdatum is NULL...");
        return DB_STS_FAILED;
    }
    if (a_datum->GetContainerType() != DB_CONTAINERTYPE_ENUM) {
        OS_LOG_ERROR("a_hdbdatum is not an enumeration...");
        return DB_STS_BADCONTAINER;
    }
    const OsGuard guard(g_dbLock);
    a_change(static_cast<CDbEnum&>(a_datum->Twin()));
    return DB_STS_SUCCESS;
}

int CDatabase::EnumGetItemCount(const CDbDatum* a_datum)
{
    return AskEnum(a_datum, &CDbEnum::GetCurrentItemCount);
}

int CDatabase::EnumGetCurrentItemCountFromId(int a_id) { return EnumGetItemCount(Find(a_id)); }

int CDatabase::EnumGetItem(const CDbDatum* a_datum, int a_index)
{
    return AskEnum(a_datum, &CDbEnum::GetCurrentItem, a_index);
}

bool CDatabase::EnumHasCurrentItem(const CDbDatum* a_datum, int a_value)
{
    return AskEnum(a_datum, &CDbEnum::HasCurrentItem, a_value);
}

int CDatabase::EnumGetDefaultItemCount(const CDbDatum* a_datum)
{
    return AskEnum(a_datum, &CDbEnum::GetDefaultItemCount);
}

int CDatabase::EnumGetDefaultItem(const CDbDatum* a_datum, int a_index)
{
    return AskEnum(a_datum, &CDbEnum::GetDefaultItem, a_index);
}

bool CDatabase::EnumHasDefaultItem(const CDbDatum* a_datum, int a_value)
{
    return AskEnum(a_datum, &CDbEnum::HasDefaultItem, a_value);
}

EDBSTS CDatabase::EnumAddItem(CDbDatum* a_datum, int a_value)
{
    return ChangeEnum(a_datum, [=](CDbEnum& a_enum) { a_enum.AddCurrentItem(a_value); });
}

EDBSTS CDatabase::EnumDeleteItem(CDbDatum* a_datum, int a_value)
{
    return ChangeEnum(a_datum, [=](CDbEnum& a_enum) { a_enum.DeleteCurrentItem(a_value); });
}

EDBSTS CDatabase::EnumDeleteAllItems(CDbDatum* a_datum)
{
    return ChangeEnum(a_datum, [](CDbEnum& a_enum) { a_enum.DeleteAllCurrentItems(); });
}

EDBSTS CDatabase::EnumAddDefaultItem(CDbDatum* a_datum, int a_value)
{
    return ChangeEnum(a_datum, [=](CDbEnum& a_enum) { a_enum.AddDefaultItem(a_value); });
}

EDBSTS CDatabase::EnumDeleteDefaultItem(CDbDatum* a_datum, int a_value)
{
    return ChangeEnum(a_datum, [=](CDbEnum& a_enum) { a_enum.DeleteDefaultItem(a_value); });
}

EDBSTS CDatabase::EnumDeleteAllDefaultItems(CDbDatum* a_datum)
{
    return ChangeEnum(a_datum, [](CDbEnum& a_enum) { a_enum.DeleteAllDefaultItems(); });
}

// These two are asked of any capability.
bool CDatabase::EnumIsSelectionList(const CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    return a_datum != nullptr && a_datum->GetContainerType() == DB_CONTAINERTYPE_ENUM &&
           EnumOf(a_datum).IsSelectionList();
}

bool CDatabase::EnumMatchAcrossBins(const CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    return a_datum == nullptr || a_datum->GetContainerType() != DB_CONTAINERTYPE_ENUM ||
           EnumOf(a_datum).MatchAcrossBins();
}

static bool IsRange(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL...");
        return false;
    }
    if (a_datum->GetContainerType() != DB_CONTAINERTYPE_RANGE) {
        OS_LOG_ERROR("a_hdbdatum not a range...%d", a_datum->GetId());
        return false;
    }
    return true;
}

static int AskRange(const CDbDatum* a_datum, int (CDbRange::*a_limit)() const)
{
    const OsGuard guard(g_dbLock);
    return IsRange(a_datum) ? (static_cast<const CDbRange&>(a_datum->Twin()).*a_limit)() : 0;
}

int CDatabase::RangeGetCurrentMin(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetMin);
}

int CDatabase::RangeGetCurrentMax(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetMax);
}

int CDatabase::RangeGetCurrentStep(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetStep);
}

int CDatabase::RangeGetDefaultMin(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetDefaultMin);
}

int CDatabase::RangeGetDefaultMax(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetDefaultMax);
}

int CDatabase::RangeGetDefaultStep(const CDbDatum* a_datum)
{
    return AskRange(a_datum, &CDbRange::GetDefaultStep);
}

EDBSTS CDatabase::RangeSetCurrent(CDbDatum* a_datum, int a_value, int a_min, int a_max, int a_step)
{
    if (!IsRange(a_datum)) {
        return DB_STS_BADARGUMENT;
    }
    const OsGuard guard(g_dbLock);
    const EDBSTS status =
        static_cast<CDbRange&>(a_datum->Twin()).SetCurrent(a_value, a_min, a_max, a_step);
    if (status == DB_STS_SUCCESS) {
        FixCurrentAll(a_datum);
    }
    return status;
}

EDBSTS CDatabase::RangeSetDefault(CDbDatum* a_datum, int a_value, int a_min, int a_max, int a_step)
{
    if (!IsRange(a_datum)) {
        return DB_STS_BADARGUMENT;
    }
    const OsGuard guard(g_dbLock);
    return static_cast<CDbRange&>(a_datum->Twin()).SetDefault(a_value, a_min, a_max, a_step);
}

bool CDatabase::RangeMatchAcrossBins(const CDbDatum* a_datum)
{
    const OsGuard guard(g_dbLock);
    return a_datum == nullptr || a_datum->GetContainerType() != DB_CONTAINERTYPE_RANGE ||
           static_cast<const CDbRange&>(a_datum->Twin()).MatchAcrossBins();
}

// ---- What the profile has

EDBSTS CDatabase::SetProfilesLong(CDbDatum* a_datum, int a_value)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return DB_STS_FAILED;
    }
    const OsGuard guard(g_dbLock);
    a_datum->SetProfilesLong(a_value);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::UpdateProfilesString(CDbDatum* a_datum)
{
    if (a_datum == nullptr || a_datum->GetDataType() != DB_DATATYPE_STRING) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
        return DB_STS_FAILED;
    }
    a_datum->UpdateProfile();
    return DB_STS_SUCCESS;
}

void CDatabase::CompareProfileContainer(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL");
        return;
    }
    const OsGuard guard(g_dbLock);
    if (a_datum->GetContainerType() != DB_CONTAINERTYPE_ENUM || a_datum->GetLookup() == nullptr ||
        !a_datum->GetLookup()->IsInGroup(g_dbProfileGroups)) {
        return;
    }
    auto& list = static_cast<CDbEnum&>(a_datum->Twin());
    if (const std::vector<int>* const saved = list.GetProfileContainer()) {
        if (*saved == list.CurrentList()) {
            NotifyReset(DB_NOTIFY_PROFILES, a_datum);
        } else {
            NotifySet(DB_NOTIFY_PROFILES, a_datum);
        }
    }
}
