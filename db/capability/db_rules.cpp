// Applies the rules of most settings, which are written as rows (DbRules).

#include "db/capability/db_rules.h"

#include <algorithm>

#include "os/base/os_coslog.h"

// ---- Conditions

// Returns true if the access and the value of a_datum meet the condition. Each change of a setting
// causes hundreds of these calls, so the function must be fast.
static inline bool Fits(const DbWhen& a_when, const CDbDatum& a_datum)
{
    const EDBACCESS access = a_datum.GetAccess();
    if (a_when.isUsable ? access != DB_ACCESS_READWRITE : access == DB_ACCESS_UNDEFINED) {
        return false;
    }
    const int value = a_datum.GetCurrentLongNoCallback();
    for (int i = 0; i < a_when.count; ++i) {
        if (a_when.values[i] == value) {
            return !a_when.isOther;
        }
    }
    return a_when.isOther;
}

bool DbWhen::IsMetBy(const CDbDatum& a_datum) const
{
    return a_datum.GetId() == id && Fits(*this, a_datum);
}

// Returns true if a condition in the rules of the camera a_own also checks the camera a_other.
// DB_BIN_MACHINE matches every camera.
static inline bool IsOf(DbWhose a_whose, int a_own, int a_other)
{
    return a_whose == DbWhose::ANY || a_own == a_other || a_own == DB_BIN_MACHINE ||
           a_other == DB_BIN_MACHINE ||
           (a_whose == DbWhose::SIDE && DbIsRearBin(a_own) == DbIsRearBin(a_other));
}

static bool HoldsForCamera(const DbWhen& a_when, int a_asking)
{
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        const CDbDatum* const camera =
            IsOf(a_when.whose, a_asking, bin) ? g_dbTable.Get(0, a_when.id, bin) : nullptr;
        if (camera != nullptr && Fits(a_when, *camera)) {
            return true;
        }
    }
    return false;
}

bool DbWhen::Holds(const CDbDatum& a_asking) const
{
    if (id == DB_ID_UNDEFINED) {
        return asks == nullptr || asks(a_asking);
    }
    const int bin = a_asking.GetBin();
    if (const CDbDatum* const machine = g_dbTable.Get(0, id, DB_BIN_MACHINE)) {
        return Fits(*this, *machine);
    }
    if (whose != DbWhose::OWN || bin == DB_BIN_MACHINE) {
        return HoldsForCamera(*this, bin);
    }
    const CDbDatum* const own = g_dbTable.Get(0, id, bin);
    return own != nullptr && Fits(*this, *own);
}

bool DbIsCropped(const CDbDatum& a_camera)
{
    constexpr int longPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
    const CDbDatum* const changed = CDbDatum::GetModified();
    return changed != nullptr && changed->GetId() == DB_ID_CROPPINGMODE &&
           (changed->GetBin() == a_camera.GetBin() ||
            changed->GetCurrentLongNoCallback() == longPaper ||
            changed->GetPreviousLong() == longPaper);
}

// ---- Adaptation to the model

bool DbTakeKeys(CDbDatum& a_datum, const DbRules& a_rules)
{
    const auto exists = [](const char* a_key) {
        return Db().Config().Exists(a_key) || Db().Config().EnumGetFirst(a_key) != nullptr;
    };
    const bool hasKeys =
        std::ranges::all_of(a_rules.needs, exists) &&
        (a_rules.needsOne.size() == 0 || std::ranges::any_of(a_rules.needsOne, exists));
    if (!hasKeys) {
        a_datum.SetAccess(DB_ACCESS_UNDEFINED);
    }
    return hasKeys;
}

