// Creates all settings in the order of the catalog (data/capabilities).

#pragma once

#include <vector>

#include "db/values/db_cdbdatum.h"

// Creates the setting objects of the scanner and of each camera. Settings that can differ between
// windows also get objects for windows 1 to 10.
void DbCreateSettings(std::vector<OsPtr<CDbDatum>>* a_settings);
