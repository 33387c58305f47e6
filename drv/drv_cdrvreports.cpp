// CDrvReports: writes settings into replies.

#include "drv/drv_cdrvreports.h"

#include <bitset>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

static constexpr DrvRegion s_regions[] = {
    {"imagecroppingregion",
     {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT,
      DB_ID_IMAGESKEWANGLE}},
    {"barcodesearchregion",
     {DB_ID_BARCODESEARCHREGIONOFFSETX, DB_ID_BARCODESEARCHREGIONOFFSETY,
      DB_ID_BARCODESEARCHREGIONWIDTH, DB_ID_BARCODESEARCHREGIONHEIGHT, DB_ID_UNDEFINED}},
};

// Values of <context>: a setting applies to the whole scanner, to bitonal images, or to color
// images.
static constexpr const char* s_machine = "$configuration";
static constexpr const char* s_bitonal = "$bitonal";
static constexpr const char* s_color = "$color";

const DrvRegion& DrvGetImageOrBarcodeRegion(const std::string& a_name)
{
    return s_regions[a_name == s_regions[1].name];
}

std::string DrvCreateSheetSortingReport(std::string_view a_reportType, std::string_view a_rulesXml)
{
    std::string report = "\t<sortmgrreply>\n\t\t<sortmgrreport>\n";
    if (!a_reportType.empty()) {
        report += "\t\t\t" + OsXmlCreateElement("sortmgrreporttype", a_reportType) + "\n";
    }
    return report.append(a_rulesXml).append("\t\t</sortmgrreport>\n\t</sortmgrreply>\n");
}

EDBBIN CDrvReports::GetCurrentCamera() { return DbGetBin(m_database.GetWindowBin()); }

// ---- Single settings

const char* CDrvReports::Find(const char* a_keyword, DbSetting* a_setting)
{
    *a_setting = {};
    const DbLookup2* const record = m_database.LookupDriverLexicon(a_keyword);
    if (record == nullptr) {
        OS_LOG_ERROR("there is no capability <%s>...", a_keyword);
        return "fail";
    }
    // For missing settings, "notavailable" is only used if the configuration allows it, because
    // older front ends don't support this status.
    const char* const missing =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_USE_NOT_AVAILABLE, 0) == 0
            ? "fail"
            : "notavailable";
    const DbSetting setting = DbGetSetting(record->id);
    if (!setting) {
        const EDBBIN bin = GetCurrentCamera();
        const bool isElsewhere = DbGetSetting(record->id, DbGetCameraOnOtherSide(bin)) ||
                                 DbGetSetting(record->id, DbGetCameraForOtherTypeAndSide(bin));
        return isElsewhere ? missing : "fail";
    }
    const EDBACCESS access = setting.GetAccess();
    if (access == DB_ACCESS_HIDDEN) {
        return missing;
    }
    *a_setting = setting;
    return access == DB_ACCESS_DISABLED ? "notavailable" : "success";
}

bool CDrvReports::GetValue(const DbSetting& a_setting, DbValueKind a_valueKind, std::string* a_text)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        *a_text = a_setting.GetString(a_valueKind);
        return true;
    }
    const int value = a_setting.GetNumber(a_valueKind);
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        *a_text = std::to_string(value);
        return true;
    }
    if (const DbValueNames* const word = a_setting.FindValueNames(value)) {
        *a_text = word->lexicon;
        return true;
    }
    OS_LOG_SEVERE("pdblookupenum is NULL id=%d bin=%d value=%d", a_setting->GetId(),
                  a_setting->GetBin(), value);
    if (a_valueKind == DbValueKind::CURRENT) {
        m_database.Dump("DbProblem.txt");
        m_database.LookupDump("DbLookupProblem.txt");
    }
    return false;
}

