// Creates the <reportinquiry> element, which describes to the front end what the opened scanner
// supports.

#include "dev/dev_reportinquiry.h"

#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"

namespace {

// Size of the buffer for the report in bytes. The part about sorting sheets into trays can be very
// long.
constexpr size_t s_maxBytes = 0x80000;

// A feature that is reported if the scanner has the setting `capability`, and the model's
// configuration contains the keys `key` and `otherKey`. Members that aren't set are ignored.
struct Feature {
    const char* id;
    int capability = 0;
    const char* key = nullptr;
    const char* otherKey = nullptr;
};
constexpr Feature s_features[] = {
    {"autocolorcontent", DB_ID_AUTOCOLORCONTENT},
    {"autocolorignorebackground", DB_ID_AUTOCOLORIGNOREBACKGROUND},
    {"barcodeenhancement", DB_ID_BARCODEENHANCEMENT},
    {"ecdoenum", DB_ID_ECDO},
    {"ecdoincludenondropped", DB_ID_ECDOINCLUDENONDROPPED},
    {"holefillenabled", DB_ID_HOLEFILLENABLED},
    {"ia", 0, "ia"},
    {"iacheckdigit", DB_ID_CHECKDIGIT},
    {"paperdetectable", 0, "paperdetectable"},
    {"powerofftimeoutenabled", DB_ID_POWEROFFTIMEOUTENABLED},
    {"preview", 0, "preview"},
    {"printerhighres", 0, "printerhighres"},
    {"printerwritesequencemessage1", DB_ID_PRINTERWRITESEQUENCEMESSAGE1},
    {"printerwritesequencemessage2", DB_ID_PRINTERWRITESEQUENCEMESSAGE2},
    {"printerwritesequencemessage3", DB_ID_PRINTERWRITESEQUENCEMESSAGE3},
    {"printerwritesequencemessage4", DB_ID_PRINTERWRITESEQUENCEMESSAGE4},
    {"printerwritesequencemessage5", DB_ID_PRINTERWRITESEQUENCEMESSAGE5},
    {"printerwritesequencemessage6", DB_ID_PRINTERWRITESEQUENCEMESSAGE6},
    {"printonimage", 0, "printonimage"},
    {"prompttostart", 0, "prompttostart"},
    {"dualstacking", 0, "dualstacking"},
    {"dualstackingpatchtype10thru15", 0, "dualstacking", "dualstackingpatchtype10thru15"},
    {"cartridgedetect", 0, "cartridgedetect"},
    {"textenhancement", DB_ID_TEXTENHANCEMENT},
    {"endofsheet"},
    {"stamp", 0, "stamp"},
    {"stampedstringsupported", 0, "stamp", "stampedstringsupported"},
    {"stavemarkbasic", 0, "stavemarkbasic"},
    {"eolreset", 0, "eolreset"},
    {"snaptosize", 0, "snaptosize"},
};

// Settings whose available values are reported.
constexpr EDBID s_reportedSettings[] = {
    DB_ID_FEEDERMODE,
    DB_ID_BACKGROUND,
    DB_ID_BLANKPAGEMODE,
    DB_ID_DOCUMENTTYPE,
    DB_ID_NOISEFILTER,
    DB_ID_CROPPINGMODE,
    DB_ID_ORTHOGONALROTATE,
    DB_ID_MULTIFEEDRESPONSE,
    DB_ID_PAPERJAMRESPONSE,
    DB_ID_PAPERSOURCE,
    DB_ID_TOGGLEPATCH,
    DB_ID_COLORBRIGHTNESSMODE,
    DB_ID_COLORBALANCEMODE,
    DB_ID_IMAGEEDGEFILL,
    DB_ID_PRINTERFONT,
    DB_ID_PRINTERINDEXFORMAT,
    DB_ID_PRINTERINDEXINCREMENT,
    DB_ID_PRINTERINDEXRESET,
    DB_ID_TRANSPORTTIMEOUTRESPONSE,
    DB_ID_ADFACTIVEFEED,
    DB_ID_ADFSEPARATION,
    DB_ID_SLEEVEDOCUMENT,
    DB_ID_SLEEVEMULTIDOCLOCATE,
    DB_ID_FLATBEDMULTIDOCLOCATE,
    DB_ID_SPLITDOCUMENTCOUNT,
    DB_ID_SPLITDOCUMENTLENGTHMODE,
    DB_ID_FEEDGUARDIAN,
};

// A range in the report that consists of the minimum and maximum of a setting.
struct SettingRange {
    const char* id;
    EDBID capability;
    const char* key = nullptr; // if set, the configuration must have `key` or `otherKey`
    const char* otherKey = nullptr;
};
constexpr SettingRange s_limits[] = {
    {"multifeedlength", DB_ID_PAGESIZELIMIT},
    {"printerposition", DB_ID_PRINTERPOSITION},
    {"printonimagepositionx", DB_ID_PRINTONIMAGEPOSITIONX, "printonimage"},
    {"printonimagepositiony", DB_ID_PRINTONIMAGEPOSITIONY, "printonimage"},
    {"printerindexresetvalue", DB_ID_PRINTERINDEXRESETVALUE},
    {"printerfontresize", DB_ID_PRINTERFONTRESIZE, "printer", "printonimage"},
};

class InquiryWriter {
public:
    explicit InquiryWriter(CDatabase& a_database)
        : m_database(a_database), m_task(nullptr, s_maxBytes)
    {
    }
    std::string CreateInquiry();

private:
    using Values = std::vector<std::string>;

