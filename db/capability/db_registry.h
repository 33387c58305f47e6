// The capabilities, made in the order of the catalogue.

#pragma once

#include <vector>

#include "db/values/db_cdbdatum.h"

// All of them, for the machine or each camera; and what windows 1 to 10 have of their own.
void DbMakeCapabilities(std::vector<OsPtr<CDbDatum>>* a_datums);
