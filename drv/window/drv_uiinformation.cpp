// Commands of the settings window that query information about the driver and the scanner. Also
// commands for the imaging component, for sorting, and for debugging.

#include <cstdlib>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdev.h"
#include "dev/dev_devicelog.h"
#include "drv/drv_cdrvreports.h"
#include "drv/drv_relay.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "drv/window/drv_uitext.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/process/os_costhread.h"

// Collects facts from the configuration, the label and version stores, the sorter and the device,
// and wraps them in elements that go back as the reply to a request. The handlers are reached
// through the table at the end, and the private helpers create parts of their replies. Handlers
// that change debug or simulation settings write directly into the objects of the database and
// then report what is stored there. Model names and configuration values are read anew for each
// request, so nothing has to be refreshed between commands.
static constexpr int s_copyrightYear = 2020;

static const char* FormatBool(bool a_value) { return a_value ? "true" : "false"; }

// Replaces just the first occurrence and returns a label without the placeholder unchanged. For
// example, "About %s" with "%s" and "X1" becomes "About X1". The label isn't used as a printf
// format, so another percent sign in it does no harm. An empty label stays empty, which
// GetAllVersions relies on.
static std::string ReplacePlaceholder(std::string a_label, std::string_view a_placeholder,
                                      const std::string& a_text)
{
    const size_t place = a_label.find(a_placeholder);
    return place == a_label.npos ? a_label : a_label.replace(place, a_placeholder.size(), a_text);
}

