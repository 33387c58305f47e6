// CDrvUiReports: what the settings window is told of settings.

#pragma once

#include <array>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;

// The window names the settings that it shows. It hears of those of the current camera, and of the
// machine's. Each report is elements for a reply; the driver's task lock is held.
class CDrvUiReports {
public:
    explicit CDrvUiReports(CDatabase& a_database) : m_database(a_database) {}

    void Register(const std::vector<std::string>& a_words); // from now on it shows these
    void SetProfilesChanged() { m_areProfilesChanged = true; }

    // All that it shows: values, choices, accesses, windows and profiles.
    std::string All();
    // What the last set has changed, as the database has noted it; with the profile.
    std::string Changes();
    std::string ValueChanges();             // of these only the values
    std::string Value(DbSetting a_setting); // and nothing else
    std::string Values();
    std::string Accesses();
    std::string Windows();
    std::string Magnification();        // what calibration has found
    std::string AllCameras(EDBID a_id); // one setting, for each of the four
    std::string Profiles();             // once for each change
    std::string ProfileItem();          // the current one
    std::string Sorter();

private:
    CDatabase& m_database;
    bool m_areProfilesChanged = true;
};