// Adds the elements with which each report about a setting begins. If a_regionName isn't null, the
// report is about a region, which consists of several settings and has no current value.
bool CDrvReports::AddLexiconInfo(const DbSetting& a_setting, DbValueKind a_valueKind,
                                 const char* a_regionName)
{
    const DbLookup2* const record = a_setting->GetLookupRecord();
    if (record == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL");
        return false;
    }
    m_document.AddArgument("id", a_regionName == nullptr ? record->driverLexicon : a_regionName);

    const EDBBIN bin = a_setting->GetBin();
    if (bin != DB_BIN_MACHINE) {
        const DbValueNames* const window =
            DbGetSetting(DB_ID_WINDOWBIN)
                .FindValueNames(DbGetWindowBin(a_setting->GetWindow(), bin));
        if (window == nullptr) {
            OS_LOG_ERROR("pdblookupenum is NULL");
            return false;
        }
        m_document.AddArgument("windowtag", window->lexicon);
    }

    const EDBACCESS access = a_setting.GetAccess();
    const bool isWritable = access == DB_ACCESS_READWRITE ||
                            access == DB_ACCESS_READWRITEDISABLED ||
                            access == DB_ACCESS_READWRITEHIDDEN || access == DB_ACCESS_ENABLED;
    m_document.AddArgument("readonly", isWritable ? "false" : "true");
    if (a_regionName == nullptr) {
        std::string value;
        if (!GetValue(a_setting, a_valueKind, &value)) {
            return false;
        }
        m_document.AddArgumentCheck("valuecurrent", value.c_str());
    }
    m_document.AddArgument("context", bin == DB_BIN_MACHINE ? s_machine
                                      : DbIsColorBin(bin)   ? s_color
                                                            : s_bitonal);
    if (a_valueKind == DbValueKind::DEFAULT) {
        return true;
    }
    if (bin == DB_BIN_MACHINE) {
        m_document.AddArgument("validcontext", s_machine);
    }
    if (m_database.IsIdBitonal(record->id)) {
        m_document.AddArgument("validcontext", s_bitonal);
    }
    if (m_database.IsIdColor(record->id)) {
        m_document.AddArgument("validcontext", s_color);
    }
    return true;
}

void CDrvReports::AddLimits(const DbLimits& a_limits)
{
    m_document.AddArgument("rangemin", a_limits.min);
    m_document.AddArgument("rangemax", a_limits.max);
    m_document.AddArgument("rangestep", a_limits.step);
}

void CDrvReports::AddRangeElement(const DbSetting& a_setting, DbValueKind a_valueKind,
                                  int a_xmlDepth)
{
    m_document.StartCommand("range", a_xmlDepth);
    AddLimits(a_setting.GetLimits(a_valueKind));
    m_document.FinalizeCommand("range");
}

void CDrvReports::AddValueList(const DbSetting& a_setting, DbValueKind a_valueKind)
{
    const OsGuard guard(g_dbLock);
    for (const int value : a_setting.GetValueList(a_valueKind)) {
        if (const DbValueNames* const word = a_setting.FindValueNames(value)) {
            m_document.AddArgumentCheck("value", word->lexicon);
            m_document.AddArgumentSafe("text", word->label);
        }
    }
}

bool CDrvReports::AddSetting(const DbSetting& a_setting)
{
    static constexpr const char* s_reports[][2] = {
        {},
        {"reportrange", "reportrangedefault"},
        {"reportenum", "reportenumdefault"},
        {"reportstring", "reportstringdefault"},
    };
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    for (const DbValueKind which : {DbValueKind::CURRENT, DbValueKind::DEFAULT}) {
        const char* const report = s_reports[container][which == DbValueKind::DEFAULT];
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(a_setting, which)) {
            return false;
        }
        if (container == DB_CONTAINERTYPE_RANGE) {
            AddRangeElement(a_setting, which, 2);
        } else if (container == DB_CONTAINERTYPE_ENUM) {
            m_document.StartCommand("enum", 2);
            AddValueList(a_setting, which);
            m_document.FinalizeCommand("enum");
        } else {
            m_document.AddArgument("stringmaxlength",
                                   static_cast<int>(a_setting->GetSizetMaxString()));
        }
        m_document.FinalizeCommand(report);
    }
    return true;
}

// ---- Changed settings

