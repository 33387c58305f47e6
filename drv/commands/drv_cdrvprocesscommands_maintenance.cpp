// Commands for calibration and diagnostics of the scanner.

#include "db/core/db_cdatabase.h"
#include "dev/dev_calibration.h"
#include "dev/dev_diagnostics.h"
#include "drv/drv_cdriver.h"

class DrvMaintenanceCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- Calibration. The scanner remains locked from <calibratebegin> to <calibrateend>.

    EOSSTS ExitCalibratebegin(const DrvRequest& a_command)
    {
        if (!SetCalibrationType(a_command)) {
            return WriteReply("fail");
        }
        if (a_command["calibrationsavedata"]) {
            DbGetSetting(DB_ID_CALIBRATEKEEPIMAGE)
                .SetIfSupported(a_command.IsElementTrue("calibrationsavedata")
                                    ? DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE
                                    : DB_ID_CALIBRATEKEEPIMAGE_ENUM_FALSE);
        }
        if (a_command["calibrationdirectory"]) {
            DbGetSetting(DB_ID_CALIBRATIONDIRECTORY)
                .SetIfSupported(a_command.GetElementText("calibrationdirectory"));
        }
        EDEVSTS status = m_device.ResourceBegin(true);
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to resourcebegin");
            return WriteReply(status);
        }
        status = m_device.Calibration().Begin();
        if (status != DEV_STS_SUCCESS) {
            m_device.ResourceEnd();
        }
        return WriteXmlReply(CDev::GetLexiconStatus(status),
                             "<reportcalibrate><calibrationtimeout>-1</calibrationtimeout>"
                             "</reportcalibrate>");
    }
    EOSSTS ExitCalibraterun()
    {
        const EDEVSTS status = m_device.Calibration().Run();
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to calibraterun");
        }
        return WriteReply(status);
    }

    // Returns the result of the calibration only once. The next <calibratestatus> fails with the
    // status "invalidstate".
    EOSSTS ExitCalibratestatus()
    {
        const EDEVSTS status = m_device.Calibration().GetStatus();
        switch (status) {
        case DEV_STS_SUCCESS:
        case DEV_STS_CANCEL:
        case DEV_STS_FAIL:
        case DEV_STS_DOUBLEDOCUMENT:
        case DEV_STS_PAPERJAM:
            m_device.Calibration().SetStatus(DEV_STS_PROCESSERROR);
            return WriteReply(status == DEV_STS_SUCCESS || status == DEV_STS_CANCEL ? status
                                                                                    : DEV_STS_FAIL);
        case DEV_STS_BUSY:
            return WriteReply(status);
        default:
            return WriteReply("invalidstate");
        }
    }
    EOSSTS ExitCalibratereset(const DrvRequest& a_command)
    {
        return SetCalibrationType(a_command) ? WriteReply(m_device.Calibration().Reset())
                                             : WriteReply("fail");
    }
    EOSSTS ExitCalibrateend()
    {
        const EDEVSTS status = m_device.Calibration().End();
        m_device.ResourceEnd();
        return WriteReply(status);
    }
    // Errors are ignored, because the scanner may be offline.
    void AbortCalibration() { std::ignore = ExitCalibrateend(); }

    // ---- Diagnostics

    EOSSTS ExitDiagnosticbegin() { return WriteReply(m_device.Diagnostics().Begin(true)); }
    EOSSTS ExitDiagnosticrun(const DrvRequest& a_command)
    {
        for (const auto& [element, text] : {std::pair("diagnostictype", &m_diagnosticType),
                                            std::pair("diagnosticvalue", &m_diagnosticValue)}) {
            if (a_command[element]) { // otherwise, use the text from the last <diagnosticrun>
                *text = a_command.GetElementText(element);
            }
        }
        const EDEVSTS status = m_device.Diagnostics().Run(m_diagnosticType, &m_diagnosticValue);
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("DiagnosticRun failed %d", status);
            return WriteReply(status);
        }
        return WriteReply("reportdiagnostic", [this](COsXmlTask& a_reply) {
            a_reply.AddArgumentCheck("diagnostictype", m_diagnosticType.c_str());
            a_reply.AddArgumentCheck("diagnosticvalue", m_diagnosticValue.c_str());
        });
    }
    EOSSTS ExitDiagnosticend() { return WriteReply(m_device.Diagnostics().End()); }
    void AbortDiagnostics() { std::ignore = m_device.Diagnostics().End(); }

