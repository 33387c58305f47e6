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
        m_hasBegun = false;
        return OS_STS_SUCCESS;
    }
    EOSSTS ExitScanbegin(const DrvCall& a_call)
    {
        m_database.Config().SetNumber("useendofsheet", a_call.IsTrue("useendofsheet"));
        const EDEVSTS status = m_device.ResourceBegin(false);
        if (status != DEV_STS_SUCCESS) {
            return Answer(status);
        }
        if (m_driver.ScanBegin(DRV_SCANTYPE_SCAN) != OS_STS_SUCCESS) {
            m_driver.LetGoOfScanner();
            // Let the user read the error message first: the front end may close the driver next,
            // which also closes the message.
            m_gui.AwaitAnswer();
            return OS_STS_FAILED;
        }
        m_hasBegun = true;
        m_device.Events().AllowImages(true);
        return Answer("reportscanbegin", [this](COsXmlTask& a_reply) {
            a_reply.AddArgument("outputimagecount", std::max(m_device.Scan().GetRemaining(), 0));
        });
    }
    void UndoScanbegin()
    {
        if (m_hasBegun) {
            // The front end doesn't send <scanend> after a failed <scanbegin>.
            m_driver.FinishScan();
        }
    }

    void LeaveScan()
    {
        const DrvScannerHold scanner = m_driver.AdoptLock();
        m_driver.FinishScan();
    }

    EOSSTS ExitGetoutput()
    {
        // The number is always 0 if the scanner counts the sheets itself.
        const bool isCounted = m_device.Scan().GetRemaining() > 0;
        DevOutput output;
        const EDEVSTS status = m_driver.GetOutput(&output);
        if (status != DEV_STS_SUCCESS) {
            return Answer(status);
        }
        const EOSSTS result = Answer("reportimage", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(output.text.data(), output.text.size(), 0);
            a_reply.AddArgument("outputimagecount", output.imageCount);
            a_reply.AddArgument("outputsheetcount", output.sheetCount);
            a_reply.AddArgument("outputsheetimagecount", output.sheetImageCount);
        });
        if (isCounted && m_device.Scan().GetRemaining() == 0) {
            m_device.Events().AllowImages(false);
        }
        return result;
    }
    EOSSTS ExitImageend(const DrvCall& a_call)
    {
        m_device.Scan().ImageEnd(a_call.content);
        return Answer("success");
    }
    EOSSTS ExitScanrequeststop()
    {
        // This fails if the scan has already ended.
        std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE);
        return Answer("success");
    }

    EOSSTS ExitScanend()
    {
        const DrvScannerHold scanner = m_driver.AdoptLock();
        m_driver.FinishScan();
        return Answer("reportscanend", [this](COsXmlTask& a_reply) {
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
                a_reply.AddArgument("stampcount", DbAt(DB_ID_STAMPCOUNT).Number());
            }
            a_reply.AddArgument("sheetcount", m_device.Scan().GetStatistics().sheet.c_str());
        });
    }

private:
    bool m_hasBegun = false; // the last <scanbegin> has started a scan
};

static constexpr DrvCommand s_commands[] = {
    {.name = "scanbegin",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_UI,
     .leadsTo = DRV_STATE_SCAN,
     .isInterrupting = true,
     .logState = 5,
     .enter = DrvDo<&DrvScanCommands::EnterScanbegin>,
     .exit = DrvDo<&DrvScanCommands::ExitScanbegin>,
     .undo = DrvDo<&DrvScanCommands::UndoScanbegin>,
     .leave = DrvDo<&DrvScanCommands::LeaveScan>,
     .about = "Starts to scan the sheets in the feeder. If a scan is already running, the driver "
              "first ends it and deletes its images."},
    {.name = "getoutput",
     .states = DRV_IN_SCAN,
     .isOnce = true, // can't be repeated, because it removes the image from the queue
     .logState = 6,
     .exit = DrvDo<&DrvScanCommands::ExitGetoutput>,
     .about = "Returns the name of the file with the next image. If the status is `noimageready`, "
              "send the command again. `endofoutput` means that there are no more images."},
    {.name = "imageend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvDo<&DrvScanCommands::ExitImageend>,
     .about =
         "Deletes the file of the oldest image that you have received, **whatever file name you "
         "send**. Send this command for each image, because the scanner can store only a few.",
     .example = "<imagefilename>/tmp/image1</imagefilename>"},
    {.name = "scanrequeststop",
     .states = DRV_IN_SCAN,
     .exit = DrvDo<&DrvScanCommands::ExitScanrequeststop>,
     .about =
         "Stops the feeder. You can still fetch the images of the sheets that have been scanned."},
    {.name = "scanend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .isInterrupting = true,
     .logState = 4,
     .exit = DrvDo<&DrvScanCommands::ExitScanend>,
     .about =
         "Ends the scan, and deletes the files of its images. The reply contains counts, such as "
         "how often several sheets were fed together (`<multifeedcount>`)."},
};
constexpr DrvCommandGroup g_drvScanCommands = DrvMakeGroup<DrvScanCommands, s_commands>();
