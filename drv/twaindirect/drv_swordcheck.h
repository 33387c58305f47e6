#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// Finds out what can be had of an action, before any setting is changed. Gives its new status.
ESWORDSTATUS SwordCheck(CSwordAction& a_action);

// What the task wants where a_member of a_node can't be had; the reply tells of what ends an
// action.
ESWORDSTATUS SwordRefuse(CSwordAction& a_action, const SwordNode& a_node,
                         std::string_view a_member);
