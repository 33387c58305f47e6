// The commands of a scan, from <scanbegin> to <scanend>.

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
            // Front ends may close the driver next, and with it what the user is reading.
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
            m_driver.FinishScan(); // the caller won't
        }
    }

    void LeaveScan()
    {
        const DrvScannerHold scanner = m_driver.AdoptLock();
        m_driver.FinishScan();
    }

    EOSSTS ExitGetoutput()
    {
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
        if (m_device.Scan().GetRemaining() == 0) {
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
        std::ignore = m_device.Scan().RequestStop(DEV_STOPACTION_DEVICE); // it ends by itself, too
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
    bool m_hasBegun = false; // the last <scanbegin>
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
     .about = "Begins to scan what lies in the feeder"},
    {.name = "getoutput",
     .states = DRV_IN_SCAN,
     .isOnce = true, // the page has left the queue
     .logState = 6,
     .exit = DrvDo<&DrvScanCommands::ExitGetoutput>,
     .about = "Gives the next image, and where its file lies. `noimageready`: ask again. "
              "`endofoutput`: there are no more"},
    {.name = "imageend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvDo<&DrvScanCommands::ExitImageend>,
     .about =
         "Gives the oldest image back, whichever is named: its file goes. The scanner has room for "
         "a few only",
     .example = "<imagefilename>/tmp/image1</imagefilename>"},
    {.name = "scanrequeststop",
     .states = DRV_IN_SCAN,
     .exit = DrvDo<&DrvScanCommands::ExitScanrequeststop>,
     .about = "Stops the feeder. What has been scanned can still be fetched"},
    {.name = "scanend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .isInterrupting = true,
     .logState = 4,
     .exit = DrvDo<&DrvScanCommands::ExitScanend>,
     .about = "Ends the scan, and counts what went through"},
};
constexpr DrvCommandGroup g_drvScanCommands = DrvMakeGroup<DrvScanCommands, s_commands>();
