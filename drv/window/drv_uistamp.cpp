// Commands of the settings window for digital stamps. They add and delete pictures, and can restore
// the text of the stamps after the user has edited it.

#include "db/core/db_cdatabase.h"
#include "db/print/db_cdbstamps.h"
#include "drv/window/drv_cstamp.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_coslog.h"

class DrvUiStampCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Remember(const DrvUiCall& a_call)
    {
        m_stamps.RememberText();
        Answer(a_call, DRV_STS_SUCCESS);
    }
    void Restore(const DrvUiCall& a_call)
    {
        m_database.NotifyResetAll();
        m_stamps.RestoreText();
        Answer(a_call, DRV_STS_SUCCESS,
               m_reports.ValueChanges() + m_reports.AccessChanges() + m_reports.ProfileItem());
    }

    template <EDBSTS (CDbStamps::*t_change)(const char* a_xml)>
    void ChangeGraphics(const DrvUiCall& a_call)
    {
        const std::string file = a_call.command.Text();
        m_database.NotifyResetAll();
        if ((m_database.GetDbStamps()->*t_change)(file.c_str()) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Error changing Stamp Graphic files...(XML=%s)", file.c_str());
            return Answer(a_call, DRV_STS_FAIL);
        }
        Answer(a_call, DRV_STS_SUCCESS,
               m_reports.ConstraintChanges() + m_reports.ValueChanges() + m_reports.ProfileItem());
    }
};

static constexpr DrvUiCommand s_commands[] = {
    {"stampgraphicadd", DrvUiDo<&DrvUiStampCommands::ChangeGraphics<&CDbStamps::StampGraphicAdd>>},
    {"stampgraphicdelete",
     DrvUiDo<&DrvUiStampCommands::ChangeGraphics<&CDbStamps::StampGraphicDelete>>},
    {"stamptextremember", DrvUiDo<&DrvUiStampCommands::Remember>},
    {"stamptextrestore", DrvUiDo<&DrvUiStampCommands::Restore>},
};
constexpr DrvUiGroup g_drvUiStampCommands = DrvUiMakeGroup<DrvUiStampCommands, s_commands>();
