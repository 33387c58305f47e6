// Patch codes: sheets that separate and switch.

#include "db/capability/db_rules.h"

DB_RULES(TOGGLEPATCH,
         {.list = DbList::CUT,
          .yields = {{DB_ID_PAPERSOURCE, Is(DB_ID_PAPERSOURCE_ENUM_FLATBED)},
                     {DB_ID_CROPPINGMODE, Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)},
                     {DB_ID_FLATBEDMULTIDOCLOCATE, Is(DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_ON), true},
                     {DB_ID_SLEEVEDOCUMENT, Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED), true},
                     {DB_ID_SLEEVEMULTIDOCLOCATE, Is(DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_ON), true},
                     {DB_ID_SPLITDOCUMENTCOUNT, Not(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE), true},
                     {DB_ID_AUTOCOLORCONTENT, Not(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)}},
          .idle = DB_ID_TOGGLEPATCH_ENUM_NONE,
          .preview = DB_ID_TOGGLEPATCH_ENUM_NONE})
