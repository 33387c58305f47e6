// CDrvUiReports: creates reports about settings for the settings window.

#pragma once

#include <bitset>
#include <string>
#include <utility>
#include <vector>

#include "db/values/db_setting.h"

class CDatabase;
class CDev;

// Creates reports for the settings window, as XML elements. The window registers the settings that
// it needs (RegisterSettingsToReport). Most reports contain these settings, for the current camera
// and for the whole scanner.
//
// Callers must hold the driver's task lock.
class CDrvUiReports {
public:
    CDrvUiReports(CDatabase& a_database, CDev& a_device)
        : m_database(a_database), m_device(a_device)
    {
    }

    // Registers the settings that the settings window needs, so that reports contain them.
    // a_keywords contains their keywords.
    void RegisterSettingsToReport(const std::vector<std::string>& a_keywords);
    // Call this when profiles have changed. The next call of ReportProfiles then returns all
    // profiles.
    void MarkProfilesAsChanged() { m_areProfilesChanged = true; }

    // Returns a complete report about the settings that the settings window has registered
    // (RegisterSettingsToReport): their values, possible values and access. The report also
    // contains other data, such as the profiles.
    std::string CreateFullReport() { return CreateFullReport(m_registeredIds); }
    // Like CreateFullReport, but for the settings with the keywords a_keywords.
    std::string CreateFullReportForSettings(const std::vector<std::string>& a_keywords);

    // Returns a report with the image areas of the current camera's windows.
    std::string ReportImageAreasOfCamera() { return ReportImageAreasOfCamera(m_registeredIds); }
    // Returns a report with the values of the settings that the settings window has registered.
    std::string ReportValues() { return ReportValues(m_registeredIds); }
    // Returns a report with the access of the settings that the settings window has registered.
    std::string ReportAccesses() { return ReportAccesses(m_registeredIds); }
    // Returns a report with the unknown keywords from the last call of CreateFullReportForSettings.
    // If there were none, reports the unknown keywords from RegisterSettingsToReport. A keyword is
    // unknown if the scanner has no such setting.
    std::string ReportUnknownSettingKeywords();
    // Returns the paths of the folders for profiles, and the current profile. The first call after
    // MarkProfilesAsChanged returns the list of profiles instead of only the current one.
    std::string ReportProfiles();
    std::string ReportSelectedLog();   // the scanner's log that the user has selected
    std::string ReportDebugSettings(); // the debug settings, such as the log level

    // Returns a report about the settings whose value, possible values or access have changed since
    // CDatabase::NotifyResetAll was called.
    std::string ReportAllChanges()
    {
        return ReportConstraintChanges() + ReportValueChanges() + ReportAccessChanges();
    }
    // Like ReportAllChanges, but only for changes of possible values.
    std::string ReportConstraintChanges();
    // Like ReportAllChanges, but only for changes of values.
    std::string ReportValueChanges();
    // Like ReportAllChanges, but only for changes of access.
    std::string ReportAccessChanges();

    // Returns a report with the value of a_setting.
    std::string ReportValue(const DbSetting& a_setting);
    // Returns true if ReportAllChanges reports changes of a_setting. This isn't the case for
    // settings that the settings window hasn't registered, and for settings of other cameras than
    // the current one.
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

    // CreateFullReport reports the values of these settings for all cameras, not only for the
    // current camera.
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
    // The keywords from RegisterSettingsToReport, and the IDs of their settings.
    std::vector<std::pair<std::string, EDBID>> m_registeredKeywords;
    Ids m_registeredIds; // registered settings
    // The keywords for which the last call of CreateFullReportForSettings has found no setting.
    std::vector<std::string> m_unknownKeywords;
    bool m_areProfilesChanged = true;
};
