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

static constexpr int s_copyrightYear = 2020;

static const char* Truth(bool a_is) { return a_is ? "true" : "false"; }

// Replaces the placeholder a_place in a label with a_text.
static std::string Filled(std::string a_label, std::string_view a_place, const std::string& a_text)
{
    const size_t place = a_label.find(a_place);
    return place == a_label.npos ? a_label : a_label.replace(place, a_place.size(), a_text);
}

class DrvUiInformationCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void QuerySupport(const DrvUiCall& a_call)
    {
        const CDbConfig& config = m_database.Config();
        const auto has = [&](const char* a_key) {
            return DrvUiLine(a_key, Truth(config.Exists(a_key)));
        };
        const auto first = [&](const char* a_key, EDBCONFIGTARGET a_of = DB_CONFIGTARGET_COMMON) {
            return std::string(OsStrOr(config.EnumGetFirst(a_key, a_of)));
        };
        const auto known = [](const char* a_key, const std::string& a_value) {
            return a_value.empty() ? std::string() : DrvUiLine(a_key, a_value);
        };
        const bool canClear =
            config.EnumExists("diagnostictype", "diagclearflash", DB_CONFIGTARGET_ADF);
        const std::string endOfLife = first("eolmode");
        Answer(a_call, DRV_STS_SUCCESS,
               DrvUiElement(
                   "reportinquiry",
                   DrvUiLine("processid", std::to_string(COsThread::GetProcessId())) +
                       DrvUiLine("model", Model()) + DrvUiLine("clearflash", Truth(canClear)) +
                       known("componenttab", first("componenttab")) + has("fwdownload") +
                       has("imagetest") +
                       DrvUiLine("zoomtofitwidth",
                                 std::to_string(config.RangeGetMax("zoomtofitwidth"))) +
                       DrvUiLine("criticalerror", "false") +
                       DrvUiLine("frontside", first("frontside", DB_CONFIGTARGET_ADF)) +
                       DrvUiLine("acddetectonly", "false") +
                       DrvUiLine("eolmode", endOfLife.empty() ? "none" : endOfLife) +
                       DrvUiLine("printer", Printer()) + has("dualstacking") +
                       has("calibrateuddslandscape") +
                       known("backgroundsidessame", first("backgroundsidessame")) + StampFormats() +
                       SortingInquiry() + DrvUiLine("profilemax", "65536") +
                       DrvUiLine("profileconfig", std::to_string(CDbProfileList::CheckConfig(63))) +
                       OsStrOr(g_poslocale->GetLangInfo())));
    }

    void GetLabels(const DrvUiCall& a_call)
    {
        std::string labels;
        for (OsXmlNode name = a_call.command.First(); name; name = name.Next()) {
            labels += Label(name.Text(), TextOf(name.Text()));
            if (name.Content().starts_with(ms_range)) {
                labels += LabelsOfRange(name.Text());
            }
        }
        Answer(a_call, DRV_STS_SUCCESS, DrvUiElement("reportlabels", labels));
    }

    // ---- Versions

    void GetAllVersions(const DrvUiCall& a_call)
    {
        DeviceLog about = {.part = DB_ID_FIRMWARE_ENUM_ADF, .kind = DB_ID_LOG_ENUM_ABOUT};
        std::ignore = m_device.GetVersionInfo(&about, false); // errors are logged
        CDbVersion& version = *m_database.GetDbVersion();
        const std::string address = Filled(
            COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_URL_SUPPORT_MODEL), "%s", Model());
        Answer(a_call, DRV_STS_SUCCESS,
               DrvUiElement(
                   "reportallversions",
                   DrvUiLine("driver", version.GetVersionDriver()) +
                       DrvUiLine("firmwareadf", version.GetVersionFirmwareAdf()) +
                       DrvUiLine("firmwareflatbed", version.GetVersionFirmwareFlatbed()) +
                       DrvUiLine("mireladf", version.GetVersionMirelAdf()) +
                       DrvUiLine("mirelflatbed", version.GetVersionMirelFlatbed()) +
                       DrvUiLine("cdtitle", about.packageName) +
                       DrvUiLine("cdversion", about.packageVersion) +
                       (address.empty() ? std::string() : DrvUiLine("urlsupportmodel", address)) +
                       DrvUiLine("allversions", about.text) +
                       DrvUiLine("tollmerenui", version.GetVersionTollmerenUi()) +
                       DrvUiLine("driverravexe", version.GetVersionDriverRavexe())));
    }
    void TakeVersion(const DrvUiCall& a_call)
    {
        if (const OsXmlNode version = a_call.command.First()) {
            m_database.GetDbVersion()->SetVersionUi(version.Text().c_str());
        }
        Answer(a_call, DRV_STS_SUCCESS);
    }

    // ---- Commands for the imaging component and for sorting

    void PassToMirel(const DrvUiCall& a_call)
    {
        const DrvRelayed reply(m_device.PassThroughMirel(a_call.command.Text().c_str()));
        if (reply.elements.empty()) {
            return Answer(a_call, DRV_STS_FAIL);
        }
        m_gui.Reply(a_call.id, reply.elements); // the reply already contains a status
    }
    // Passes on the complete task, because all of its commands are about sorting.
    void EditSorting(const DrvUiCall& a_call)
    {
        const DbSorterReply reply =
            m_database.GetDbSorter()->ProcessSortmgrSend(a_call.task.Content());
        if (!reply.isDone) {
            return Answer(a_call, DRV_STS_FAIL);
        }
        Answer(a_call, reply.isBadValue ? DRV_STS_BADVALUE : DRV_STS_SUCCESS,
               m_reports.ProfileItem() + DrvSortingReport(reply.kind, reply.rules));
    }

    // ---- Debugging and simulation. Changes take effect when the driver is opened the next time.

    void SetDebug(const DrvUiCall& a_call)
    {
        DbDebugSettings& debug = *m_database.GetDebugSettings();
        for (OsXmlNode part = a_call.command.First(); part; part = part.Next()) {
            if (part.Name() == "logginglevel") {
                debug.level = atoi(part.Text().c_str());
            }
            Take(part, {{"logging", &debug.logging},
                        {"imagesfromscanner", &debug.imagesFromScanner},
                        {"imagestoapp", &debug.imagesToApplication}});
        }
        Answer(a_call, DRV_STS_SUCCESS, m_reports.Debug());
    }
    void SetSimulation(const DrvUiCall& a_call)
    {
        DbSimulation& simulation = *m_database.GetSimulation();
        simulation.inquiries.clear();
        for (OsXmlNode part = a_call.command.First(); part; part = part.Next()) {
            if (!Take(part, {{"simulation", &simulation.simulation},
                             {"simmodel", &simulation.model},
                             {"simflatbed", &simulation.flatbed}})) {
                simulation.inquiries.push_back({std::string(part.Name()), part.Text(), {}});
            }
        }
        Answer(a_call, DRV_STS_SUCCESS, Simulation());
    }
    void QuerySimulation(const DrvUiCall& a_call)
    {
        const DbSimulation& offer = *m_database.GetDeviceSimulation();
        std::string inquiry =
            Choice({"simulation", "false", "simulation"}) +
            Choice({"simmodel", offer.models.empty() ? "" : offer.models.front(), "model"});
        for (const DbSimulation::Inquiry& item : offer.inquiries) {
            inquiry += Choice(item);
        }
        Answer(a_call, DRV_STS_SUCCESS,
               DrvUiElement("reportsimulationmodels", Names(offer.models)) +
                   DrvUiElement("reportsimulationinquiry", inquiry) +
                   DrvUiElement("reportsimulationflatbed",
                                DrvUiLine("id", "(none)") + Names(offer.flatbeds)) +
                   Simulation());
    }

