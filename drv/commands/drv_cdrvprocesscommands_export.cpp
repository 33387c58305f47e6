// What leaves the driver as one file: all profiles, or all logs.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_logpackage.h"
#include "drv/drv_cdriver.h"

class DrvExportCommand : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // Whoever watches a package being made may do so while the scanner is busy, or gone.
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
     .about = "Packs all profiles into a file, or with `qnlog` all that support wants to see. "
              "`notavailable`: settings have changed, and belong to no profile",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>",
     .after = "<reset>"},
};
constexpr DrvCommandGroup g_drvExportCommands = DrvMakeGroup<DrvExportCommand, s_commands>();