// The class adds no data fields of its own except a constant. What one command changes is seen by
// later commands because it is stored in objects that the database hands out.
class DrvUiInformationCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    // As long as a change of a sorting rule hasn't ended, further changes are refused.
    void EndOperationsStartedByWindow() override { m_database.GetDbSorter()->EndEdits(); }

    void QuerySupport(const DrvUiRequest& a_request)
    {
        const CDbConfig& config = m_database.Config();
        // Writes an element in either case, with "true" or "false", so the window can tell that a
        // feature is absent from the reply itself.
        const auto has = [&](const char* a_key) {
            return DrvUiCreateLeafElement(a_key, FormatBool(config.Exists(a_key)));
        };
        // Takes only the first value of an enumeration. It returns a std::string so that callers
        // can test for empty text, as known and the "eolmode" element do.
        const auto first = [&](const char* a_key, EDBCONFIGTARGET a_of = DB_CONFIGTARGET_COMMON) {
            return std::string(OsStrOrDefault(config.EnumGetFirst(a_key, a_of)));
        };
        // Leaves out the whole element if there is no value, in contrast to has, which then writes
        // "false".
        const auto known = [](const char* a_key, const std::string& a_value) {
            return a_value.empty() ? std::string() : DrvUiCreateLeafElement(a_key, a_value);
        };
        // Tests for one value in the list of "diagnostictype", not for the existence of a key as
        // has does. Only the entry for the ADF counts here.
        const bool canClear =
            config.EnumExists("diagnostictype", "diagclearflash", DB_CONFIGTARGET_ADF);
        const std::string endOfLife = first("eolmode");
        // All parts become one string inside "reportinquiry". Helpers such as
        // CreateStampFormatsElement may return an empty string, and their element is then missing.
        // The language information at the end is appended as it is, without a wrapping element, so
        // it has to consist of complete elements already.
        SendStatusReply(
            a_request, DRV_STS_SUCCESS,
            DrvUiCreateParentElement(
                "reportinquiry",
                DrvUiCreateLeafElement("processid", std::to_string(COsThread::GetProcessId())) +
                    DrvUiCreateLeafElement("model", GetModelName()) +
                    DrvUiCreateLeafElement("clearflash", FormatBool(canClear)) +
                    known("componenttab", first("componenttab")) + has("fwdownload") +
                    has("imagetest") +
                    DrvUiCreateLeafElement("zoomtofitwidth",
                                           std::to_string(config.RangeGetMax("zoomtofitwidth"))) +
                    DrvUiCreateLeafElement("criticalerror", "false") +
                    DrvUiCreateLeafElement("frontside", first("frontside", DB_CONFIGTARGET_ADF)) +
                    DrvUiCreateLeafElement("acddetectonly", "false") +
                    DrvUiCreateLeafElement("eolmode", endOfLife.empty() ? "none" : endOfLife) +
                    DrvUiCreateLeafElement("printer", GetPrinterType()) + has("dualstacking") +
                    has("calibrateuddslandscape") +
                    known("backgroundsidessame", first("backgroundsidessame")) +
                    CreateStampFormatsElement() + GetSortingInquiry() +
                    DrvUiCreateLeafElement("profilemax", "65536") +
                    DrvUiCreateLeafElement("profileconfig",
                                           std::to_string(CDbProfileList::CheckConfig(63))) +
                    OsStrOrDefault(g_poslocale->GetLangInfo())));
    }

    void GetLabels(const DrvUiRequest& a_request)
    {
        std::string labels;
        for (OsXmlNode name = a_request.command.GetFirstChild(); name; name = name.Next()) {
            labels += CreateLabelElements(name.Text(), GetLabelText(name.Text()));
            // A range name gives one pair with an empty text from the line above, followed by a
            // pair for each value of the range. Other names give exactly one pair.
            if (name.Content().starts_with(ms_range)) {
                labels += CreateRangeLabels(name.Text());
            }
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        DrvUiCreateParentElement("reportlabels", labels));
    }

    // ---- Versions

    void GetAllVersions(const DrvUiRequest& a_request)
    {
        // The two fields set here select what is asked for; packageName, packageVersion and text
        // are read from the same object for the reply. A failed query doesn't stop the command, so
        // the versions from the database are sent even then.
        DeviceLog about = {.part = DB_ID_FIRMWARE_ENUM_ADF, .kind = DB_ID_LOG_ENUM_ABOUT};
        std::ignore = m_device.GetVersionInfo(&about, false); // errors are logged
        CDbVersion& version = *m_database.GetDbVersion();
        // The configured address contains "%s" where the model name belongs. If no address is
        // configured, the text stays empty and the reply below omits "urlsupportmodel" instead of
        // sending an empty one.
        const std::string address =
            ReplacePlaceholder(COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_URL_SUPPORT_MODEL),
                               "%s", GetModelName());
        SendStatusReply(
            a_request, DRV_STS_SUCCESS,
            DrvUiCreateParentElement(
                "reportallversions",
                DrvUiCreateLeafElement("driver", version.GetVersionDriver()) +
                    DrvUiCreateLeafElement("firmwareadf", version.GetVersionFirmwareAdf()) +
                    DrvUiCreateLeafElement("firmwareflatbed", version.GetVersionFirmwareFlatbed()) +
                    DrvUiCreateLeafElement("mireladf", version.GetVersionMirelAdf()) +
                    DrvUiCreateLeafElement("mirelflatbed", version.GetVersionMirelFlatbed()) +
                    DrvUiCreateLeafElement("cdtitle", about.packageName) +
                    DrvUiCreateLeafElement("cdversion", about.packageVersion) +
                    (address.empty() ? std::string()
                                     : DrvUiCreateLeafElement("urlsupportmodel", address)) +
                    DrvUiCreateLeafElement("allversions", about.text) +
                    DrvUiCreateLeafElement("tollmerenui", version.GetVersionTollmerenUi()) +
                    DrvUiCreateLeafElement("driverravexe", version.GetVersionDriverRavexe())));
    }
    void StoreProgramVersion(const DrvUiRequest& a_request)
    {
        // A command without a child element leaves the stored version as it was and is still
        // answered with success.
        if (const OsXmlNode version = a_request.command.GetFirstChild()) {
            m_database.GetDbVersion()->SetVersionUi(version.Text().c_str());
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS);
    }

    // ---- Commands for the imaging component and for sorting

    void PassToMirel(const DrvUiRequest& a_request)
    {
        const DrvComponentReply reply(m_device.PassThroughMirel(a_request.command.Text().c_str()));
        // Without elements there is no status to pass on, so a failure has to be created here.
        // Otherwise the request would stay without a reply.
        if (reply.elements.empty()) {
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        // The imaging component's reply already contains a status, so don't use SendStatusReply.
        m_gui.SendReplyToProgram(a_request.id, reply.elements);
    }
    // Passes the complete task to CDbSorter, because all commands in this task are about sorting.
    void ChangeSortingRules(const DrvUiRequest& a_request)
    {
        const DbSorterReply reply =
            m_database.GetDbSorter()->ProcessSortmgrSend(a_request.task.Content());
        // There are two levels of failure. If the task wasn't successful, the window gets only the
        // status. A bad value is a successful task with a different status, and its reply still
        // contains the profile and the sorting rules.
        if (!reply.isSuccessful) {
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        SendStatusReply(a_request, reply.isBadValue ? DRV_STS_BADVALUE : DRV_STS_SUCCESS,
                        m_reports.ProfileItem() +
                            DrvCreateSheetSortingReport(reply.kind, reply.rules));
    }

    // ---- Debugging and simulation. Most changes apply when the driver is opened the next time.

    void SetDebugSettings(const DrvUiRequest& a_request)
    {
        // This is a reference to the object in the database, so each assignment below takes effect
        // there at once. Settings that the command doesn't mention keep their values.
        DbDebugSettings& debug = *m_database.GetDebugSettings();
        for (OsXmlNode part = a_request.command.GetFirstChild(); part; part = part.Next()) {
            if (part.Name() == "logginglevel") {
                // The level is a number and can't go through the list of strings below. Because
                // atoi returns 0 for text that doesn't start with a number, such text sets level
                // 0.
                debug.level = atoi(part.Text().c_str());
            }
            // The result is ignored on purpose of the format: elements with other names, including
            // "logginglevel", match nothing here and change nothing.
            StoreElementTextIfListed(part, {{"logging", &debug.logging},
                                            {"imagesfromscanner", &debug.imagesFromScanner},
                                            {"imagestoapp", &debug.imagesToApplication}});
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS, m_reports.ReportDebugSettings());
    }
    void SetSimulationSettings(const DrvUiRequest& a_request)
    {
        DbSimulatorOptions& simulation = *m_database.GetSimulatorOptions();
        // The inquiries are replaced as a whole. Without this line, a second command would append
        // its inquiries to those of the first. The three named texts aren't cleared, so they keep
        // their values if the command omits them.
        simulation.inquiries.clear();
        for (OsXmlNode part = a_request.command.GetFirstChild(); part; part = part.Next()) {
            if (!StoreElementTextIfListed(part, {{"simulation", &simulation.simulation},
                                                 {"simmodel", &simulation.model},
                                                 {"simflatbed", &simulation.flatbed}})) {
                // An element with any other name counts as an inquiry: its name becomes the id and
                // its text the value. Simulation writes it back in the same form, so an element
                // "abc" with the text "1" appears in the reply as "abc" with "1".
                simulation.inquiries.push_back({std::string(part.Name()), part.Text(), {}});
            }
        }
        SendStatusReply(a_request, DRV_STS_SUCCESS, Simulation());
    }
    void QuerySimulationSettings(const DrvUiRequest& a_request)
    {
        // These are the options that can be chosen. The current choice is a different object,
        // which Simulation reads for the last part of the reply.
        const DbSimulatorOptions& offer = *m_database.GetSupportedSimulatorOptions();
        // The inquiries for "simulation" and "simmodel" are created here and precede those from
        // the database. The first model serves as the value of "simmodel"; the test for an empty
        // list is needed because front() must not be called on an empty vector.
        std::string inquiry =
            CreateInquiryElements({"simulation", "false", "simulation"}) +
            CreateInquiryElements(
                {"simmodel", offer.models.empty() ? "" : offer.models.front(), "model"});
        for (const DbSimulatorOptions::Inquiry& item : offer.inquiries) {
            inquiry += CreateInquiryElements(item);
        }
        // The list of flatbeds starts with "(none)", so it has an entry even if the database
        // offers no flatbeds. The list of models has no such entry and can be empty.
        SendStatusReply(
            a_request, DRV_STS_SUCCESS,
            DrvUiCreateParentElement("reportsimulationmodels", CreateIdElements(offer.models)) +
                DrvUiCreateParentElement("reportsimulationinquiry", inquiry) +
                DrvUiCreateParentElement("reportsimulationflatbed",
                                         DrvUiCreateLeafElement("id", "(none)") +
                                             CreateIdElements(offer.flatbeds)) +
                Simulation());
    }

private:
    // GetLabels and GetLabelText recognize range names by this prefix, and CreateRangeLabels uses
    // its length to cut it off. Code that needs another prefix only has to change it here.
    static constexpr std::string_view ms_range = "range_";

    std::string GetModelName()
    {
        return OsStrOrDefault(m_database.Config().GetString("model", DB_CONFIGTARGET_ADF));
    }

    // ---- Features of the scanner

    std::string GetPrinterType()
    {
        const CDbConfig& config = m_database.Config();
        // The order decides: if both keys exist, the text of "printer" is reported, and "digital"
        // is used only if "printonimage" exists alone.
        return config.Exists("printer")        ? OsStrOrDefault(config.GetString("printer"))
               : config.Exists("printonimage") ? "digital"
                                               : "none";
    }
    std::string CreateStampFormatsElement()
    {
        const char* const list = "stampgraphicfileformat";
        const CDbConfig& config = m_database.Config();
        // Returning an empty string removes the "stamp" element from the inquiry entirely, which
        // differs from a stamp without formats: that one gives an element whose enumeration has
        // just an id.
        if (!config.Exists("stamp")) {
            return {};
        }
        std::string formats =
            "\t\t<stamp>\n\t\t\t<enum>\n\t\t" + DrvUiCreateLeafElement("id", list);
        // The enumeration has no index. Each step passes the previous format to find the one after
        // it, until null marks the end.
        for (const char* format = config.EnumGetFirst(list); format != nullptr;
             format = config.EnumGetNext(list, format)) {
            formats += "\t\t" + DrvUiCreateLeafElement("value", format);
        }
        return formats + "\t\t\t</enum>\n\t\t</stamp>\n";
    }
    std::string GetSortingInquiry()
    {
        std::string inquiry;
        // The sorter delivers finished text for each feature, which is joined without a wrapping
        // element, in the order of g_dbSorterFeatures.
        for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
            inquiry += m_database.GetDbSorter()->Get(feature, DB_SORTER_DATATYPE_INQUIRY);
        }
        return inquiry;
    }

    // ---- Labels

    static std::string CreateLabelElements(const std::string& a_name, const std::string& a_text)
    {
        return DrvUiCreateLeafElement("label", a_name) +
               DrvUiCreateLeafElement("text", a_text, true);
    }
    std::string GetLabelText(const std::string& a_labelName)
    {
        // The names "model" and "modeldir" are answered from the configuration before the label
        // store is asked, so a label stored under one of these names would have no effect.
        if (a_labelName == "model") {
            return GetModelName();
        }
        if (a_labelName == "modeldir") {
            return COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY);
        }
        if (a_labelName.starts_with(ms_range)) {
            return {}; // only the values of a range have texts (CreateRangeLabels)
        }
        const std::string label = m_database.LabelGet(a_labelName.c_str(), "???");
        // Only these three labels have a placeholder replaced; in all others a "%s" or "%d" would
        // be shown literally. The name inserted here is "modelnamedialog", not the "model" that
        // GetModelName returns.
        return a_labelName == "mainform" || a_labelName == "tooltip_help"
                   ? ReplacePlaceholder(
                         label, "%s",
                         OsStrOrDefault(m_database.Config().GetString("modelnamedialog")))
               : a_labelName == "about_copyright"
                   ? ReplacePlaceholder(label, "%d", std::to_string(s_copyrightYear))
                   : label;
    }
    // Creates a pair for each value from the minimum to the maximum. For "range_x" with limits 0
    // to 10 and step 5, the names are "range_x_0", "range_x_5" and "range_x_10". With step 4 the
    // last one is "range_x_8", because 12 exceeds the maximum.
    std::string CreateRangeLabels(const std::string& a_labelName)
    {
        // Points into a_labelName behind the prefix, so the caller must have checked that the name
        // starts with it, as GetLabels does. The pointer is valid as long as a_labelName isn't
        // changed.
        const char* const word = a_labelName.c_str() + ms_range.size();
        DbSetting setting = m_database.FindFromName(DB_BIN_BITONAL_FRONT, word);
        // The setting of the color front is only a substitute for when the bitonal front has none
        // of this name.
        setting = setting ? setting : m_database.FindFromName(DB_BIN_COLOR_FRONT, word);
        const DbLimits limits = setting.GetLimits(DbValueKind::DEFAULT);
        std::string labels;
        // The test of the step keeps the loop finite: with step 0 the value would never pass the
        // maximum. Such limits give no labels.
        for (int64_t value = limits.min; limits.step > 0 && value <= limits.max;
             value += limits.step) {
            const std::string name = a_labelName + "_" + std::to_string(value);
            labels += CreateLabelElements(name, m_database.LabelGet(name.c_str(), "???"));
        }
        return labels;
    }

    // ---- Settings for debugging and simulation

    // Stores the text of a_element in the string that a_textsByName contains for the name of the
    // element. Returns false if the name isn't listed.
    static bool StoreElementTextIfListed(
        const OsXmlNode& a_element,
        std::initializer_list<std::pair<std::string_view, std::string*>> a_textsByName)
    {
        // The first listed name that matches wins. The pointers must refer to strings that outlive
        // this call, which holds for the fields of the database objects that the callers pass.
        for (const auto& [name, text] : a_textsByName) {
            if (name == a_element.Name()) {
                *text = a_element.Text();
                return true;
            }
        }
        return false;
    }
    static std::string CreateInquiryElements(const DbSimulatorOptions::Inquiry& a_inquiry)
    {
        return DrvUiCreateLeafElement("id", a_inquiry.id) +
               DrvUiCreateLeafElement("value", a_inquiry.value) +
               DrvUiCreateLeafElement("text", a_inquiry.text);
    }
    static std::string CreateIdElements(const std::vector<std::string>& a_names)
    {
        std::string lines;
        for (const std::string& name : a_names) {
            lines += DrvUiCreateLeafElement("id", name);
        }
        return lines;
    }
    std::string Simulation()
    {
        const DbSimulatorOptions& simulation = *m_database.GetSimulatorOptions();
        // The value "once" is reported as "false", while the stored setting remains "once". Code
        // that needs the real value has to read the setting, not this report.
        const bool isOver = simulation.simulation == "once";
        std::string lines =
            DrvUiCreateLeafElement("simulation", isOver ? "false" : simulation.simulation) +
            DrvUiCreateLeafElement("simmodel", simulation.model) +
            DrvUiCreateLeafElement("simflatbed", simulation.flatbed);
        for (const DbSimulatorOptions::Inquiry& item : simulation.inquiries) {
            // Here the id is the name of the element. CreateInquiryElements writes the same id as
            // the text of an "id" element instead.
            lines += DrvUiCreateLeafElement(item.id, item.value);
        }
        return DrvUiCreateParentElement("reportsimulation", lines);
    }
};

