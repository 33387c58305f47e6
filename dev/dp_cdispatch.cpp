// Reads the reports in the replies of device libraries, and stores their data.

#include "dev/dp_cdispatch.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_statuswords.h"
#include "dev/dev_task.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_xmlelement.h"

namespace {

bool StoreStatus(CDispatch& a_reply, const DpElementHandler&, const char* a_content)
{
    a_reply.status = CDispatch::ParseStatus(a_content);
    return true;
}

// Stores a number in the configuration. The element's name is the key.
bool StoreConfigNumber(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content)
{
    a_reply.database.Config().SetNumber(a_row.element,
                                        static_cast<uint64_t>(int64_t{DpParseNumber(a_content)}));
    return true;
}

// Stores a string in the configuration. The element's name is the key.
bool StoreConfigText(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content)
{
    a_reply.database.Config().SetString(a_row.element, a_content);
    return true;
}

bool StoreStampCount(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content)
{
    if (a_reply.database.IsIdSupported(a_row.id)) {
        DbGetSetting(a_row.id).SetIfSupported(DpParseNumber(a_content));
    }
    return true;
}

// Stores a message until it is passed to the imaging component.
bool StoreMessage(CDispatch& a_reply, const std::string& a_content)
{
    a_reply.database.SetData(a_content.c_str(), false);
    return true;
}

// Stores the list of the detected cartridges. If the report contains none, the list only contains
// the value "none".
bool StoreCartridges(CDispatch&, const std::string& a_content)
{
    const DbSetting datum = DbGetSetting(DB_ID_CARTRIDGEDETECTED);
    if (!datum) {
        OS_LOG_ERROR("hdbdatum is NULL: DB_ID_CARTRIDGEDETECTED");
        return false;
    }
    std::vector<int> cartridges;
    const auto add = [&](const std::string& a_word) {
        const DbValueNames* const value = datum.FindValueNames(a_word);
        if (value == nullptr) {
            OS_LOG_ERROR("no such cartridge...<%s>", a_word.c_str());
            return false;
        }
        cartridges.push_back(value->value);
        return true;
    };
    bool isKnown = true;
    for (OsXmlElementIterator values(a_content, "value"); isKnown && values.Next();) {
        isKnown = add(std::string(values.Content()));
    }
    isKnown = isKnown && (!cartridges.empty() || add("none"));
    return datum.SetList(cartridges) == DB_STS_SUCCESS && isKnown;
}

// Stores the device's inquiry. If the database already has one, the new one is ignored, which isn't
// an error.
bool StoreInquiry(CDispatch& a_reply, const std::string& a_content)
{
    std::ignore = a_reply.database.Config().LoadReportInquiry(
        a_content, a_reply.isInterfaceOpenReply, false, a_reply.part);
    return true;
}

// Stores the models and flatbeds that the simulator can simulate. The simulator lists its flatbeds
// among the models, too, so they are removed from the list of models.
bool StoreSimulatedModels(CDispatch& a_reply, const std::string& a_content)
{
    constexpr size_t maxCount = 32;
    const auto list = [&](const char* a_name) {
        std::vector<std::string> texts;
        for (OsXmlElementIterator each(a_content, a_name);
             each.Next() && texts.size() < maxCount;) {
            texts.emplace_back(each.Content());
        }
        return texts;
    };
    DbSimulatorOptions offer;
    offer.simulation = OsXmlReadElement(a_content, "simulation");
    offer.flatbed = OsXmlReadElement(a_content, "simflatbedintegrated");
    offer.flatbeds = list("simflatbed");
    offer.models = list("simmodel");
    std::erase_if(offer.models, [&](const std::string& a_model) {
        const auto isModel = [&](const std::string& a_flatbed) {
            return strcasecmp(a_model.c_str(), a_flatbed.c_str()) == 0;
        };
        return isModel(offer.flatbed) || std::ranges::any_of(offer.flatbeds, isModel);
    });
    for (const std::string& flag : list("simflag")) {
        offer.inquiries.push_back({OsXmlReadElement(flag, "id"), OsXmlReadElement(flag, "value"),
                                   OsXmlReadElement(flag, "text")});
    }
    *a_reply.database.GetSupportedSimulatorOptions() = std::move(offer);
    return true;
}

// Stores the model folder, the type and the <devicefilename> (such as "usb/2") of a flatbed. The
// feeder's library reports them if a flatbed is connected.
bool StoreFlatbed(CDispatch& a_reply, const std::string& a_content)
{
    constexpr const char* keys[][2] = {{"flatbed", "modeldirectoryflatbed"},
                                       {"devicetype", "devicetypeflatbed"},
                                       {"devicefilename", "devicefilenameflatbed"}};
    for (const auto& [element, key] : keys) {
        if (OsXmlElementIterator found(a_content, element); found.Next()) {
            a_reply.database.Config().SetString(key, found.Content());
        }
    }
    return true;
}

constexpr DpElementHandler s_status[] = {{"status", StoreStatus}};
constexpr DpElementHandler s_scanEnd[] = {{"multifeedcount", StoreConfigNumber},
                                          {"patchcountfront", StoreConfigNumber},
                                          {"patchcountrear", StoreConfigNumber},
                                          {"stampcount", StoreStampCount, DB_ID_STAMPCOUNT}};
constexpr DpElementHandler s_lampStatus[] = {{"lampwarmuptime", StoreConfigNumber}};
constexpr DpElementHandler s_ocpButton[] = {{"ocpbutton", StoreConfigNumber}};
constexpr DpElementHandler s_calibrateEnd[] = {{"magnificationtestresultfront", StoreConfigText},
                                               {"magnificationtestresultrear", StoreConfigText}};

const DpReportHandler s_reports[] = {
    {"reportstatus", s_status},
    {"reportconfig", g_dpConfig},
    {"reportmeter",
     g_dpConfig}, // only from models for which IsDeviceTypeRequiredInTasks returns true
    {"reportserialnumber", g_dpConfig},
    {"reportscanend", s_scanEnd},
    {"reportlampstatus", s_lampStatus},
    {"reportocpbutton", s_ocpButton},
    {"reportcalibrateend", s_calibrateEnd},
    {"reportlog", {}, DpStoreLogIfRequested},
    {"reportdebuglog", {}, DpStoreDebugLogIfRequested},
    {"reportdiagnostic", {}, DpStoreDiagnosticsInDatabase},
    {"reportversion", g_dpVersion},
    {"reportversionuser", g_dpVersionUser},
    {"reportcartridgedetected", {}, StoreCartridges},
    {"reportinquiry", {}, StoreInquiry},
    {"reportinterfaceopen", {}, StoreSimulatedModels},
    {"reportmessage", {}, StoreMessage},
    {"reportsetupend", {}, StoreMessage},
    {"reportresource", {}, StoreFlatbed},
};

bool StoreElements(CDispatch& a_reply, std::span<const DpElementHandler> a_rows,
                   const OsXmlDocument& a_document, const OsXmlAtom& a_report)
{
    for (const OsXmlAtom* element = a_report.FirstChild(); element != nullptr;
         element = element->NextSibling()) {
        const auto row =
            std::ranges::find(a_rows, a_document.Name(*element), &DpElementHandler::element);
        if (row != a_rows.end() &&
            !row->store(a_reply, *row, std::string(a_document.Data(*element)).c_str())) {
            return false;
        }
    }
    return true;
}

// Stores the data of the reports in a reply. Ignores unknown reports. Returns false if a report
// can't be stored. If the reply has known reports but no status, sets the status to
// DEV_STS_SUCCESS.
bool StoreReports(CDispatch& a_reply, const OsXmlDocument& a_document)
{
    bool hasStatus = false;
    bool hasReport = false;
    for (const OsXmlAtom* atom = a_document.Root()->FirstChild(); atom != nullptr;
         atom = atom->NextSibling()) {
        const auto report =
            std::ranges::find(s_reports, a_document.Name(*atom), &DpReportHandler::name);
        if (report == std::end(s_reports)) {
            continue;
        }
        (report->name == "reportstatus" ? hasStatus : hasReport) = true;
        const bool isTaken = report->store != nullptr
                                 ? report->store(a_reply, std::string(a_document.Data(*atom)))
                                 : StoreElements(a_reply, report->rows, a_document, *atom);
        if (!isTaken) {
            return false;
        }
    }
    if (hasReport && !hasStatus) {
        a_reply.status = DEV_STS_SUCCESS;
    }
    return true;
}

} // namespace

