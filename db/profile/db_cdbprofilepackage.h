// Packages: files that contain a complete folder of profiles, with pictures, stamps and sounds.

#pragma once

#include <string>

#include "db/model/db_types.h"

// Writes the files in a_folder to the file a_packagePath. An existing package is replaced when the
// new one is complete. If a_folder doesn't exist, the package is empty.
EDBSTS DbExportProfiles(const std::string& a_folder, const std::string& a_packagePath);

// Replaces the content of a_profileFolder with the content of a_packagePath. If this fails, the
// folder doesn't change.
EDBSTS DbImportProfiles(const std::string& a_profileFolder, const std::string& a_packagePath);
