// Profiles get other names, and come out of packages. Other commands make, choose, delete and pack
// them.

#include "db/core/db_cdatabase.h"
#include "drv/drv_cdriver.h"

class DrvProfileCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS ExitRename(const DrvCall& a_call)
    {
        return !IsAbout("profile", a_call)
                   ? Answer("fail")
                   : Answer(m_database.ProfileRename(a_call.Text("text").c_str(),
                                                     a_call.Text("graphicfilename").c_str()));
    }
    EOSSTS ExitImport(const DrvCall& a_call)
    {
        return !IsAbout("profilelist", a_call)
                   ? Answer("fail")
                   : Answer(
                         m_database.ProfileImport(a_call.Text("filename").c_str(), false, nullptr));
    }

private:
    static bool IsAbout(std::string_view a_id, const DrvCall& a_call)
    {
        const std::string id = a_call.Text("id");
        if (id != a_id) {
            OS_LOG_SEVERE("Unsupported id for %s %s...", std::string(a_call.name).c_str(),
                          id.c_str());
        }
        return id == a_id;
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "rename",
     .states = DRV_IN_ALL,
     .exit = DrvDo<&DrvProfileCommands::ExitRename>,
     .elements = {"<profileitem/>"},
     .about = "Gives the profile another name",
     .example = "<id>profile</id><profileitem><text>Bills</text></profileitem>"},
    {.name = "import",
     .states = DRV_IN_INITIALIZED,
     .exit = DrvDo<&DrvProfileCommands::ExitImport>,
     .about = "Adds the profiles of such a file",
     .example = "<id>profilelist</id><filename>/tmp/profiles</filename>"},
};
constexpr DrvCommandGroup g_drvProfileCommands =
    DrvMakeGroup<DrvProfileCommands, s_commands>("profile");
