// The exported functions that process XML tasks. Any thread may call them. A reply is valid until
// the same thread calls the same function again.

#pragma once

#include "os/base/os_export.h"

extern "C" {
// Controls a scanner: settings, scans and maintenance.
OS_EXPORT const char* DriverEntry(const char* a_task);
// Reads and changes the data that is stored about each scanner between sessions, such as its meters
// and the history of its scans.
OS_EXPORT const char* DataEntry(const char* a_task);
// Passes a task about events of scanners to the library lunefold.dll.so, and returns its reply.
OS_EXPORT const char* DeviceEvent(const char* a_task);
// Collects the logs of other processes. Also reports which processes use the files that are
// installed with the driver.
OS_EXPORT const char* LogCollector(const char* a_task);
}
