// Capabilities as replies describe them.

#include "drv/drv_cdrvreports.h"

#include <bitset>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cfgtags.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"

static constexpr DrvRegion s_regions[] = {
    {"imagecroppingregion",
     {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT,
      DB_ID_IMAGESKEWANGLE}},
    {"barcodesearchregion",
     {DB_ID_BARCODESEARCHREGIONOFFSETX, DB_ID_BARCODESEARCHREGIONOFFSETY,
      DB_ID_BARCODESEARCHREGIONWIDTH, DB_ID_BARCODESEARCHREGIONHEIGHT, DB_ID_UNDEFINED}},
};

// Which settings a capability belongs to.
static constexpr const char* s_machine = "$configuration";
static constexpr const char* s_bitonal = "$bitonal";
static constexpr const char* s_color = "$color";

const DrvRegion& DrvRegionOf(const std::string& a_name)
{
    return s_regions[a_name == s_regions[1].name];
}

EDBBIN CDrvReports::CurrentBin()
{
    return CDatabase::GetBinFromWindowBin(m_database.GetWindowBin());
}

// ---- One capability

const char* CDrvReports::Find(const char* a_word, CDbDatum** a_datum)
{
    *a_datum = nullptr;
    const DbLookup2* const record = m_database.LookupDriverLexicon(a_word);
    if (record == nullptr) {
        OS_LOG_ERROR("there is no capability <%s>...", a_word);
        return "fail";
    }
    // Old callers know no "notavailable".
    const char* const missing =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_USE_NOT_AVAILABLE, 0) == 0
            ? "fail"
            : "notavailable";
    CDbDatum* const datum = m_database.Find(record->id);
    if (datum == nullptr) {
        const EDBBIN bin = CurrentBin();
        const bool isElsewhere =
            m_database.FindInBin(CDatabase::GetBinOtherSide(bin), record->id) != nullptr ||
            m_database.FindInBin(CDatabase::GetBinOppositeImageSide(bin), record->id) != nullptr;
        return isElsewhere ? missing : "fail";
    }
    const EDBACCESS access = m_database.GetAccess(datum);
    if (access == DB_ACCESS_HIDDEN) {
        return missing;
    }
    *a_datum = datum;
    return access == DB_ACCESS_DISABLED ? "notavailable" : "success";
}

bool CDrvReports::GetValue(CDbDatum* a_datum, bool a_isDefault, std::string* a_text)
{
    switch (m_database.GetContainerType(a_datum)) {
    case DB_CONTAINERTYPE_STRING:
        *a_text = a_isDefault ? m_database.GetDefaultString(a_datum)
                              : m_database.GetCurrentString(a_datum);
        return true;
    case DB_CONTAINERTYPE_RANGE:
        *a_text = std::to_string(a_isDefault ? m_database.GetDefaultLong(a_datum)
                                             : m_database.GetCurrentLong(a_datum));
        return true;
    case DB_CONTAINERTYPE_ENUM: {
        const int value =
            a_isDefault ? m_database.GetDefaultLong(a_datum) : m_database.GetCurrentLong(a_datum);
        const DbLookupEnum* const word =
            m_database.LookupDbEnum(m_database.LookupGet(a_datum), value);
        if (word != nullptr) {
            *a_text = word->lexicon;
            return true;
        }
        OS_LOG_SEVERE("pdblookupenum is NULL id=%d bin=%d value=%d", m_database.GetId(a_datum),
                      m_database.GetBin(a_datum), value);
        if (!a_isDefault) {
            std::ignore = m_database.Dump("DbProblem.txt"); // the line above stands either way
            m_database.LookupDump("DbLookupProblem.txt");
        }
        return false;
    }
    }
    return false;
}

