// Settings for previews. The rules of the other settings determine what the scanner gets for a
// preview.

#include "db/capability/db_rules.h"

DB_PLAIN(FORCEPREVIEWRESCAN)
DB_PLAIN(PREVIEWIMAGEACQUIRE)
DB_PLAIN(PREVIEWMODE)
DB_PLAIN(PREVIEWQUALITY)
DB_PLAIN(PREVIEWSTYLE)
DB_RULES(PREVIEWUPDATE, {.requiredKeys = {"preview"}, .hasExcludableValues = true})
