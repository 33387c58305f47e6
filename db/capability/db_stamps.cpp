// Stamps: a text or a graphic that is put into the images.

#include "db/capability/db_rules.h"

static constexpr DbWhen s_border = {DB_ID_STAMPBORDER, Is(DB_ID_STAMPBORDER_ENUM_ON)};
static constexpr DbWhen s_graphic = {DB_ID_STAMPGRAPHIC, Is(DB_ID_STAMPGRAPHIC_ENUM_ON)};

// clang-format off
DB_RULES(STAMPBORDER,           {.needs = {"stamp"}})
DB_RULES(STAMPBORDERTHICKNESS,  {.needs = {"stamp"}, .open = {s_border}})
DB_RULES(STAMPFIRSTPAGEONLY,    {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHIC,          {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHICALIGNMENT, {.needs = {"stamp"}, .open = {s_graphic}})
DB_RULES(STAMPOPACITY,          {.needs = {"stamp"}})
DB_RULES(STAMPORIENTATION,      {.needs = {"stamp"}})
DB_RULES(STAMPPOSITIONX,        {.needs = {"stamp"}, .limits = "stamppositionx", .isFromMin = true})
DB_RULES(STAMPPOSITIONY,        {.needs = {"stamp"}, .limits = "stamppositiony", .isFromMin = true})
// clang-format on
