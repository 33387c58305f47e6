// DbGetPrintedTextAfterChange: returns what a printed or stamped text would contain if a setting
// had a new value. Settings use this to check the text before the value is set.

#pragma once

#include "db/model/db_records.h"
#include "db/model/db_types.h"

// Return what a text would contain if the setting a_id had the new value. This is the text for
// stamps if a_id is one of their settings, otherwise the imprinter's text.
DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, int a_newValue);
DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, const char* a_newText);
