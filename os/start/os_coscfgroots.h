// The places below which everything lies: the installed tree and the data.

#pragma once

#include <string>

struct OsCfgRoots {
    std::string system;      // /opt/<brand>, where the maker's files are installed
    std::string data;        // RootPath: /var/<brand>, or a place in the user's home
    bool isMoved = false;    // to below another root, by an override file
    bool isOneUsers = false; // TAV_SHGETFOLDERPATH gave the data a place of this user's own
};
OsCfgRoots OsCfgFindRoots();
std::string OsCfgSystemFolder();

// The file that this library was loaded from.
const std::string& OsCfgOwnFile();
// The model that the library belongs to: the folder that it is installed in.
std::string OsCfgModel();
