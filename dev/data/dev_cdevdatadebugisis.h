// The debug switches of ISIS, in files that it shares with the drivers of others. Where it isn't
// installed there are none, which agrees with everything.

#pragma once

#include "dev/data/dev_cdevdatadebug.h"

EOSSTS DevSetIsisDebug(const DevDebugSwitches& a_switches);
EOSSTS DevCompareIsisDebug(const DevDebugSwitches& a_switches, bool* a_isSame);
