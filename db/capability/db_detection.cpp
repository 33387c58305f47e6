// Whether a page has color. Both images of a side go by the same answer.

#include "db/capability/db_rules.h"

static constexpr DbStep s_notCustom = Unless(Is(DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM));

DB_RULES(AUTOCOLORAMOUNT, {.steps = {s_notCustom},
                           .follows = {{OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefault},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW)), 9},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM)), 47},
                                       {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)), 116},
                                       {OfSide(Changed(DB_ID_AUTOCOLORAMOUNT)), g_dbItsValue}}})
DB_RULES(AUTOCOLORTHRESHOLD,
         {.steps = {s_notCustom},
          .follows = {
              {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_NONE)), g_dbDefault},
              {OfSide(Is(DB_ID_AUTOCOLORCONTENT_ENUM_LOW, DB_ID_AUTOCOLORCONTENT_ENUM_MEDIUM,
                         DB_ID_AUTOCOLORCONTENT_ENUM_HIGH)),
               20},
              {OfSide(Changed(DB_ID_AUTOCOLORTHRESHOLD)), g_dbItsValue}}})

// ---- Rules still missing

DB_PLAIN(AUTOCOLORCONTENT)
DB_PLAIN(AUTOCOLORIGNOREBACKGROUND)
DB_PLAIN(BLANKPAGECONTENT)
DB_PLAIN(BLANKPAGEMODE)
DB_PLAIN(BLANKPAGESIZE)
