// CDatabase: functions that process all settings.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/indexing/db_cdbia.h"
#include "db/profile/db_builtinvalues.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"

// Calls a_function for all settings that the model supports, in the order of their IDs. The rules
// rely on this order.
template <class Function>
static void ForEachSupportedSetting(Function a_function)
{
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum != nullptr;
         datum = CDbDatum::DbDatumFindNext(datum)) {
        a_function(*datum);
    }
}

void CDatabase::BuildReactionTable()
{
    constexpr size_t usual = 16;
    const auto list = [this](CDbDatum* a_setting, int a_trigger) {
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
            auto& [all, toAccess] = m_reactionTable[a_trigger][bin];
            if (g_dbSettingTable.Get(0, a_trigger, bin) != nullptr &&
                (all.empty() || all.back() != a_setting) &&
                a_setting->ReactsToSettingOfCamera(static_cast<EDBID>(a_trigger),
                                                   static_cast<EDBBIN>(bin))) {
                all.reserve(all.empty() ? usual : 0);
                all.push_back(a_setting);
                if (a_setting->ReactsToAccessOfOtherSettings()) {
                    toAccess.push_back(a_setting);
                }
            }
        }
    };
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
            CDbDatum* const datum = g_dbSettingTable.Get(0, id, bin);
            if (datum == nullptr) {
                continue;
            }
            for (const EDBID trigger : datum->GetTriggerSettings()) {
                const bool isAny = trigger == DB_ID_UNDEFINED;
                for (int i = isAny ? 1 : trigger; i < (isAny ? DB_ID_LAST : trigger + 1); ++i) {
                    list(datum, i);
                }
            }
        }
    }
    // When LANGUAGE changes, the setting LANGUAGE itself must react first: it selects the new
    // language, in which the other settings then load their labels.
    std::vector<CDbDatum*>& followers = m_reactionTable[DB_ID_LANGUAGE][DB_BIN_MACHINE].all;
    std::stable_partition(followers.begin(), followers.end(), [](const CDbDatum* a_setting) {
        return a_setting->GetId() == DB_ID_LANGUAGE;
    });
}

void CDatabase::FixAccessAll()
{
    const OsGuard guard(g_dbLock);
    ForEachSupportedSetting([](CDbDatum& a_setting) { a_setting.FixAccess(); });
}

// Adapts the values that a setting offers, and its default, to the model. In windows 1 to 10, the
// setting then gets the same value as in the base window. Exception: CAMERAENABLE is turned off in
// windows 1 to 10.
static void FixDefault(CDbDatum& a_setting)
{
    a_setting.FixDefault();
    a_setting.RememberAsProfileValue();
    const int value = a_setting.GetId() == DB_ID_CAMERAENABLE
                          ? int{DB_ID_CAMERAENABLE_ENUM_FALSE}
                          : a_setting.GetCurrentLongNoCallback();
    for (int window = 1;
         g_dbSettingTable.HasValuesPerWindow(a_setting.GetId()) && window < g_dbWindows; ++window) {
        CDbDatum* const own = g_dbSettingTable.Get(window, a_setting.GetId(), a_setting.GetBin());
        own->CopyCurrentLong(value);
        own->SetProfilesLong(value);
    }
}

void CDatabase::FixDefaultAll()
{
    OS_LOG_DEBUG("db>>> fixdefaultall starting...");
    const OsGuard guard(g_dbLock);
    m_isAdaptedToModel = true;
    m_ia.reset();
    if (Config().EnumExists("indexingformat", "none")) {
        m_ia = OS_NEW(CDbIa);
        if (m_ia == nullptr) {
            return;
        }
    }
    DetermineAvailableCameras();
    SetSheetLengthLimits();
    // WINDOW comes first, because the other settings depend on the number of windows.
    CDbDatum* const window = DbGetSetting(DB_ID_WINDOW).GetSettingObject();
    if (window != nullptr) {
        FixDefault(*window);
    }
    ForEachSupportedSetting([=](CDbDatum& a_setting) {
        if (&a_setting != window) {
            FixDefault(a_setting);
        }
    });
    const bool isDumping = g_poslog != nullptr && g_poslog->GetIsDump();
    if (isDumping) {
        Dump("TavDbFactoryDefaults.txt");
    }
    // Apply the current profile. This also determines the access of all settings.
    if (m_profiles->SetCurrent(nullptr) != DB_STS_SUCCESS) {
        OS_LOG_SEVERE("db>>> fixdefaultall had an error...");
        FixAccessAll();
    }
    NotifyResetProfiles();
    if (isDumping) {
        Dump("TavDbInitial.txt");
    }
    OS_LOG_DEBUG("db>>> fixdefaultall completed...");
}

