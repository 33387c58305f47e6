// <twaindirect>: settings for the next scans, as a TWAIN Direct task asks for them.
//
// An encryption profile that the task chooses holds for one scan. The next scan's images have no
// encrypted copies unless a new task asks for them.

#include "db/core/db_cdatabase.h"
#include "dev/dev_callerfolder.h"
#include "drv/drv_cdriver.h"
#include "drv/twaindirect/drv_cprocessswordtask.h"
#include "os/file/os_cosfilesuccessor.h"

class DrvTwaindirectCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitTwaindirect(const DrvCall& a_call)
    {
        m_database.SetEncryptionProfile("");
        const std::string text = a_call.Text("task");
        if (text.empty()) {
            OS_LOG_ERROR("<twaindirect> has no <task>...");
            return Answer("fail");
        }
        CProcessSwordTask task(m_database);
        std::string encryptionProfile;
        if (task.Deserialize(text.c_str())) {
            std::ignore = task.ProcessAndRun(&encryptionProfile); // the reply says what has failed
            m_database.SetEncryptionProfile(encryptionProfile.c_str());
        }
        return Deliver(task.GetTaskReply());
    }

private:
    // Behind it readers find zeros, up to a full block.
    EOSSTS Deliver(const std::string& a_reply)
    {
        static constexpr size_t s_block = 0x10000;
        const std::string path = DevCallerFile("twaindirect.json");
        const size_t size = (a_reply.size() / s_block + 1) * s_block;
        if (OsPublishFile(path, a_reply, size) != OS_STS_SUCCESS) {
            return Answer("fail");
        }
        return Answer("reportdatafile", [&](COsXmlTask& a_answer) {
            a_answer.AddArgument("id", "twaindirect");
            a_answer.AddArgumentSafe("filename", path.c_str());
            a_answer.AddArgument("datasize", a_reply.size());
        });
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "twaindirect",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvTwaindirectCommands::ExitTwaindirect>,
     .about =
         "Sets up a scan as a TWAIN Direct task in JSON wants it. What was taken, or is wrong with "
         "it, stands in the file that the reply names, in its first `<datasize>` bytes. An "
         "attribute with `\"vendor\":\"example.morva\"` is a setting under its own name",
     .example = R"(<task>{"actions":[{"action":"configure"}]}</task>)"},
};
constexpr DrvCommandGroup g_drvTwaindirectCommands =
    DrvMakeGroup<DrvTwaindirectCommands, s_commands>();
