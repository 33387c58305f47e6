// Applies the rules of most settings, which are written as rows (DbRules).

#include "db/capability/db_rules.h"

#include <algorithm>

#include "os/base/os_coslog.h"

// ---- Conditions

// Returns true if the access and the value of a_setting meet the condition. A single change can
// cause hundreds of these calls, so the function must be fast.
static inline bool IsMetByValue(const DbCondition& a_condition, const CDbDatum& a_setting)
{
    const EDBACCESS access = a_setting.GetAccess();
    if (a_condition.requiresChangeable ? access != DB_ACCESS_READWRITE
                                       : access == DB_ACCESS_UNDEFINED) {
        return false;
    }
    const int value = a_setting.GetCurrentLongNoCallback();
    for (int i = 0; i < a_condition.count; ++i) {
        if (a_condition.values[i] == value) {
            return !a_condition.isNegated;
        }
    }
    return a_condition.isNegated;
}

bool DbCondition::MatchesIdAndValueOf(const CDbDatum& a_setting) const
{
    return a_setting.GetId() == id && IsMetByValue(*this, a_setting);
}

// Returns true if a rule for the camera a_ownBin checks the camera a_otherBin. With the scope
// SIDE, a rule for a camera of the front checks both cameras of the front.
static inline bool IncludesCamera(DbCameraScope a_scope, int a_ownBin, int a_otherBin)
{
    return a_scope == DbCameraScope::ANY || a_ownBin == a_otherBin || a_ownBin == DB_BIN_MACHINE ||
           a_otherBin == DB_BIN_MACHINE ||
           (a_scope == DbCameraScope::SIDE && DbIsRearBin(a_ownBin) == DbIsRearBin(a_otherBin));
}

static bool IsMetByAnyCamera(const DbCondition& a_condition, int a_ownBin)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        const CDbDatum* const camera = IncludesCamera(a_condition.cameraScope, a_ownBin, bin)
                                           ? g_dbSettingTable.Get(0, a_condition.id, bin)
                                           : nullptr;
        if (camera != nullptr && IsMetByValue(a_condition, *camera)) {
            return true;
        }
    }
    return false;
}

bool DbCondition::IsTrueFor(const CDbDatum& a_ruleOwner) const
{
    if (id == DB_ID_UNDEFINED) {
        return customCheck == nullptr || customCheck(a_ruleOwner);
    }
    const int bin = a_ruleOwner.GetBin();
    if (const CDbDatum* const machine = g_dbSettingTable.Get(0, id, DB_BIN_MACHINE)) {
        return IsMetByValue(*this, *machine);
    }
    if (cameraScope != DbCameraScope::OWN || bin == DB_BIN_MACHINE) {
        return IsMetByAnyCamera(*this, bin);
    }
    const CDbDatum* const own = g_dbSettingTable.Get(0, id, bin);
    return own != nullptr && IsMetByValue(*this, *own);
}

bool DbHasCroppingModeJustChanged(const CDbDatum& a_cameraSetting)
{
    constexpr int longPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    const CDbDatum* const changed = CDbDatum::GetModified();
    return changed != nullptr && changed->GetId() == DB_ID_CROPPINGMODE &&
           (changed->GetBin() == a_cameraSetting.GetBin() ||
            changed->GetCurrentLongNoCallback() == longPaper ||
            changed->GetPreviousLong() == longPaper);
}

// ---- Adaptation to the model

bool DbAdaptAccessAndCheckSupport(CDbDatum& a_setting, const DbRules& a_rules)
{
    const auto exists = [](const char* a_key) {
        return DbGetDatabase().Config().Exists(a_key) ||
               DbGetDatabase().Config().EnumGetFirst(a_key) != nullptr;
    };
    const bool hasKeys = std::ranges::all_of(a_rules.requiredKeys, exists) &&
                         (a_rules.alternativeKeys.size() == 0 ||
                          std::ranges::any_of(a_rules.alternativeKeys, exists));
    if (!hasKeys) {
        a_setting.SetAccess(DB_ACCESS_UNDEFINED);
    }
    return hasKeys;
}

