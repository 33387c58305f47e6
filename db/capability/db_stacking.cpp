// Settings for dual stacking: the scanner puts some of the documents onto a second stack.

#include "db/capability/db_rules.h"

static constexpr DbAccessRule s_notStacking = Unless(Is(DB_ID_DUALSTACKINGENABLED_ENUM_TRUE));
static constexpr DbRules s_setting = {.requiredKeys = {"dualstacking"},
                                      .accessRules = {s_notStacking}};
static constexpr DbRules s_morePatches = {
    .requiredKeys = {"dualstacking", "dualstackingpatchtype10thru15"},
    .accessRules = {s_notStacking}};

DB_RULES(DUALSTACKINGENABLED, {.requiredKeys = {"dualstacking"}})
DB_RULES(DUALSTACKINGLENGTHMODE, s_setting)
DB_RULES(DUALSTACKINGMULTIFEED, s_setting)
DB_RULES(DUALSTACKINGPATCHTRANSFER, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE1, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE2, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE3, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE4, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE6, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE10, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE11, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE12, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE13, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE14, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE15, s_morePatches)
DB_RULES(DUALSTACKINGSTACK, s_setting)

DB_RULES(DUALSTACKINGLENGTH1,
         {.requiredKeys = {"dualstacking"},
          .limitsName = "dualstackinglength1",
          .isDefaultMin = true,
          .isOptional = true,
          .accessRules = {s_notStacking, {Is(DB_ID_DUALSTACKINGLENGTHMODE_ENUM_NONE)}},
          .upperBoundSetting = DB_ID_DUALSTACKINGLENGTH2})
DB_RULES(DUALSTACKINGLENGTH2,
         {.requiredKeys = {"dualstacking"},
          .limitsName = "dualstackinglength2",
          .isDefaultMin = true,
          .isOptional = true,
          .accessRules = {Unless(Is(DB_ID_DUALSTACKINGLENGTHMODE_ENUM_BETWEEN), DB_ACCESS_HIDDEN),
                          s_notStacking},
          .lowerBoundSetting = DB_ID_DUALSTACKINGLENGTH1})
