// Sorting by patch: the destination of sheets with a printed patch, and of the sheets that follow
// them.

#include <algorithm>

#include "db/sorting/db_sortrules.h"

namespace {
namespace rule {

// Describes sorting by patch sheets as tables, plus two functions that keep the rules consistent.
// The outer object holds the on/off setting and a list of rules, and each rule pairs a patch type
// with a destination. The enumerators index both s_settings and DbSortRule::values, so their order
// must match the table. The update function restricts the settings of one rule, while the
// afterChange function reorders the whole list.
enum { TYPE, DELETEIMAGE, DESTINATION, FOLLOWINGMODE, FOLLOWINGDESTINATION, FOLLOWINGCOUNT };
constexpr std::string_view s_types[] = {
    "patchtransfer", "patchtype1",  "patchtype2",  "patchtype3",  "patchtype4",
    "patchtype6",    "patchtype10", "patchtype11", "patchtype12", "patchtype13",
    "patchtype14",   "patchtype15", "all",
};
// The count has no initial text, so it starts at 0 and is then clamped to the scanner's limits.
constexpr DbSortSetting s_settings[] = {
    {.element = "sortpatchtype", .initial = "all", .keywords = s_types, .isUnique = true},
    {.element = "sortpatchdeleteimage", .initial = "false"},
    {.element = "sortpatchpaperdestination", .initial = "rearexit", .keywords = g_dbSortTrays},
    {.element = "sortpatchfollowingmode", .initial = "none", .keywords = g_dbSortFollowingModes},
    {.element = "sortpatchfollowingpaperdestination",
     .initial = "uppertray",
     .keywords = g_dbSortTrays,
     .key = "sortpatchpaperdestination"},
    {.element = "sortpatchfollowingcount",
     .valueType = DbSortValueType::NUMBER,
     .key = "sortpatchfollowingcount"},
};

void UpdateAccessAndLimits(DbSortRule& a_rule, const DbSortContext& a_context)
{
    // A rule for all types of patch sheets only sorts the patch sheets, and not the sheets that
    // follow them.
    if (a_rule.IsTextEqual(TYPE, "all")) {
        // Must run before the call below, which hides the count and the destination because the
        // mode is now "none". The former mode isn't kept: it stays "none" if the type changes
        // again.
        a_rule.values[FOLLOWINGMODE].text = "none";
        a_rule.SetAccess({FOLLOWINGMODE}, DB_ACCESS_DISABLED);
    }
    // The count goes before the destination here, unlike in the enum.
    DbSortHideUnusedFollowingSheetSettings(a_rule, FOLLOWINGMODE, FOLLOWINGCOUNT,
                                           FOLLOWINGDESTINATION);
    // Comes last so that hidden replaces the disabled state set above.
    if (!a_context.isFeatureOn) {
        a_rule.SetAccess(
            {TYPE, DELETEIMAGE, DESTINATION, FOLLOWINGMODE, FOLLOWINGDESTINATION, FOLLOWINGCOUNT},
            DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortRuleKind s_kind = {.element = "sortpatchrule",
                                   .settings = s_settings,
                                   .update = UpdateAccessAndLimits,
                                   .maxCountKey = "sortpatchrulecount",
                                   .source = OS_SOURCE,
                                   .name = "Rule",
                                   .plural = "Sort Patch Rules"};

} // namespace rule
} // namespace

static constexpr DbSortSetting s_settings[] = {
    {.element = "sortpatchenable", .initial = "false"},
};

// Moves the rule for all types of patch sheets to the end, because the scanner uses the first rule
// that matches.
static void MoveAllPatchesRuleToEnd(DbSortRule& a_rules)
{
    std::vector<DbSortRule>& rules = a_rules.rules;
    const auto all = std::ranges::find_if(
        rules, [](const DbSortRule& a_rule) { return a_rule.IsTextEqual(rule::TYPE, "all"); });
    if (all == rules.end()) {
        return;
    }
    // Computed before the rotation, which changes the element that the iterator refers to.
    const size_t place = all - rules.begin();
    std::rotate(all, all + 1, rules.end());
    // Keeps the same rule selected. With the rule for all types at index 0 of 3 rules, a selection
    // of 0 becomes 2, and 2 becomes 1.
    if (a_rules.selectedIndex == place) {
        a_rules.selectedIndex = rules.size() - 1;
    } else if (a_rules.selectedIndex > place) {
        --a_rules.selectedIndex;
    }
}

// The empty update function is needed because DbSortUpdateAccessAndLimits calls it without a null
// check.
constexpr DbSortRuleKind g_dbSortPatch = {.element = "sortpatchconfig",
                                          .settings = s_settings,
                                          .update = [](DbSortRule&, const DbSortContext&) {},
                                          .childKind = &rule::s_kind,
                                          .afterChange = MoveAllPatchesRuleToEnd,
                                          .source = OS_SOURCE,
                                          .name = "Patch"};
