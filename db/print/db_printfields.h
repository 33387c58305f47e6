// DbGetPrintedTextAfterChange: returns what a printed or stamped text would contain if a setting
// had a new value. Settings use this to check the text before the value is set.

#pragma once

#include "db/model/db_records.h"
#include "db/model/db_types.h"

// Returns the content that the imprinter's text would have if the setting a_id had the new value.
// If a_id is a setting for stamps, returns the content of the text that is stamped into images.
DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, int a_newValue);
DbPrintedText DbGetPrintedTextAfterChange(EDBID a_id, const char* a_newText);
