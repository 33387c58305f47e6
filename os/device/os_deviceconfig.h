// What a model says of its devices in the resource DEVICECONFIG, and what follows from it and from
// the settings for the way in which its scanners are looked for.

#pragma once

#include <string>

// Of a device library, or with null of this library. Empty when there is none.
std::string OsUsbDeviceConfig(const char* a_library = nullptr);
// The device library in a model's folder.
std::string OsDeviceLibrary(const std::string& a_model);

// How scanners are looked for: 0 without the scanner service, 1 with it though it may be down, 3 as
// it is installed. Of a model's folder, or from a file that ends in ".ini".
int GetForceProbe(const char* a_folder);
// The scanner service writes a list for each model's clients, in place of the one that all share.
bool UseNewPnpList(const char* a_deviceConfig);
// A test tool stands in for the scanner service.
bool IsRavTstAsVuScannerService();
