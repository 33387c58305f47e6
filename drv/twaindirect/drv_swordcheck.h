#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// Checks which parts of an action the scanner supports, without changing any setting. Stores the
// results in the `status` of the action and its parts, and returns that of the action.
ESWORDSTATUS SwordValidateAction(CSwordAction& a_action);

// Call this if the scanner doesn't support the value of a_memberName in a_node. Returns the new
// status of a_node, which depends on the "exception" that the task specifies for it. If the
// exception ends the action, an error for the reply is stored in a_action.
ESWORDSTATUS SwordHandleUnsupportedValue(CSwordAction& a_action, const SwordNode& a_node,
                                         std::string_view a_memberName);
