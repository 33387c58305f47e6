// What a caller has to say to the device library itself: most of it goes there as it is. Beside it
// the graphics that can be stamped onto pages.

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
     .about = "Gives the buttons of the scanner's panel their names"},
    {.name = "sortappconfig",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::Tell<&CDev::Sortappconfig>>,
     .about = "Tells the scanner how the application sorts sheets"},
    {.name = "appinput",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN,
     .exit = DrvDo<&DrvDeviceCommands::Tell<&CDev::Appinput>>,
     .about = "Gives the scanner what the application has decided on the sheet that waits"},
    {.name = "setupbegin",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ExitSetupbegin>,
     .about = "Begins to set the scanner up before a scan; with `<setupscan>`, for the next one"},
    {.name = "setupend",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ExitSetupend>,
     .about = "Ends that, or takes it back with `<cancel>`"},
    {.name = "stampgraphicadd",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ChangeStamps<&CDbStamps::StampGraphicAdd>>,
     .about = "Adds a graphic to those that stamps can show, as a copy of the file",
     .example = "<stampgraphicfilename>/tmp/seal.png</stampgraphicfilename>",
     .after = "stampgraphic=on"},
    {.name = "stampgraphicdelete",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvDeviceCommands::ChangeStamps<&CDbStamps::StampGraphicDelete>>,
     .about = "Deletes such a copy. The setting `stampgraphicfilename` lists them",
     .example = "<stampgraphicfilename>/var/morva/tav900/profiles/stamps/seal.png"
                "</stampgraphicfilename>",
     .after = "<stampgraphicadd>"},
};
constexpr DrvCommandGroup g_drvDeviceCommands = DrvMakeGroup<DrvDeviceCommands, s_commands>();
