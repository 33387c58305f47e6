// Commands of the settings window for digital stamps. They add and delete pictures, and can restore
// the text of the stamps after the user has edited it.

#include "db/core/db_cdatabase.h"
#include "db/print/db_cdbstamps.h"
#include "drv/window/drv_cstamp.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_coslog.h"

// Each handler sends exactly one reply. Handlers that change stamps call NotifyResetAll before the
// change, and build their reports after it, so that the reset can't discard notifications of the
// change itself.
class DrvUiStampCommands : public CDrvUiCommands {
public:
    using CDrvUiCommands::CDrvUiCommands;

    void Remember(const DrvUiRequest& a_request)
    {
        // No setting is changed here, so the reply contains only the status.
        m_stamps.RememberText();
        SendStatusReply(a_request, DRV_STS_SUCCESS);
    }
    void Restore(const DrvUiRequest& a_request)
    {
        m_database.NotifyResetAll();
        m_stamps.RestoreText();
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportValueChanges() + m_reports.ReportAccessChanges() +
                            m_reports.ProfileItem());
    }

    // The operation is a template argument, so adding and deleting share this body, yet each
    // instantiation is a separate handler that the command table can name.
    template <EDBSTS (CDbStamps::*t_change)(const char* a_xml)>
    void ChangeStampGraphics(const DrvUiRequest& a_request)
    {
        const std::string file = a_request.command.Text();
        m_database.NotifyResetAll();
        // The text of the command is passed on as it is, without any check here. If the operation
        // fails, the reply has no reports, although the notifications have already been reset.
        if ((m_database.GetDbStamps()->*t_change)(file.c_str()) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Error changing Stamp Graphic files...(XML=%s)", file.c_str());
            return SendStatusReply(a_request, DRV_STS_FAIL);
        }
        // Unlike Restore, this reports changed constraints, not changed accesses.
        SendStatusReply(a_request, DRV_STS_SUCCESS,
                        m_reports.ReportConstraintChanges() + m_reports.ReportValueChanges() +
                            m_reports.ProfileItem());
    }
};

// Maps the name of each command to its handler.
static constexpr DrvUiCommand s_commands[] = {
    {"stampgraphicadd",
     DrvUiCallHandler<&DrvUiStampCommands::ChangeStampGraphics<&CDbStamps::StampGraphicAdd>>},
    {"stampgraphicdelete",
     DrvUiCallHandler<&DrvUiStampCommands::ChangeStampGraphics<&CDbStamps::StampGraphicDelete>>},
    {"stamptextremember", DrvUiCallHandler<&DrvUiStampCommands::Remember>},
    {"stamptextrestore", DrvUiCallHandler<&DrvUiStampCommands::Restore>},
};
constexpr DrvUiCommandGroup g_drvUiStampCommands =
    DrvUiCreateCommandGroup<DrvUiStampCommands, s_commands>();