bool DbTakeList(CDbEnum& a_enum, const DbRules& a_rules)
{
    const DbLookup2* const lookup = a_enum.GetLookup();
    if (a_rules.list == DbList::ALL || lookup == nullptr) {
        return true;
    }
    const char* const key = a_rules.key == nullptr ? lookup->lexicon : a_rules.key;
    if (a_rules.isOptional && Db().Config().EnumGetFirst(key) == nullptr) {
        return true;
    }
    if (a_rules.list == DbList::CUT) {
        Db().FixDefaultEnumFromDbConfig(a_enum, DB_CONFIGTARGET_COMMON);
    } else if (a_rules.list == DbList::LISTED) {
        a_enum.DeleteAllDefaultItems();
        for (const int value : Db().ConfigEnumValues(a_enum, key)) {
            a_enum.AddDefaultItem(value);
        }
        if (!a_enum.HasDefaultItem(a_enum.GetDefaultLong())) {
            a_enum.SetDefaultLong(a_enum.GetDefaultItem(0));
        }
        a_enum.FixDefaultReset();
    } else {
        const int last = lookup->values.empty()
                             ? 0
                             : std::ranges::max(lookup->values, {}, &DbLookupEnum::value).value;
        Db().BuildOrderedListFromDbConfig(a_enum, 1, last, key, DB_CONFIGTARGET_COMMON);
        if (a_enum.GetDefaultItemCount() != 0 && !a_enum.HasDefaultItem(a_enum.GetDefaultLong())) {
            a_enum.SetDefaultLong(a_enum.GetDefaultItem(0));
        }
    }
    if (a_enum.GetDefaultItemCount() < a_rules.least) {
        a_enum.SetAccess(a_enum.GetDefaultItemCount() == 0 ? DB_ACCESS_UNDEFINED : a_rules.tooFew);
    }
    return a_enum.IsSupported();
}

bool DbTakeLimits(CDbRange& a_range, const DbRules& a_rules)
{
    const std::string name = a_rules.limits == nullptr ? "" : a_rules.limits;
    if (!name.empty() && Db().Config().Exists(name + "_rangemax")) {
        const int min = static_cast<int>(Db().Config().RangeGetMin(name));
        const int max = static_cast<int>(Db().Config().RangeGetMax(name));
        const int value =
            a_rules.isFromMin ? min : std::min(std::max(a_range.GetDefaultLong(), min), max);
        // Invalid limits of the model are logged, and the previous ones remain.
        a_range.SetDefault(value, min, max, a_range.GetDefaultLimits().step);
        a_range.FixDefaultReset();
    } else if (!name.empty() && !a_rules.isOptional) {
        a_range.SetAccess(DB_ACCESS_UNDEFINED);
        return false;
    }
    if (a_rules.isOnSheet) {
        Db().FixRangeFromPhysicalHeightAdjust(&a_range, false);
    }
    return true;
}

// ---- Reactions to other settings

// Sets a value if the setting allows it. Otherwise, a number is moved to the nearest limit, and a
// value that isn't in the list is replaced by the default value.
static void Take(CDbDatum& a_datum, int a_value)
{
    if (a_value == g_dbDefault) {
        a_value = a_datum.GetDefaultLong();
    }
    if (a_datum.GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        const DbLimits& limits = static_cast<const CDbRange&>(a_datum).GetLimits();
        a_value = std::max(std::min(a_value, limits.max), limits.min);
    } else {
        a_value = static_cast<const CDbEnum&>(a_datum).GetOffered(a_value);
    }
    a_datum.Put(a_value);
}

void DbFixAccess(CDbDatum& a_datum, const DbRules& a_rules)
{
    if (a_rules.access != nullptr) {
        a_rules.access(a_datum);
        return;
    }
    if (a_rules.steps.size() == 0) {
        return;
    }
    EDBACCESS access = DB_ACCESS_READWRITE;
    for (const DbStep& step : a_rules.steps) {
        if (step.when.Holds(a_datum) != step.isUnless) {
            if (step.takes != g_dbKeeps) {
                Take(a_datum, step.takes);
            }
            access = step.access;
            break;
        }
    }
    a_datum.SetAccess(access);
}

