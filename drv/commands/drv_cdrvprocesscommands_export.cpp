// <export>: writes all profiles, or a log package, to a file.

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/dev_logpackage.h"
#include "drv/drv_cdriver.h"

class DrvExportCommand : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // Executes <export>. Locks the scanner, except for the action "status": this action queries the
    // progress of a log package, and must also work while the scanner is offline or used by another
    // program.
    EOSSTS ExitExport(const DrvRequest& a_command)
    {
        DrvScannerLock scanner;
        if (a_command.GetElementText("action") != "status") {
            if (const char* const refusal =
                    m_driver.LockScannerOrGetRefusal({.name = a_command.name}, &scanner)) {
                return WriteReply(refusal);
            }
        }
        const std::string id = a_command.GetElementText("id");
        if (id == "profilelist") {
            return WriteReply(m_database.GetProfiles().Export(
                a_command.GetElementText("filename").c_str(), nullptr));
        }
        if (id == "qnlog") {
            return WriteReply(m_device.GetLogPackage().Save(ReadPackageOptions(a_command)));
        }
        if (id == "qnlogprogress") {
            std::string report;
            const EDEVSTS status = m_device.GetLogPackage().BeginQueryOrCancelPackage(
                a_command.GetElementText("action"), ReadPackageOptions(a_command), &report);
            return WriteXmlReply(CDev::GetLexiconStatus(status), report);
        }
        OS_LOG_SEVERE("Unsupported id for export %s...", id.c_str());
        return WriteReply("fail");
    }

private:
    static DevLogPackageOptions ReadPackageOptions(const DrvRequest& a_command)
    {
        return {.file = a_command.GetElementText("filename"),
                .text = a_command.GetElementText("text"),
                .isWithImages = a_command.IsElementTrue("saveimages"),
                .isFromDriver = true,
                .folder = a_command.GetElementText("modeldir"),
                .isWithoutPackage = a_command.IsElementTrue("skipcreation")};
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "export",
     .states = DRV_IN_INITIALIZED,
     .scanner = DrvScannerLocking::BY_COMMAND,
     .exit = DrvCallHandler<&DrvExportCommand::ExitExport>,
     .about = "Saves all profiles in a file. With the id `qnlog`, saves a [log package for the "
              "manufacturer's support](looking-for-a-fault.md#log-packages-for-support) instead.",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>",
     .prerequisite = "<reset>"},
};
constexpr DrvCommandGroup g_drvExportCommands =
    DrvCreateCommandGroup<DrvExportCommand, s_commands>();
