// What the scanner does at each task. A handler gets the elements that stand in it.

#pragma once

#include <string_view>

#include "simulator/tasks.h"

using Handler = Reply(Device* a_device, std::string_view a_content);

// session.cpp
Handler InterfaceOpen;
Handler InterfaceClose;
Handler ResourceLock;
Handler ResourceUnlock;
Handler QuerySupport;
Handler RegisterCallback;

// scanning.cpp
Reply WarmUp(Device* a_device); // "lampswarming" while the lamps are cold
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

// service.cpp
Handler GetConfig;
Handler SetConfig;
Handler GetOcpButton;
Handler PassThrough;

// maintenance.cpp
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
