// CDrvUiReports: creates reports about settings for the settings window.

#pragma once

#include <bitset>
#include <string>
#include <utility>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;
class CDev;

// Creates reports for the settings window, as XML elements for a reply. Most reports contain the
// settings that the window has registered, for the current camera and for the whole scanner.
// Callers must hold the driver's task lock.
class CDrvUiReports {
public:
    CDrvUiReports(CDatabase& a_database, CDev& a_device)
        : m_database(a_database), m_device(a_device)
    {
    }

    // Registers the settings that the window shows. a_keywords contains their keywords.
    void RegisterSettingsToReport(const std::vector<std::string>& a_keywords);
    // Call this when profiles have changed, so that the next report contains all of them.
    void MarkProfilesAsChanged() { m_areProfilesChanged = true; }

    // Returns a complete report: the registered settings with their values, possible values and
    // access, and other data for the window, such as the profiles.
    std::string CreateFullReport() { return CreateFullReport(m_registeredIds); }
    // Like CreateFullReport, but for the settings with the keywords a_keywords instead of the
    // registered settings.
    std::string CreateFullReportForSettings(const std::vector<std::string>& a_keywords);

    // Parts of the complete report.
    std::string ReportImageAreasOfCamera() { return ReportImageAreasOfCamera(m_registeredIds); }
    std::string ReportValues() { return ReportValues(m_registeredIds); }
    std::string ReportAccesses() { return ReportAccesses(m_registeredIds); }
    // Returns the keywords that were unknown in the last call of CreateFullReportForSettings. If
    // there were none, returns the registered keywords for which the current camera has no setting.
    std::string ReportUnknownSettingKeywords();
    // Returns the current profile, and the paths of the folders for profiles. If profiles have
    // changed, returns all profiles instead of only the current one.
    std::string ReportProfiles();
    std::string ReportSelectedLog();   // the scanner's log that the user has selected
    std::string ReportDebugSettings(); // the settings for debugging

    // These functions return reports about settings that have changed since
    // CDatabase::NotifyResetAll was called.
    std::string ReportAllChanges()
    {
        return ReportConstraintChanges() + ReportValueChanges() + ReportAccessChanges();
    }
    std::string ReportConstraintChanges();
    std::string ReportValueChanges();
    std::string ReportAccessChanges();

    // Returns a report with the value of a single setting, even if the setting isn't registered.
    std::string ReportValue(const DbSetting& a_setting);
    // Returns true if the setting is registered, and belongs to the current camera or to the whole
    // scanner.
    bool IsSettingToReport(const DbSetting& a_setting);
    // Writes the values of the settings with the keywords a_keywords to *a_report. Returns false if
    // a value has no keyword.
    bool ReportValuesForSettings(const std::vector<std::string>& a_keywords, std::string* a_report);
    // Returns a report with the values of a setting for all four cameras.
    std::string ReportValuesForAllCameras(EDBID a_settingId);
    std::string ReportCalibratedMagnification(); // the result of the calibration; thread-safe
    std::string ProfileItem();                   // the current profile
    std::string ReportSheetSortingRules();       // the rules by which sheets are sorted
    static std::string ReportUnknownSettingKeywords(const std::vector<std::string>& a_keywords);

    // Complete reports contain the values of these settings for all cameras.
    static constexpr EDBID ms_reportedForAllCameras[] = {DB_ID_AUTOCOLORCONTENT, DB_ID_BACKGROUND};

private:
    using Ids = std::bitset<DB_ID_LAST>;

    std::string CreateFullReport(const Ids& a_ids);
    std::string ReportImageAreasOfCamera(const Ids& a_ids);
    std::string ReportConstraints(const Ids& a_ids);
    std::string ReportValues(const Ids& a_ids);
    std::string ReportAccesses(const Ids& a_ids);
    std::string ReportCameraWindowList();
    template <class Function>
    std::string ReportChangedSettings(EDBNOTIFY a_changeKind, Function a_addSetting);

    CDatabase& m_database;
    CDev& m_device;
    // The registered keywords, and their settings.
    std::vector<std::pair<std::string, EDBID>> m_registeredKeywords;
    Ids m_registeredIds; // registered settings
    // The keywords that were unknown in the last call of CreateFullReportForSettings.
    std::vector<std::string> m_unknownKeywords;
    bool m_areProfilesChanged = true;
};
