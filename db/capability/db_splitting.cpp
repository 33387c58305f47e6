// Settings for splitting one long document into several images.

#include "db/capability/db_rules.h"

// Documents can't be split if another setting changes the number of images.
DB_RULES(SPLITDOCUMENTCOUNT,
         {.list = DbListSource::FILTERED,
          .minCount = 2,
          .accessRules = {
              {AndChangeable(Not(DB_ID_IMAGEMERGE_ENUM_NONE)), DB_ACCESS_READWRITEDISABLED},
              {AndChangeable(Not(DB_ID_TOGGLEPATCH_ENUM_NONE)), DB_ACCESS_READWRITEDISABLED},
              {AndChangeable(Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)), DB_ACCESS_READWRITEDISABLED}}})

static constexpr DbAccessRule s_notSplit = {Is(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)};
DB_RULES(SPLITDOCUMENTLENGTHMODE, {.requiredKeys = {"splitdocumentcount"},
                                   .list = DbListSource::FILTERED,
                                   .minCount = 2,
                                   .accessRules = {s_notSplit}})
DB_RULES(SPLITDOCUMENTLENGTH1, {.requiredKeys = {"splitdocumentcount"},
                                .limitsName = "splitdocumentlength",
                                .isDefaultMin = true,
                                .isLimitedBySheet = true,
                                .isOptional = true,
                                .accessRules = {s_notSplit},
                                .upperBoundSetting = DB_ID_SPLITDOCUMENTLENGTH2})
DB_RULES(SPLITDOCUMENTLENGTH2,
         {.requiredKeys = {"splitdocumentcount"},
          .limitsName = "splitdocumentlength",
          .isDefaultMin = true,
          .isLimitedBySheet = true,
          .isOptional = true,
          .accessRules = {Unless(Is(DB_ID_SPLITDOCUMENTLENGTHMODE_ENUM_BETWEEN), DB_ACCESS_HIDDEN),
                          s_notSplit},
          .lowerBoundSetting = DB_ID_SPLITDOCUMENTLENGTH1})
