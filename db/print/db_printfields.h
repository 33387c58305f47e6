// The text of the imprinter, or of a stamp, as it would be with a new part.

#pragma once

#include "db/model/db_records.h"
#include "db/model/db_types.h"

DbPrintFields DbFieldsWith(EDBID a_id, int a_value);
DbPrintFields DbFieldsWith(EDBID a_id, const char* a_text);
