// Stamps: a text or a graphic that is put into the images.

#include "db/capability/db_rules.h"

static constexpr DbStep s_noBorder = Unless(Is(DB_ID_STAMPBORDER_ENUM_ON));
static constexpr DbStep s_noGraphic = Unless(Is(DB_ID_STAMPGRAPHIC_ENUM_ON));

// clang-format off
DB_RULES(STAMPBORDER,           {.needs = {"stamp"}})
DB_RULES(STAMPBORDERTHICKNESS,  {.needs = {"stamp"}, .steps = {s_noBorder}})
DB_RULES(STAMPFIRSTPAGEONLY,    {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHIC,          {.needs = {"stamp"}})
DB_RULES(STAMPGRAPHICALIGNMENT, {.needs = {"stamp"}, .steps = {s_noGraphic}})
DB_RULES(STAMPOPACITY,          {.needs = {"stamp"}})
DB_RULES(STAMPORIENTATION,      {.needs = {"stamp"}})
DB_RULES(STAMPPOSITIONX,        {.needs = {"stamp"}, .limits = "stamppositionx", .isFromMin = true})
DB_RULES(STAMPPOSITIONY,        {.needs = {"stamp"}, .limits = "stamppositiony", .isFromMin = true})
// clang-format on

// It is where the images are.
DB_RULES(STAMPSIDE, {.needs = {"stamp"},
                     .follows = {{Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT),
                                  DB_ID_STAMPSIDE_ENUM_FRONT, Not(DB_ID_STAMPSIDE_ENUM_FRONT)},
                                 {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
                                  DB_ID_STAMPSIDE_ENUM_REAR, Not(DB_ID_STAMPSIDE_ENUM_REAR)}}})

// ---- Rules still missing

DB_PLAIN(STAMPBORDERCOLORHEX)
DB_PLAIN(STAMPCOUNT)
DB_PLAIN(STAMPGRAPHICFILENAME)
DB_PLAIN(STAMPTEXT)
DB_PLAIN(STAMPTEXTCOLORHEX)
DB_PLAIN(STAMPTEXTDATE)
DB_PLAIN(STAMPTEXTDATEDELIMITER)
DB_PLAIN(STAMPTEXTDATEFORMAT)
DB_PLAIN(STAMPTEXTINDEXDIGITS)
DB_PLAIN(STAMPTEXTINDEXFORMAT)
DB_PLAIN(STAMPTEXTMESSAGE1)
DB_PLAIN(STAMPTEXTMESSAGE2)
DB_PLAIN(STAMPTEXTMESSAGE3)
DB_PLAIN(STAMPTEXTMESSAGE4)
DB_PLAIN(STAMPTEXTMESSAGE5)
DB_PLAIN(STAMPTEXTMESSAGE6)
DB_PLAIN(STAMPTEXTSIZE)
DB_PLAIN(STAMPTEXTTEMPLATE)
DB_PLAIN(STAMPTEXTTEMPLATEOPTIONS)
DB_PLAIN(STAMPTEXTTIME)
DB_PLAIN(STAMPTEXTTIMEFORMAT)
