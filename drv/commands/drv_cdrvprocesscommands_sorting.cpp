// <sortmgrsend>: changes the rules by which the scanner sorts sheets.

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "drv/drv_cdriver.h"

class DrvSortingCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS EnterSortmgrsend(const DrvRequest& a_command)
    {
        const DbSorterReply reply = m_database.GetDbSorter()->ProcessSortmgrSend(a_command.content);
        const char* const status = !reply.isSuccessful ? "fail"
                                   : reply.isBadValue  ? "badvalue"
                                                       : "success";
        return WriteSheetSortingReply(status, reply.kind, reply.rules);
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "sortmgrsend",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvCallHandler<&DrvSortingCommands::EnterSortmgrsend>,
     .about =
         "Changes the rules by which the scanner sorts the sheets into its trays. The four kinds "
         "of rules are `sortbarcodeconfig`, `sortmultifeedconfig`, `sortpatchconfig` and "
         "`sortsizeconfig`. With `<sortmgrget>` instead of `<sortmgrset>`, the reply contains "
         "the rules and the values that they can have.",
     .example = "<sortmgrset><sortpatchconfig><sortpatchenable>true</sortpatchenable>"
                "</sortpatchconfig></sortmgrset>"},
};
constexpr DrvCommandGroup g_drvSortingCommands =
    DrvCreateCommandGroup<DrvSortingCommands, s_commands>();
