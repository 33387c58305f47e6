// CDrvUiReports: what the settings window is told of settings.

#pragma once

#include <bitset>
#include <string>
#include <utility>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;
class CDev;

// The window names the settings that it shows. It hears of those of the current camera, and of the
// machine's. Each report is elements for a reply; the driver's task lock is held.
class CDrvUiReports {
public:
    CDrvUiReports(CDatabase& a_database, CDev& a_device)
        : m_database(a_database), m_device(a_device)
    {
    }

    void Register(const std::vector<std::string>& a_words); // from now on it shows these
    void SetProfilesChanged() { m_areProfilesChanged = true; }

    // All that it shows: windows, choices, profiles, values, accesses, and what goes with them.
    std::string All() { return All(m_ids); }
    std::string AllOf(const std::vector<std::string>& a_words); // the same of these, this once

    // Parts of it.
    std::string Windows() { return Windows(m_ids); }
    std::string Values() { return Values(m_ids); }
    std::string Accesses() { return Accesses(m_ids); }
    std::string Undefined(); // words that nobody knows, or not for this camera
    std::string Profiles();  // where they are; all of them once they have changed
    std::string Log();       // of the scanner: the one that was chosen
    std::string Debug();     // what is written down

    // What has changed since the database was last told to forget it (NotifyResetAll).
    std::string Changes() { return ConstraintChanges() + ValueChanges() + AccessChanges(); }
    std::string ConstraintChanges();
    std::string ValueChanges();
    std::string AccessChanges();

    // Of one that the window has set, whether it shows it or not.
    std::string Value(const DbSetting& a_setting);
    bool IsShown(const DbSetting& a_setting);
    // Of settings that the window asks for. False when one of them has no word for its value.
    bool ValuesOf(const std::vector<std::string>& a_words, std::string* a_report);
    std::string AllCameras(EDBID a_id); // one setting, for each of the four
    std::string Magnification();        // what calibration has found; any thread may ask
    std::string ProfileItem();          // the current profile
    std::string Sorter();               // the rules by which sheets are sorted
    static std::string Undefined(const std::vector<std::string>& a_words);

    // What differs between cameras at one glance, in each full report.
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
    std::vector<std::pair<std::string, EDBID>> m_words; // as they were registered
    Ids m_ids;                                          // the same, without those nobody knows
    std::vector<std::string> m_unknown;                 // that AllOf was last asked for
    bool m_areProfilesChanged = true;
};
