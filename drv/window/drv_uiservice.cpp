// Commands of the settings window for calibration, diagnostics, firmware and logs.

#include <algorithm>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_calibration.h"
#include "dev/dev_cdev.h"
#include "dev/dev_diagnostics.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "drv/window/drv_uitext.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strnumber.h"
#include "os/config/os_coscfg.h"

class DrvUiServiceCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    // Ends all operations, so that the scanner can be used for scans again.
    void EndOperationsStartedByWindow() override
    {
        if (std::exchange(m_isCalibrating, false)) {
            std::ignore = m_device.Calibration().End(); // fails if the scanner is offline
        }
        for (; m_diagnosticsCount > 0; --m_diagnosticsCount) {
            std::ignore = m_device.Diagnostics().End();
        }
        if (std::exchange(m_isDownloading, false)) {
            std::ignore = m_device.DownloadEnd();
        }
    }

    // ---- Calibration

    // Begins a calibration and runs it immediately. If the contrast of the scanner's display is to
    // be calibrated, the function shows a message instead of running the calibration, because the
    // user adjusts the contrast.
    void BeginCalibration(const DrvUiRequest& a_request)
    {
        DevCalibration& calibration = m_device.Calibration();
        m_isCalibrating = true;
        EDEVSTS status = calibration.Begin();
        if (status == DEV_STS_SUCCESS) {
            if (DbGetSetting(DB_ID_CALIBRATIONTYPE).GetNumber() ==
                DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST) {
                std::ignore = m_gui.Messages().Show({.dialog = DEV_DLG_CALIBRATE,
                                                     .message = DEV_MSG_CALIBRATING,
                                                     .text = "messagecalibratinglcdcontrast",
                                                     .buttons = DEV_BUTTONS_OKCANCEL});
            } else {
                status = calibration.Run();
            }
        }
        const bool isRunning = calibration.GetStatus() == DEV_STS_BUSY;
        ReplyWithResult(a_request, status == DEV_STS_BUSY && isRunning ? DEV_STS_SUCCESS : status);
    }
    void RunCalibration(const DrvUiRequest& a_request)
    {
        ReplyWithResult(a_request, m_device.Calibration().Run());
    }
    // Called as soon as <calibrateend> arrives, because <calibratebegin> may still be running and
    // waiting for a sheet.
    void CancelCalibration(const DrvUiRequest&) { m_device.Calibration().Cancel(); }
    // Executes <calibrateend>, after all earlier commands of the settings window have ended.
    void EndCalibration(const DrvUiRequest& a_request)
    {
        m_isCalibrating = false;
        const EDEVSTS status = RunWithoutTaskLock([this] { return m_device.Calibration().End(); });
        const int type = DbGetSetting(DB_ID_CALIBRATIONTYPE).GetNumber();
        const bool isOfSize = type == DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL ||
                              type == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION;
        ReplyWithResult(a_request, status,
                        isOfSize ? m_reports.ReportCalibratedMagnification() : std::string());
    }
    void ResetCalibration(const DrvUiRequest& a_request)
    {
        const EDEVSTS status =
            RunWithoutTaskLock([this] { return m_device.Calibration().Reset(); });
        ReplyWithResult(a_request, status, m_reports.ReportCalibratedMagnification());
    }

    // ---- Diagnostics

    void BeginDiagnostics(const DrvUiRequest& a_request)
    {
        const EDEVSTS status = m_device.Diagnostics().Begin(false);
        m_diagnosticsCount += status == DEV_STS_SUCCESS ? 1 : 0;
        ReplyWithResult(a_request, status, m_reports.ReportValues() + m_reports.ReportAccesses());
    }
    void RunDiagnostic(const DrvUiRequest& a_request)
    {
        std::string value = a_request.command["value"].Text();
        ReplyWithResult(a_request, RunWithoutTaskLock([&] {
                            return m_device.Diagnostics().Run(a_request.command["id"].Text(),
                                                              &value);
                        }));
    }
    void EndDiagnostics(const DrvUiRequest& a_request)
    {
        m_diagnosticsCount = std::max(m_diagnosticsCount - 1, 0);
        const EDEVSTS status = RunWithoutTaskLock([this] { return m_device.Diagnostics().End(); });
        ReplyWithResult(a_request, status, m_reports.ReportValues() + m_reports.ReportAccesses());
    }

    // ---- Firmware

    void BeginDownload(const DrvUiRequest& a_request)
    {
        const OsXmlNode file = a_request.command["datafile"];
        const unsigned size = OsStrToNumber<unsigned>(file["datasize"].Text()).value_or(0);
        if (size == 0) {
            return ReplyWithResult(a_request, DEV_STS_BADARG);
        }
        m_isDownloading = true;
        ReplyWithResult(a_request, RunWithoutTaskLock([&] {
                            return m_device.DownloadBegin(file["filename"].Text().c_str(), size, 0);
                        }));
    }
    void RunDownload(const DrvUiRequest& a_request)
    {
        ReplyWithResult(a_request, RunWithoutTaskLock([this] { return m_device.DownloadRun(); }));
    }
    void EndDownload(const DrvUiRequest& a_request)
    {
        m_isDownloading = false;
        ReplyWithResult(a_request, RunWithoutTaskLock([this] { return m_device.DownloadEnd(); }));
    }

    // ---- Logs

    void ClearLog(const DrvUiRequest& a_request)
    {
        const OsXmlNode type = a_request.command.GetFirstChild();
        if (type.Name() != "logtype") {
            OS_LOG_ERROR("Unknown argument for <clearlog> %s", std::string(type.Name()).c_str());
            return ReplyWithResult(a_request, DEV_STS_BADARG);
        }
        ReplyWithResult(a_request,
                        RunWithoutTaskLock([&] { return m_device.ClearLog(type.Text()); }));
    }
    void GetLogFolder(const DrvUiRequest& a_request)
    {
        ReplyWithResult(a_request, DEV_STS_SUCCESS,
                        DrvUiCreateParentElement(
                            "reportlogdirectory",
                            DrvUiCreateLeafElement(
                                "directory", COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY))));
    }

