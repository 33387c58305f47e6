// What the scanner learns of colors.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"

class DrvColorCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitAutocolorlearn()
    {
        if (DbAt(DB_ID_AUTOCOLORCONTENT).Number() != DB_ID_AUTOCOLORCONTENT_ENUM_CUSTOM) {
            OS_LOG_ERROR("autocolorlearn only supported for custom color content");
            return Answer("notavailable");
        }
        EDEVSTS status = m_device.ResourceBegin(true);
        if (status != DEV_STS_SUCCESS) {
            return Answer(status);
        }
        m_gui.Start(); // where there is one, people see what goes on
        status = m_driver.AutoColorLearn();
        m_device.ResourceEnd();
        const bool isSaid = status == DEV_STS_SUCCESS || status == DEV_STS_NOTENOUGHCOLOR ||
                            status == DEV_STS_NOTENOUGHPAGES;
        return Answer(isSaid ? status : DEV_STS_FAIL);
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "autocolorlearn",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvColorCommands::ExitAutocolorlearn>,
     .about = "Learns from at least five sheets what counts as a page with color",
     .after = "autocolorcontent=custom"},
};
constexpr DrvCommandGroup g_drvColorCommands = DrvMakeGroup<DrvColorCommands, s_commands>();
