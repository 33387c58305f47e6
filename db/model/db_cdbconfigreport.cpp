// CDbConfig: merges the inquiries of the devices with the library's descriptions of the models.

#include <algorithm>

#include "db/model/db_cdbconfig.h"
#include "db/model/db_cdbconfigreader.h"
#include "db/model/db_cfgtags.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"

static constexpr std::string_view s_begin = "<reportinquiry>";
static constexpr std::string_view s_end = "</reportinquiry>";

CDbConfig::CDbConfig()
{
    const OsGuard guard(g_dbLock);
    MergeModelDescription("common");
}

// Reads the description of a model from the library's resource. The resource isn't kept in memory,
// because a session only needs two descriptions: "common" and that of the model.
bool CDbConfig::MergeModelDescription(const std::string& a_modelName)
{
    COsResource resource;
    if (resource.Open(g_osResourceLocal, "DBCONFIG") != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("cfg>>> DBCONFIG resource not found...");
        return false;
    }
    const std::string document = OsXmlReadElement(resource.GetText(), a_modelName);
    if (document.empty()) {
        OS_LOG_ERROR("cfg>>> Model is not supported...<%s>", a_modelName.c_str());
        return false;
    }
    return DbReadConfigDocument(*this, document, {});
}

bool CDbConfig::LoadReportInquiry(std::string_view a_inquiryXml, bool a_isFromOpening,
                                  bool a_isFromImaging, EDBID_FIRMWARE a_device)
{
    const OsGuard guard(g_dbLock);
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    StoredInquiries& reports = isFlatbed ? m_flatbedInquiries : m_feederInquiries;
    std::string& report = !a_isFromOpening  ? reports.device
                          : a_isFromImaging ? reports.imaging
                                            : reports.opening;
    if (!report.empty()) {
        OS_LOG_SEVERE("cfg>>> %s%s has already been loaded...%d %d", isFlatbed ? "flatbed" : "adf",
                      a_isFromOpening ? "interfaceopen" : "", a_isFromOpening, a_isFromImaging);
        return false;
    }
    constexpr size_t head = 32; // if there is a <reportinquiry>, it begins within these bytes
    const bool isWhole = a_inquiryXml.substr(0, head).find(s_begin) != a_inquiryXml.npos;
    report = isWhole ? std::string(a_inquiryXml)
                     : std::string(s_begin) + "\n" + std::string(a_inquiryXml) + std::string(s_end);
    return true;
}

bool CDbConfig::ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline,
                                     const DbInquiryReceiver& a_sorterReceiver)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG("cfg>>> process report inquiry begin");
    if (!m_areInquiriesMerged) {
        if (m_feederInquiries.device.empty() && m_flatbedInquiries.device.empty()) {
            OS_LOG_ERROR("cfg>>> must call LoadReportInquiry first...");
            return false;
        }
        if (!MergeDescriptionOfConnectedModel(a_model) || !MergeStoredInquiries(a_isDeviceOnline) ||
            !SetMaxFromBothDevices("sheetheight") || !SetMaxFromBothDevices("sheetwidth") ||
            (a_sorterReceiver && !m_feederInquiries.device.empty() &&
             !a_sorterReceiver(m_feederInquiries.device.c_str()))) {
            return false;
        }
        AddDerivedKeys();
        Dump();
        m_areInquiriesMerged = true;
    }
    m_feederInquiries = {};
    m_flatbedInquiries = {};
    OS_LOG_DEBUG("cfg>>> process report inquiry done");
    return true;
}

bool CDbConfig::MergeDescriptionOfConnectedModel(const char* a_modelIfKnown)
{
    const char* model = a_modelIfKnown;
    if (model == nullptr) {
        model = GetString("model", m_feederInquiries.device.empty() ? DB_CONFIGTARGET_FLATBED
                                                                    : DB_CONFIGTARGET_ADF);
    }
    if (model == nullptr || *model == '\0') {
        OS_LOG_ERROR("cfg>>> must specify a model name...");
        return false;
    }
    char name[g_osPathSize] = "";
    COsFile::GetSafeFileName(name, sizeof name, model);
    return MergeModelDescription(name);
}

