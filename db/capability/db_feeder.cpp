// How sheets are taken in, how many, and what watches over them.

#include "db/capability/db_rules.h"

DB_RULES(ADFACTIVEFEED, {.list = DbList::ORDERED})
DB_RULES(ADFSEPARATION, {.list = DbList::ORDERED})
DB_RULES(FEEDGUARDIAN, {.list = DbList::CUT,
                        .least = 2,
                        .tooFew = DB_ACCESS_READONLY,
                        .isAlsoBase = true,
                        .steps = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_HIDDEN}}})

DB_PLAIN(ADFTIMEOUTENABLED)
DB_PLAIN(ADFUNIQUE)
DB_PLAIN(COUNTONLYMODE)
DB_PLAIN(FEEDERLOADED)
DB_PLAIN(TRANSPORTAUTOSTART)

// ---- Rules still missing

DB_PLAIN(AUTOSCAN)
DB_PLAIN(FEEDERMODE)
DB_PLAIN(PAGECOUNT)
DB_PLAIN(PAPERDESTINATION)
DB_PLAIN(PAPERJAMRESPONSE)
DB_PLAIN(TRANSPORTTIMEOUT)
DB_PLAIN(TRANSPORTTIMEOUTRESPONSE)
DB_PLAIN(XFERCOUNT)
