// In which order the driver may send tasks. Device library and imaging component hold it to that,
// so that a slip shows.

#pragma once

#include <string_view>

#include "simulator/part.h"

bool IsInOrder(const Part& a_part, std::string_view a_task);
// What has begun or ended with the task.
void NoteTask(Part* a_part, std::string_view a_task, std::string_view a_status);
