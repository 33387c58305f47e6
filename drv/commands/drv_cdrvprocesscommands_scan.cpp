// Commands for scans, from <scanbegin> to <scanend>.

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"

class DrvScanCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS EnterScanbegin()
    {
        m_hasStartedScan = false;
        return OS_STS_SUCCESS;
    }
    EOSSTS ExitScanbegin(const DrvRequest& a_command)
    {
        m_database.Config().SetNumber("useendofsheet", a_command.IsElementTrue("useendofsheet"));
        const EDEVSTS status = m_device.ResourceBegin(false);
        if (status != DEV_STS_SUCCESS) {
            return WriteReply(status);
        }
        // The scan thread may report an event before ScanBegin returns.
        m_device.Events().SetImageEventsAllowed(true);
        if (m_driver.ScanBegin(DRV_SCANTYPE_SCAN) != OS_STS_SUCCESS) {
            m_device.Events().SetImageEventsAllowed(false);
            m_driver.ReleaseScannerAfterScan();
            // Let the user read the error message first: the front end may close the driver next,
            // which also closes the message.
            m_gui.WaitForUserAnswer();
            return OS_STS_FAILED;
        }
        m_hasStartedScan = true;
        return WriteReply("reportscanbegin", [this](COsXmlTask& a_reply) {
            a_reply.AddArgument("outputimagecount",
                                std::max(m_device.Scan().GetUndeliveredImageCount(), 0));
        });
    }
    void UndoScanbegin()
    {
        if (m_hasStartedScan) {
            // The front end doesn't send <scanend> after a failed <scanbegin>.
            m_driver.EndScanAndReleaseScanner();
        }
    }

    void AbortScan()
    {
        const DrvScannerLock scanner = m_driver.GetScannerLockToRelease();
        m_driver.EndScanAndReleaseScanner();
    }

    EOSSTS ExitGetoutput()
    {
        // The remaining images are only counted if the scan has a known number of images.
        // Otherwise, the count is 0 or -1 even if more images follow.
        const bool isCounted = m_device.Scan().GetUndeliveredImageCount() > 0;
        DevScanOutput output;
        const EDEVSTS status = m_driver.GetOutput(&output);
        if (status != DEV_STS_SUCCESS) {
            return WriteReply(status);
        }
        const EOSSTS result = WriteReply("reportimage", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(output.text.data(), output.text.size(), 0);
            a_reply.AddArgument("outputimagecount", output.imageCount);
            a_reply.AddArgument("outputsheetcount", output.sheetCount);
            a_reply.AddArgument("outputsheetimagecount", output.sheetImageCount);
        });
        if (isCounted && m_device.Scan().GetUndeliveredImageCount() == 0) {
            m_device.Events().SetImageEventsAllowed(false);
        }
        return result;
    }
    EOSSTS ExitImageend(const DrvRequest& a_command)
    {
        m_device.Scan().ImageEnd(a_command.content);
        return WriteReply("success");
    }
    EOSSTS ExitScanrequeststop()
    {
        // This fails if the scan has already ended.
        std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
        return WriteReply("success");
    }

    EOSSTS ExitScanend()
    {
        const DrvScannerLock scanner = m_driver.GetScannerLockToRelease();
        m_driver.EndScanAndReleaseScanner();
        return WriteReply("reportscanend", [this](COsXmlTask& a_reply) {
            const auto addCount = [&](const char* a_name) {
                a_reply.AddArgument(a_name, m_database.Config().GetNumber(a_name));
            };
            addCount("multifeedcount");
            if (m_database.IsIdSupported(DB_ID_TOGGLEPATCH)) {
                addCount("patchcountfront");
                addCount("patchcountrear");
            }
            if (m_database.IsIdSupported(DB_ID_STAMPCOUNT) &&
                m_database.IsDigitalStampingEnabled()) {
                a_reply.AddArgument("stampcount", DbGetSetting(DB_ID_STAMPCOUNT).GetNumber());
            }
            a_reply.AddArgument("sheetcount", m_device.Scan().GetStatistics().sheet.c_str());
        });
    }

private:
    bool m_hasStartedScan = false; // the last <scanbegin> has started a scan
};

static constexpr DrvCommand s_commands[] = {
    {.name = "scanbegin",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_UI,
     .stateAfterSuccess = DRV_STATE_SCAN,
     .interruptsSettingsWindow = true,
     .logState = 5,
     .enter = DrvCallHandler<&DrvScanCommands::EnterScanbegin>,
     .exit = DrvCallHandler<&DrvScanCommands::ExitScanbegin>,
     .undo = DrvCallHandler<&DrvScanCommands::UndoScanbegin>,
     .endOperation = DrvCallHandler<&DrvScanCommands::AbortScan>,
     .about = "Starts to scan the sheets in the feeder. If a scan is already running, the driver "
              "first ends it and deletes its images."},
    {.name = "getoutput",
     .states = DRV_IN_SCAN,
     .isUnrepeatable = true, // can't be repeated, because it removes the image from the queue
     .logState = 6,
     .exit = DrvCallHandler<&DrvScanCommands::ExitGetoutput>,
     .about = "Returns the name of the file with the next image. If the status is `noimageready`, "
              "send the command again. `endofoutput` means that there are no more images."},
    {.name = "imageend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvCallHandler<&DrvScanCommands::ExitImageend>,
     .about =
         "Deletes the file of the oldest image that you have received, **whatever file name you "
         "send**. Send this command for each image, otherwise the scan stops after a few images.",
     .example = "<imagefilename>/tmp/image1</imagefilename>"},
    {.name = "scanrequeststop",
     .states = DRV_IN_SCAN,
     .exit = DrvCallHandler<&DrvScanCommands::ExitScanrequeststop>,
     .about =
         "Stops the feeder. You can still fetch the images of the sheets that have been scanned."},
    {.name = "scanend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .interruptsSettingsWindow = true,
     .logState = 4,
     .exit = DrvCallHandler<&DrvScanCommands::ExitScanend>,
     .about =
         "Ends the scan, and deletes the files of its images. The reply tells how often several "
         "sheets were fed together (`<multifeedcount>`), and which image was the last one "
         "(`<sheetcount>`, for example `Sheet 3 : Rear` in English)."},
};
constexpr DrvCommandGroup g_drvScanCommands = DrvCreateCommandGroup<DrvScanCommands, s_commands>();
