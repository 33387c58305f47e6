// The exported functions of the simulated device library.

#include "simulator/simulator.h"

#define SIMULATOR_EXPORT extern "C" __attribute__((visibility("default")))

static Simulator& GetSimulator()
{
    static Simulator simulator;
    return simulator;
}

// Executes a task and returns the reply, which is valid until the next task.
SIMULATOR_EXPORT const char* ScannerEntry(const char* a_task)
{
    return GetSimulator().ProcessTask(a_task);
}

// Executes a task, as ScannerEntry does. The scanner service only uses device libraries that export
// this function.
SIMULATOR_EXPORT const char* DeviceEvent(const char* a_task)
{
    return GetSimulator().ProcessTask(a_task);
}

// Executes script lines for the simulator. Returns an error message for the first line that fails,
// or an empty string. May be called at any time.
SIMULATOR_EXPORT const char* SimulatorControl(const char* a_lines)
{
    return GetSimulator().ExecuteScript(a_lines);
}