bool DbAdaptListAndCheckSupport(CDbEnum& a_enum, const DbRules& a_rules)
{
    const DbLookup2* const lookup = a_enum.GetLookupRecord();
    if (a_rules.list == DbListSource::ALL || lookup == nullptr) {
        return true;
    }
    const char* const key = a_rules.key == nullptr ? lookup->lexicon : a_rules.key;
    if (a_rules.isOptional && DbGetDatabase().Config().EnumGetFirst(key) == nullptr) {
        return true;
    }
    if (a_rules.list == DbListSource::FILTERED) {
        DbGetDatabase().FixDefaultEnumFromDbConfig(a_enum, DB_CONFIGTARGET_COMMON);
    } else if (a_rules.list == DbListSource::ALPHABETICAL) {
        a_enum.DeleteAllDefaultItems();
        for (const int value : DbGetDatabase().GetModelValues(a_enum, key)) {
            a_enum.AddDefaultItem(value);
        }
        if (!a_enum.HasDefaultItem(a_enum.GetDefaultLong())) {
            a_enum.SetDefaultLong(a_enum.GetDefaultItem(0));
        }
        a_enum.FixDefaultReset();
    } else {
        const int last = lookup->values.empty()
                             ? 0
                             : std::ranges::max(lookup->values, {}, &DbValueNames::value).value;
        DbGetDatabase().BuildOrderedListFromDbConfig(a_enum, 1, last, key, DB_CONFIGTARGET_COMMON);
        if (a_enum.GetDefaultItemCount() != 0 && !a_enum.HasDefaultItem(a_enum.GetDefaultLong())) {
            a_enum.SetDefaultLong(a_enum.GetDefaultItem(0));
        }
    }
    if (a_enum.GetDefaultItemCount() < a_rules.minCount) {
        a_enum.SetAccess(a_enum.GetDefaultItemCount() == 0 ? DB_ACCESS_UNDEFINED
                                                           : a_rules.accessBelowMinCount);
    }
    return a_enum.IsSupported();
}

bool DbAdaptLimitsAndCheckSupport(CDbRange& a_range, const DbRules& a_rules)
{
    const std::string name = a_rules.limitsName == nullptr ? "" : a_rules.limitsName;
    if (!name.empty() && DbGetDatabase().Config().Exists(name + "_rangemax")) {
        const int min = static_cast<int>(DbGetDatabase().Config().RangeGetMin(name));
        const int max = static_cast<int>(DbGetDatabase().Config().RangeGetMax(name));
        const int value =
            a_rules.isDefaultMin ? min : std::min(std::max(a_range.GetDefaultLong(), min), max);
        // Invalid limits of the model are logged, and the previous ones remain.
        a_range.SetDefault(value, min, max, a_range.GetDefaultLimits().step);
        a_range.FixDefaultReset();
    } else if (!name.empty() && !a_rules.isOptional) {
        a_range.SetAccess(DB_ACCESS_UNDEFINED);
        return false;
    }
    if (a_rules.isLimitedBySheet) {
        DbGetDatabase().FixRangeFromPhysicalHeightAdjust(&a_range, false);
    }
    return true;
}

// ---- Reactions to other settings

// Stores a_value if the setting allows it. Otherwise, stores the nearest limit if the setting is a
// number, or the result of GetValueOrFallback if it has a list of values.
static void StoreNearestAllowedValue(CDbDatum& a_setting, int a_value)
{
    if (a_value == g_dbDefaultValue) {
        a_value = a_setting.GetDefaultLong();
    }
    if (a_setting.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        const DbLimits& limits = static_cast<const CDbRange&>(a_setting).GetLimits();
        a_value = std::max(std::min(a_value, limits.max), limits.min);
    } else {
        a_value = static_cast<const CDbEnum&>(a_setting).GetValueOrFallback(a_value);
    }
    a_setting.StoreValue(a_value);
}

void DbApplyAccessRules(CDbDatum& a_setting, const DbRules& a_rules)
{
    if (a_rules.access != nullptr) {
        a_rules.access(a_setting);
        return;
    }
    if (a_rules.accessRules.size() == 0) {
        return;
    }
    EDBACCESS access = DB_ACCESS_READWRITE;
    for (const DbAccessRule& step : a_rules.accessRules) {
        if (step.when.IsTrueFor(a_setting) != step.isNegated) {
            if (step.newValue != g_dbUnchangedValue) {
                StoreNearestAllowedValue(a_setting, step.newValue);
            }
            access = step.access;
            break;
        }
    }
    a_setting.SetAccess(access);
}

