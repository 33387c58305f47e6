// What front ends call. Each function takes a task and gives its reply, which holds until the next
// call; the task that closes an interface has a reply that holds longer.

#pragma once

#include "os/base/os_export.h"

extern "C" {
OS_EXPORT const char* DriverEntry(const char* a_task);  // scans
OS_EXPORT const char* DataEntry(const char* a_task);    // what is kept of each scanner
OS_EXPORT const char* DeviceEvent(const char* a_task);  // what happens at scanners
OS_EXPORT const char* LogCollector(const char* a_task); // logs, and who uses our files
}