// Merges the inquiries in a fixed order. Later ones add members to lists, and replace limits and
// strings.
bool CDbConfig::MergeStoredInquiries(bool a_isDeviceOnline)
{
    const struct {
        std::string& report;
        bool isFlatbed;
        bool isImaging;
    } rows[] = {
        {m_feederInquiries.opening, false, false}, {m_feederInquiries.imaging, false, true},
        {m_feederInquiries.device, false, false},  {m_flatbedInquiries.opening, true, false},
        {m_flatbedInquiries.imaging, true, true},  {m_flatbedInquiries.device, true, false},
    };
    for (const auto& [report, isFlatbed, isImaging] : rows) {
        if (report.empty()) {
            continue;
        }
        if (isFlatbed && !a_isDeviceOnline && Exists("modeldirectoryflatbed")) {
            OS_LOG_ERROR("cfg>>> flatbed was removed during initialization...");
            report.clear();
        } else if (!DbReadConfigDocument(*this, report,
                                         {.isFlatbed = isFlatbed, .isImaging = isImaging})) {
            return false;
        }
    }
    return true;
}

// Sets the maximum width or height of the model's sheets: the maximum of the feeder or that of the
// flatbed, whichever is larger.
bool CDbConfig::SetMaxFromBothDevices(const std::string& a_rangeName)
{
    bool isKnown = false;
    uint64_t largest = 0;
    for (const char* device : {"_adf_rangemax", "_flatbed_rangemax"}) {
        if (Exists(a_rangeName + device)) {
            isKnown = true;
            largest = std::max(largest, GetNumber(a_rangeName + device));
        }
    }
    if (!isKnown) {
        OS_LOG_ERROR("cfg>>> %s not found...", a_rangeName.c_str());
        return false;
    }
    RangeSetMax(a_rangeName, largest);
    return true;
}

// Adds keys that follow from other keys. For example, a scanner with a front and a rear camera gets
// the key "duplex".
void CDbConfig::AddDerivedKeys()
{
    const char* printer = EnumGetFirst("printer");
    if (printer != nullptr && std::string_view(printer) == "none") {
        printer = EnumGetNext("printer", printer);
    }
    if (printer != nullptr) {
        SetString("printer", printer);
    }
    if (EnumExists("cameratype", "front") && EnumExists("cameratype", "rear")) {
        Add("duplex");
    }
    if (COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_REMOVE_BW, 0) != 0) {
        OS_LOG_DEBUG("cfg>>> ForceRemoveBw is set");
        EnumDelete("imageformat", "bw");
    }
    // The device reports these values later. Until then, they are 0.
    for (const char* id : {"multifeedcount", "patchcountfront", "patchcountrear", "lampwarmuptime",
                           "diagruntimeout", "diagendtime"}) {
        SetNumber(id, 0);
    }
    Add("processreportinquirydone");
}

bool CDbConfig::ProcessReportInquiryXml(std::string_view a_prefix, std::string_view a_xml,
                                        EDBID_FIRMWARE a_device)
{
    const OsGuard guard(g_dbLock);
    OS_LOG_DEBUG("cfg>>> process report inquiry Xml begin...");
    const size_t begin = a_xml.find(s_begin);
    const size_t end = begin == a_xml.npos ? begin : a_xml.find(s_end, begin);
    if (end == a_xml.npos) {
        OS_LOG_ERROR("cfg>>> No %s sub-string found...",
                     (begin == a_xml.npos ? s_begin : s_end).data());
        return false;
    }
    if (!DbReadConfigDocument(
            *this, a_xml.substr(begin, end + s_end.size() - begin),
            {.isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED, .prefix = a_prefix})) {
        return false;
    }
    Add("processreportinquirydone");
    Dump();
    OS_LOG_DEBUG("cfg>>> process report inquiry Xml done");
    return true;
}
