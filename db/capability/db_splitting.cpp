// Settings for splitting one long document into several images.

#include "db/capability/db_rules.h"

// Documents can't be split if another setting changes the number of images.
DB_RULES(SPLITDOCUMENTCOUNT,
         {.list = DbList::CUT,
          .least = 2,
          .steps = {{Usable(Not(DB_ID_IMAGEMERGE_ENUM_NONE)), DB_ACCESS_READWRITEDISABLED},
                    {Usable(Not(DB_ID_TOGGLEPATCH_ENUM_NONE)), DB_ACCESS_READWRITEDISABLED},
                    {Usable(Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)), DB_ACCESS_READWRITEDISABLED}}})

static constexpr DbStep s_notSplit = {Is(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)};
DB_RULES(SPLITDOCUMENTLENGTHMODE,
         {.needs = {"splitdocumentcount"}, .list = DbList::CUT, .least = 2, .steps = {s_notSplit}})
DB_RULES(SPLITDOCUMENTLENGTH1, {.needs = {"splitdocumentcount"},
                                .limits = "splitdocumentlength",
                                .isFromMin = true,
                                .isOnSheet = true,
                                .isOptional = true,
                                .steps = {s_notSplit},
                                .notAbove = DB_ID_SPLITDOCUMENTLENGTH2})
DB_RULES(SPLITDOCUMENTLENGTH2,
         {.needs = {"splitdocumentcount"},
          .limits = "splitdocumentlength",
          .isFromMin = true,
          .isOnSheet = true,
          .isOptional = true,
          .steps = {Unless(Is(DB_ID_SPLITDOCUMENTLENGTHMODE_ENUM_BETWEEN), DB_ACCESS_HIDDEN),
                    s_notSplit},
          .notBelow = DB_ID_SPLITDOCUMENTLENGTH1})
