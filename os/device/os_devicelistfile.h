// Reads and writes the list files of the scanner service.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

// Replaces the content of a file in one step: other processes read either the old or the new text,
// even if this process is killed.
EOSSTS OsReplaceTextFile(const std::string& a_path, const std::string& a_text);
// Reads a file. Waits up to a_lockTimeoutMs if another process has locked it; with -1, ignores
// locks.
EOSSTS OsReadTextFile(const std::string& a_path, int a_lockTimeoutMs, std::string* a_text);
// Appends the records in a_deviceListXml to a_devices. If a_deviceListXml is null, reads the
// records from the device configurations of all installed models instead. Ignores models that don't
// use the scanner service.
EOSSTS OsAppendDevicesFromXml(const char* a_deviceListXml, std::vector<OsUsbFind>* a_devices);
// Like OsAppendDevicesFromXml, but reads the text from a file.
EOSSTS OsAppendDevicesFromFile(const std::string& a_path, int a_lockTimeoutMs,
                               std::vector<OsUsbFind>* a_devices);
// Returns the path of a file in which the scanner service informs clients about the scanners of
// this driver's model. a_extension is the end of the file name, such as ".pnp.list" or ".events".
std::string OsFilePathForClients(const char* a_extension);
// Returns the text without white space. Two device lists count as equal if they differ only in
// white space.
std::string OsRemoveWhiteSpace(std::string a_text);