bool CDrvReports::AddSettingsMarkedAsChanged(const ChangesOptions& a_options)
{
    const DbSetting format =
        a_options.isFormatAlwaysAdded ? DbGetSetting(DB_ID_IMAGEFORMAT) : DbSetting();
    if (format && !AddSetting(format)) {
        return false;
    }
    std::bitset<DB_ID_LAST> reported;
    const EDBBIN current = GetCurrentCamera();
    for (const EDBNOTIFY kind : {DB_NOTIFY_VALUE, DB_NOTIFY_CONSTRAINT}) {
        const std::bitset<DB_ID_LAST> before = reported;
        for (DbSetting setting = m_database.NotifyGetFirst(kind); setting;
             setting = m_database.NotifyGetNext(kind, setting)) {
            const DbLookup2* const record = setting->GetLookupRecord();
            const EDBBIN bin = setting->GetBin();
            if (record == nullptr || *record->driverLexicon == '\0' || before[record->id] ||
                setting.GetAccess() == DB_ACCESS_HIDDEN ||
                (a_options.isOnlyCurrentCamera && bin != DB_BIN_MACHINE && bin != current)) {
                continue;
            }
            reported.set(record->id);
            if (!AddSetting(setting)) {
                return false;
            }
        }
    }
    return true;
}

// ---- Regions

bool CDrvReports::AddRegionValues(const DrvRegion& a_region, DbValueKind a_valueKind)
{
    m_document.StartCommand("region", 2);
    for (size_t index = 0; index < a_region.ids.size(); ++index) {
        if (a_region.ids[index] == DB_ID_UNDEFINED) {
            continue;
        }
        const DbSetting setting = DbGetSetting(a_region.ids[index]);
        std::string value;
        if (!setting || setting->GetContainerType() != DB_CONTAINERTYPE_RANGE ||
            !GetValue(setting, a_valueKind, &value)) {
            OS_LOG_SEVERE("%s has no range %d...", a_region.name, a_region.ids[index]);
            return false;
        }
        m_document.AddArgument(g_drvRegionElements[index], value.c_str());
        AddRangeElement(setting, a_valueKind, 3);
    }
    m_document.FinalizeCommand("region");
    return true;
}

bool CDrvReports::AddRegion(const DrvRegion& a_region)
{
    const DbSetting first = DbGetSetting(a_region.ids.front());
    if (!first) {
        OS_LOG_DEBUG("Find failed...%d", a_region.ids.front());
        return false;
    }
    for (const DbValueKind which : {DbValueKind::CURRENT, DbValueKind::DEFAULT}) {
        const char* const report =
            which == DbValueKind::DEFAULT ? "reportregiondefault" : "reportregion";
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(first, which, a_region.name) || !AddRegionValues(a_region, which)) {
            return false;
        }
        m_document.FinalizeCommand(report);
    }
    return true;
}

// ---- Windows

bool CDrvReports::AddCameraWindowList()
{
    const DbSetting windows = DbGetSetting(DB_ID_WINDOWBIN);
    m_document.StartCommand("reportwindowlist", 1);
    const OsGuard guard(g_dbLock);
    for (const int windowBin : windows.GetValueList()) {
        const DbValueNames* const tag = windows.FindValueNames(windowBin);
        if (tag == nullptr) {
            OS_LOG_SEVERE("pdblookupenum is NULL");
            return false;
        }
        const EDBBIN bin = DbGetBin(windowBin);
        const EDBID_WINDOW window = DbGetWindow(windowBin);
        const DbSetting format = DbGetSetting(DB_ID_IMAGEFORMAT, bin, window);
        const bool isEnabled = DbGetSetting(DB_ID_CAMERAENABLE, bin, window).GetNumber() ==
                               DB_ID_CAMERAENABLE_ENUM_TRUE;
        std::string value;
        if (!format || !GetValue(format, DbValueKind::CURRENT, &value)) {
            return false;
        }
        m_document.StartCommand("windowitem", 2);
        m_document.AddArgument("windowtag", tag->lexicon);
        m_document.AddArgument("cameratype", DbIsRearBin(bin) ? "rear" : "front");
        m_document.AddArgument("imageformat", value.c_str());
        m_document.AddArgument("windowenabled", isEnabled ? "true" : "false");
        m_document.AddArgument("link", "");
        m_document.AddArgument("override", "");
        m_document.StartCommand("enum", 3);
        m_document.AddArgument("id", format->GetLookupRecord()->driverLexicon);
        AddValueList(format, DbValueKind::CURRENT);
        m_document.FinalizeCommand("enum");
        m_document.FinalizeCommand("windowitem");
    }
    m_document.FinalizeCommand("reportwindowlist");
    return true;
}
