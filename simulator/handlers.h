// The functions that execute the driver's commands. a_content is the content of the command.

#pragma once

#include <string_view>

#include "simulator/tasks.h"

using Handler = Reply(Device* a_device, std::string_view a_content);

// ---- Defined in session.cpp

Handler InterfaceOpen;
Handler InterfaceClose;
Handler ResourceLock;
Handler ResourceUnlock;
Handler QuerySupport;
Handler RegisterCallback;

// ---- Defined in scanning.cpp

Reply WarmUp(Device* a_device); // the status is "lampswarming" while the lamps are cold
Handler SetupBegin;
Handler CreateCamera;
Handler WindowAdd;
Handler SetWindowOrder;
Handler SetupEnd;
Handler ScanBegin;
Handler GetOutput;
Handler ImageEnd;
Handler ScanRequestStop;
Handler ScanEnd;
Handler UserInput;

// ---- Defined in service.cpp

Handler GetConfig;
Handler SetConfig;
Handler GetOcpButton;
Handler PassThrough;

// ---- Defined in maintenance.cpp

Handler GetLog;
Handler GetDebugLog;
Handler ClearLog;
Handler EolReset;
Handler CalibrateBegin;
Handler CalibrateRun;
Handler CalibrateEnd;
Handler CalibrateReset;
Handler DiagnosticBegin;
Handler DiagnosticRun;
Handler DiagnosticEnd;
