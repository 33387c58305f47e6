// <autocolorlearn>: learns from scanned sheets how much color a color page contains.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"

class DrvColorCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitAutocolorlearn()
    {
        if (DbGetSetting(DB_ID_AUTOCOLORCONTENT).GetNumber() !=
            DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM) {
            OS_LOG_ERROR("autocolorlearn only supported for custom color content");
            return WriteReply("notavailable");
        }
        EDEVSTS status = m_device.ResourceBegin(true);
        if (status != DEV_STS_SUCCESS) {
            return WriteReply(status);
        }
        m_gui.Start(); // so that the user sees the progress
        status = m_driver.AutoColorLearn();
        m_device.ResourceEnd();
        const bool isSaid = status == DEV_STS_SUCCESS || status == DEV_STS_NOTENOUGHCOLOR ||
                            status == DEV_STS_NOTENOUGHPAGES;
        return WriteReply(isSaid ? status : DEV_STS_FAIL);
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "autocolorlearn",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvColorCommands::ExitAutocolorlearn>,
     .about =
         "Scans at least five sheets, and learns from them how much color a color page contains.",
     .prerequisite = "autocolorcontent=custom"},
};
constexpr DrvCommandGroup g_drvColorCommands =
    DrvCreateCommandGroup<DrvColorCommands, s_commands>();
