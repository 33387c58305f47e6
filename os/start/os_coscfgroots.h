// The folders that contain the installed files and the data.

#pragma once

#include <string>

struct OsRootFolders {
    std::string installation;    // /opt/<brand>, with the installed files
    std::string data;            // RootPath: /var/<brand>, or a folder in the user's home
    bool isRelocated = false;    // an override file or TAV_OVERRIDEINI has moved both folders
    bool isUserSpecific = false; // TAV_SHGETFOLDERPATH has moved data to a user's folder
};
// Determines the folders for this process. Throws std::bad_alloc if there isn't enough memory.
OsRootFolders OsFindInstallAndDataFolders();
// Returns the folder with the installed files, which is also OsRootFolders::installation.
std::string OsGetInstallationFolder();

// Returns the path of this library, or of the program if this code is linked into a program.
const std::string& OsGetOwnLibraryPath();
// Returns the scanner model to which this library belongs, such as "tav100". This is the name of
// the folder that contains the library, or of the parent folder if the library is in a folder
// "lib".
std::string OsGetModelFromLibraryPath();
