// Commands that are passed to the device library, and commands for the graphics of digital stamps.

#include "db/core/db_cdatabase.h"
#include "db/print/db_cdbstamps.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"

class DrvDeviceCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    template <EDEVSTS (CDev::*t_task)(const char* a_xml)>
    EOSSTS Tell(const DrvCall& a_call)
    {
        return Answer((m_device.*t_task)(a_call.content));
    }

    EOSSTS ExitSetupbegin(const DrvCall& a_call)
    {
        return Answer(m_device.SetupBegin(a_call.IsTrue("setupscan")));
    }
    EOSSTS ExitSetupend(const DrvCall& a_call)
    {
        m_device.SetupEnd(a_call.IsTrue("cancel"));
        return Answer("success");
    }

    template <EDBSTS (CDbStamps::*t_change)(const char* a_xml)>
    EOSSTS ChangeStamps(const DrvCall& a_call)
    {
        if (!m_database.IsIdSupportedAndNotHidden(DB_ID_STAMPGRAPHICFILENAME)) {
            OS_LOG_ERROR("<%.*s>: StampGraphicFilename is not available for modification...",
                         static_cast<int>(a_call.name.size()), a_call.name.data());
            return Answer("notavailable");
        }
        const CDbDoing command(DB_STATE_COMMAND);
        m_database.NotifyResetAll();
        if ((m_database.GetDbStamps()->*t_change)(a_call.content) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Error changing Stamp Graphic files...(XML=%s)", a_call.content);
            return Answer("fail");
        }
        return AnswerReports("success", [](CDrvReports& a_reports) {
            return a_reports.AddChanges({.isWithFormat = false});
        });
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "setocpbuttons",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::Tell<&CDev::SetOcpButtons>>,
     .about = "Labels the buttons on the scanner's panel."},
    {.name = "sortappconfig",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::Tell<&CDev::Sortappconfig>>,
     .about =
         "Prepares the scanner for sorting by your program, which then chooses a tray for each "
         "sheet with `<appinput>`."},
    {.name = "appinput",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvDo<&DrvDeviceCommands::Tell<&CDev::Appinput>>,
     .about =
         "Chooses the tray for a sheet that is waiting inside the scanner. The replies with the "
         "images of such a sheet contain `<paperdestination>parked</paperdestination>`.",
     .example = "<sortapppaperdestination>uppertray</sortapppaperdestination>"},
    {.name = "setupbegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ExitSetupbegin>,
     .about = "Tells the device library that settings follow. You don't need this command, because "
              "the driver does this before each scan."},
    {.name = "setupend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ExitSetupend>,
     .about = "Ends `<setupbegin>`. You don't need this command either."},
    {.name = "stampgraphicadd",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ChangeStamps<&CDbStamps::StampGraphicAdd>>,
     .about = "Copies a picture into the folder of the driver, so that it can be stamped on "
              "images. Then selects this picture.",
     .example = "<stampgraphicfilename>/tmp/seal.png</stampgraphicfilename>",
     .after = "stampgraphic=on"},
    {.name = "stampgraphicdelete",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ChangeStamps<&CDbStamps::StampGraphicDelete>>,
     .about = "Deletes a picture that `<stampgraphicadd>` has copied. The setting "
              "`stampgraphicfilename` lists all pictures.",
     .example = "<stampgraphicfilename>/var/morva/tav900/profiles/stamps/seal.png"
                "</stampgraphicfilename>",
     .after = "<stampgraphicadd>"},
};
constexpr DrvCommandGroup g_drvDeviceCommands = DrvMakeGroup<DrvDeviceCommands, s_commands>();