static void ApplyValueRules(CDbDatum& a_setting, const DbRules& a_rules, const CDbDatum& a_changed)
{
    for (const DbValueRule& follow : a_rules.valueRules) {
        if (follow.change.id == a_changed.GetId() && follow.change.MatchesIdAndValueOf(a_changed) &&
            IncludesCamera(follow.change.cameraScope, a_setting.GetBin(), a_changed.GetBin()) &&
            follow.condition.IsTrueFor(a_setting)) {
            if (follow.reason != nullptr) {
                OS_LOG_DEBUG("%s", follow.reason);
            }
            const bool isItsValue = follow.newValue == g_dbChangedValue;
            if (!isItsValue || &a_changed.GetBaseWindowObject() != &a_setting) {
                StoreNearestAllowedValue(
                    a_setting, isItsValue ? a_changed.GetCurrentLongNoCallback() : follow.newValue);
            }
            return;
        }
    }
}

static void KeepWithinBoundSettings(CDbRange& a_range, const DbRules& a_rules,
                                    const CDbDatum& a_changed)
{
    const int own = a_range.GetCurrentLongNoCallback();
    const int other = a_changed.GetCurrentLongNoCallback();
    const bool isPassed = (a_changed.GetId() == a_rules.upperBoundSetting && own > other) ||
                          (a_changed.GetId() == a_rules.lowerBoundSetting && own < other);
    if (isPassed && other >= a_range.GetMin() && other <= a_range.GetMax()) {
        a_range.StoreValue(other);
    }
}

void DbReactToChange(CDbDatum& a_setting, const DbRules& a_rules, const CDbDatum& a_changed)
{
    const EDBID id = a_changed.GetId();
    const bool isOwn = &a_changed.GetBaseWindowObject() == &a_setting;
    if (a_rules.isInactiveInProfiles && CDbDatum::TestDbState(DB_STATE_PROFILE)) {
        return;
    }
    if (a_rules.isLimitedBySheet && (isOwn || id == DB_ID_PHYSICALHEIGHTADJUST)) {
        DbGetDatabase().FixRangeFromPhysicalHeightAdjust(&a_setting, isOwn);
    }
    ApplyValueRules(a_setting, a_rules, a_changed);
    if (isOwn) {
        return;
    }
    if (a_rules.upperBoundSetting != DB_ID_UNDEFINED ||
        a_rules.lowerBoundSetting != DB_ID_UNDEFINED) {
        KeepWithinBoundSettings(static_cast<CDbRange&>(a_setting), a_rules, a_changed);
    }
    a_setting.FixAccess();
}

std::vector<EDBID> DbGetTriggerSettings(EDBID a_ownId, const DbRules& a_rules)
{
    std::vector<EDBID> ids;
    const auto add = [&](EDBID a_id) {
        if (a_id != DB_ID_UNDEFINED) { // DB_ID_UNDEFINED would stand for all settings
            ids.push_back(a_id);
        }
    };
    ids.reserve(a_rules.triggers.size() + a_rules.accessRules.size() + a_rules.valueRules.size());
    std::ranges::for_each(a_rules.triggers, add);
    for (const DbAccessRule& step : a_rules.accessRules) {
        add(step.when.id);
    }
    for (const DbValueRule& follow : a_rules.valueRules) {
        add(follow.change.id);
    }
    add(a_rules.upperBoundSetting);
    add(a_rules.lowerBoundSetting);
    if (a_rules.isLimitedBySheet) {
        add(a_ownId);
        add(DB_ID_PHYSICALHEIGHTADJUST);
    }
    return ids;
}

bool DbReactsToAccessChanges(const DbRules& a_rules)
{
    return a_rules.access != nullptr ||
           std::ranges::any_of(a_rules.accessRules, [](const DbAccessRule& a_step) {
               return a_step.when.requiresChangeable || a_step.when.customCheck != nullptr;
           });
}

// Most rules only check settings of the same camera, so most settings needn't react to changes of
// other cameras.
bool DbReactsToSettingOfCamera(EDBBIN a_ownBin, const DbRules& a_rules, EDBID a_changedId,
                               EDBBIN a_changedBin)
{
    const auto looks = [&](const DbCondition& a_condition) {
        return a_condition.customCheck != nullptr ||
               (a_condition.id == a_changedId &&
                IncludesCamera(a_condition.cameraScope, a_ownBin, a_changedBin));
    };
    return IncludesCamera(DbCameraScope::OWN, a_ownBin, a_changedBin) ||
           a_rules.access != nullptr || a_rules.upperBoundSetting == a_changedId ||
           a_rules.lowerBoundSetting == a_changedId ||
           std::ranges::count(a_rules.triggers, a_changedId) != 0 ||
           std::ranges::any_of(a_rules.accessRules, looks, &DbAccessRule::when) ||
           std::ranges::any_of(a_rules.valueRules, looks, &DbValueRule::change);
}
