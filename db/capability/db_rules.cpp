// How rows are read.

#include "db/capability/db_rules.h"

#include <algorithm>

bool DbWhen::Holds(const CDbDatum& a_datum) const
{
    return a_datum.GetId() == id && a_datum.IsSupported() &&
           (values >> a_datum.GetCurrentLongNoCallback() & 1) != 0 &&
           (!isUsable || a_datum.GetAccess() == DB_ACCESS_READWRITE);
}

bool DbIs(EDBID a_id, uint64_t a_values) { return DbWhen{a_id, a_values}.Holds(*DbAt(a_id)); }

bool DbHasKeys(CDbDatum& a_datum, const DbRules& a_rules)
{
    const auto exists = [&](const char* a_key) { return Db().ConfigExists(a_key, a_rules.target); };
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
    if (a_rules.list == DbList::ALL || a_enum.GetLookup() == nullptr) {
        return true;
    }
    if (a_rules.list == DbList::CUT) {
        Db().FixDefaultEnumFromDbConfig(a_enum, a_rules.target);
    } else {
        const std::vector<DbLookupEnum>& values = a_enum.GetLookup()->values;
        const int last =
            values.empty() ? 0 : std::ranges::max(values, {}, &DbLookupEnum::value).value;
        // There is a datum with its lookup record, so it can't fail.
        std::ignore = Db().BuildOrderedListFromDbConfig(
            a_enum, 1, last, a_enum.GetLookup()->lexicon, a_rules.target);
    }
    if (a_enum.GetDefaultItemCount() < a_rules.least) {
        a_enum.SetAccess(a_enum.GetDefaultItemCount() == 0 ? DB_ACCESS_UNDEFINED : a_rules.tooFew);
    }
    return a_enum.IsSupported();
}

bool DbHasLimits(const char* a_name, EDBCONFIGTARGET a_target)
{
    const char* const part = a_target == DB_CONFIGTARGET_ADF       ? "_adf"
                             : a_target == DB_CONFIGTARGET_FLATBED ? "_flatbed"
                                                                   : "";
    const std::string key = std::string(a_name) + part + "_rangemax";
    return Db().ConfigExists(key.c_str(), DB_CONFIGTARGET_COMMON);
}

bool DbTakeLimits(CDbRange& a_range, const char* a_name, EDBCONFIGTARGET a_target, bool a_isFromMin)
{
    if (!DbHasLimits(a_name, a_target)) {
        a_range.SetAccess(DB_ACCESS_UNDEFINED);
        return false;
    }
    const int min = static_cast<int>(Db().ConfigRangeGetMin(a_name, a_target));
    const int max = static_cast<int>(Db().ConfigRangeGetMax(a_name, a_target));
    const int value = a_isFromMin ? min : std::min(std::max(a_range.GetDefaultLong(), min), max);
    // The range says what is wrong with a model's limits, and keeps its own.
    std::ignore = a_range.SetDefault(value, min, max, a_range.GetDefaultLimits().step);
    a_range.FixDefaultReset();
    return true;
}

void DbFixAccess(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum* a_changed)
{
    if (a_rules.access != nullptr) {
        a_rules.access(a_datum, a_changed);
        return;
    }
    const auto holds = [&](const DbWhen& a_when) {
        return a_when.Holds(*DbOther(a_datum, a_when.id));
    };
    if (std::ranges::any_of(a_rules.shut, holds)) {
        if (a_rules.idle != 0) {
            a_datum.Put(a_rules.idle);
        }
        a_datum.SetAccess(a_rules.closed);
    } else if (a_rules.open.size() + a_rules.shut.size() != 0) {
        const bool isOpen = std::ranges::all_of(a_rules.open, holds);
        a_datum.SetAccess(isOpen ? DB_ACCESS_READWRITE : a_rules.closed);
    }
}

// A change concerns a camera when it is its own, or the machine's; the machine hears them all.
static bool Concerns(const CDbDatum& a_datum, const CDbDatum& a_changed)
{
    return a_datum.GetBin() == a_changed.GetBin() || a_datum.GetBin() == DB_BIN_MACHINE ||
           a_changed.GetBin() == DB_BIN_MACHINE;
}

void DbReact(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed)
{
    const EDBID id = a_changed.GetId();
    if (a_rules.isResting && CDbDatum::TestDbState(DB_STATE_PROFILE)) {
        return;
    }
    if (id == a_datum.GetId()) {
        if (a_rules.isTwin && a_changed.GetBin() == DbSameSide(a_datum.GetBin())) {
            a_datum.Put(a_changed.GetCurrentLongNoCallback());
        }
        return;
    }
    if (!Concerns(a_datum, a_changed)) {
        return;
    }
    const auto holds = [&](const DbWhen& a_when) { return a_when.Holds(a_changed); };
    if (std::ranges::any_of(a_rules.yields, holds)) {
        a_datum.Put(a_rules.idle);
    }
    const auto isIn = [=](const auto& a_list) {
        return std::ranges::find(a_list, id, &DbWhen::id) != a_list.end();
    };
    if (isIn(a_rules.open) || isIn(a_rules.shut) ||
        std::ranges::find(a_rules.triggers, id) != a_rules.triggers.end()) {
        DbFixAccess(a_datum, a_rules, &a_changed);
    }
}

std::vector<EDBID> DbTriggers(EDBID a_own, const DbRules& a_rules)
{
    std::vector<EDBID> ids = a_rules.triggers;
    for (const auto& list : {a_rules.open, a_rules.shut, a_rules.yields}) {
        for (const DbWhen& when : list) {
            ids.push_back(when.id);
        }
    }
    if (a_rules.isTwin) {
        ids.push_back(a_own);
    }
    return ids;
}
