// Finds the files of ISIS, an older scanner interface that is installed separately.

#pragma once

#include <string>

// Returns the name of this model's ISIS driver, or an empty string if there is none.
std::string DevGetIsisDriverName();

// Returns the folder with the settings of this model's ISIS driver, or with its presets if
// a_subfolder is "Presets/". Returns an empty string if the folder doesn't exist.
std::string DevFindIsisSettingsFolder(const std::string& a_subfolder);

// Returns the path of `setscan.ini`, the settings file of the ISIS toolkit, or an empty string if
// ISIS isn't installed.
std::string DevIsisToolkitIniPath();

// Returns the path of the log that ISIS writes. Returns an empty string if there is no log, or if
// the log is in the driver's folder for this model (OS_CFGTAG_ROOT_MODEL_DIRECTORY).
std::string DevIsisLogPathOutsideModelFolder();
