// The folder for files that the driver writes for the front end.

#pragma once

#include <string>

// Returns the folder for files that the driver writes for the front end, such as encrypted pages.
// This is the log folder that the front end has configured, or this process's own subfolder of the
// default log folder.
std::string DevFrontEndFolderPath();
// Returns the path of the file a_fileName in DevFrontEndFolderPath(), and creates the folder if
// necessary.
std::string DevFrontEndFilePath(const std::string& a_fileName);
// Deletes the subfolders that ended processes have left in the log folder.
void DevDeleteOldFrontEndFolders();