// As a template argument, the array needs static storage duration. The keyword static also keeps
// it apart from arrays of the same name in other source files.
static constexpr DrvUiCommand s_commands[] = {
    {"getallversions", DrvUiCallHandler<&DrvUiInformationCommands::GetAllVersions>},
    {"getlabels", DrvUiCallHandler<&DrvUiInformationCommands::GetLabels>, true},
    {"passthroughmirel", DrvUiCallHandler<&DrvUiInformationCommands::PassToMirel>},
    {"querysimulation", DrvUiCallHandler<&DrvUiInformationCommands::QuerySimulationSettings>},
    {"querysupport", DrvUiCallHandler<&DrvUiInformationCommands::QuerySupport>},
    {"reportversionuser", DrvUiCallHandler<&DrvUiInformationCommands::StoreProgramVersion>},
    {"setdebug", DrvUiCallHandler<&DrvUiInformationCommands::SetDebugSettings>},
    {"setsimulation", DrvUiCallHandler<&DrvUiInformationCommands::SetSimulationSettings>},
    {"sortmgrsend", DrvUiCallHandler<&DrvUiInformationCommands::ChangeSortingRules>},
};
constexpr DrvUiCommandGroup g_drvUiInformationCommands =
    DrvUiCreateCommandGroup<DrvUiInformationCommands, s_commands>();
