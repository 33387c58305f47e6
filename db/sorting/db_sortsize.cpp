// Sorting by size: the destination of sheets with a certain length.

#include <algorithm>

#include "db/sorting/db_sortrules.h"

namespace {
namespace rule {

// Describes sorting by sheet length and computes which lengths a rule may use. The limits depend
// on the tray chosen as destination and on the lengths in the first other rule of the list, so
// they're computed anew on every update. The enumerators index s_settings and DbSortRule::values
// and must match the order of the table. UpdateAccessAndLimits has to run before
// DbSortClampNumbers, which moves the lengths into the new limits.
enum { DESTINATION, LENGTHMODE, LENGTH1, LENGTH2 };
constexpr std::string_view s_modes[] = {"lessthan", "greaterthan", "between"};
constexpr DbSortSetting s_settings[] = {
    {.element = "sortsizepaperdestination", .initial = "uppertray", .keywords = g_dbSortTrays},
    {.element = "sortsizelengthmode", .initial = "lessthan", .keywords = s_modes, .isUnique = true},
    {.element = "sortsizelength1",
     .valueType = DbSortValueType::NUMBER,
     .initial = "7200",
     .invalidValue = DbSortInvalidValue::IS_CLAMPED},
    {.element = "sortsizelength2",
     .valueType = DbSortValueType::NUMBER,
     .initial = "18000",
     .invalidValue = DbSortInvalidValue::IS_CLAMPED},
};

// Returns the limits for the sheet lengths in a_rule. These are the limits of the tray, but reduced
// so that no length matches both a_rule and another rule.
DbLimits GetLengthLimits(const DbSortRule& a_rule, const DbSortContext& a_context)
{
    constexpr int step = 12;
    // For the upper tray, the name is "sortsizeuppertraylength".
    const DbLimits tray = a_context.supportedValues.GetSupportedLimits(
        "sortsize" + a_rule.GetText(DESTINATION) + "length", step);
    const DbSortRule* const other = a_context.FindFirstOtherRule(a_rule);
    if (other == nullptr) {
        return tray;
    }
    // The other rule is treated as a range: "lessthan" has only an end and "greaterthan" only a
    // begin, both in LENGTH1.
    const bool hasBegin = !other->IsTextEqual(LENGTHMODE, "lessthan");
    const bool hasEnd = !other->IsTextEqual(LENGTHMODE, "greaterthan");
    const int begin = other->GetNumber(LENGTH1);
    const int end = other->GetNumber(other->IsTextEqual(LENGTHMODE, "between") ? LENGTH2 : LENGTH1);
    // A "between" rule lies above "lessthan" and below "greaterthan". Against another "between",
    // its first length decides.
    const bool isLonger = a_rule.IsTextEqual(LENGTHMODE, "greaterthan") ||
                          (a_rule.IsTextEqual(LENGTHMODE, "between") &&
                           (!hasBegin || (hasEnd && a_rule.GetNumber(LENGTH1) >= begin)));
    if (isLonger) {
        // The other rule may use another tray, so its length is clamped to this tray. If this tray
        // takes 3000 to 20000 and the other rule is "lessthan" 7200, "greaterthan" gets 7200 to
        // 20000.
        return {hasEnd ? std::clamp(end, tray.min, tray.max) : tray.min, tray.max, step};
    }
    return {tray.min, hasBegin ? std::clamp(begin, tray.min, tray.max) : tray.max, step};
}

void UpdateAccessAndLimits(DbSortRule& a_rule, const DbSortContext& a_context)
{
    a_rule.values[LENGTH1].limits = a_rule.values[LENGTH2].limits =
        GetLengthLimits(a_rule, a_context);
    if (a_rule.IsTextEqual(LENGTHMODE, "between")) {
        // Keeps the range from being reversed: 9000 and 7200 become 9000 and 9000. Both lengths
        // share the same limits, so clamping them later preserves the order.
        a_rule.values[LENGTH2].number =
            std::max(a_rule.GetNumber(LENGTH1), a_rule.GetNumber(LENGTH2));
    } else {
        a_rule.SetAccess({LENGTH2}, DB_ACCESS_HIDDEN);
    }
    if (!a_context.isFeatureOn) {
        a_rule.SetAccess({DESTINATION, LENGTHMODE, LENGTH1, LENGTH2}, DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortRuleKind s_kind = {.element = "sortsizerule",
                                   .settings = s_settings,
                                   .update = UpdateAccessAndLimits,
                                   .maxCountKey = "sortsizerulecount",
                                   .source = OS_SOURCE,
                                   .name = "Rule",
                                   .plural = "Sort Size Rules"};

} // namespace rule
} // namespace

static constexpr DbSortSetting s_settings[] = {
    {.element = "sortsizeenable", .initial = "false"},
};
constexpr DbSortRuleKind g_dbSortSize = {.element = "sortsizeconfig",
                                         .settings = s_settings,
                                         .update = [](DbSortRule&, const DbSortContext&) {},
                                         .childKind = &rule::s_kind,
                                         .source = OS_SOURCE,
                                         .name = "Size"};
