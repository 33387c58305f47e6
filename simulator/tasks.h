// The tasks that the driver sends, and what the scanner answers.

#pragma once

#include <string>
#include <string_view>

#include "simulator/device.h"

// A task that nothing is known of succeeds. a_content are the elements in the task's own.
Reply DoTask(Device* a_device, std::string_view a_task, std::string_view a_content);
