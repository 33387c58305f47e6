// Sorting by multifeed: the destination of sheets that were fed together. This feature has no list
// of rules.

#include "db/sorting/db_sortrules.h"

enum { ENABLE, DESTINATION };
static constexpr DbSortSetting s_settings[] = {
    {.element = "sortmultifeedenable", .initial = "false"},
    {.element = "sortmultifeedpaperdestination",
     .as = DbSortAs::ANY,
     .initial = "uppertray",
     .words = g_dbSortTrays},
};

static void Settle(DbSortRule& a_rules, const DbSortAround& a_around)
{
    if (!a_around.isOn) {
        a_rules.Allow({DESTINATION}, DB_ACCESS_DISABLED);
    }
}

constexpr DbSortKind g_dbSortMultifeed = {.element = "sortmultifeedconfig",
                                          .settings = s_settings,
                                          .settle = Settle,
                                          .source = OS_SOURCE,
                                          .name = "Multifeed"};
