// What is scanned: several documents at once, what they are, and what lies behind them.
// db_sides.cpp has their sides, db_sizes.cpp their sizes, db_id_papersource.cpp where they lie.

#include "db/capability/db_rules.h"

// Several documents at once, on the glass or in a sleeve: something else that makes several images
// of a sheet, or one of several, goes first.
static constexpr DbWhen s_merging = Usable(Not(DB_ID_IMAGEMERGE_ENUM_NONE));
static constexpr DbWhen s_toggling = Usable(Not(DB_ID_TOGGLEPATCH_ENUM_NONE));
static constexpr int s_off = DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_OFF;
static_assert(s_off == int{DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_OFF});

DB_RULES(FLATBEDMULTIDOCLOCATE,
         {.needs = {"flatbedmultidoclocate"},
          .steps = {{Is(DB_ID_PAPERSOURCE_ENUM_ADF), DB_ACCESS_DISABLED, s_off},
                    {s_merging, DB_ACCESS_DISABLED, s_off},
                    {s_toggling, DB_ACCESS_DISABLED, s_off}}})
DB_RULES(SLEEVEMULTIDOCLOCATE,
         {.needs = {"sleevemultidoclocate"},
          .steps = {{Is(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED),
                     DB_ACCESS_DISABLED, s_off},
                    {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_DISABLED, s_off},
                    {s_merging, DB_ACCESS_DISABLED, s_off},
                    {s_toggling, DB_ACCESS_DISABLED, s_off}}})

DB_RULES(BACKGROUNDPLATEN, {.needs = {"modeldirectoryflatbed"},
                            .list = DbList::CUT,
                            .least = 2,
                            .tooFew = DB_ACCESS_READONLY,
                            .isAlsoBase = true})
