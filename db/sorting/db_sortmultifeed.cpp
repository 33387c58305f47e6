// Sorting by multifeed: the destination of sheets that were fed together. This feature has no list
// of rules.

#include "db/sorting/db_sortrules.h"

enum { ENABLE, DESTINATION };
static constexpr DbSortSetting s_settings[] = {
    {.element = "sortmultifeedenable", .initial = "false"},
    {.element = "sortmultifeedpaperdestination",
     .valueType = DbSortValueType::ANY,
     .initial = "uppertray",
     .keywords = g_dbSortTrays},
};

static void UpdateAccessAndLimits(DbSortRule& a_rules, const DbSortContext& a_context)
{
    if (!a_context.isFeatureOn) {
        a_rules.SetAccess({DESTINATION}, DB_ACCESS_DISABLED);
    }
}

constexpr DbSortRuleKind g_dbSortMultifeed = {.element = "sortmultifeedconfig",
                                              .settings = s_settings,
                                              .update = UpdateAccessAndLimits,
                                              .source = OS_SOURCE,
                                              .name = "Multifeed"};
