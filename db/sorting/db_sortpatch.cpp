// Sorting by patch: the destination of sheets with a printed patch, and of the sheets that follow
// them.

#include <algorithm>

#include "db/sorting/db_sortrules.h"

namespace {
namespace rule {

enum { TYPE, DELETEIMAGE, DESTINATION, FOLLOWINGMODE, FOLLOWINGDESTINATION, FOLLOWINGCOUNT };
constexpr std::string_view s_types[] = {
    "patchtransfer", "patchtype1",  "patchtype2",  "patchtype3",  "patchtype4",
    "patchtype6",    "patchtype10", "patchtype11", "patchtype12", "patchtype13",
    "patchtype14",   "patchtype15", "all",
};
constexpr DbSortSetting s_settings[] = {
    {.element = "sortpatchtype", .initial = "all", .words = s_types, .isOnce = true},
    {.element = "sortpatchdeleteimage", .initial = "false"},
    {.element = "sortpatchpaperdestination", .initial = "rearexit", .words = g_dbSortTrays},
    {.element = "sortpatchfollowingmode", .initial = "none", .words = g_dbSortFollowing},
    {.element = "sortpatchfollowingpaperdestination",
     .initial = "uppertray",
     .words = g_dbSortTrays,
     .key = "sortpatchpaperdestination"},
    {.element = "sortpatchfollowingcount",
     .as = DbSortAs::NUMBER,
     .key = "sortpatchfollowingcount"},
};

void Settle(DbSortRule& a_rule, const DbSortAround& a_around)
{
    // For the type "all", any patch would end the sequence of following sheets.
    if (a_rule.Is(TYPE, "all")) {
        a_rule.values[FOLLOWINGMODE].text = "none";
        a_rule.Allow({FOLLOWINGMODE}, DB_ACCESS_DISABLED);
    }
    DbSortSettleFollowing(a_rule, FOLLOWINGMODE, FOLLOWINGCOUNT, FOLLOWINGDESTINATION);
    if (!a_around.isOn) {
        a_rule.Allow(
            {TYPE, DELETEIMAGE, DESTINATION, FOLLOWINGMODE, FOLLOWINGDESTINATION, FOLLOWINGCOUNT},
            DB_ACCESS_HIDDEN);
    }
}

constexpr DbSortKind s_kind = {.element = "sortpatchrule",
                               .settings = s_settings,
                               .settle = Settle,
                               .most = "sortpatchrulecount",
                               .source = OS_SOURCE,
                               .name = "Rule",
                               .plural = "Sort Patch Rules"};

} // namespace rule
} // namespace

static constexpr DbSortSetting s_settings[] = {
    {.element = "sortpatchenable", .initial = "false"},
};

// Moves the rule for all patches to the end, because the scanner uses the first rule that matches.
static void PutAllLast(DbSortRule& a_rules)
{
    std::vector<DbSortRule>& rules = a_rules.rules;
    const auto all = std::ranges::find_if(
        rules, [](const DbSortRule& a_rule) { return a_rule.Is(rule::TYPE, "all"); });
    if (all == rules.end()) {
        return;
    }
    const size_t place = all - rules.begin();
    std::rotate(all, all + 1, rules.end());
    if (a_rules.selected == place) {
        a_rules.selected = rules.size() - 1;
    } else if (a_rules.selected > place) {
        --a_rules.selected;
    }
}

constexpr DbSortKind g_dbSortPatch = {.element = "sortpatchconfig",
                                      .settings = s_settings,
                                      .settle = [](DbSortRule&, const DbSortAround&) {},
                                      .rules = &rule::s_kind,
                                      .finish = PutAllLast,
                                      .source = OS_SOURCE,
                                      .name = "Patch"};
