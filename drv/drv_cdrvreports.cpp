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

const DrvRegion& DrvRegionOf(const std::string& a_name)
{
    return s_regions[a_name == s_regions[1].name];
}

std::string DrvSortingReport(std::string_view a_type, std::string_view a_rules)
{
    std::string report = "\t<sortmgrreply>\n\t\t<sortmgrreport>\n";
    if (!a_type.empty()) {
        report += "\t\t\t" + OsXmlMake("sortmgrreporttype", a_type) + "\n";
    }
    return report.append(a_rules).append("\t\t</sortmgrreport>\n\t</sortmgrreply>\n");
}

EDBBIN CDrvReports::CurrentBin() { return DbBinOf(m_database.GetWindowBin()); }

// ---- Single settings

const char* CDrvReports::Find(const char* a_word, DbSetting* a_setting)
{
    *a_setting = {};
    const DbLookup2* const record = m_database.LookupDriverLexicon(a_word);
    if (record == nullptr) {
        OS_LOG_ERROR("there is no capability <%s>...", a_word);
        return "fail";
    }
    // "notavailable" is only used if the configuration allows it, because older front ends don't
    // support this status.
    const char* const missing =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_USE_NOT_AVAILABLE, 0) == 0
            ? "fail"
            : "notavailable";
    const DbSetting setting = DbAt(record->id);
    if (!setting) {
        const EDBBIN bin = CurrentBin();
        const bool isElsewhere =
            DbAt(record->id, DbOtherSide(bin)) || DbAt(record->id, DbOppositeImage(bin));
        return isElsewhere ? missing : "fail";
    }
    const EDBACCESS access = setting.Access();
    if (access == DB_ACCESS_HIDDEN) {
        return missing;
    }
    *a_setting = setting;
    return access == DB_ACCESS_DISABLED ? "notavailable" : "success";
}

bool CDrvReports::GetValue(const DbSetting& a_setting, DbOf a_which, std::string* a_text)
{
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_STRING) {
        *a_text = a_setting.Text(a_which);
        return true;
    }
    const int value = a_setting.Number(a_which);
    if (a_setting->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
        *a_text = std::to_string(value);
        return true;
    }
    if (const DbLookupEnum* const word = a_setting.Word(value)) {
        *a_text = word->lexicon;
        return true;
    }
    OS_LOG_SEVERE("pdblookupenum is NULL id=%d bin=%d value=%d", a_setting->GetId(),
                  a_setting->GetBin(), value);
    if (a_which == DbOf::NOW) {
        m_database.Dump("DbProblem.txt");
        m_database.LookupDump("DbLookupProblem.txt");
    }
    return false;
}

