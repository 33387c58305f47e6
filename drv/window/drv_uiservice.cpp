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
    void Leave() override
    {
        if (std::exchange(m_isCalibrating, false)) {
            std::ignore = m_device.Calibration().End(); // fails if the scanner is offline
        }
        for (; m_diagnostics > 0; --m_diagnostics) {
            std::ignore = m_device.Diagnostics().End();
        }
        if (std::exchange(m_isDownloading, false)) {
            std::ignore = m_device.DownloadEnd();
        }
    }

    // ---- Calibration

    // Starts a calibration. Only the calibration of the contrast of the scanner's display doesn't
    // run immediately, because the user adjusts the contrast.
    void BeginCalibration(const DrvUiCall& a_call)
    {
        DevCalibration& calibration = m_device.Calibration();
        m_isCalibrating = true;
        EDEVSTS status = calibration.Begin();
        if (status == DEV_STS_SUCCESS) {
            if (DbAt(DB_ID_CALIBRATIONTYPE).Number() == DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST) {
                std::ignore = m_gui.Messages().Show({.dialog = DEV_DLG_CALIBRATE,
                                                     .message = DEV_MSG_CALIBRATING,
                                                     .text = "messagecalibratinglcdcontrast",
                                                     .buttons = DEV_BUTTONS_OKCANCEL});
            } else {
                status = calibration.Run();
            }
        }
        // DEV_STS_BUSY means that the calibration is running.
        Answer(a_call, status == DEV_STS_BUSY ? DEV_STS_SUCCESS : status);
    }
    void RunCalibration(const DrvUiCall& a_call) { Answer(a_call, m_device.Calibration().Run()); }
    // Called as soon as <calibrateend> arrives, because <calibratebegin> may still be waiting for a
    // sheet.
    void CancelCalibration(const DrvUiCall&) { m_device.Calibration().Cancel(); }
    void EndCalibration(const DrvUiCall& a_call)
    {
        m_isCalibrating = false;
        const EDEVSTS status = Await([this] { return m_device.Calibration().End(); });
        const int type = DbAt(DB_ID_CALIBRATIONTYPE).Number();
        const bool isOfSize = type == DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL ||
                              type == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION;
        Answer(a_call, status, isOfSize ? m_reports.Magnification() : std::string());
    }
    void ResetCalibration(const DrvUiCall& a_call)
    {
        const EDEVSTS status = Await([this] { return m_device.Calibration().Reset(); });
        Answer(a_call, status, m_reports.Magnification());
    }

    // ---- Diagnostics

    void BeginDiagnostics(const DrvUiCall& a_call)
    {
        const EDEVSTS status = m_device.Diagnostics().Begin(false);
        m_diagnostics += status == DEV_STS_SUCCESS ? 1 : 0;
        Answer(a_call, status, m_reports.Values() + m_reports.Accesses());
    }
    void RunDiagnostic(const DrvUiCall& a_call)
    {
        std::string value = a_call.command["value"].Text();
        Answer(a_call, Await([&] {
                   return m_device.Diagnostics().Run(a_call.command["id"].Text(), &value);
               }));
    }
    void EndDiagnostics(const DrvUiCall& a_call)
    {
        m_diagnostics = std::max(m_diagnostics - 1, 0);
        const EDEVSTS status = Await([this] { return m_device.Diagnostics().End(); });
        Answer(a_call, status, m_reports.Values() + m_reports.Accesses());
    }

    // ---- Firmware

    void BeginDownload(const DrvUiCall& a_call)
    {
        const OsXmlNode file = a_call.command["datafile"];
        const unsigned size = OsStrNumber<unsigned>(file["datasize"].Text()).value_or(0);
        if (size == 0) {
            return Answer(a_call, DEV_STS_BADARG);
        }
        m_isDownloading = true;
        Answer(a_call, Await([&] {
                   return m_device.DownloadBegin(file["filename"].Text().c_str(), size, 0);
               }));
    }
    void RunDownload(const DrvUiCall& a_call)
    {
        Answer(a_call, Await([this] { return m_device.DownloadRun(); }));
    }
    void EndDownload(const DrvUiCall& a_call)
    {
        m_isDownloading = false;
        Answer(a_call, Await([this] { return m_device.DownloadEnd(); }));
    }

    // ---- Logs

    void ClearLog(const DrvUiCall& a_call)
    {
        const OsXmlNode type = a_call.command.First();
        if (type.Name() != "logtype") {
            OS_LOG_ERROR("Unknown argument for <clearlog> %s", std::string(type.Name()).c_str());
            return Answer(a_call, DEV_STS_BADARG);
        }
        Answer(a_call, Await([&] { return m_device.ClearLog(type.Text()); }));
    }
    void GetLogFolder(const DrvUiCall& a_call)
    {
        Answer(
            a_call, DEV_STS_SUCCESS,
            DrvUiElement("reportlogdirectory",
                         DrvUiLine("directory", COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY))));
    }

private:
    // Executes a task that may take the scanner a long time. Other tasks can use the driver in the
    // meantime. The task can't be canceled.
    template <class Task>
    EDEVSTS Await(const Task& a_task)
    {
        const CDrvGuiImpl::Pause others(m_gui);
        return a_task();
    }

    void Answer(const DrvUiCall& a_call, EDEVSTS a_status, const std::string& a_reports = {})
    {
        CDrvUiCommands::Answer(a_call, a_status == DEV_STS_SUCCESS, a_reports);
    }

    // Operations that have begun and haven't ended yet.
    bool m_isCalibrating = false;
    int m_diagnostics = 0; // the number, because diagnostics can be nested
    bool m_isDownloading = false;
};

static constexpr DrvUiCommand s_commands[] = {
    {"calibratebegin", DrvUiTakeScanner<&DrvUiServiceCommands::BeginCalibration>},
    {"calibrateend", DrvUiDo<&DrvUiServiceCommands::EndCalibration>, false,
     DrvUiDo<&DrvUiServiceCommands::CancelCalibration>},
    {"calibratereset", DrvUiDo<&DrvUiServiceCommands::ResetCalibration>},
    {"calibraterun", DrvUiDo<&DrvUiServiceCommands::RunCalibration>},
    {"clearlog", DrvUiDo<&DrvUiServiceCommands::ClearLog>},
    {"diagnosticbegin", DrvUiTakeScanner<&DrvUiServiceCommands::BeginDiagnostics>},
    {"diagnosticend", DrvUiDo<&DrvUiServiceCommands::EndDiagnostics>},
    {"diagnosticrun", DrvUiDo<&DrvUiServiceCommands::RunDiagnostic>},
    {"downloadbegin", DrvUiTakeScanner<&DrvUiServiceCommands::BeginDownload>},
    {"downloadend", DrvUiDo<&DrvUiServiceCommands::EndDownload>},
    {"downloadrun", DrvUiDo<&DrvUiServiceCommands::RunDownload>},
    {"getlogdirectory", DrvUiDo<&DrvUiServiceCommands::GetLogFolder>},
};
constexpr DrvUiGroup g_drvUiServiceCommands = DrvUiMakeGroup<DrvUiServiceCommands, s_commands>();
