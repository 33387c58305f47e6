// Sorting by size: the destination of sheets with a certain length.

#include <algorithm>

#include "db/sorting/db_sortrules.h"

namespace {
namespace rule {

enum { DESTINATION, LENGTHMODE, LENGTH1, LENGTH2 };
constexpr std::string_view s_modes[] = {"lessthan", "greaterthan", "between"};
constexpr DbSortSetting s_settings[] = {
    {.element = "sortsizepaperdestination", .initial = "uppertray", .words = g_dbSortTrays},
    {.element = "sortsizelengthmode", .initial = "lessthan", .words = s_modes, .isOnce = true},
    {.element = "sortsizelength1",
     .as = DbSortAs::NUMBER,
     .initial = "7200",
     .misfit = DbSortMisfit::IS_MOVED},
    {.element = "sortsizelength2",
     .as = DbSortAs::NUMBER,
     .initial = "18000",
     .misfit = DbSortMisfit::IS_MOVED},
};

// Returns the limits for the lengths in a rule: the lengths that the tray supports, without those
// of the other rule. If the rule is for longer sheets than the other one, it remains so, and vice
// versa.
DbLimits Limits(const DbSortRule& a_rule, const DbSortAround& a_around)
{
    constexpr int step = 12;
    const DbLimits tray =
        a_around.offer.Limits("sortsize" + a_rule.Text(DESTINATION) + "length", step);
    const DbSortRule* const other = a_around.Other(a_rule);
    if (other == nullptr) {
        return tray;
    }
    const bool hasBegin = !other->Is(LENGTHMODE, "lessthan");
    const bool hasEnd = !other->Is(LENGTHMODE, "greaterthan");
    const int begin = other->Number(LENGTH1);
    const int end = other->Number(other->Is(LENGTHMODE, "between") ? LENGTH2 : LENGTH1);
    const bool isLonger = a_rule.Is(LENGTHMODE, "greaterthan") ||
                          (a_rule.Is(LENGTHMODE, "between") &&
                           (!hasBegin || (hasEnd && a_rule.Number(LENGTH1) >= begin)));
    if (isLonger) {
        return {hasEnd ? std::clamp(end, tray.min, tray.max) : tray.min, tray.max, step};
    }
    return {tray.min, hasBegin ? std::clamp(begin, tray.min, tray.max) : tray.max, step};
}

void Settle(DbSortRule& a_rule, const DbSortAround& a_around)
{
    a_rule.values[LENGTH1].limits = a_rule.values[LENGTH2].limits = Limits(a_rule, a_around);
    if (a_rule.Is(LENGTHMODE, "between")) {
        a_rule.values[LENGTH2].number = std::max(a_rule.Number(LENGTH1), a_rule.Number(LENGTH2));
    } else {
        a_rule.Allow({LENGTH2}, DB_ACCESS_HIDDEN);
    }
    if (!a_around.isOn) {
        a_rule.Allow({DESTINATION, LENGTHMODE, LENGTH1, LENGTH2}, DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortKind s_kind = {.element = "sortsizerule",
                               .settings = s_settings,
                               .settle = Settle,
                               .most = "sortsizerulecount",
                               .source = OS_SOURCE,
                               .name = "Rule",
                               .plural = "Sort Size Rules"};

} // namespace rule
} // namespace

static constexpr DbSortSetting s_settings[] = {
    {.element = "sortsizeenable", .initial = "false"},
};
constexpr DbSortKind g_dbSortSize = {.element = "sortsizeconfig",
                                     .settings = s_settings,
                                     .settle = [](DbSortRule&, const DbSortAround&) {},
                                     .rules = &rule::s_kind,
                                     .source = OS_SOURCE,
                                     .name = "Size"};
