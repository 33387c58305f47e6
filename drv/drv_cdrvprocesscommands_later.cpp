// Commands that nobody has written yet: where they are allowed, they answer "fail". Whoever writes
// one takes its row from here into the file of its group, and gives it its handlers.

#include "drv/drv_cdrvprocesscommands.h"

static constexpr DrvCommand s_commands[] = {
    {.name = "calibratebegin", .states = DRV_IN_INITIALIZED, .leadsTo = DRV_STATE_CALIBRATE},
    {.name = "calibrateend", .states = DRV_IN_CALIBRATE, .leadsAlwaysTo = DRV_STATE_INITIALIZED},
    {.name = "calibratereset", .states = DRV_IN_INITIALIZED},
    {.name = "calibraterun", .states = DRV_IN_CALIBRATE},
    {.name = "calibratestatus", .states = DRV_IN_CALIBRATE},
    {.name = "diagnosticbegin", .states = DRV_IN_INITIALIZED, .leadsTo = DRV_STATE_DIAGNOSTIC},
    {.name = "diagnosticend",
     .states = DRV_IN_INITIALIZED | DRV_IN_DIAGNOSTIC,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED},
    {.name = "diagnosticrun", .states = DRV_IN_DIAGNOSTIC},
    {.name = "ecdocustombegin", .states = DRV_IN_INITIALIZED, .leadsTo = DRV_STATE_ECDOCUSTOM},
    {.name = "ecdocustomdelete", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomend",
     .states = DRV_IN_INITIALIZED | DRV_IN_ECDOCUSTOM,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED},
    {.name = "ecdocustomexport", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomimport", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomnew", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomrename", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomreset", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomsave", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomsettingsmultiple", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomsettingssingle", .states = DRV_IN_ECDOCUSTOM},
    {.name = "ecdocustomlearnvariability", .states = DRV_IN_ALL},
    {.name = "getecdocustom", .states = DRV_IN_ECDOCUSTOM},
    {.name = "uibegin", .states = DRV_IN_INITIALIZED, .leadsTo = DRV_STATE_UI, .logState = 5},
    {.name = "uiend",
     .states = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_UI,
     .leadsAlwaysTo = DRV_STATE_INITIALIZED,
     .scanner = DrvScanner::OWN,
     .logState = 4},
};
constexpr DrvCommandGroup g_drvLaterCommands =
    DrvMakeGroup<CDrvProcessCommands, s_commands>("later");
