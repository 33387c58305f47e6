// <sortmgrsend>: people edit the rules by which the scanner sorts.

#include "db/core/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "drv/drv_cdriver.h"

class DrvSortingCommands : public CDrvProcessCommands {
public:
    using CDrvProcessCommands::CDrvProcessCommands;

    EOSSTS EnterSortmgrsend(const DrvCall& a_call)
    {
        const DbSorterReply reply = m_database.GetDbSorter()->ProcessSortmgrSend(a_call.content);
        const char* const status = !reply.isDone      ? "fail"
                                   : reply.isBadValue ? "badvalue"
                                                      : "success";
        return AnswerSorting(status, reply.kind, reply.rules);
    }
};

static constexpr DrvCommand s_commands[] = {
    {.name = "sortmgrsend",
     .states = DRV_IN_INITIALIZED,
     .enter = DrvDo<&DrvSortingCommands::EnterSortmgrsend>,
     .about = "Edits the rules by which the scanner sorts sheets",
     .example = "<sortmgrset><sortpatchconfig><sortpatchenable>true</sortpatchenable>"
                "</sortpatchconfig></sortmgrset>"},
};
constexpr DrvCommandGroup g_drvSortingCommands = DrvMakeGroup<DrvSortingCommands, s_commands>();
