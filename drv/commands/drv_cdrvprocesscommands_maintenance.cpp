// Commands for calibration and diagnostics of the scanner.

#include "db/core/db_cdatabase.h"
#include "dev/dev_calibration.h"
#include "dev/dev_diagnostics.h"
#include "drv/drv_cdriver.h"

class DrvMaintenanceCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- Calibration. The scanner remains locked from <calibratebegin> to <calibrateend>.

    EOSSTS ExitCalibratebegin(const DrvCall& a_call)
    {
        if (!TakeType(a_call)) {
            return Answer("fail");
        }
        if (a_call["calibrationsavedata"]) {
            DbAt(DB_ID_CALIBRATEKEEPIMAGE)
                .Try(a_call.IsTrue("calibrationsavedata") ? DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE
                                                          : DB_ID_CALIBRATEKEEPIMAGE_ENUM_FALSE);
        }
        if (a_call["calibrationdirectory"]) {
            DbAt(DB_ID_CALIBRATIONDIRECTORY).Try(a_call.Text("calibrationdirectory"));
        }
        EDEVSTS status = m_device.ResourceBegin(true);
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to resourcebegin");
            return Answer(status);
        }
        status = m_device.Calibration().Begin();
        if (status != DEV_STS_SUCCESS) {
            m_device.ResourceEnd();
        }
        return AnswerXml(CDev::GetLexiconStatus(status),
                         "<reportcalibrate><calibrationtimeout>-1</calibrationtimeout>"
                         "</reportcalibrate>");
    }
    EOSSTS ExitCalibraterun()
    {
        const EDEVSTS status = m_device.Calibration().Run();
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to calibraterun");
        }
        return Answer(status);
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
            return Answer(status == DEV_STS_SUCCESS || status == DEV_STS_CANCEL ? status
                                                                                : DEV_STS_FAIL);
        case DEV_STS_BUSY:
            return Answer(status);
        default:
            return Answer("invalidstate");
        }
    }
    EOSSTS ExitCalibratereset(const DrvCall& a_call)
    {
        return TakeType(a_call) ? Answer(m_device.Calibration().Reset()) : Answer("fail");
    }
    EOSSTS ExitCalibrateend()
    {
        const EDEVSTS status = m_device.Calibration().End();
        m_device.ResourceEnd();
        return Answer(status);
    }
    // Errors are ignored, because the scanner may be offline.
    void LeaveCalibration() { std::ignore = ExitCalibrateend(); }

    // ---- Diagnostics

    EOSSTS ExitDiagnosticbegin() { return Answer(m_device.Diagnostics().Begin(true)); }
    EOSSTS ExitDiagnosticrun(const DrvCall& a_call)
    {
        for (const auto& [element, text] :
             {std::pair("diagnostictype", &m_type), std::pair("diagnosticvalue", &m_value)}) {
            if (a_call[element]) { // otherwise, use the text from the last <diagnosticrun>
                *text = a_call.Text(element);
            }
        }
        const EDEVSTS status = m_device.Diagnostics().Run(m_type, &m_value);
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("DiagnosticRun failed %d", status);
            return Answer(status);
        }
        return Answer("reportdiagnostic", [this](COsXmlTask& a_reply) {
            a_reply.AddArgumentCheck("diagnostictype", m_type.c_str());
            a_reply.AddArgumentCheck("diagnosticvalue", m_value.c_str());
        });
    }
    EOSSTS ExitDiagnosticend() { return Answer(m_device.Diagnostics().End()); }
    void LeaveDiagnostics() { std::ignore = m_device.Diagnostics().End(); }

private:
    // Selects the type of the calibration. If the command doesn't contain a type, the previous one
    // remains selected. Returns false if the scanner doesn't support the type.
    static bool TakeType(const DrvCall& a_call)
    {
        if (!a_call["calibrationtype"]) {
            return true;
        }
        const DbSetting type = DbAt(DB_ID_CALIBRATIONTYPE);
        const DbLookupEnum* const word = type.Word(a_call.Text("calibrationtype"));
        const bool isTaken = word != nullptr && type.Set(word->value) == DB_STS_SUCCESS;
        if (!isTaken) {
            OS_LOG_ERROR("Failed to set calibrationtype %s",
                         a_call.Text("calibrationtype").c_str());
        }
        return isTaken;
    }

    // The type and value from the last <diagnosticrun>.
    std::string m_type;
    std::string m_value;
};

static constexpr DrvCommand s_commands[] = {
    {.name = "calibratebegin",
     .states = DRV_IN_INITIALIZED,
     .leadsTo = DRV_STATE_CALIBRATE,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitCalibratebegin>,
     .leave = DrvDo<&DrvMaintenanceCommands::LeaveCalibration>,
     .about = "Prepares a calibration. After this command, the user puts the calibration sheet "
              "into the feeder.",
     .example = "<calibrationtype>image</calibrationtype>"},
    {.name = "calibraterun",
     .states = DRV_IN_CALIBRATE,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitCalibraterun>,
     .about = "Starts the calibration."},
    {.name = "calibratestatus",
     .states = DRV_IN_CALIBRATE,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitCalibratestatus>,
     .about = "Returns `busy` while the calibration is running. After the end, it returns the "
              "result, but only once.",
     .after = "<calibraterun>"},
    {.name = "calibratereset",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitCalibratereset>,
     .about = "Restores the calibration that the manufacturer has made."},
    {.name = "calibrateend",
     .states = DRV_IN_CALIBRATE,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitCalibrateend>,
     .about = "Ends the calibration, even if it is still running."},
    {.name = "diagnosticbegin",
     .states = DRV_IN_INITIALIZED,
     .leadsTo = DRV_STATE_DIAGNOSTIC,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitDiagnosticbegin>,
     .leave = DrvDo<&DrvMaintenanceCommands::LeaveDiagnostics>,
     .about = "Starts the diagnostic mode, in which you can test single parts of the scanner."},
    {.name = "diagnosticrun",
     .states = DRV_IN_DIAGNOSTIC,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitDiagnosticrun>,
     .about =
         "Switches, moves or reads one part of the scanner. The reply to `<sessionbegin>` lists "
         "the possible types in `diagnostictype`.",
     .example = "<diagnostictype>diaglampfront</diagnostictype>"
                "<diagnosticvalue>on</diagnosticvalue>"},
    {.name = "diagnosticend",
     .states = DRV_IN_INITIALIZED | DRV_IN_DIAGNOSTIC,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .exit = DrvDo<&DrvMaintenanceCommands::ExitDiagnosticend>,
     .about = "Ends the diagnostic mode. All parts work normally again."},
};
constexpr DrvCommandGroup g_drvMaintenanceCommands =
    DrvMakeGroup<DrvMaintenanceCommands, s_commands>();
