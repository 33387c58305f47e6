// <twaindirect>: changes settings for the next scans according to a TWAIN Direct task.
//
// If the task specifies an encryption profile, the driver writes encrypted copies of the images of
// the next scan.

#include "db/core/db_cdatabase.h"
#include "dev/dev_callerfolder.h"
#include "drv/drv_cdriver.h"
#include "drv/twaindirect/drv_cprocessswordtask.h"
#include "os/file/os_cosfilesuccessor.h"

class DrvTwaindirectCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitTwaindirect(const DrvRequest& a_command)
    {
        m_database.SetEncryptionProfile("");
        const std::string text = a_command.GetElementText("task");
        if (text.empty()) {
            OS_LOG_ERROR("<twaindirect> has no <task>...");
            return WriteReply("fail");
        }
        CProcessSwordTask task(m_database);
        std::string encryptionProfile;
        if (task.Deserialize(text.c_str())) {
            std::ignore = task.ProcessAndRun(&encryptionProfile); // errors are in the task's reply
            m_database.SetEncryptionProfile(encryptionProfile.c_str());
        }
        return WriteTaskReplyFile(task.GetTaskReply());
    }

private:
    // Writes the reply of the TWAIN Direct task to a file, padded with zeros to a multiple of 64
    // KiB. The reply to the command contains the name of this file.
    EOSSTS WriteTaskReplyFile(const std::string& a_replyJson)
    {
        static constexpr size_t s_block = 0x10000;
        const std::string path = DevFrontEndFilePath("twaindirect.json");
        const size_t size = (a_replyJson.size() / s_block + 1) * s_block;
        if (OsWriteFileAtomicallyUnsynced(path, a_replyJson, size) != OS_STS_SUCCESS) {
            return WriteReply("fail");
        }
        return WriteReply("reportdatafile", [&](COsXmlTask& a_answer) {
            a_answer.AddArgument("id", "twaindirect");
            a_answer.AddArgumentSafe("filename", path.c_str());
            a_answer.AddArgument("datasize", a_replyJson.size());
        });
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "twaindirect",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvCallHandler<&DrvTwaindirectCommands::ExitTwaindirect>,
     .about =
         "Changes settings according to a task in JSON, as defined by the standard TWAIN Direct. "
         "The reply names a JSON file with the result. Read only the first `<datasize>` bytes of "
         "this file.",
     .example = R"(<task>{"actions":[{"action":"configure","streams":[{"sources":[{"pixelFormats":)"
                R"([{"pixelFormat":"rgb24","attributes":[{"attribute":"resolution","values":)"
                R"([{"value":300}]}]}]}]}]}]}</task>)"},
};
constexpr DrvCommandGroup g_drvTwaindirectCommands =
    DrvCreateCommandGroup<DrvTwaindirectCommands, s_commands>();
