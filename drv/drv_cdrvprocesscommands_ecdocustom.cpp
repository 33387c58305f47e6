// Colors that the scanner learns to leave out. The device library knows them, or the imaging
// component: it gets each command as it came, and its reply becomes ours.

#include <algorithm>
#include <cstring>

#include "db/core/db_cdatabase.h"
#include "dev/dev_task.h"
#include "drv/drv_cdriver.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_xmlelement.h"

class DrvEcdoCustomCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitBegin(const DrvCall& a_call)
    {
        const EOSSTS status = TellBoth(a_call);
        if (status == OS_STS_SUCCESS) {
            m_device.EcdoCustomBegin();
        }
        return status;
    }
    // Also after a failure: the scanner may have gone.
    EOSSTS ExitEnd(const DrvCall& a_call)
    {
        const EOSSTS status = TellBoth(a_call);
        if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
            m_device.EcdoCustomEnd();
        }
        return status;
    }
    void Leave() { std::ignore = ExitEnd({"ecdocustomend", ""}); }

    EOSSTS Forward(const DrvCall& a_call)
    {
        const bool isDevices = m_database.Config().Exists("ecdocustom");
        const auto ask = [&](EDBID_FIRMWARE a_part) {
            return isDevices ? AskDevice(a_part, a_call) : AskMirel(a_part, a_call);
        };
        const EOSSTS status = AnswerAs(ask(DB_ID_FIRMWARE_ENUM_ADF));
        return status == OS_STS_SUCCESS && m_database.Config().Exists("modeldirectoryflatbed")
                   ? AnswerAs(ask(DB_ID_FIRMWARE_ENUM_FLATBED))
                   : status;
    }

    EOSSTS ExitLearnVariability()
    {
        m_database.GetEcdoCustomSettings()->name = "(none)";
        const bool isLearnt = m_gui.Is(DRV_GUIACTION_ECDOCUSTOMLEARN);
        m_gui.Action(DRV_GUIACTION_MESSAGEMANAGERCLEAR, {.dialog = DEV_DLG_SCANNING});
        return Answer(isLearnt ? "success" : "fail");
    }

private:
    static void Write(COsXmlTask* a_task, const DrvCall& a_call)
    {
        DevWriteTask(a_task, std::string(a_call.name).c_str(), [&](COsXmlTask& a_elements) {
            a_elements.AddPassThrough(a_call.content, std::strlen(a_call.content), 0);
        });
    }
    std::string AskDevice(EDBID_FIRMWARE a_part, const DrvCall& a_call)
    {
        COsXmlTask task(nullptr, 0);
        Write(&task, a_call);
        return m_device.ScannerEntry(a_part, &task);
    }
    std::string AskMirel(EDBID_FIRMWARE a_part, const DrvCall& a_call)
    {
        COsXmlTask task(nullptr, 0);
        Write(&task, a_call);
        return m_device.MirEntry(a_part, &task);
    }

    // Both work with the colors, whoever knows them.
    EOSSTS TellBoth(const DrvCall& a_call)
    {
        const EDBID_FIRMWARE part = m_database.GetFirmware();
        std::ignore = AskMirel(part, a_call); // the device's answer counts
        return AnswerAs(AskDevice(part, a_call));
    }

    EOSSTS AnswerAs(const std::string& a_reply)
    {
        constexpr std::string_view end = "</reportstatus>";
        OsXmlDocument reply;
        if (reply.Load(a_reply.data(), a_reply.size()) != OS_STS_SUCCESS ||
            reply.Root() == nullptr) {
            OS_LOG_ERROR("Fail to DocumentLoad...<%.64s>", a_reply.c_str());
            return Answer("fail");
        }
        const OsXmlAtom* const first = reply.Root()->FirstChild();
        if (first == nullptr || reply.Name(*first) != "reportstatus") {
            OS_LOG_ERROR("Fail to get the <reportstatus>...");
            return Answer("fail");
        }
        const std::string_view reports = reply.Data(*reply.Root());
        return AnswerXml(OsXmlElement(reply.Data(*first), "status").c_str(),
                         reports.substr(std::min(reports.size(), reports.find(end) + end.size())));
    }
};

#define DRV_FORWARDED(a_name, a_about)                                                             \
    {                                                                                              \
        .name = a_name, .states = DRV_IN_ECDOCUSTOM,                                               \
        .exit = DrvDo<&DrvEcdoCustomCommands::Forward>, .about = a_about                           \
    }
static constexpr DrvCommand s_commands[] = {
    {.name = "ecdocustombegin",
     .states = DRV_IN_INITIALIZED,
     .leadsTo = DRV_STATE_ECDOCUSTOM,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitBegin>,
     .leave = DrvDo<&DrvEcdoCustomCommands::Leave>,
     .about = "Begins to change the colors that people have taught the scanner to drop"},
    {.name = "ecdocustomend",
     .states = DRV_IN_INITIALIZED | DRV_IN_ECDOCUSTOM,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitEnd>,
     .about = "Ends that"},
    DRV_FORWARDED("ecdocustomdelete", "Deletes such a color"),
    DRV_FORWARDED("ecdocustomexport", "Writes them into a file"),
    DRV_FORWARDED("ecdocustomimport", "Reads them from such a file"),
    DRV_FORWARDED("ecdocustomnew", "Begins a new color"),
    DRV_FORWARDED("ecdocustomrename", "Gives one another name"),
    DRV_FORWARDED("ecdocustomreset", "Takes back what wasn't saved"),
    DRV_FORWARDED("ecdocustomsave", "Keeps the color under its name"),
    DRV_FORWARDED("ecdocustomsettingsmultiple", "Sets what several sheets have taught"),
    DRV_FORWARDED("ecdocustomsettingssingle", "Sets what a single sheet has taught"),
    DRV_FORWARDED("getecdocustom", "Tells the colors, and what they are made of"),
    {.name = "ecdocustomlearnvariability",
     .states = DRV_IN_ALL,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitLearnVariability>,
     .about = "Scans a sheet, to learn how much its color varies"},
};
#undef DRV_FORWARDED
constexpr DrvCommandGroup g_drvEcdoCustomCommands =
    DrvMakeGroup<DrvEcdoCustomCommands, s_commands>("ecdocustom");
