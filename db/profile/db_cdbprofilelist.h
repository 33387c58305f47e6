// CDbProfileList: the saved settings, installed ones and the user's own.

#pragma once

#include <string>

#include "db/model/db_types.h"

// The texts are those of the profile whose turn it is; they are empty when there is none.
class CDbProfileList {
public:
    EDBSTS Load();

    // Without a name, or with that of the built-in profile, everything goes back to its defaults.
    EDBSTS SetCurrent(const char* a_name);
    EDBSTS SetCurrent(const char* a_name, const char* a_file, int a_size);
    EDBSTS Reset(bool a_isAll); // else only to the current profile
    void Remember();
    void Restore();

    EDBSTS Create(const char* a_name, const char* a_text);
    EDBSTS Save();
    EDBSTS Delete(const char* a_name);
    EDBSTS Rename(const char* a_name, const char* a_graphic);
    EDBSTS Export(const char* a_name, const char* a_package);
    EDBSTS Import(const char* a_package, bool a_flag, const char* a_name);
    EDBSTS RestoreInstalledProfiles(bool a_isWithShared);
    EDBSTS FilterProfilesByType(const char* a_type);
    EDBSTS UpdateShare(int a_id);

    std::string ReportProfileList();
    std::string ProfileItem(int a_depth);
    std::string ReportProfileItem(int a_depth);
    std::string ReportDataFile(const char* a_group);

    std::string GetUserProfileDirectory();
    std::string GetUserProfileGraphicsDirectory();
    std::string GetInstalledProfileGraphicsDirectory();
    std::string GetCurrentProfileDirectory();

    static int CheckConfig(int a_bits); // which of them the installation's policy has
};
