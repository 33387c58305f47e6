// <export>: writes all profiles, or all logs, to a single file.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_logpackage.h"
#include "drv/drv_cdriver.h"

class DrvExportCommand : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // The action "status" queries the progress of a log package. It doesn't lock the scanner, so
    // that it also works while the scanner is offline or used by another program.
    EOSSTS ExitExport(const DrvCall& a_call)
    {
        DrvScannerHold scanner;
        if (a_call.Text("action") != "status") {
            if (const char* const refusal = m_driver.TakeScanner({.name = a_call.name}, &scanner)) {
                return Answer(refusal);
            }
        }
        const std::string id = a_call.Text("id");
        if (id == "profilelist") {
            return Answer(m_database.Profiles().Export(a_call.Text("filename").c_str(), nullptr));
        }
        if (id == "qnlog") {
            return Answer(m_device.LogPackage().Save(Order(a_call)));
        }
        if (id == "qnlogprogress") {
            std::string report;
            const EDEVSTS status =
                m_device.LogPackage().Progress(a_call.Text("action"), Order(a_call), &report);
            return AnswerXml(CDev::GetLexiconStatus(status), report);
        }
        OS_LOG_SEVERE("Unsupported id for export %s...", id.c_str());
        return Answer("fail");
    }

private:
    static DevPackageOrder Order(const DrvCall& a_call)
    {
        return {.file = a_call.Text("filename"),
                .text = a_call.Text("text"),
                .isWithImages = a_call.IsTrue("saveimages"),
                .isOfScanner = true,
                .folder = a_call.Text("modeldir"),
                .isOnlyCollected = a_call.IsTrue("skipcreation")};
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "export",
     .states = DRV_IN_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .exit = DrvDo<&DrvExportCommand::ExitExport>,
     .about = "Saves all profiles in a file. With the id `qnlog`, saves a [log package for the "
              "manufacturer's support](data.md#log-packages-for-support) instead.",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>",
     .after = "<reset>"},
};
constexpr DrvCommandGroup g_drvExportCommands = DrvMakeGroup<DrvExportCommand, s_commands>();
