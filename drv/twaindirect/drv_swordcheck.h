#pragma once

#include "drv/twaindirect/drv_swordtree.h"

// Checks which parts of an action in a TWAIN Direct task the scanner supports, without changing any
// setting. Returns the status of the action. Also stores the results in the `status` members of the
// action and its parts.
ESWORDSTATUS SwordValidateAction(CSwordAction& a_action);

// Call this if the scanner doesn't support the value in the member a_memberName of a_node. Returns
// the status for a_node, which depends on a_node.exception. For the exceptions FAIL and NEXTACTION,
// also stores an error for the reply in a_action.
ESWORDSTATUS SwordHandleUnsupportedValue(CSwordAction& a_action, const SwordNode& a_node,
                                         std::string_view a_memberName);
