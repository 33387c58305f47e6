// <get>: returns a setting, a list, a profile or a log.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"

class DrvGetCommand : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitGet(const DrvRequest& a_command)
    {
        const CDbStateScope command(DB_STATE_COMMAND);
        m_id = a_command.GetElementText("id");
        return (this->*FindReportFunction())();
    }

private:
    using ReportFunction = EOSSTS (DrvGetCommand::*)();

    // Returns the function that writes the report for m_id. If m_id is neither in s_reports nor the
    // ID of a log (FindRequestedLog), it is the name of a setting.
    ReportFunction FindReportFunction() const
    {
        static constexpr std::pair<std::string_view, ReportFunction> s_reports[] = {
            {"profileall", &DrvGetCommand::ReportDataFile},
            {"profileiaprinter", &DrvGetCommand::ReportDataFile},
            {"profilenoiaprinter", &DrvGetCommand::ReportDataFile},
            {"profileblob", &DrvGetCommand::ReportDataFile},
            {"profilesortbarcode", &DrvGetCommand::ReportDataFile},
            {"profilelist", &DrvGetCommand::ReportProfileList},
            {"profile", &DrvGetCommand::ReportProfile},
            {"imagecroppingregion", &DrvGetCommand::ReportRegion},
            {"barcodesearchregion", &DrvGetCommand::ReportRegion},
            {"ecdolist", &DrvGetCommand::ReportEcdoList},
            {"idlist", &DrvGetCommand::ReportSettingIds},
            {"windowlist", &DrvGetCommand::ReportCameraWindowList},
            {"outputimagecount", &DrvGetCommand::ReportOutputImageCount},
            {"printer", &DrvGetCommand::ReportPrinterCartridge},
            {"sortmultifeedconfig", &DrvGetCommand::ReportSheetSortingRules},
            {"sortpatchconfig", &DrvGetCommand::ReportSheetSortingRules},
            {"sortsizeconfig", &DrvGetCommand::ReportSheetSortingRules},
            {"supported", &DrvGetCommand::ReportSupportedFeatures},
        };
        if (FindRequestedLog() != nullptr) {
            return &DrvGetCommand::ReportLog;
        }
        for (const auto& [id, report] : s_reports) {
            if (id == m_id) {
                return report;
            }
        }
        return &DrvGetCommand::ReportCapability;
    }

    EOSSTS ReportCapability()
    {
        DbSetting datum;
        const char* const status =
            CDrvReports(m_database, *m_database.GetXmlTask()).Find(m_id.c_str(), &datum);
        if (!datum) {
            return WriteReply(status);
        }
        return WriteReportsReply(
            status, [&](CDrvReports& a_reports) { return a_reports.AddSetting(datum); });
    }

    EOSSTS FailWithoutReport()
    {
        OS_LOG_ERROR("<get> has nothing to report for <%s>...", m_id.c_str());
        return WriteReply("fail");
    }

    EOSSTS ReportRegion()
    {
        return WriteReportsReply(
            "success",
            [&](CDrvReports& a_reports) {
                return a_reports.AddRegion(DrvGetImageOrBarcodeRegion(m_id));
            },
            "fail");
    }
    EOSSTS ReportCameraWindowList()
    {
        return WriteReportsReply(
            "success", [](CDrvReports& a_reports) { return a_reports.AddCameraWindowList(); },
            "fail");
    }

    // ---- Reports that other objects create as XML text

    EOSSTS ReportXml(const std::string& a_reportXml)
    {
        return a_reportXml.empty() ? FailWithoutReport() : WriteXmlReply("success", a_reportXml);
    }
    EOSSTS ReportDataFile()
    {
        return ReportXml(m_database.GetProfiles().ReportDataFile(m_id.c_str()));
    }
    EOSSTS ReportProfile() { return ReportXml(m_database.GetProfiles().ReportProfileItem(1)); }
    EOSSTS ReportProfileList() { return ReportXml(m_database.GetProfiles().ReportProfileList()); }

    EOSSTS ReportSheetSortingRules()
    {
        const EDB_SORTER_FEATURE feature = m_id == "sortmultifeedconfig"
                                               ? DB_SORTER_FEATURE_MULTIFEED
                                           : m_id == "sortpatchconfig" ? DB_SORTER_FEATURE_PATCH
                                                                       : DB_SORTER_FEATURE_SIZE;
        const std::string rules = m_database.GetDbSorter()->ReconstructXML(feature, true);
        return rules.empty() ? FailWithoutReport() : WriteSheetSortingReply("success", "", rules);
    }

    // ---- Logs

    struct Log {
        std::string_view id;
        int kind;
        // True if the driver itself writes the log. Such a log is available for all scanner models.
        bool isWrittenByDriver = false;
    };
    const Log* FindRequestedLog() const
    {
        static constexpr Log s_logs[] = {
            {"logactivity", DB_ID_LOG_ENUM_ACTIVITY},
            {"logcustom1", DB_ID_LOG_ENUM_ACTIVITY},
            {"logeol", DB_ID_LOG_ENUM_EOL},
            {"loggeneral", DB_ID_LOG_ENUM_INFO},
            {"logoperator", DB_ID_LOG_ENUM_OPERATOR},
            {"logservice", DB_ID_LOG_ENUM_SERVICE},
            {"logversion", DB_ID_LOG_ENUM_VERSION},
            {"logmeter", DB_ID_LOG_ENUM_METER},
            {"loggeneralxml", DB_ID_LOG_ENUM_GENERAL_XML, true},
        };
        const auto* const log = std::ranges::find(s_logs, m_id, &Log::id);
        return log == std::end(s_logs) ? nullptr : log;
    }
    EOSSTS ReportLog()
    {
        const Log& wanted = *FindRequestedLog();
        DeviceLog& log = m_driver.GetDeviceLog();
        log = {.part = m_database.GetFirmware(), .kind = wanted.kind};
        const bool isThere =
            wanted.isWrittenByDriver || DbGetSetting(DB_ID_LOG).ListContains(wanted.kind);
        if (!isThere || m_device.GetLog(&log, true) != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("GetLog failed...<%s>", m_id.c_str());
            return WriteReply("fail");
        }
        return WriteReply("reportdatafile", [&](COsXmlTask& a_reply) {
            a_reply.AddArgument("id", m_id.c_str());
            a_reply.AddArgumentSafe("filename", log.file.c_str());
            a_reply.AddArgument("datasize", static_cast<unsigned long long>(log.size));
        });
    }

    // ---- Lists

    EOSSTS ReportEcdoList()
    {
        return WriteReply("reportecdolist", [this](COsXmlTask& a_reply) {
            for (const DbEcdo& ecdo : m_database.DeviceGetEcdoHeader()) {
                a_reply.StartCommand("ecdoitem", 2);
                a_reply.AddArgumentCheck("ecdo", ecdo.name.c_str());
                a_reply.AddArgumentSafe("text", ecdo.label.c_str());
                a_reply.FinalizeCommand("ecdoitem");
            }
        });
    }
    EOSSTS ReportSettingIds()
    {
        return WriteReply("reportidlist", [this](COsXmlTask& a_reply) {
            for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
                const DbLookup2* const record = m_database.LookupEdbid(id);
                if (record == nullptr || *record->driverLexicon == '\0' ||
                    !m_database.IsIdSupported(id) ||
                    (id == DB_ID_CARTRIDGEDETECTED && !CanDetectCartridge())) {
                    continue;
                }
                a_reply.StartCommand("iditem", 2);
                a_reply.AddArgument("id", record->driverLexicon);
                a_reply.FinalizeCommand("iditem");
            }
        });
    }
    EOSSTS ReportSupportedFeatures()
    {
        return WriteReply("supported", [](COsXmlTask& a_reply) {
            a_reply.AddArgument("id", "qnlogprogress");
            a_reply.AddArgument("id", "devicebusy");
        });
    }

    // ---- Values from the device session

    EOSSTS ReportOutputImageCount()
    {
        const DbSetting count = DbGetSetting(DB_ID_XFERCOUNT);
        if (!count) {
            return FailWithoutReport();
        }
        m_database.CreateTaskReportStatus("success", nullptr, false);
        COsXmlTask& reply = *m_database.GetXmlTask();
        for (const char* const report : {"reportrange", "reportrangedefault"}) {
            const bool isDefault = report[sizeof "reportrange" - 1] != '\0';
            reply.StartCommand(report, 1);
            reply.AddArgument("id", "outputimagecount");
            reply.AddArgument("readonly", "true");
            reply.AddArgument("valuecurrent",
                              isDefault ? 0 : m_device.Scan().GetOutputImageCount());
            reply.AddArgument("context", "$configuration");
            reply.AddArgument("validcontext", "$configuration");
            reply.StartCommand("range", 2);
            reply.AddArgument("rangemin", count.GetLimits(DbValueKind::DEFAULT).min);
            reply.AddArgument("rangemax", count.GetLimits(DbValueKind::DEFAULT).max);
            reply.AddArgument("rangestep", count.GetLimits(DbValueKind::DEFAULT).step);
            reply.FinalizeCommand("range");
            reply.FinalizeCommand(report);
        }
        reply.FinalizeTask();
        return OS_STS_SUCCESS;
    }
    EOSSTS ReportPrinterCartridge()
    {
        if (!CanDetectCartridge()) {
            return FailWithoutReport();
        }
        const EDEVSTS status = m_device.GetCartridgeDetected();
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("GetCartridgeDetected failed...%d", status);
            return WriteReply("notavailable");
        }
        return WriteReportsReply("success", [this](CDrvReports& a_reports) {
            const DbSetting cartridge = DbGetSetting(DB_ID_CARTRIDGEDETECTED);
            return cartridge && a_reports.AddSetting(cartridge);
        });
    }

    bool CanDetectCartridge() { return m_database.Config().Exists("cartridgedetect"); }

    std::string m_id;
};

static constexpr DrvCommand s_commands[] = {
    {.name = "get",
     .states = DRV_IN_SESSION,
     .exit = DrvCallHandler<&DrvGetCommand::ExitGet>,
     .about = "Returns the value of a setting, and the values that it can have. With the id "
              "`idlist`, it returns the names of all settings, and with `eventlist` the latest "
              "[events](front-end.md#events).",
     .example = "<id>contrast</id>"},
};
constexpr DrvCommandGroup g_drvGetCommands = DrvCreateCommandGroup<DrvGetCommand, s_commands>();
