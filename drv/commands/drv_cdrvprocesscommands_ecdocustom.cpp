// Commands for custom dropout colors, which users teach the scanner. The device library or the
// imaging component executes these commands, and its reply is returned to the front end.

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
            // One of the device libraries or imaging components may have started the operation.
            std::ignore = Tell(s_end);
        }
        return Answer(reply);
    }
    // Restores the settings of the driver even if the scanner reports an error, because the scanner
    // may be offline.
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
    // Sends a command to both the device library and the imaging component, because both use the
    // colors. Returns the reply of the device library.
    DrvRelayed Tell(const DrvCall& a_call)
    {
        return DrvRelayToAll(m_device, a_call.name == s_end.name, [&](EDBID_FIRMWARE a_part) {
            std::ignore = DrvRelay(m_device, true, a_part, a_call.name, a_call.content);
            return DrvRelay(m_device, false, a_part, a_call.name, a_call.content);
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

// A table row for a command that is passed on unchanged to the device library or the imaging
// component.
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
     .about = "Starts to edit the custom colors."},
    {.name = "ecdocustomend",
     .states = DRV_IN_INITIALIZED | DRV_IN_ECDOCUSTOM,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitEnd>,
     .about = "Ends editing the custom colors.",
     .after = "<ecdocustombegin>"},
    DRV_FORWARDED("ecdocustomdelete", "Deletes a custom color.",
                  .example = "<ecdo>pink note</ecdo>", .after = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomexport", "Saves the custom colors in a file."),
    DRV_FORWARDED("ecdocustomimport", "Loads custom colors from a file."),
    DRV_FORWARDED("ecdocustomnew", "Creates a custom color.", .example = "<ecdo>pink note</ecdo>"),
    DRV_FORWARDED("ecdocustomrename", "Renames a custom color.",
                  .example = "<ecdo>pink note</ecdo><newecdo>rose</newecdo>",
                  .after = "<ecdocustomnew>"),
    DRV_FORWARDED("ecdocustomreset", "Undoes all changes of custom colors that you haven't saved."),
    DRV_FORWARDED("ecdocustomsave", "Saves the custom color."),
    DRV_FORWARDED("ecdocustomsettingsmultiple", "Changes the settings of several custom colors."),
    DRV_FORWARDED("ecdocustomsettingssingle", "Changes the settings of a single custom color."),
    DRV_FORWARDED("getecdocustom", "Returns the list of the custom colors."),
    {.name = "ecdocustomlearnvariability",
     .states = DRV_IN_ALL,
     .isInterrupting = true,
     .exit = DrvDo<&DrvEcdoCustomCommands::ExitLearnVariability>,
     .about = "Scans the sample sheets in the feeder, from which the scanner learns how much the "
              "custom color varies. `<sessionbegin>` must have named a settings window, which "
              "shows the progress.",
     .after = "<uibegin>"},
};
#undef DRV_FORWARDED
constexpr DrvCommandGroup g_drvEcdoCustomCommands =
    DrvMakeGroup<DrvEcdoCustomCommands, s_commands>();
