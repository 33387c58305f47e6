// Which way up images are, and whether they are set straight.

#include "db/capability/db_rules.h"

// ---- Rules still missing

DB_PLAIN(AUTOMATICDESKEW)
DB_PLAIN(IMAGEROTATEORTHOGONALCHARSET)
DB_PLAIN(ORIENTATION)
DB_PLAIN(ORTHOGONALROTATE)