private:
    // Calls a_task, which may take the scanner a long time. Releases the task lock in the meantime,
    // so that the front end can use the driver. a_task can't be canceled.
    template <class Task>
    EDEVSTS RunWithoutTaskLock(const Task& a_task)
    {
        const CDrvGuiImpl::TaskLockPause others(m_gui);
        return a_task();
    }

    void ReplyWithResult(const DrvUiRequest& a_request, EDEVSTS a_status,
                         const std::string& a_reports = {})
    {
        CDrvUiCommands::SendStatusReply(a_request, a_status == DEV_STS_SUCCESS, a_reports);
    }

    // Operations that have begun and haven't ended yet.
    bool m_isCalibrating = false;
    int m_diagnosticsCount = 0; // the number, because diagnostics can be nested
    bool m_isDownloading = false;
};

static constexpr DrvUiCommand s_commands[] = {
    {"calibratebegin", DrvUiCallIfScannerFree<&DrvUiServiceCommands::BeginCalibration>},
    {"calibrateend", DrvUiCallHandler<&DrvUiServiceCommands::EndCalibration>, false,
     DrvUiCallHandler<&DrvUiServiceCommands::CancelCalibration>},
    {"calibratereset", DrvUiCallHandler<&DrvUiServiceCommands::ResetCalibration>},
    {"calibraterun", DrvUiCallHandler<&DrvUiServiceCommands::RunCalibration>},
    {"clearlog", DrvUiCallHandler<&DrvUiServiceCommands::ClearLog>},
    {"diagnosticbegin", DrvUiCallIfScannerFree<&DrvUiServiceCommands::BeginDiagnostics>},
    {"diagnosticend", DrvUiCallHandler<&DrvUiServiceCommands::EndDiagnostics>},
    {"diagnosticrun", DrvUiCallHandler<&DrvUiServiceCommands::RunDiagnostic>},
    {"downloadbegin", DrvUiCallIfScannerFree<&DrvUiServiceCommands::BeginDownload>},
    {"downloadend", DrvUiCallHandler<&DrvUiServiceCommands::EndDownload>},
    {"downloadrun", DrvUiCallHandler<&DrvUiServiceCommands::RunDownload>},
    {"getlogdirectory", DrvUiCallHandler<&DrvUiServiceCommands::GetLogFolder>},
};
constexpr DrvUiCommandGroup g_drvUiServiceCommands =
    DrvUiCreateCommandGroup<DrvUiServiceCommands, s_commands>();
