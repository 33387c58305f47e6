// Colors that the scanner learns to leave out. The device library knows them, or the imaging
// component: it gets each command as it came, and its reply becomes ours.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_relay.h"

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
        const bool isMirels = !m_database.Config().Exists("ecdocustom");
        const EOSSTS status = Relay(isMirels, DB_ID_FIRMWARE_ENUM_ADF, a_call);
        return status == OS_STS_SUCCESS && m_database.Config().Exists("modeldirectoryflatbed")
                   ? Relay(isMirels, DB_ID_FIRMWARE_ENUM_FLATBED, a_call)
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
    // Both work with the colors, whoever knows them.
    EOSSTS TellBoth(const DrvCall& a_call)
    {
        const EDBID_FIRMWARE part = m_database.GetFirmware();
        std::ignore = DrvRelay(m_device, true, part, a_call.name, a_call.content);
        return Relay(false, part, a_call); // the device's answer counts
    }

    EOSSTS Relay(bool a_isToMirel, EDBID_FIRMWARE a_part, const DrvCall& a_call)
    {
        const DrvRelayed reply =
            DrvRelay(m_device, a_isToMirel, a_part, a_call.name, a_call.content);
        return reply.status.empty() ? Answer("fail")
                                    : AnswerXml(reply.status.c_str(), reply.Reports());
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
     .isInterrupting = true,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitLearnVariability>,
     .about = "Scans a sheet, to learn how much its color varies"},
};
#undef DRV_FORWARDED
constexpr DrvCommandGroup g_drvEcdoCustomCommands =
    DrvMakeGroup<DrvEcdoCustomCommands, s_commands>("ecdocustom");
