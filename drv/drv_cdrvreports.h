// CDrvReports: writes settings into replies, with their values and the values that can be chosen.

#pragma once

#include <array>
#include <string>
#include <string_view>

#include "db/values/db_setting.h"

class CDatabase;
class COsXmlTask;

// The settings for the position, size and angle of a region on the sheet, in the order of
// g_drvRegionElements. The last ID is DB_ID_UNDEFINED if the region can't be rotated.
struct DrvRegion {
    const char* name;
    std::array<EDBID, 5> ids;
};
inline constexpr std::array g_drvRegionElements = {"imageoffsetx", "imageoffsety", "imagewidth",
                                                   "imageheight", "imageskewangle"};
// Returns the region in which the scanner searches for barcodes if a_name is "barcodesearchregion".
// Otherwise, returns the region of the image.
const DrvRegion& DrvGetImageOrBarcodeRegion(const std::string& a_name);

// Returns a <sortmgrreply> element with a_rulesXml, the rules by which the scanner sorts sheets.
// a_reportType says what a_rulesXml contains, such as "completelist" or "changes", and may be
// empty.
std::string DrvCreateSheetSortingReport(std::string_view a_reportType, std::string_view a_rulesXml);

// Writes settings into a reply. The caller begins and finishes the reply (a_document). If one of
// the functions returns false, the reply is incomplete and must not be used.
class CDrvReports {
public:
    CDrvReports(CDatabase& a_database, COsXmlTask& a_document)
        : m_database(a_database), m_document(a_document)
    {
    }

    // Sets *a_setting to the setting with the keyword a_keyword. Returns the status for the reply.
    // *a_setting is empty if the reply should only contain the status.
    const char* Find(const char* a_keyword, DbSetting* a_setting);

    // Adds a setting to the reply, with its current value, its default, and the values that can be
    // chosen.
    bool AddSetting(const DbSetting& a_setting);
    // Options that determine which settings AddSettingsMarkedAsChanged adds.
    struct ChangesOptions {
        // If true, AddSettingsMarkedAsChanged only adds settings of the current camera and of the
        // whole scanner.
        bool isOnlyCurrentCamera = false;
        // If true, AddSettingsMarkedAsChanged first adds the image format, even if it hasn't
        // changed.
        bool isFormatAlwaysAdded = true;
    };
    // Adds the changed settings to the reply: those that have changed since
    // CDatabase::NotifyResetAll was called. Returns false on errors.
    bool AddSettingsMarkedAsChanged(const ChangesOptions& a_options);
    bool AddSettingsMarkedAsChanged() { return AddSettingsMarkedAsChanged({}); }
    bool AddRegion(const DrvRegion& a_region);
    bool AddCameraWindowList();

    // Adds a list of values to the reply: the values that can be chosen now (DbValueKind::CURRENT),
    // or all values that the scanner supports (DbValueKind::DEFAULT).
    void AddValueList(const DbSetting& a_setting, DbValueKind a_valueKind);
    // Adds the minimum, maximum and step of a number to the reply.
    void AddLimits(const DbLimits& a_limits);

private:
    bool AddLexiconInfo(const DbSetting& a_setting, DbValueKind a_valueKind,
                        const char* a_regionName = nullptr);
    bool AddRegionValues(const DrvRegion& a_region, DbValueKind a_valueKind);
    void AddRangeElement(const DbSetting& a_setting, DbValueKind a_valueKind, int a_xmlDepth);
    bool GetValue(const DbSetting& a_setting, DbValueKind a_valueKind, std::string* a_text);
    EDBBIN GetCurrentCamera();

    CDatabase& m_database;
    COsXmlTask& m_document;
};
