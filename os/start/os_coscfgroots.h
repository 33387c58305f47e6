// The folders that contain the installed files and the data.

#pragma once

#include <string>

struct OsCfgRoots {
    std::string system;      // /opt/<brand>, with the installed files
    std::string data;        // RootPath: /var/<brand>, or a folder in the user's home
    bool isMoved = false;    // an override file has moved both folders
    bool isOneUsers = false; // TAV_SHGETFOLDERPATH has moved data to a user's folder
};
// Determines the folders for this process. Throws std::bad_alloc if there isn't enough memory.
OsCfgRoots OsCfgFindRoots();
// Returns the folder with the installed files, which is also OsCfgRoots::system.
std::string OsCfgSystemFolder();

// Returns the path of the file that contains this code: the library, or a program.
const std::string& OsCfgOwnFile();
// Returns the scanner model to which the library belongs, such as "tav100". This is the name of the
// folder that contains the library, or of the parent folder if the library is in a folder "lib".
std::string OsCfgModel();
