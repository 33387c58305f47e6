// Checks the order in which the driver sends commands. The simulated device library and imaging
// component refuse commands in a wrong order, so that tests detect such faults.

#pragma once

#include <string_view>

#include "simulator/part.h"

// Returns true if the driver may send the command with the name a_command now.
bool IsCommandAllowed(const ComponentState& a_state, std::string_view a_command);
// Records in a_state->startedStates what a command has started or ended, such as a session or a
// scan. a_command is the name of the command, and a_replyStatus the status in its reply.
void UpdateStartedStates(ComponentState* a_state, std::string_view a_command,
                         std::string_view a_replyStatus);
