// The device configuration of a model, and settings that define how drivers search for their
// scanners.

#pragma once

#include <string>

// Returns the device configuration in the library a_libraryPath, or in scancore.so if a_libraryPath
// is null. It is an XML text that describes the model's scanners. Returns an empty string if the
// library contains none.
std::string OsReadDeviceConfig(const char* a_libraryPath = nullptr);
// Returns the path of the device library in the model's folder a_modelFolder.
std::string OsDeviceLibraryPath(const std::string& a_modelFolder);

// Returns the setting that defines how the drivers of a model search for their scanners:
// - 0: without the scanner service
// - 1: always in the lists of the scanner service
// - 3, the default: in these lists if the service is installed and the model supports it
// a_folder is the name of the model's folder, or the path of an ".ini" file that contains the
// setting.
int GetForceProbe(const char* a_folder);
// Returns true if the scanner service writes a separate device list for a model. Otherwise the
// model uses the file pnp.list, which several models share. a_deviceConfig is the model's device
// configuration. If it is null, returns true.
bool UseNewPnpList(const char* a_deviceConfig);
// Returns true if a test tool replaces the scanner service.
bool IsRavTstAsVuScannerService();
