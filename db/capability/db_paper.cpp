// Settings for scanning several documents at once, and for the background of the flatbed. See also
// db_sides.cpp, db_sizes.cpp and db_id_papersource.cpp.

#include "db/capability/db_rules.h"

// Each of these conditions turns off FLATBEDMULTIDOCLOCATE and SLEEVEMULTIDOCLOCATE, with which
// users scan several documents at once, on the flatbed or in a sleeve.
static constexpr DbCondition s_merging = AndChangeable(Not(DB_ID_IMAGEMERGE_ENUM_NONE));
static constexpr DbCondition s_toggling = AndChangeable(Not(DB_ID_TOGGLEPATCH_ENUM_NONE));
static constexpr int s_off = DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_OFF;
static_assert(s_off == int{DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_OFF});

DB_RULES(FLATBEDMULTIDOCLOCATE,
         {.requiredKeys = {"flatbedmultidoclocate"},
          .accessRules = {{Is(DB_ID_PAPERSOURCE_ENUM_ADF), DB_ACCESS_DISABLED, s_off},
                          {s_merging, DB_ACCESS_DISABLED, s_off},
                          {s_toggling, DB_ACCESS_DISABLED, s_off}}})
DB_RULES(SLEEVEMULTIDOCLOCATE,
         {.requiredKeys = {"sleevemultidoclocate"},
          .accessRules = {{Is(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED),
                           DB_ACCESS_DISABLED, s_off},
                          {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_DISABLED, s_off},
                          {s_merging, DB_ACCESS_DISABLED, s_off},
                          {s_toggling, DB_ACCESS_DISABLED, s_off}}})

DB_RULES(BACKGROUNDPLATEN, {.requiredKeys = {"modeldirectoryflatbed"},
                            .list = DbListSource::FILTERED,
                            .minCount = 2,
                            .accessBelowMinCount = DB_ACCESS_READONLY,
                            .hasExcludableValues = true})
