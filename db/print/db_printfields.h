// DbGetPrintedTextWith: returns printed and stamped texts with a new value, to check them before
// the value is set.

#pragma once

#include "db/model/db_records.h"
#include "db/model/db_types.h"

// Return the content of the text that the imprinter prints, or of the stamped text, with a new
// value for the setting a_id.
DbPrintedText DbGetPrintedTextWith(EDBID a_id, int a_newValue);
DbPrintedText DbGetPrintedTextWith(EDBID a_id, const char* a_newText);
