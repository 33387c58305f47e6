// CDrvUiReports: creates reports about settings for the settings window.

#pragma once

#include <bitset>
#include <string>
#include <utility>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;
class CDev;

// Creates reports for the settings window. The window first registers the settings that it shows.
// Reports contain these settings, for the current camera and for the whole scanner. Each report
// consists of XML elements for a reply. Callers must hold the driver's task lock.
class CDrvUiReports {
public:
    CDrvUiReports(CDatabase& a_database, CDev& a_device)
        : m_database(a_database), m_device(a_device)
    {
    }

    // Registers the settings that the window shows. a_words contains their keywords.
    void Register(const std::vector<std::string>& a_words);
    // Call this when profiles have changed, so that the next report contains all of them.
    void SetProfilesChanged() { m_areProfilesChanged = true; }

    // Returns a complete report: the registered settings with their values, possible values and
    // access, and also the windows, profiles and logs.
    std::string All() { return All(m_ids); }
    // Like All, but for the settings with the keywords a_words instead of the registered settings.
    std::string AllOf(const std::vector<std::string>& a_words);

    // Parts of the complete report.
    std::string Windows() { return Windows(m_ids); }
    std::string Values() { return Values(m_ids); }
    std::string Accesses() { return Accesses(m_ids); }
    std::string Undefined(); // keywords of settings that the current camera doesn't have
    // Returns the folders for profiles and the current profile. If profiles have changed, the
    // report contains all profiles.
    std::string Profiles();
    std::string Log();   // the scanner's log that the user has selected
    std::string Debug(); // the settings for debugging

    // Reports about settings that have changed since CDatabase::NotifyResetAll was called.
    std::string Changes() { return ConstraintChanges() + ValueChanges() + AccessChanges(); }
    std::string ConstraintChanges();
    std::string ValueChanges();
    std::string AccessChanges();

    // Returns a report with the value of a single setting, even if the setting isn't registered.
    std::string Value(const DbSetting& a_setting);
    // Returns true if the setting is registered, and belongs to the current camera or to the whole
    // scanner.
    bool IsShown(const DbSetting& a_setting);
    // Writes the values of the settings with the keywords a_words to *a_report. Returns false if a
    // value has no keyword.
    bool ValuesOf(const std::vector<std::string>& a_words, std::string* a_report);
    std::string AllCameras(EDBID a_id); // the values of a setting for all four cameras
    std::string Magnification();        // the result of the calibration; thread-safe
    std::string ProfileItem();          // the current profile
    std::string Sorter();               // the rules by which sheets are sorted
    static std::string Undefined(const std::vector<std::string>& a_words);

    // Complete reports contain the values of these settings for all cameras.
    static constexpr EDBID ms_ofAllCameras[] = {DB_ID_AUTOCOLORCONTENT, DB_ID_BACKGROUND};

private:
    using Ids = std::bitset<DB_ID_LAST>;

    std::string All(const Ids& a_ids);
    std::string Windows(const Ids& a_ids);
    std::string Constraints(const Ids& a_ids);
    std::string Values(const Ids& a_ids);
    std::string Accesses(const Ids& a_ids);
    std::string WindowList();
    template <class Function>
    std::string Changed(EDBNOTIFY a_kind, Function a_add);

    CDatabase& m_database;
    CDev& m_device;
    std::vector<std::pair<std::string, EDBID>> m_words; // registered keywords, and their settings
    Ids m_ids;                                          // registered settings
    std::vector<std::string> m_unknown; // unknown keywords in the last call of AllOf
    bool m_areProfilesChanged = true;
};
