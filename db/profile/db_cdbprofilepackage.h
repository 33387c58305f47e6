// A folder of profiles, with all that belongs to them, in one file.

#pragma once

#include <string>

#include "db/model/db_types.h"

// An older package stays until the new one is whole. A folder that isn't there makes an empty one.
EDBSTS DbExportProfiles(const std::string& a_folder, const std::string& a_package);

// The folder then holds what the package does, and nothing else; or it stays as it is.
EDBSTS DbImportProfiles(const std::string& a_folder, const std::string& a_package);