// What stands in front of each report. Under another id the capability stands for several, and no
// value is its.
bool CDrvReports::AddLexiconInfo(CDbDatum* a_datum, bool a_isDefault, const char* a_id)
{
    const DbLookup2* const record = m_database.LookupGet(a_datum);
    if (record == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL");
        return false;
    }
    m_document.AddArgument("id", a_id == nullptr ? record->driverLexicon : a_id);

    const EDBBIN bin = m_database.GetBin(a_datum);
    if (bin != DB_BIN_MACHINE) {
        const DbLookupEnum* const window = m_database.LookupDbEnum(
            m_database.LookupEdbid(DB_ID_WINDOWBIN),
            CDatabase::ComposeWindowBin(m_database.GetWindow(a_datum), bin));
        if (window == nullptr) {
            OS_LOG_ERROR("pdblookupenum is NULL");
            return false;
        }
        m_document.AddArgument("windowtag", window->lexicon);
    }

    const EDBACCESS access = m_database.GetAccess(a_datum);
    const bool isWritable = access == DB_ACCESS_READWRITE ||
                            access == DB_ACCESS_READWRITEDISABLED ||
                            access == DB_ACCESS_READWRITEHIDDEN || access == DB_ACCESS_ENABLED;
    m_document.AddArgument("readonly", isWritable ? "false" : "true");
    if (a_id == nullptr) {
        std::string value;
        if (!GetValue(a_datum, a_isDefault, &value)) {
            return false;
        }
        m_document.AddArgumentCheck("valuecurrent", value.c_str());
    }
    m_document.AddArgument("context", bin == DB_BIN_MACHINE ? s_machine
                                      : DbIsColorBin(bin)   ? s_color
                                                            : s_bitonal);
    if (a_isDefault) {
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

void CDrvReports::AddRange(CDbDatum* a_datum, bool a_isDefault, int a_depth)
{
    m_document.StartCommand("range", a_depth);
    m_document.AddArgument("rangemin", a_isDefault ? m_database.RangeGetDefaultMin(a_datum)
                                                   : m_database.RangeGetCurrentMin(a_datum));
    m_document.AddArgument("rangemax", a_isDefault ? m_database.RangeGetDefaultMax(a_datum)
                                                   : m_database.RangeGetCurrentMax(a_datum));
    m_document.AddArgument("rangestep", a_isDefault ? m_database.RangeGetDefaultStep(a_datum)
                                                    : m_database.RangeGetCurrentStep(a_datum));
    m_document.FinalizeCommand("range");
}

void CDrvReports::AddValue(const char* a_word, const char* a_label)
{
    m_document.AddArgument("value", a_word);
    m_document.AddArgumentSafe("text", a_label);
}

void CDrvReports::AddList(CDbDatum* a_datum, bool a_isDefault)
{
    DbLookup2* const record = m_database.LookupGet(a_datum);
    const int count = a_isDefault ? m_database.EnumGetDefaultItemCount(a_datum)
                                  : m_database.EnumGetItemCount(a_datum);
    m_document.StartCommand("enum", 2);
    for (int index = 0; index < count; ++index) {
        const int value = a_isDefault ? m_database.EnumGetDefaultItem(a_datum, index)
                                      : m_database.EnumGetItem(a_datum, index);
        if (const DbLookupEnum* const word = m_database.LookupDbEnum(record, value)) {
            AddValue(word->lexicon, word->label);
        }
    }
    m_document.FinalizeCommand("enum");
}

bool CDrvReports::AddCapability(CDbDatum* a_datum)
{
    static constexpr const char* s_reports[][2] = {
        {},
        {"reportrange", "reportrangedefault"},
        {"reportenum", "reportenumdefault"},
        {"reportstring", "reportstringdefault"},
    };
    const EDBCONTAINERTYPE container = m_database.GetContainerType(a_datum);
    for (const bool isDefault : {false, true}) {
        const char* const report = s_reports[container][isDefault];
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(a_datum, isDefault)) {
            return false;
        }
        if (container == DB_CONTAINERTYPE_RANGE) {
            AddRange(a_datum, isDefault, 2);
        } else if (container == DB_CONTAINERTYPE_ENUM) {
            AddList(a_datum, isDefault);
        } else {
            m_document.AddArgument("stringmaxlength", m_database.StringGetMaxLength(a_datum));
        }
        m_document.FinalizeCommand(report);
    }
    return true;
}

// ---- All that has changed

bool CDrvReports::AddChanges(bool a_isOfCurrentBin)
{
    if (CDbDatum* const format = m_database.Find(DB_ID_IMAGEFORMAT);
        format != nullptr && !AddCapability(format)) {
        return false;
    }
    std::bitset<DB_ID_LAST> reported;
    const EDBBIN current = CurrentBin();
    for (const unsigned kind : {DB_NOTIFY_VALUE, DB_NOTIFY_CONSTRAINT}) {
        const std::bitset<DB_ID_LAST> before = reported;
        for (CDbDatum* datum = m_database.NotifyGetFirst(kind); datum != nullptr;
             datum = m_database.NotifyGetNext(kind, datum)) {
            const DbLookup2* const record = m_database.LookupGet(datum);
            const EDBBIN bin = m_database.GetBin(datum);
            if (record == nullptr || *record->driverLexicon == '\0' || before[record->id] ||
                m_database.GetAccess(datum) == DB_ACCESS_HIDDEN ||
                (a_isOfCurrentBin && bin != DB_BIN_MACHINE && bin != current)) {
                continue;
            }
            reported.set(record->id);
            if (!AddCapability(datum)) {
                return false;
            }
        }
    }
    return true;
}

// ---- Frames

bool CDrvReports::AddRegionValues(const DrvRegion& a_region, bool a_isDefault)
{
    m_document.StartCommand("region", 2);
    for (size_t index = 0; index < a_region.ids.size(); ++index) {
        if (a_region.ids[index] == DB_ID_UNDEFINED) {
            continue;
        }
        CDbDatum* const datum = m_database.Find(a_region.ids[index]);
        std::string value;
        if (datum == nullptr || m_database.GetContainerType(datum) != DB_CONTAINERTYPE_RANGE ||
            !GetValue(datum, a_isDefault, &value)) {
            OS_LOG_SEVERE("%s has no range %d...", a_region.name, a_region.ids[index]);
            return false;
        }
        m_document.AddArgument(g_drvRegionElements[index], value.c_str());
        AddRange(datum, a_isDefault, 3);
    }
    m_document.FinalizeCommand("region");
    return true;
}

bool CDrvReports::AddRegion(const DrvRegion& a_region)
{
    CDbDatum* const first = m_database.Find(a_region.ids.front());
    if (first == nullptr) {
        OS_LOG_DEBUG("Find failed...%d", a_region.ids.front());
        return false;
    }
    for (const bool isDefault : {false, true}) {
        const char* const report = isDefault ? "reportregiondefault" : "reportregion";
        m_document.StartCommand(report, 1);
        if (!AddLexiconInfo(first, isDefault, a_region.name) ||
            !AddRegionValues(a_region, isDefault)) {
            return false;
        }
        m_document.FinalizeCommand(report);
    }
    return true;
}

// ---- Windows

bool CDrvReports::AddWindowList()
{
    CDbDatum* const windows = m_database.Find(DB_ID_WINDOWBIN);
    DbLookup2* const tags = m_database.LookupEdbid(DB_ID_WINDOWBIN);
    DbLookup2* const formats = m_database.LookupEdbid(DB_ID_IMAGEFORMAT);
    m_document.StartCommand("reportwindowlist", 1);
    const int count = windows == nullptr ? 0 : m_database.EnumGetItemCount(windows);
    for (int index = 0; index < count; ++index) {
        const int windowBin = m_database.EnumGetItem(windows, index);
        const DbLookupEnum* const tag = m_database.LookupDbEnum(tags, windowBin);
        if (tag == nullptr) {
            OS_LOG_SEVERE("pdblookupenum is NULL");
            return false;
        }
        CDbDatum* const format = m_database.FindInWindowBin(windowBin, DB_ID_IMAGEFORMAT);
        CDbDatum* const enable = m_database.FindInWindowBin(windowBin, DB_ID_CAMERAENABLE);
        const bool isEnabled = enable != nullptr &&
                               m_database.GetAccess(enable) != DB_ACCESS_UNDEFINED &&
                               m_database.GetCurrentLong(enable) == DB_ID_CAMERAENABLE_ENUM_TRUE;
        std::string value;
        if (format == nullptr || !GetValue(format, false, &value)) {
            return false;
        }
        m_document.StartCommand("windowitem", 2);
        m_document.AddArgument("windowtag", tag->lexicon);
        m_document.AddArgument("cameratype", DbIsRearBin(CDatabase::GetBinFromWindowBin(windowBin))
                                                 ? "rear"
                                                 : "front");
        m_document.AddArgument("imageformat", value.c_str());
        m_document.AddArgument("windowenabled", isEnabled ? "true" : "false");
        m_document.AddArgument("link", "");
        m_document.AddArgument("override", "");
        m_document.StartCommand("enum", 3);
        m_document.AddArgument("id", formats->driverLexicon);
        for (int each = 0; each < m_database.EnumGetItemCount(format); ++each) {
            if (const DbLookupEnum* const word =
                    m_database.LookupDbEnum(formats, m_database.EnumGetItem(format, each))) {
                AddValue(word->lexicon, word->label);
            }
        }
        m_document.FinalizeCommand("enum");
        m_document.FinalizeCommand("windowitem");
    }
    m_document.FinalizeCommand("reportwindowlist");
    return true;
}
