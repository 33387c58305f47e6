// The folder for files that the driver writes for the front end.

#pragma once

#include <string>

// Returns the folder for files that the driver writes for the front end, such as logs and encrypted
// pages. Processes can share the default log folder, so each process has a subfolder there. If the
// front end has configured its own log folder, that folder is returned.
std::string DevFrontEndFolderPath();
// Returns the path of the file a_fileName in DevFrontEndFolderPath(), and creates the folder if
// necessary.
std::string DevFrontEndFilePath(const std::string& a_fileName);
// Deletes the subfolders that ended processes have left in the log folder.
void DevDeleteOldFrontEndFolders();
