// A record of a scanner for people who look into a log.

#pragma once

#include "os/device/os_usbfind.h"

// Only while debugging. One of the maker's tools shows it on the console, too.
void PrintEvent(const char* a_title, const OsUsbFind& a_device);
