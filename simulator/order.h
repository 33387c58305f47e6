// Checks the order in which the driver sends commands. The simulated device library and imaging
// component refuse commands in a wrong order, so that tests detect such faults.

#pragma once

#include <string_view>

#include "simulator/part.h"

// Returns true if the driver may send the command with the name a_task now.
bool IsInOrder(const Part& a_part, std::string_view a_task);
// Updates the state (Part::begun) after the command with the name a_task. a_status is the status in
// the reply.
void NoteTask(Part* a_part, std::string_view a_task, std::string_view a_status);
