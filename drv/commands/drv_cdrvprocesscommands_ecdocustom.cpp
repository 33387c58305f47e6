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
        const DrvRelayed reply = Tell(a_call);
        if (reply.IsSuccess()) {
            m_device.EcdoCustomBegin();
        } else {
            std::ignore = Tell(s_end); // some may have begun
        }
        return Answer(reply);
    }
    // Also after a failure: the scanner may have gone.
    EOSSTS ExitEnd(const DrvCall& a_call)
    {
        const DrvRelayed reply = Tell(a_call);
        if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
            m_device.EcdoCustomEnd();
        }
        return Answer(reply);
    }
    void Leave() { std::ignore = ExitEnd(s_end); }

    EOSSTS Forward(const DrvCall& a_call)
    {
        const bool isMirels = !m_database.Config().Exists("ecdocustom");
        return Answer(DrvRelayToAll(m_device, false, [&](EDBID_FIRMWARE a_part) {
            return DrvRelay(m_device, isMirels, a_part, a_call.name, a_call.content);
        }));
    }

    EOSSTS ExitLearnVariability()
    {
        m_database.GetEcdoCustomSettings()->name = "(none)";
        const bool isLearnt = m_gui.LearnColor();
        m_gui.Clear(DEV_DLG_SCANNING);
        return Answer(isLearnt ? "success" : "fail");
    }

private:
    // Device libraries and imaging components work with the colors, whoever knows them.
    DrvRelayed Tell(const DrvCall& a_call)
    {
        return DrvRelayToAll(m_device, a_call.name == s_end.name, [&](EDBID_FIRMWARE a_part) {
            std::ignore = DrvRelay(m_device, true, a_part, a_call.name, a_call.content);
            return DrvRelay(m_device, false, a_part, a_call.name, a_call.content); // which counts
        });
    }
    using CDrvProcessCommands::Answer;
    EOSSTS Answer(const DrvRelayed& a_reply)
    {
        return a_reply.status.empty() ? Answer("fail")
                                      : AnswerXml(a_reply.status.c_str(), a_reply.Reports());
    }

    static inline const DrvCall s_end = {"ecdocustomend", ""};
};

#define DRV_FORWARDED(a_name, a_about, ...)                                                        \
    {                                                                                              \
        .name = a_name, .states = DRV_IN_ECDOCUSTOM,                                               \
        .exit = DrvDo<&DrvEcdoCustomCommands::Forward>,                                            \
        .about = a_about __VA_OPT__(, ) __VA_ARGS__                                                \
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
     .about = "Ends that",
     .after = "<ecdocustombegin>"},
    DRV_FORWARDED("ecdocustomdelete", "Deletes such a color", .example = "<ecdo>pink note</ecdo>",
                  .after = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomexport", "Writes them into a file"),
    DRV_FORWARDED("ecdocustomimport", "Reads them from such a file"),
    DRV_FORWARDED("ecdocustomnew", "Begins a new color", .example = "<ecdo>pink note</ecdo>"),
    DRV_FORWARDED("ecdocustomrename", "Gives one another name",
                  .example = "<ecdo>pink note</ecdo><newecdo>rose</newecdo>",
                  .after = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomreset", "Takes back what wasn't saved"),
    DRV_FORWARDED("ecdocustomsave", "Keeps the color under its name"),
    DRV_FORWARDED("ecdocustomsettingsmultiple", "Sets what several sheets have taught"),
    DRV_FORWARDED("ecdocustomsettingssingle", "Sets what a single sheet has taught"),
    DRV_FORWARDED("getecdocustom", "Tells the colors, and what they are made of"),
    {.name = "ecdocustomlearnvariability",
     .states = DRV_IN_ALL,
     .isInterrupting = true,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitLearnVariability>,
     .about = "Scans a sheet, to learn how much its color varies",
     .after = "<uibegin>"},
};
#undef DRV_FORWARDED
constexpr DrvCommandGroup g_drvEcdoCustomCommands =
    DrvMakeGroup<DrvEcdoCustomCommands, s_commands>();
