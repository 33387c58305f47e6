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

// Size of the buffer for the report in bytes. The sorting rules can be very long.
constexpr size_t s_size = 0x80000;

// A feature that is reported if the scanner has the setting `capability`, and the model's
// configuration has both keys. Members that aren't set are ignored.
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
constexpr EDBID s_choices[] = {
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
struct Limits {
    const char* id;
    EDBID capability;
    const char* key = nullptr; // if set, the configuration must have `key` or `otherKey`
    const char* otherKey = nullptr;
};
constexpr Limits s_limits[] = {
    {"multifeedlength", DB_ID_PAGESIZELIMIT},
    {"printerposition", DB_ID_PRINTERPOSITION},
    {"printonimagepositionx", DB_ID_PRINTONIMAGEPOSITIONX, "printonimage"},
    {"printonimagepositiony", DB_ID_PRINTONIMAGEPOSITIONY, "printonimage"},
    {"printerindexresetvalue", DB_ID_PRINTERINDEXRESETVALUE},
    {"printerfontresize", DB_ID_PRINTERFONTRESIZE, "printer", "printonimage"},
};

class Inquiry {
public:
    explicit Inquiry(CDatabase& a_database) : m_database(a_database), m_task(nullptr, s_size) {}
    std::string Make();

private:
    using Members = std::vector<std::string>;

    bool Has(const char* a_key, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON)
    {
        return m_database.Config().Exists(a_key, a_target);
    }
    std::string Text(const char* a_key, EDBCONFIGTARGET a_target);
    Members MembersOf(const char* a_key, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    Members FirstOf(const char* a_key, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);

    void AddEnum(const char* a_id, const Members& a_members, int a_depth = 1);
    // Adds nothing and returns false if a_members is empty.
    bool AddKnown(const char* a_id, const Members& a_members);
    void AddRange(const char* a_id, int64_t a_min, int64_t a_max);
    void AddConfigRange(const char* a_id, EDBCONFIGTARGET a_target);

    void AddModel();
    void AddRanges();
    void AddChoices();
    void AddChoice(EDBID a_id);
    void AddOutput();
    void AddFeatures();
    void AddSorting();

    CDatabase& m_database;
    COsXmlTask m_task;
    EDBCONFIGTARGET m_target = DB_CONFIGTARGET_ADF; // or the flatbed if there is no feeder
};

std::string Inquiry::Text(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Has(a_key, a_target) ? OsStrOr(m_database.Config().GetString(a_key, a_target)) : "";
}

Inquiry::Members Inquiry::MembersOf(const char* a_key, EDBCONFIGTARGET a_target)
{
    Members members;
    for (const char* member = m_database.Config().EnumGetFirst(a_key, a_target); member != nullptr;
         member = m_database.Config().EnumGetNext(a_key, member, a_target)) {
        members.emplace_back(member);
    }
    return members;
}

Inquiry::Members Inquiry::FirstOf(const char* a_key, EDBCONFIGTARGET a_target)
{
    const std::string first = OsStrOr(m_database.Config().EnumGetFirst(a_key, a_target));
    return first.empty() ? Members() : Members{first};
}

void Inquiry::AddEnum(const char* a_id, const Members& a_members, int a_depth)
{
    m_task.StartCommand("enum", a_depth);
    m_task.AddArgument("id", a_id);
    for (const std::string& member : a_members) {
        m_task.AddArgumentCheck("value", member.c_str());
    }
    m_task.FinalizeCommand("enum");
}

bool Inquiry::AddKnown(const char* a_id, const Members& a_members)
{
    if (!a_members.empty()) {
        AddEnum(a_id, a_members);
    }
    return !a_members.empty();
}

void Inquiry::AddRange(const char* a_id, int64_t a_min, int64_t a_max)
{
    m_task.StartCommand("range", 1);
    m_task.AddArgument("id", a_id);
    m_task.AddArgument("rangemin", static_cast<int>(a_min));
    m_task.AddArgument("rangemax", static_cast<int>(a_max));
    m_task.FinalizeCommand("range");
}

void Inquiry::AddConfigRange(const char* a_id, EDBCONFIGTARGET a_target)
{
    AddRange(a_id, static_cast<int64_t>(m_database.Config().RangeGetMin(a_id, a_target)),
             static_cast<int64_t>(m_database.Config().RangeGetMax(a_id, a_target)));
}

void Inquiry::AddModel()
{
    if (!Has("model", DB_CONFIGTARGET_ADF) && Has("model", DB_CONFIGTARGET_FLATBED)) {
        m_target = DB_CONFIGTARGET_FLATBED;
    }
    const std::string model = Text("model", m_target);
    if (!model.empty()) {
        m_task.StartCommand("string", 1);
        m_task.AddArgument("id", "model");
        m_task.AddArgumentCheck("value", model.c_str());
        m_task.FinalizeCommand("string");
    }
    if (!AddKnown("barcodetype", MembersOf("barcodetype", m_target))) {
        AddKnown("barcodetype", MembersOf("mirel_barcodetype", m_target));
    }
    AddKnown("barcodesearchmode", MembersOf("barcodesearchmode", m_target));
    AddKnown("barcodesearcharea", MembersOf("barcodesearcharea", m_target));
    if (Has(m_target == DB_CONFIGTARGET_ADF ? "barcodecount_adf_rangemax"
                                            : "barcodecount_flatbed_rangemax")) {
        AddConfigRange("barcodecount", m_target);
    }
    AddEnum("cameratype", MembersOf("cameratype"));
    AddKnown("consumablemetertype", MembersOf("consumablemetertype"));
    if (m_database.IsIdSupported(DB_ID_DIAGCLEANMODE)) {
        AddEnum("diagnostictype", {"diagcleanmode"});
    }
    const Members front = FirstOf("frontside", m_target);
    AddEnum("frontside", front.empty() ? FirstOf("frontside") : front);
    AddEnum("imageformat", MembersOf("imageformat"));
    if (m_database.Config().EnumExists("indexingformat", "none")) {
        AddEnum("indexingformat", MembersOf("indexingformat"));
    }
    if (Has("printer")) {
        AddEnum("printer", {Text("printer", DB_CONFIGTARGET_COMMON)});
    }
}

void Inquiry::AddRanges()
{
    for (const auto& [id, capability, key, otherKey] : s_limits) {
        const bool isThere = key == nullptr || Has(key) || (otherKey != nullptr && Has(otherKey));
        if (const DbSetting datum = isThere ? DbAt(capability) : DbSetting()) {
            const DbLimits limits = datum.Limits();
            AddRange(id, limits.min, limits.max);
        }
    }
    if (m_database.IsIdSupported(DB_ID_PATCHTYPE10)) {
        AddKnown("patchtypeaction", MembersOf("patchtypeaction"));
    }
    AddEnum("resolutionxoptical", FirstOf("resolutionxoptical"));
    const std::string alignment = Text("sheetalignment", DB_CONFIGTARGET_FLATBED);
    if (!alignment.empty()) {
        AddEnum("sheetalignment", {alignment});
    }
    AddRange("sheetheight",
             static_cast<int64_t>(m_database.Config().RangeGetMin("sheetheight", m_target)),
             Has("usesheetheight")
                 ? static_cast<int64_t>(m_database.Config().RangeGetMax("sheetheight", m_target))
                 : DbAt(DB_ID_PHYSICALHEIGHTADJUST).Number());
    AddConfigRange("sheetwidth", m_target);
    if (m_database.IsIdSupported(DB_ID_THINTHICKENAMOUNT)) {
        AddConfigRange("thinthickenamount", DB_CONFIGTARGET_COMMON);
    }
    if (m_database.IsIdSupported(DB_ID_SPLITDOCUMENTLENGTH1)) {
        AddConfigRange("splitdocumentlength", DB_CONFIGTARGET_COMMON);
    }
    AddKnown("ocpconfigurability", FirstOf("ocpconfigurability"));
    AddKnown("backgroundsidessame", FirstOf("backgroundsidessame"));
}

void Inquiry::AddChoices()
{
    for (const EDBID id : s_choices) {
        const bool hasNoNoise = id == DB_ID_NOISEFILTER && FirstOf("filternoise").empty();
        const bool hasNoPrinter =
            id == DB_ID_PRINTERFONT && !Has("printer") && !Has("printonimage");
        if (!hasNoNoise && !hasNoPrinter) {
            AddChoice(id);
        }
    }
}

void Inquiry::AddChoice(EDBID a_id)
{
    const bool isOfCameras = a_id == DB_ID_COLORBRIGHTNESSMODE || a_id == DB_ID_COLORBALANCEMODE;
    DbSetting datum = DbAt(a_id, DB_BIN_MACHINE);
    if (!datum && isOfCameras) {
        datum = DbAt(a_id, DB_BIN_COLOR_FRONT);
    }
    const DbLookup2* const lookup = datum->GetLookup();
    if (lookup == nullptr) {
        return;
    }
    Members words;
    const OsGuard guard(g_dbLock);
    for (const int value : datum.List(DbOf::DEFAULT)) {
        if (const DbLookupEnum* const word = datum.Word(value)) {
            words.emplace_back(word->lexicon);
        }
    }
    AddEnum(lookup->lexicon, words);
}

void Inquiry::AddOutput()
{
    AddKnown("paperdestination", MembersOf("paperdestination"));
    if (Has("stamp")) {
        AddKnown("stampgraphicfileformat", MembersOf("stampgraphicfileformat"));
    }
    AddKnown("imagerotateorthogonalcharset", MembersOf("imagerotateorthogonalcharset", m_target));
    const Members types = MembersOf("flatbedtype");
    if (Has("inquiryflatbed") && !types.empty()) {
        m_task.StartCommand("inquiryflatbed", 1);
        AddEnum("flatbedtype", types, 2);
        m_task.FinalizeCommand("inquiryflatbed");
    }
    if (Text("callername", DB_CONFIGTARGET_COMMON) == "twain") {
        constexpr int all = 63;
        const int policy = CDbProfileList::CheckConfig(all);
        AddRange("profileconfig", policy, policy);
    }
    if (Has("stamp") && Has("stampcount")) {
        m_task.StartCommand("stamp", 1);
        m_task.StartCommand("supported", 2);
        m_task.AddArgument("id", "stampcount");
        m_task.FinalizeCommand("supported");
        m_task.FinalizeCommand("stamp");
    }
}

void Inquiry::AddFeatures()
{
    const auto isThere = [&](const Feature& a_feature) {
        // Dropout colors are only supported if the list contains more than the value "(none)".
        if (a_feature.capability == DB_ID_ECDO) {
            const DbSetting colors = DbAt(DB_ID_ECDO, DB_BIN_BITONAL_FRONT);
            const OsGuard guard(g_dbLock);
            return colors.List().size() > 1;
        }
        return (a_feature.capability == 0 || m_database.IsIdSupported(a_feature.capability)) &&
               (a_feature.key == nullptr || Has(a_feature.key)) &&
               (a_feature.otherKey == nullptr || Has(a_feature.otherKey));
    };
    m_task.StartCommand("supported", 1);
    for (const Feature& feature : s_features) {
        if (isThere(feature)) {
            m_task.AddArgument("id", feature.id);
        }
    }
    m_task.FinalizeCommand("supported");
}

void Inquiry::AddSorting()
{
    CDbSorter* const sorter = m_database.GetDbSorter();
    if (sorter != nullptr && sorter->UpdateReportInquiry(&m_task) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("CreateReportInquiry: error adding Sorter data to <reportinquiry>...");
    }
    const std::string application = Text("sortapp", DB_CONFIGTARGET_COMMON);
    if (!application.empty()) {
        m_task.AddPassThrough(application.c_str(), application.size(), 0);
    }
}

std::string Inquiry::Make()
{
    m_task.StartNonTask("reportinquiry", 0);
    AddModel();
    AddRanges();
    AddChoices();
    AddOutput();
    AddFeatures();
    AddSorting();
    m_task.FinalizeNonTask("reportinquiry");
    if (m_task.IsError(false)) {
        OS_LOG_ERROR("the report inquiry is incomplete...");
    }
    return m_task.GetTaskBuffer();
}

} // namespace

std::string DevMakeReportInquiry(CDatabase& a_database) { return Inquiry(a_database).Make(); }
