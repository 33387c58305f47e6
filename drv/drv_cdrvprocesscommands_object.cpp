// Things that come and go, and settings that go back to what they were. Other commands rename
// profiles and pack them.

#include <optional>

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_cdrvreports.h"

class DrvObjectCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitCreate(const DrvCall& a_call)
    {
        return a_call.Text("id") == "profile"
                   ? Answer(m_database.ProfileCreate(a_call.Text("text").c_str(),
                                                     a_call.Text("graphicfilename").c_str()))
                   : RefuseId(a_call);
    }
    EOSSTS ExitDestroy(const DrvCall& a_call)
    {
        return a_call.Text("id") == "profile"
                   ? Answer(m_database.ProfileDelete(a_call.Text("text").c_str()))
                   : RefuseId(a_call);
    }
    EOSSTS ExitReset(const DrvCall& a_call)
    {
        const CDbDoing command(DB_STATE_COMMAND);
        m_database.NotifyResetAll();
        const std::string id = a_call.Text("id");
        if (id.empty() || id == "profile") {
            return ResetAll(id.empty());
        }
        return id == "profilelist" ? Answer(m_database.ProfileRestoreInstalledProfiles(
                                         a_call.IsTrue("sharedsettings")))
                                   : RefuseId(a_call);
    }

private:
    EOSSTS RefuseId(const DrvCall& a_call)
    {
        OS_LOG_SEVERE("unrecognized id...<%s>", a_call.Text("id").c_str());
        return Answer("fail");
    }

    // ---- Settings

    EOSSTS ResetAll(bool a_isAll)
    {
        std::optional<CDbDoing> exchange;
        if (a_isAll) {
            exchange.emplace(DB_STATE_DEVICEEXCHANGE);
        }
        if (m_database.ProfileReset(a_isAll) != DB_STS_SUCCESS) {
            OS_LOG_ERROR("Failed to reset%s", a_isAll ? "all" : " profile");
            return Answer("fail");
        }
        return AnswerReports("success",
                             [](CDrvReports& a_reports) { return a_reports.AddChanges(); });
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "create",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitCreate>,
     .elements = {"<profileitem/>"},
     .about = "Saves the settings as a profile",
     .example = "<id>profile</id><profileitem><text>Bills</text></profileitem>"},
    {.name = "destroy",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitDestroy>,
     .about = "Deletes a profile",
     .example = "<id>profile</id><text>Bills</text>"},
    {.name = "reset",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvObjectCommands::ExitReset>,
     .about = "Takes all settings back to the scanner's, or only to those of the profile",
     .example = "<id>profile</id>"},
};
constexpr DrvCommandGroup g_drvObjectCommands =
    DrvMakeGroup<DrvObjectCommands, s_commands>("object");
