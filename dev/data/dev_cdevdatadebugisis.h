// The debug switches in the files of ISIS, an older scanner interface that is installed separately.
// If ISIS isn't installed, DevWriteIsisSwitches does nothing, and DevCompareWithIsisSettingsFiles
// reports no difference.

#pragma once

#include "dev/data/dev_cdevdatadebug.h"

// Writes a_switches to the settings files of ISIS.
EOSSTS DevWriteIsisSwitches(const DevDebugSwitches& a_switches);
// Sets *a_isSame to true if the settings files of ISIS contain the same switches as a_switches,
// otherwise to false.
EOSSTS DevCompareWithIsisSettingsFiles(const DevDebugSwitches& a_switches, bool* a_isSame);
