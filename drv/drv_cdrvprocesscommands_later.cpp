// Commands that nobody has written yet: where they are allowed, they answer "fail". Whoever writes
// one takes its row from here into the file of its group, and gives it its handlers.

#include "drv/drv_cdrvprocesscommands.h"

static constexpr DrvCommand s_commands[] = {
    {.name = "uibegin", .states = DRV_IN_INITIALIZED, .leadsTo = DRV_STATE_UI, .logState = 5},
    {.name = "uiend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_UI,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .logState = 4},
};
constexpr DrvCommandGroup g_drvLaterCommands =
    DrvMakeGroup<CDrvProcessCommands, s_commands>("later");