int DpParseNumber(const char* a_text)
{
    return static_cast<int>(
        std::clamp<long long>(std::strtoll(a_text, nullptr, 10), INT_MIN, INT_MAX));
}

EDEVSTS CDispatch::ParseStatus(std::string_view a_keyword)
{
    if (a_keyword == "invalidstate") { // the device is in another state than the driver assumes
        DevUncertainResultDetector::RecordUncertainTaskResult();
    }
    for (const DevStatusKeyword& word : g_devStatusKeywords) {
        if (word.Matches(a_keyword)) {
            return word.status;
        }
    }
    OS_LOG_ERROR("Unrecognized status %.*s", static_cast<int>(a_keyword.size()), a_keyword.data());
    DevUncertainResultDetector::RecordUncertainTaskResult();
    return DEV_STS_FAIL;
}

EDEVSTS CDispatch::Process(const std::string& a_reply)
{
    OsXmlDocument document;
    if (document.Load(a_reply.data(), a_reply.size()) != OS_STS_SUCCESS ||
        document.Root() == nullptr) {
        OS_LOG_ERROR("a device library's reply is no XML...<%.64s>", a_reply.c_str());
        DevUncertainResultDetector::RecordUncertainTaskResult();
        return DEV_STS_FAIL;
    }
    const DpFromScannerScope exchange;
    if (!StoreReports(*this, document) || !status) {
        DevUncertainResultDetector::RecordUncertainTaskResult();
        return DEV_STS_FAIL;
    }
    return *status;
}