private:
    static constexpr std::string_view ms_range = "range_";

    std::string Model()
    {
        return OsStrOr(m_database.Config().GetString("model", DB_CONFIGTARGET_ADF));
    }

    // ---- Features of the scanner

    std::string Printer()
    {
        const CDbConfig& config = m_database.Config();
        return config.Exists("printer")        ? OsStrOr(config.GetString("printer"))
               : config.Exists("printonimage") ? "digital"
                                               : "none";
    }
    std::string StampFormats()
    {
        const char* const list = "stampgraphicfileformat";
        const CDbConfig& config = m_database.Config();
        if (!config.Exists("stamp")) {
            return {};
        }
        std::string formats = "\t\t<stamp>\n\t\t\t<enum>\n\t\t" + DrvUiLine("id", list);
        for (const char* format = config.EnumGetFirst(list); format != nullptr;
             format = config.EnumGetNext(list, format)) {
            formats += "\t\t" + DrvUiLine("value", format);
        }
        return formats + "\t\t\t</enum>\n\t\t</stamp>\n";
    }
    std::string SortingInquiry()
    {
        std::string inquiry;
        for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
            inquiry += m_database.GetDbSorter()->Get(feature, DB_SORTER_DATATYPE_INQUIRY);
        }
        return inquiry;
    }

    // ---- Labels

    static std::string Label(const std::string& a_name, const std::string& a_text)
    {
        return DrvUiLine("label", a_name) + DrvUiLine("text", a_text, true);
    }
    std::string TextOf(const std::string& a_name)
    {
        if (a_name == "model") {
            return Model();
        }
        if (a_name == "modeldir") {
            return COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY);
        }
        if (a_name.starts_with(ms_range)) {
            return {}; // a range has no text itself, only its values have
        }
        const std::string label = m_database.LabelGet(a_name.c_str(), "???");
        return a_name == "mainform" || a_name == "tooltip_help"
                   ? Filled(label, "%s", OsStrOr(m_database.Config().GetString("modelnamedialog")))
               : a_name == "about_copyright" ? Filled(label, "%d", std::to_string(s_copyrightYear))
                                             : label;
    }
    std::string LabelsOfRange(const std::string& a_name)
    {
        const char* const word = a_name.c_str() + ms_range.size();
        DbSetting setting = m_database.FindFromName(DB_BIN_BITONAL_FRONT, word);
        setting = setting ? setting : m_database.FindFromName(DB_BIN_COLOR_FRONT, word);
        const DbLimits limits = setting.Limits(DbOf::DEFAULT);
        std::string labels;
        for (int64_t value = limits.min; limits.step > 0 && value <= limits.max;
             value += limits.step) {
            const std::string name = a_name + "_" + std::to_string(value);
            labels += Label(name, m_database.LabelGet(name.c_str(), "???"));
        }
        return labels;
    }

    // ---- Settings for debugging and simulation

    // Stores the text of an element in the string that a_texts lists under its name. Returns false
    // if the name isn't listed.
    static bool Take(const OsXmlNode& a_part,
                     std::initializer_list<std::pair<std::string_view, std::string*>> a_texts)
    {
        for (const auto& [name, text] : a_texts) {
            if (name == a_part.Name()) {
                *text = a_part.Text();
                return true;
            }
        }
        return false;
    }
    static std::string Choice(const DbSimulation::Inquiry& a_item)
    {
        return DrvUiLine("id", a_item.id) + DrvUiLine("value", a_item.value) +
               DrvUiLine("text", a_item.text);
    }
    static std::string Names(const std::vector<std::string>& a_names)
    {
        std::string lines;
        for (const std::string& name : a_names) {
            lines += DrvUiLine("id", name);
        }
        return lines;
    }
    std::string Simulation()
    {
        const DbSimulation& simulation = *m_database.GetSimulation();
        const bool isOver = simulation.simulation == "once";
        std::string lines = DrvUiLine("simulation", isOver ? "false" : simulation.simulation) +
                            DrvUiLine("simmodel", simulation.model) +
                            DrvUiLine("simflatbed", simulation.flatbed);
        for (const DbSimulation::Inquiry& item : simulation.inquiries) {
            lines += DrvUiLine(item.id, item.value);
        }
        return DrvUiElement("reportsimulation", lines);
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"getallversions", DrvUiDo<&DrvUiInformationCommands::GetAllVersions>},
    {"getlabels", DrvUiDo<&DrvUiInformationCommands::GetLabels>, true},
    {"passthroughmirel", DrvUiDo<&DrvUiInformationCommands::PassToMirel>},
    {"querysimulation", DrvUiDo<&DrvUiInformationCommands::QuerySimulation>},
    {"querysupport", DrvUiDo<&DrvUiInformationCommands::QuerySupport>},
    {"reportversionuser", DrvUiDo<&DrvUiInformationCommands::TakeVersion>},
    {"setdebug", DrvUiDo<&DrvUiInformationCommands::SetDebug>},
    {"setsimulation", DrvUiDo<&DrvUiInformationCommands::SetSimulation>},
    {"sortmgrsend", DrvUiDo<&DrvUiInformationCommands::EditSorting>},
};
constexpr DrvUiGroup g_drvUiInformationCommands =
    DrvUiMakeGroup<DrvUiInformationCommands, s_commands>();
