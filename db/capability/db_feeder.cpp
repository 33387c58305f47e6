// How sheets are taken in, and what watches over them.

#include "db/capability/db_rules.h"

static constexpr DbWhen s_flatbed = {DB_ID_PAPERSOURCE, Is(DB_ID_PAPERSOURCE_ENUM_FLATBED)};

DB_RULES(ADFACTIVEFEED, {.list = DbList::ORDERED})
DB_RULES(ADFSEPARATION, {.list = DbList::ORDERED})
DB_RULES(FEEDGUARDIAN, {.list = DbList::CUT,
                        .least = 2,
                        .tooFew = DB_ACCESS_READONLY,
                        .isAlsoBase = true,
                        .shut = {s_flatbed},
                        .closed = DB_ACCESS_HIDDEN})

// Several documents at once, on the glass or in a sleeve: something else that makes several images
// of a sheet, or one of several, goes first.
static constexpr DbWhen s_merging = {DB_ID_IMAGEMERGE, Not(DB_ID_IMAGEMERGE_ENUM_NONE), true};
static constexpr DbWhen s_toggling = {DB_ID_TOGGLEPATCH, Not(DB_ID_TOGGLEPATCH_ENUM_NONE), true};

DB_RULES(FLATBEDMULTIDOCLOCATE,
         {.needs = {"flatbedmultidoclocate"},
          .shut = {{DB_ID_PAPERSOURCE, Is(DB_ID_PAPERSOURCE_ENUM_ADF)}, s_merging, s_toggling},
          .triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_INPUTDOCUMENT, DB_ID_SIDESDIFFERENT,
                       DB_ID_SLEEVEDOCUMENT},
          .idle = DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_OFF})
DB_RULES(SLEEVEMULTIDOCLOCATE,
         {.needs = {"sleevemultidoclocate"},
          .shut = {{DB_ID_SLEEVEDOCUMENT,
                    Is(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)},
                   s_flatbed,
                   s_merging,
                   s_toggling},
          .triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_INPUTDOCUMENT, DB_ID_SIDESDIFFERENT},
          .idle = DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_OFF})
