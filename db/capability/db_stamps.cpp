// Stamps: a text or a graphic that is put into the images.

#include "db/capability/db_rules.h"

DB_RULES(STAMPBORDERTHICKNESS,
         {.needs = {"stamp"}, .open = {{DB_ID_STAMPBORDER, Is(DB_ID_STAMPBORDER_ENUM_ON)}}})