private:
    // Selects the type of the calibration. If the command doesn't contain a type, the previous one
    // remains selected. Returns false if the scanner doesn't support the type.
    static bool SetCalibrationType(const DrvRequest& a_command)
    {
        if (!a_command["calibrationtype"]) {
            return true;
        }
        const DbSetting type = DbGetSetting(DB_ID_CALIBRATIONTYPE);
        const DbValueNames* const word =
            type.FindValueNames(a_command.GetElementText("calibrationtype"));
        const bool isTaken = word != nullptr && type.Set(word->value) == DB_STS_SUCCESS;
        if (!isTaken) {
            OS_LOG_ERROR("Failed to set calibrationtype %s",
                         a_command.GetElementText("calibrationtype").c_str());
        }
        return isTaken;
    }

    // The type and value from the last <diagnosticrun>.
    std::string m_diagnosticType;
    std::string m_diagnosticValue;
};

static constexpr DrvCommand s_commands[] = {
    {.name = "calibratebegin",
     .states = DRV_IN_INITIALIZED,
     .stateAfterSuccess = DRV_STATE_CALIBRATE,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitCalibratebegin>,
     .endOperation = DrvCallHandler<&DrvMaintenanceCommands::AbortCalibration>,
     .about = "Prepares a calibration. First ask the user to put the calibration sheet into the "
              "feeder. If the feeder stays empty for 10 seconds, this command fails.",
     .example = "<calibrationtype>image</calibrationtype>"},
    {.name = "calibraterun",
     .states = DRV_IN_CALIBRATE,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitCalibraterun>,
     .about = "Starts the calibration."},
    {.name = "calibratestatus",
     .states = DRV_IN_CALIBRATE,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitCalibratestatus>,
     .about = "Returns `busy` while the calibration is running. The first `<calibratestatus>` "
              "after the calibration returns the result.",
     .prerequisite = "<calibraterun>"},
    {.name = "calibratereset",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitCalibratereset>,
     .about = "Restores the calibration that the manufacturer has made."},
    {.name = "calibrateend",
     .states = DRV_IN_CALIBRATE,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitCalibrateend>,
     .about = "Ends the calibration, even if it is still running."},
    {.name = "diagnosticbegin",
     .states = DRV_IN_INITIALIZED,
     .stateAfterSuccess = DRV_STATE_DIAGNOSTIC,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitDiagnosticbegin>,
     .endOperation = DrvCallHandler<&DrvMaintenanceCommands::AbortDiagnostics>,
     .about = "Starts the diagnostic mode, in which you can test single parts of the scanner."},
    {.name = "diagnosticrun",
     .states = DRV_IN_DIAGNOSTIC,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitDiagnosticrun>,
     .about =
         "Switches, moves or reads one part of the scanner. The reply to `<sessionbegin>` lists "
         "the possible types in `diagnostictype`.",
     .example = "<diagnostictype>diaglampfront</diagnostictype>"
                "<diagnosticvalue>on</diagnosticvalue>"},
    {.name = "diagnosticend",
     .states = DRV_IN_INITIALIZED | DRV_IN_DIAGNOSTIC,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .exit = DrvCallHandler<&DrvMaintenanceCommands::ExitDiagnosticend>,
     .about = "Ends the diagnostic mode. All parts of the scanner work normally again."},
};
constexpr DrvCommandGroup g_drvMaintenanceCommands =
    DrvCreateCommandGroup<DrvMaintenanceCommands, s_commands>();
