// Executes the commands in the driver's tasks.

#pragma once

#include <string>
#include <string_view>

#include "simulator/device.h"

// Executes a command and returns its result. a_command is the name of the command, and a_content
// its content. Unknown commands succeed.
Reply ExecuteDeviceCommand(Device* a_device, std::string_view a_command,
                           std::string_view a_content);