    bool HasConfigKey(const char* a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON)
    {
        return m_database.Config().Exists(a_key, a_device);
    }
    std::string GetConfigString(const char* a_key, EDBCONFIGTARGET a_device);
    Values GetConfigList(const char* a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    Values GetFirstConfigValue(const char* a_key,
                               EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);

    void AddEnum(const char* a_id, const Values& a_values, int a_depth = 1);
    // Adds nothing and returns false if a_values is empty.
    bool AddEnumIfNotEmpty(const char* a_id, const Values& a_values);
    void AddRange(const char* a_id, int64_t a_min, int64_t a_max);
    void AddConfigRange(const char* a_id, EDBCONFIGTARGET a_device);

    void AddModel();
    void AddRanges();
    void AddReportedSettings();
    void AddPossibleValues(EDBID a_settingId);
    void AddOutputOptions();
    void AddFeatures();
    void AddSortingOptions();

    CDatabase& m_database;
    COsXmlTask m_task;
    EDBCONFIGTARGET m_mainDevice = DB_CONFIGTARGET_ADF; // or the flatbed if there is no feeder
};

std::string InquiryWriter::GetConfigString(const char* a_key, EDBCONFIGTARGET a_device)
{
    return HasConfigKey(a_key, a_device)
               ? OsStrOrDefault(m_database.Config().GetString(a_key, a_device))
               : "";
}

InquiryWriter::Values InquiryWriter::GetConfigList(const char* a_key, EDBCONFIGTARGET a_device)
{
    Values members;
    for (const char* member = m_database.Config().EnumGetFirst(a_key, a_device); member != nullptr;
         member = m_database.Config().EnumGetNext(a_key, member, a_device)) {
        members.emplace_back(member);
    }
    return members;
}

InquiryWriter::Values InquiryWriter::GetFirstConfigValue(const char* a_key,
                                                         EDBCONFIGTARGET a_device)
{
    const std::string first = OsStrOrDefault(m_database.Config().EnumGetFirst(a_key, a_device));
    return first.empty() ? Values() : Values{first};
}

void InquiryWriter::AddEnum(const char* a_id, const Values& a_values, int a_depth)
{
    m_task.StartCommand("enum", a_depth);
    m_task.AddArgument("id", a_id);
    for (const std::string& member : a_values) {
        m_task.AddArgumentCheck("value", member.c_str());
    }
    m_task.FinalizeCommand("enum");
}

bool InquiryWriter::AddEnumIfNotEmpty(const char* a_id, const Values& a_values)
{
    if (!a_values.empty()) {
        AddEnum(a_id, a_values);
    }
    return !a_values.empty();
}

void InquiryWriter::AddRange(const char* a_id, int64_t a_min, int64_t a_max)
{
    m_task.StartCommand("range", 1);
    m_task.AddArgument("id", a_id);
    m_task.AddArgument("rangemin", static_cast<int>(a_min));
    m_task.AddArgument("rangemax", static_cast<int>(a_max));
    m_task.FinalizeCommand("range");
}

void InquiryWriter::AddConfigRange(const char* a_id, EDBCONFIGTARGET a_device)
{
    AddRange(a_id, static_cast<int64_t>(m_database.Config().RangeGetMin(a_id, a_device)),
             static_cast<int64_t>(m_database.Config().RangeGetMax(a_id, a_device)));
}

void InquiryWriter::AddModel()
{
    if (!HasConfigKey("model", DB_CONFIGTARGET_ADF) &&
        HasConfigKey("model", DB_CONFIGTARGET_FLATBED)) {
        m_mainDevice = DB_CONFIGTARGET_FLATBED;
    }
    const std::string model = GetConfigString("model", m_mainDevice);
    if (!model.empty()) {
        m_task.StartCommand("string", 1);
        m_task.AddArgument("id", "model");
        m_task.AddArgumentCheck("value", model.c_str());
        m_task.FinalizeCommand("string");
    }
    if (!AddEnumIfNotEmpty("barcodetype", GetConfigList("barcodetype", m_mainDevice))) {
        AddEnumIfNotEmpty("barcodetype", GetConfigList("mirel_barcodetype", m_mainDevice));
    }
    AddEnumIfNotEmpty("barcodesearchmode", GetConfigList("barcodesearchmode", m_mainDevice));
    AddEnumIfNotEmpty("barcodesearcharea", GetConfigList("barcodesearcharea", m_mainDevice));
    if (HasConfigKey(m_mainDevice == DB_CONFIGTARGET_ADF ? "barcodecount_adf_rangemax"
                                                         : "barcodecount_flatbed_rangemax")) {
        AddConfigRange("barcodecount", m_mainDevice);
    }
    AddEnum("cameratype", GetConfigList("cameratype"));
    AddEnumIfNotEmpty("consumablemetertype", GetConfigList("consumablemetertype"));
    if (m_database.IsIdSupported(DB_ID_DIAGCLEANMODE)) {
        AddEnum("diagnostictype", {"diagcleanmode"});
    }
    const Values front = GetFirstConfigValue("frontside", m_mainDevice);
    AddEnum("frontside", front.empty() ? GetFirstConfigValue("frontside") : front);
    AddEnum("imageformat", GetConfigList("imageformat"));
    if (m_database.Config().EnumExists("indexingformat", "none")) {
        AddEnum("indexingformat", GetConfigList("indexingformat"));
    }
    if (HasConfigKey("printer")) {
        AddEnum("printer", {GetConfigString("printer", DB_CONFIGTARGET_COMMON)});
    }
}

void InquiryWriter::AddRanges()
{
    for (const auto& [id, capability, key, otherKey] : s_limits) {
        const bool isThere =
            key == nullptr || HasConfigKey(key) || (otherKey != nullptr && HasConfigKey(otherKey));
        if (const DbSetting datum = isThere ? DbGetSetting(capability) : DbSetting()) {
            const DbLimits limits = datum.GetLimits();
            AddRange(id, limits.min, limits.max);
        }
    }
    if (m_database.IsIdSupported(DB_ID_PATCHTYPE10)) {
        AddEnumIfNotEmpty("patchtypeaction", GetConfigList("patchtypeaction"));
    }
    AddEnum("resolutionxoptical", GetFirstConfigValue("resolutionxoptical"));
    const std::string alignment = GetConfigString("sheetalignment", DB_CONFIGTARGET_FLATBED);
    if (!alignment.empty()) {
        AddEnum("sheetalignment", {alignment});
    }
    AddRange("sheetheight",
             static_cast<int64_t>(m_database.Config().RangeGetMin("sheetheight", m_mainDevice)),
             HasConfigKey("usesheetheight") ? static_cast<int64_t>(m_database.Config().RangeGetMax(
                                                  "sheetheight", m_mainDevice))
                                            : DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber());
    AddConfigRange("sheetwidth", m_mainDevice);
    if (m_database.IsIdSupported(DB_ID_THINTHICKENAMOUNT)) {
        AddConfigRange("thinthickenamount", DB_CONFIGTARGET_COMMON);
    }
    if (m_database.IsIdSupported(DB_ID_SPLITDOCUMENTLENGTH1)) {
        AddConfigRange("splitdocumentlength", DB_CONFIGTARGET_COMMON);
    }
    AddEnumIfNotEmpty("ocpconfigurability", GetFirstConfigValue("ocpconfigurability"));
    AddEnumIfNotEmpty("backgroundsidessame", GetFirstConfigValue("backgroundsidessame"));
}

void InquiryWriter::AddReportedSettings()
{
    for (const EDBID id : s_reportedSettings) {
        const bool hasNoNoise =
            id == DB_ID_NOISEFILTER && GetFirstConfigValue("filternoise").empty();
        const bool hasNoPrinter =
            id == DB_ID_PRINTERFONT && !HasConfigKey("printer") && !HasConfigKey("printonimage");
        if (!hasNoNoise && !hasNoPrinter) {
            AddPossibleValues(id);
        }
    }
}

void InquiryWriter::AddPossibleValues(EDBID a_settingId)
{
    const bool isOfCameras =
        a_settingId == DB_ID_COLORBRIGHTNESSMODE || a_settingId == DB_ID_COLORBALANCEMODE;
    DbSetting datum = DbGetSetting(a_settingId, DB_BIN_MACHINE);
    if (!datum && isOfCameras) {
        datum = DbGetSetting(a_settingId, DB_BIN_COLOR_FRONT);
    }
    const DbLookup2* const lookup = datum->GetLookupRecord();
    if (lookup == nullptr) {
        return;
    }
    Values words;
    const OsGuard guard(g_dbLock);
    for (const int value : datum.GetValueList(DbValueKind::DEFAULT)) {
        if (const DbValueNames* const word = datum.FindValueNames(value)) {
            words.emplace_back(word->lexicon);
        }
    }
    AddEnum(lookup->lexicon, words);
}

void InquiryWriter::AddOutputOptions()
{
    AddEnumIfNotEmpty("paperdestination", GetConfigList("paperdestination"));
    if (HasConfigKey("stamp")) {
        AddEnumIfNotEmpty("stampgraphicfileformat", GetConfigList("stampgraphicfileformat"));
    }
    AddEnumIfNotEmpty("imagerotateorthogonalcharset",
                      GetConfigList("imagerotateorthogonalcharset", m_mainDevice));
    const Values types = GetConfigList("flatbedtype");
    if (HasConfigKey("inquiryflatbed") && !types.empty()) {
        m_task.StartCommand("inquiryflatbed", 1);
        AddEnum("flatbedtype", types, 2);
        m_task.FinalizeCommand("inquiryflatbed");
    }
    if (GetConfigString("callername", DB_CONFIGTARGET_COMMON) == "twain") {
        constexpr int all = 63;
        const int policy = CDbProfileList::CheckConfig(all);
        AddRange("profileconfig", policy, policy);
    }
    if (HasConfigKey("stamp") && HasConfigKey("stampcount")) {
        m_task.StartCommand("stamp", 1);
        m_task.StartCommand("supported", 2);
        m_task.AddArgument("id", "stampcount");
        m_task.FinalizeCommand("supported");
        m_task.FinalizeCommand("stamp");
    }
}

void InquiryWriter::AddFeatures()
{
    const auto isThere = [&](const Feature& a_feature) {
        // The scanner can only remove colors if the setting offers more than the value "(none)".
        if (a_feature.capability == DB_ID_ECDO) {
            const DbSetting colors = DbGetSetting(DB_ID_ECDO, DB_BIN_BITONAL_FRONT);
            const OsGuard guard(g_dbLock);
            return colors.GetValueList().size() > 1;
        }
        return (a_feature.capability == 0 || m_database.IsIdSupported(a_feature.capability)) &&
               (a_feature.key == nullptr || HasConfigKey(a_feature.key)) &&
               (a_feature.otherKey == nullptr || HasConfigKey(a_feature.otherKey));
    };
    m_task.StartCommand("supported", 1);
    for (const Feature& feature : s_features) {
        if (isThere(feature)) {
            m_task.AddArgument("id", feature.id);
        }
    }
    m_task.FinalizeCommand("supported");
}

void InquiryWriter::AddSortingOptions()
{
    CDbSorter* const sorter = m_database.GetDbSorter();
    if (sorter != nullptr && sorter->UpdateReportInquiry(&m_task) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("CreateReportInquiry: error adding Sorter data to <reportinquiry>...");
    }
    const std::string application = GetConfigString("sortapp", DB_CONFIGTARGET_COMMON);
    if (!application.empty()) {
        m_task.AddPassThrough(application.c_str(), application.size(), 0);
    }
}

std::string InquiryWriter::CreateInquiry()
{
    m_task.StartNonTask("reportinquiry", 0);
    AddModel();
    AddRanges();
    AddReportedSettings();
    AddOutputOptions();
    AddFeatures();
    AddSortingOptions();
    m_task.FinalizeNonTask("reportinquiry");
    if (m_task.IsError(false)) {
        OS_LOG_ERROR("the report inquiry is incomplete...");
    }
    return m_task.GetTaskBuffer();
}

} // namespace

std::string DevCreateInquiryReport(CDatabase& a_database)
{
    return InquiryWriter(a_database).CreateInquiry();
}