// Adds the elements with which each report about a setting begins. If a_id isn't null, it is the
// name of a region. The report is then about several settings, so it has no current value.
bool CDrvReports::AddLexiconInfo(const DbSetting& a_setting, DbOf a_which, const char* a_id)
{
    const DbLookup2* const record = a_setting->GetLookup();
    if (record == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL");
        return false;
    }
    m_document.AddArgument("id", a_id == nullptr ? record->driverLexicon : a_id);

    const EDBBIN bin = a_setting->GetBin();
    if (bin != DB_BIN_MACHINE) {
        const DbLookupEnum* const window =
            DbAt(DB_ID_WINDOWBIN).Word(DbWindowBin(a_setting->GetWindow(), bin));
        if (window == nullptr) {
            OS_LOG_ERROR("pdblookupenum is NULL");
            return false;
        }
        m_document.AddArgument("windowtag", window->lexicon);
    }

    const EDBACCESS access = a_setting.Access();
    const bool isWritable = access == DB_ACCESS_READWRITE ||
                            access == DB_ACCESS_READWRITEDISABLED ||
                            access == DB_ACCESS_READWRITEHIDDEN || access == DB_ACCESS_ENABLED;
    m_document.AddArgument("readonly", isWritable ? "false" : "true");
    if (a_id == nullptr) {
        std::string value;
        if (!GetValue(a_setting, a_which, &value)) {
            return false;
        }
        m_document.AddArgumentCheck("valuecurrent", value.c_str());
    }
    m_document.AddArgument("context", bin == DB_BIN_MACHINE ? s_machine
                                      : DbIsColorBin(bin)   ? s_color
                                                            : s_bitonal);
    if (a_which == DbOf::DEFAULT) {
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

void CDrvReports::AddRange(const DbSetting& a_setting, DbOf a_which, int a_depth)
{
    m_document.StartCommand("range", a_depth);
    AddLimits(a_setting.Limits(a_which));
    m_document.FinalizeCommand("range");
}

void CDrvReports::AddList(const DbSetting& a_setting, DbOf a_which)
{
    const OsGuard guard(g_dbLock);
    for (const int value : a_setting.List(a_which)) {
        if (const DbLookupEnum* const word = a_setting.Word(value)) {
            m_document.AddArgumentCheck("value", word->lexicon);
            m_document.AddArgumentSafe("text", word->label);
        }
    }
}

bool CDrvReports::AddCapability(const DbSetting& a_setting)
{
    static constexpr const char* s_reports[][2] = {
        {},
        {"reportrange", "reportrangedefault"},
        {"reportenum", "reportenumdefault"},
        {"reportstring", "reportstringdefault"},
    };
    const EDBCONTAINERTYPE container = a_setting->GetContainerType();
    for (const DbOf which : {DbOf::NOW, DbOf::DEFAULT}) {
        const char* const report = s_reports[container][which == DbOf::DEFAULT];
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(a_setting, which)) {
            return false;
        }
        if (container == DB_CONTAINERTYPE_RANGE) {
            AddRange(a_setting, which, 2);
        } else if (container == DB_CONTAINERTYPE_ENUM) {
            m_document.StartCommand("enum", 2);
            AddList(a_setting, which);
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

bool CDrvReports::AddChanges(const Changes& a_which)
{
    const DbSetting format = a_which.isWithFormat ? DbAt(DB_ID_IMAGEFORMAT) : DbSetting();
    if (format && !AddCapability(format)) {
        return false;
    }
    std::bitset<DB_ID_LAST> reported;
    const EDBBIN current = CurrentBin();
    for (const EDBNOTIFY kind : {DB_NOTIFY_VALUE, DB_NOTIFY_CONSTRAINT}) {
        const std::bitset<DB_ID_LAST> before = reported;
        for (DbSetting setting = m_database.NotifyGetFirst(kind); setting;
             setting = m_database.NotifyGetNext(kind, setting)) {
            const DbLookup2* const record = setting->GetLookup();
            const EDBBIN bin = setting->GetBin();
            if (record == nullptr || *record->driverLexicon == '\0' || before[record->id] ||
                setting.Access() == DB_ACCESS_HIDDEN ||
                (a_which.isOfCurrentBin && bin != DB_BIN_MACHINE && bin != current)) {
                continue;
            }
            reported.set(record->id);
            if (!AddCapability(setting)) {
                return false;
            }
        }
    }
    return true;
}

// ---- Regions

bool CDrvReports::AddRegionValues(const DrvRegion& a_region, DbOf a_which)
{
    m_document.StartCommand("region", 2);
    for (size_t index = 0; index < a_region.ids.size(); ++index) {
        if (a_region.ids[index] == DB_ID_UNDEFINED) {
            continue;
        }
        const DbSetting setting = DbAt(a_region.ids[index]);
        std::string value;
        if (!setting || setting->GetContainerType() != DB_CONTAINERTYPE_RANGE ||
            !GetValue(setting, a_which, &value)) {
            OS_LOG_SEVERE("%s has no range %d...", a_region.name, a_region.ids[index]);
            return false;
        }
        m_document.AddArgument(g_drvRegionElements[index], value.c_str());
        AddRange(setting, a_which, 3);
    }
    m_document.FinalizeCommand("region");
    return true;
}

bool CDrvReports::AddRegion(const DrvRegion& a_region)
{
    const DbSetting first = DbAt(a_region.ids.front());
    if (!first) {
        OS_LOG_DEBUG("Find failed...%d", a_region.ids.front());
        return false;
    }
    for (const DbOf which : {DbOf::NOW, DbOf::DEFAULT}) {
        const char* const report = which == DbOf::DEFAULT ? "reportregiondefault" : "reportregion";
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(first, which, a_region.name) || !AddRegionValues(a_region, which)) {
            return false;
        }
        m_document.FinalizeCommand(report);
    }
    return true;
}

// ---- Windows

bool CDrvReports::AddWindowList()
{
    const DbSetting windows = DbAt(DB_ID_WINDOWBIN);
    m_document.StartCommand("reportwindowlist", 1);
    const OsGuard guard(g_dbLock);
    for (const int windowBin : windows.List()) {
        const DbLookupEnum* const tag = windows.Word(windowBin);
        if (tag == nullptr) {
            OS_LOG_SEVERE("pdblookupenum is NULL");
            return false;
        }
        const EDBBIN bin = DbBinOf(windowBin);
        const EDBID_WINDOW window = DbWindowOf(windowBin);
        const DbSetting format = DbAt(DB_ID_IMAGEFORMAT, bin, window);
        const bool isEnabled =
            DbAt(DB_ID_CAMERAENABLE, bin, window).Number() == DB_ID_CAMERAENABLE_ENUM_TRUE;
        std::string value;
        if (!format || !GetValue(format, DbOf::NOW, &value)) {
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
        m_document.AddArgument("id", format->GetLookup()->driverLexicon);
        AddList(format, DbOf::NOW);
        m_document.FinalizeCommand("enum");
        m_document.FinalizeCommand("windowitem");
    }
    m_document.FinalizeCommand("reportwindowlist");
    return true;
}
