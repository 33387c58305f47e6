// In which form images come. COMPRESSION and XRESOLUTION have files of their own.

#include "db/capability/db_rules.h"

DB_RULES(JPEGQUALITY, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_JPEG))}, .isResting = true})
DB_RULES(PIXELFLAVORCODES, {.steps = {Unless(Is(DB_ID_COMPRESSION_ENUM_GROUP4))}})
DB_PLAIN(XNATIVERESOLUTION)

// ---- Rules still missing

DB_PLAIN(PIXELFLAVOR)