static void Follow(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed)
{
    for (const DbFollow& follow : a_rules.follows) {
        if (follow.change.id == a_changed.GetId() && follow.change.IsMetBy(a_changed) &&
            IsOf(follow.change.whose, a_datum.GetBin(), a_changed.GetBin()) &&
            follow.during.Holds(a_datum)) {
            if (follow.why != nullptr) {
                OS_LOG_DEBUG("%s", follow.why);
            }
            const bool isItsValue = follow.takes == g_dbItsValue;
            if (!isItsValue || &a_changed.Twin() != &a_datum) {
                Take(a_datum, isItsValue ? a_changed.GetCurrentLongNoCallback() : follow.takes);
            }
            return;
        }
    }
}

static void KeepOrder(CDbRange& a_range, const DbRules& a_rules, const CDbDatum& a_changed)
{
    const int own = a_range.GetCurrentLongNoCallback();
    const int other = a_changed.GetCurrentLongNoCallback();
    const bool isPassed = (a_changed.GetId() == a_rules.notAbove && own > other) ||
                          (a_changed.GetId() == a_rules.notBelow && own < other);
    if (isPassed && other >= a_range.GetMin() && other <= a_range.GetMax()) {
        a_range.Put(other);
    }
}

void DbReact(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed)
{
    const EDBID id = a_changed.GetId();
    const bool isOwn = &a_changed.Twin() == &a_datum;
    if (a_rules.isResting && CDbDatum::TestDbState(DB_STATE_PROFILE)) {
        return;
    }
    if (a_rules.isOnSheet && (isOwn || id == DB_ID_PHYSICALHEIGHTADJUST)) {
        Db().FixRangeFromPhysicalHeightAdjust(&a_datum, isOwn);
    }
    Follow(a_datum, a_rules, a_changed);
    if (isOwn) {
        return;
    }
    if (a_rules.notAbove != DB_ID_UNDEFINED || a_rules.notBelow != DB_ID_UNDEFINED) {
        KeepOrder(static_cast<CDbRange&>(a_datum), a_rules, a_changed);
    }
    a_datum.FixAccess();
}

std::vector<EDBID> DbTriggers(EDBID a_own, const DbRules& a_rules)
{
    std::vector<EDBID> ids;
    const auto add = [&](EDBID a_id) {
        if (a_id != DB_ID_UNDEFINED) { // DB_ID_UNDEFINED would stand for all settings
            ids.push_back(a_id);
        }
    };
    ids.reserve(a_rules.triggers.size() + a_rules.steps.size() + a_rules.follows.size());
    std::ranges::for_each(a_rules.triggers, add);
    for (const DbStep& step : a_rules.steps) {
        add(step.when.id);
    }
    for (const DbFollow& follow : a_rules.follows) {
        add(follow.change.id);
    }
    add(a_rules.notAbove);
    add(a_rules.notBelow);
    if (a_rules.isOnSheet) {
        add(a_own);
        add(DB_ID_PHYSICALHEIGHTADJUST);
    }
    return ids;
}

bool DbLooksAtAccess(const DbRules& a_rules)
{
    return a_rules.access != nullptr ||
           std::ranges::any_of(a_rules.steps, [](const DbStep& a_step) {
               return a_step.when.isUsable || a_step.when.asks != nullptr;
           });
}

// Most rules only check settings of the same camera, so most settings needn't react to changes of
// other cameras.
bool DbHearsOfCamera(EDBBIN a_own, const DbRules& a_rules, EDBID a_id, EDBBIN a_other)
{
    const auto looks = [&](const DbWhen& a_when) {
        return a_when.asks != nullptr || (a_when.id == a_id && IsOf(a_when.whose, a_own, a_other));
    };
    return IsOf(DbWhose::OWN, a_own, a_other) || a_rules.access != nullptr ||
           a_rules.notAbove == a_id || a_rules.notBelow == a_id ||
           std::ranges::count(a_rules.triggers, a_id) != 0 ||
           std::ranges::any_of(a_rules.steps, looks, &DbStep::when) ||
           std::ranges::any_of(a_rules.follows, looks, &DbFollow::change);
}