void CDatabase::ResetForNewSession()
{
    const OsGuard guard(g_dbLock);
    m_override = {};
    m_encryptionProfile.clear(); // it can contain passwords of the last user
    m_profiles->SelectInitialProfile();
    if (std::exchange(m_isAdaptedToModel, false)) {
        // Keep the counters of printed and stamped texts, so that no number is used twice.
        CDbDatum& printed = *g_dbSettingTable.Get(0, DB_ID_PRINTERINDEX, DB_BIN_MACHINE);
        CDbDatum& stamped = *g_dbSettingTable.Get(0, DB_ID_STAMPCOUNT, DB_BIN_MACHINE);
        const int nextPrinted = printed.GetCurrentLongNoCallback();
        const int nextStamped = stamped.GetCurrentLongNoCallback();
        std::ignore = DbLoadBuiltInValues(); // errors have been logged
        printed.StoreValue(nextPrinted);
        stamped.StoreValue(nextStamped);
        if (const DbSetting language = DbGetSetting(DB_ID_LANGUAGE)) {
            // Switches the locale and the labels to this language.
            language->ReactToChange(*language);
        }
        g_dbSettingTable.notify.ResetAll(DB_NOTIFY_ALL);
    }
}

void CDatabase::DetermineAvailableCameras()
{
    const bool hasRear = Config().Exists("duplex");
    for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
        const char* const format = DbIsColorBin(bin) ? "rgb_24" : "bw";
        g_dbSettingTable.availableCameras[bin] =
            Config().EnumExists("imageformat", format) && (hasRear || !DbIsRearBin(bin));
    }
}

// Sets the limits for the length of sheets. The maximum is that of the model. The minimum is that
// of the feeder, or that of the flatbed if there is no feeder.
void CDatabase::SetSheetLengthLimits()
{
    auto* const height =
        static_cast<CDbRange*>(DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetSettingObject());
    if (height == nullptr) {
        return;
    }
    const bool isOnlyFlatbed = !Config().Exists("model", DB_CONFIGTARGET_ADF) &&
                               Config().Exists("model", DB_CONFIGTARGET_FLATBED);
    const int min = static_cast<int>(Config().RangeGetMin(
        "sheetheight", isOnlyFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF));
    const int max = static_cast<int>(Config().RangeGetMax("sheetheight"));
    const int value = std::max(std::min(height->GetDefaultLong(), max), min);
    // If the limits are invalid, this is logged, and the built-in limits remain.
    height->SetDefault(value, min, max, height->GetDefaultLimits().step);
    height->FixDefaultReset();
}

void CDatabase::RememberAll(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    m_profiles->Remember(a_purpose);
    for (const OsPtr<CDbDatum>& datum : m_settings) {
        datum->Remember(a_purpose);
    }
}

// Returns true if the scanner stores the value of this setting permanently, like its serial number.
static bool IsStoredInScanner(const DbLookup2& a_setting)
{
    switch (a_setting.id) {
    case DB_ID_MAGNIFICATIONFRONTX:
    case DB_ID_MAGNIFICATIONFRONTY:
    case DB_ID_MAGNIFICATIONREARX:
    case DB_ID_MAGNIFICATIONREARY:
    case DB_ID_SERIALNUMBER:
        return true;
    default:
        return a_setting.IsInAnyGroup(DB_GROUP_METERS);
    }
}

// If the user cancels the settings window, doesn't restore what the scanner stores permanently. The
// database may never have read these values from the scanner. It would then send its defaults, and
// the scanner would lose its calibration.
void CDatabase::RestoreAll(DbSnapshotKind a_purpose)
{
    const OsGuard guard(g_dbLock);
    m_profiles->Restore(a_purpose);
    // Restore the language first, because the lists of some settings depend on it.
    OsCatchExceptions(
        [&] {
            const DbSetting language = DbGetSetting(DB_ID_LANGUAGE);
            const int before = language.GetNumber(DbValueKind::STORED);
            language->Restore(a_purpose);
            if (language.GetNumber(DbValueKind::STORED) != before) {
                g_dbSettingTable.FixCurrentAll(language.GetSettingObject());
            }
        },
        0);
    for (const OsPtr<CDbDatum>& datum : m_settings) {
        const DbLookup2* const lookup = datum->GetLookupRecord();
        if (datum->IsSupported() && lookup != nullptr &&
            !(a_purpose == DbSnapshotKind::WINDOW && IsStoredInScanner(*lookup))) {
            OsCatchExceptions([&] { datum->Restore(a_purpose); },
                              0); // restore the other settings even if this one fails
        }
    }
    FixAccessAll();
}
