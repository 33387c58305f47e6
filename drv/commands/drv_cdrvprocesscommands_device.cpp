// Commands that are passed to the device library, and commands for the graphics of digital stamps.

#include "db/core/db_cdatabase.h"
#include "db/print/db_cdbstamps.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"

class DrvDeviceCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    template <EDEVSTS (CDev::*t_task)(const char* a_xml)>
    EOSSTS PassToDeviceLibrary(const DrvRequest& a_command)
    {
        return WriteReply((m_device.*t_task)(a_command.content));
    }

    EOSSTS ExitSetupbegin(const DrvRequest& a_command)
    {
        return WriteReply(m_device.SetupBegin(a_command.IsElementTrue("setupscan")));
    }
    EOSSTS ExitSetupend(const DrvRequest& a_command)
    {
        m_device.SetupEnd(a_command.IsElementTrue("cancel"));
        return WriteReply("success");
    }

    template <EDBSTS (CDbStamps::*t_change)(const char* a_xml)>
    EOSSTS ChangeStampGraphics(const DrvRequest& a_command)
    {
        if (!m_database.IsIdSupportedAndNotHidden(DB_ID_STAMPGRAPHICFILENAME)) {
            OS_LOG_ERROR("<%.*s>: StampGraphicFilename is not available for modification...",
                         static_cast<int>(a_command.name.size()), a_command.name.data());
            return WriteReply("notavailable");
        }
        const CDbStateScope command(DB_STATE_COMMAND);
        m_database.NotifyResetAll();
        if ((m_database.GetDbStamps()->*t_change)(a_command.content) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Error changing Stamp Graphic files...(XML=%s)", a_command.content);
            return WriteReply("fail");
        }
        return WriteReportsReply("success", [](CDrvReports& a_reports) {
            return a_reports.AddSettingsMarkedAsChanged({.isFormatAlwaysAdded = false});
        });
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "setocpbuttons",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvDeviceCommands::PassToDeviceLibrary<&CDev::SetOcpButtons>>,
     .about =
         "Labels the buttons on the scanner's panel. Which elements contain the labels depends "
         "on the scanner model."},
    {.name = "sortappconfig",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvDeviceCommands::PassToDeviceLibrary<&CDev::Sortappconfig>>,
     .about =
         "Prepares the scanner for sorting by your program, which then chooses a tray for each "
         "sheet with `<appinput>`."},
    {.name = "appinput",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvCallHandler<&DrvDeviceCommands::PassToDeviceLibrary<&CDev::Appinput>>,
     .about =
         "Chooses the tray for a sheet that is waiting inside the scanner. The replies with the "
         "images of such a sheet contain `<paperdestination>parked</paperdestination>`.",
     .example = "<sortapppaperdestination>uppertray</sortapppaperdestination>"},
    {.name = "setupbegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvDeviceCommands::ExitSetupbegin>,
     .about = "Tells the device library that settings follow. You don't need this command, because "
              "the driver does this before each scan."},
    {.name = "setupend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvDeviceCommands::ExitSetupend>,
     .about = "Tells the device library that all settings have been sent. You don't need this "
              "command."},
    {.name = "stampgraphicadd",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvDeviceCommands::ChangeStampGraphics<&CDbStamps::StampGraphicAdd>>,
     .about = "Adds a picture that can be stamped on images, and selects it. The driver copies the "
              "file.",
     .example = "<stampgraphicfilename>/tmp/seal.png</stampgraphicfilename>",
     .prerequisite = "stampgraphic=on"},
    {.name = "stampgraphicdelete",
     .states = DRV_IN_INITIALIZED,
     .exit =
         DrvCallHandler<&DrvDeviceCommands::ChangeStampGraphics<&CDbStamps::StampGraphicDelete>>,
     .about = "Deletes a picture that `<stampgraphicadd>` has added. The setting "
              "`stampgraphicfilename` lists all pictures.",
     .example = "<stampgraphicfilename>/var/morva/tav900/profiles/stamps/seal.png"
                "</stampgraphicfilename>",
     .prerequisite = "<stampgraphicadd>"},
};
constexpr DrvCommandGroup g_drvDeviceCommands =
    DrvCreateCommandGroup<DrvDeviceCommands, s_commands>();
