// The functions that the library exports to front ends. Each accepts an XML task and returns the
// XML reply, which is valid until the same thread calls the same function again. Any thread may
// call them.

#pragma once

#include "os/base/os_export.h"

extern "C" {
// Controls a scanner: settings, scans and maintenance.
OS_EXPORT const char* DriverEntry(const char* a_task);
// Reads and changes the data that is stored about each scanner between sessions, such as its meters
// and the history of its scans.
OS_EXPORT const char* DataEntry(const char* a_task);
// Reports events of scanners, such as pressed buttons.
OS_EXPORT const char* DeviceEvent(const char* a_task);
// Collects the logs of other processes. Also reports which processes use the files that are
// installed with the driver.
OS_EXPORT const char* LogCollector(const char* a_task);
}
