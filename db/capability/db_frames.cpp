// What each camera and window brings of a sheet, and whether sides and images may differ.

#include "db/capability/db_rules.h"

// ---- Rules still missing

DB_PLAIN(CAMERAENABLE)
DB_PLAIN(FRAMEHEIGHT)
DB_PLAIN(FRAMEWIDTH)
DB_PLAIN(FRAMEXOFFSET)
DB_PLAIN(FRAMEYOFFSET)
DB_PLAIN(IMAGEFORMAT)
DB_PLAIN(IMAGESDIFFERENT)
DB_PLAIN(IMAGESKEWANGLE)
DB_PLAIN(SIDESDIFFERENT)
DB_PLAIN(WINDOWSIZE)
