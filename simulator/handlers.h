// What the scanner does at each task, by what the tasks are for. All have the elements of the task.

#pragma once

#include <string_view>

#include "simulator/tasks.h"

#define SIMULATOR_HANDLER(a_name) Reply a_name(Device* a_device, std::string_view a_content)

// session.cpp
SIMULATOR_HANDLER(InterfaceOpen);
SIMULATOR_HANDLER(InterfaceClose);
SIMULATOR_HANDLER(ResourceLock);
SIMULATOR_HANDLER(ResourceUnlock);
SIMULATOR_HANDLER(QuerySupport);
SIMULATOR_HANDLER(RegisterCallback);

// scanning.cpp
SIMULATOR_HANDLER(SetupBegin);
SIMULATOR_HANDLER(WindowAdd);
SIMULATOR_HANDLER(SetWindowOrder);
SIMULATOR_HANDLER(ScanBegin);
SIMULATOR_HANDLER(GetOutput);
SIMULATOR_HANDLER(ImageEnd);
SIMULATOR_HANDLER(ScanRequestStop);
SIMULATOR_HANDLER(ScanEnd);

// service.cpp
SIMULATOR_HANDLER(GetConfig);
SIMULATOR_HANDLER(SetConfig);
SIMULATOR_HANDLER(GetLog);
SIMULATOR_HANDLER(GetDebugLog);
SIMULATOR_HANDLER(GetOcpButton);
SIMULATOR_HANDLER(DiagnosticRun);
SIMULATOR_HANDLER(PassThrough);

#undef SIMULATOR_HANDLER
