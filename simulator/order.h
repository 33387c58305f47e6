// Checks the order in which the driver sends commands. The simulated device library and imaging
// component refuse commands in a wrong order, so that tests detect such faults.

#pragma once

#include <string_view>

#include "simulator/part.h"

// Returns true if the driver may send the command with the name a_command now.
bool IsCommandAllowed(const ComponentState& a_state, std::string_view a_command);
// Updates a_state->startedStates after the command with the name a_command. a_replyStatus is the
// status in the reply.
void UpdateStartedStates(ComponentState* a_state, std::string_view a_command,
                         std::string_view a_replyStatus);
