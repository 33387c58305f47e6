#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// Checks which parts of an action the scanner supports, without changing any setting. Stores the
// results in the `status` of the action and its parts, and returns that of the action.
ESWORDSTATUS SwordValidateAction(CSwordAction& a_action);

// Returns the new status of a_node, whose value of a_memberName the scanner doesn't support. The
// status depends on the "exception" that the task specifies. If the exception ends the action,
// stores an error for the reply in a_action.
ESWORDSTATUS SwordHandleUnsupportedValue(CSwordAction& a_action, const SwordNode& a_node,
                                         std::string_view a_memberName);
