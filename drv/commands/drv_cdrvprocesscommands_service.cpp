// Commands for firmware updates, and for the meters of parts that wear out.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"
#include "os/base/text/os_strnumber.h"

class DrvServiceCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    // ---- Firmware. The scanner remains locked from <downloadbegin> to <downloadend>.

    EOSSTS ExitDownloadbegin(const DrvRequest& a_command)
    {
        const OsXmlNode data = a_command["datafile"];
        const std::string file = data["filename"].Text();
        const std::string begin = data["dataoffset"].Text(); // optional
        const std::optional<unsigned> offset = OsStrToNumber<unsigned>(begin.empty() ? "0" : begin);
        const unsigned size = OsStrToNumber<unsigned>(data["datasize"].Content()).value_or(0);
        if (file.empty() || size == 0 || !offset) {
            OS_LOG_ERROR("<downloadbegin> needs <filename> and <datasize>...");
            return WriteReply("badvalue");
        }
        EDEVSTS status = m_device.ResourceBegin(true);
        if (status == DEV_STS_SUCCESS) {
            status = m_device.DownloadBegin(file.c_str(), size, *offset);
            if (status != DEV_STS_SUCCESS) {
                m_device.ResourceEnd();
            }
        }
        return WriteReply(status);
    }
    EOSSTS ExitDownloadrun() { return WriteReply(m_device.DownloadRun()); }
    EOSSTS ExitDownloadend()
    {
        const EDEVSTS status = m_device.DownloadEnd();
        m_device.ResourceEnd();
        return WriteReply(status);
    }
    void AbortDownload()
    {
        std::ignore = m_device.DownloadEnd(); // fails if the scanner is offline
        m_device.ResourceEnd();
    }

    // ---- Meters. These commands are allowed in all states, even before a session begins.

    EOSSTS ExitGetconsumablemeters()
    {
        std::string meters;
        if (m_device.GetConsumableMeters(&meters) != DEV_STS_SUCCESS || meters.empty()) {
            OS_LOG_ERROR("GetConsumableMeters failed");
            return WriteReply("fail");
        }
        return WriteReply("reportconsumablemeters", [&](COsXmlTask& a_reply) {
            a_reply.AddPassThrough(meters.data(), meters.size(), 0);
        });
    }

    template <EDEVSTS (CDev::*t_task)(const char* a_xml)>
    EOSSTS ChangeMeter(const DrvRequest& a_command)
    {
        const bool isDone = (m_device.*t_task)(a_command.content) == DEV_STS_SUCCESS;
        if (!isDone) {
            OS_LOG_ERROR("<%.*s> failed", static_cast<int>(a_command.name.size()),
                         a_command.name.data());
        }
        return WriteReply(isDone ? "success" : "fail");
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "downloadbegin",
     .states = DRV_IN_INITIALIZED,
     .stateAfterSuccess = DRV_STATE_DOWNLOAD,
     .exit = DrvCallHandler<&DrvServiceCommands::ExitDownloadbegin>,
     .endOperation = DrvCallHandler<&DrvServiceCommands::AbortDownload>,
     .about = "Prepares a firmware update. `<datasize>` is the size of the file in bytes.",
     .example = "<datafile><filename>/tmp/firmware.bin</filename><datasize>77</datasize>"
                "</datafile>"},
    {.name = "downloadrun",
     .states = DRV_IN_DOWNLOAD,
     .exit = DrvCallHandler<&DrvServiceCommands::ExitDownloadrun>,
     .about = "Sends the new firmware to the scanner. **Don't interrupt this.**"},
    {.name = "downloadend",
     .states = DRV_IN_DOWNLOAD,
     .stateInAnyCase = DRV_STATE_INITIALIZED,
     .exit = DrvCallHandler<&DrvServiceCommands::ExitDownloadend>,
     .about = "Ends the firmware update."},
    {.name = "getconsumablemeters",
     .states = DRV_IN_ALL,
     .exit = DrvCallHandler<&DrvServiceCommands::ExitGetconsumablemeters>,
     .about = "Returns the counters of the parts that wear out, such as rollers."},
    {.name = "setconsumablemeter",
     .states = DRV_IN_ALL,
     .exit = DrvCallHandler<&DrvServiceCommands::ChangeMeter<&CDev::SetConsumableMeter>>,
     .about = "Changes the counter of a part that wears out. The content of this command "
              "depends on the scanner."},
    {.name = "resetconsumablemeter",
     .states = DRV_IN_ALL,
     .exit = DrvCallHandler<&DrvServiceCommands::ChangeMeter<&CDev::ResetConsumableMeter>>,
     .about = "Resets the counter of a part that has been replaced. The content of this command "
              "depends on the scanner."},
};
constexpr DrvCommandGroup g_drvServiceCommands =
    DrvCreateCommandGroup<DrvServiceCommands, s_commands>();
