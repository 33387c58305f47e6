// The exports of the library.

#include "simulator/simulator.h"

#define SIMULATOR_EXPORT extern "C" __attribute__((visibility("default")))

static Simulator& TheSimulator()
{
    static Simulator simulator;
    return simulator;
}

// A task in, its reply out; that holds until the next task.
SIMULATOR_EXPORT const char* ScannerEntry(const char* a_task) { return TheSimulator().Do(a_task); }

// The scanner service only works with libraries that have this one.
SIMULATOR_EXPORT const char* DeviceEvent(const char* a_task) { return TheSimulator().Do(a_task); }

// Lines of a script in, the first fault out, or an empty text. It may be called at any time.
SIMULATOR_EXPORT const char* SimulatorControl(const char* a_lines)
{
    return TheSimulator().Control(a_lines);
}
