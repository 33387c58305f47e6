// Reads and writes the list files of the scanner service.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

// Replaces the content of a file in one step: other processes read either the old or the new text,
// even if this process is killed.
EOSSTS OsWriteListFile(const std::string& a_path, const std::string& a_text);
// Reads a file. Waits up to a_milliseconds if another process has locked it; with -1, ignores
// locks.
EOSSTS OsReadListFile(const std::string& a_path, int a_milliseconds, std::string* a_text);
// Appends the records in an XML text to a_devices, as COsDeviceList::Load reads them. If a_text is
// null, appends the records of all installed models.
EOSSTS OsLoadDevices(const char* a_text, std::vector<OsUsbFind>* a_devices);
// Like OsLoadDevices, but reads the text from a file.
EOSSTS OsLoadListFile(const std::string& a_path, int a_milliseconds,
                      std::vector<OsUsbFind>* a_devices);
// Returns the path of a file that the scanner service writes for the clients of this model.
// a_ending is the end of its name, such as ".pnp.list" or ".events".
std::string OsClientFile(const char* a_ending);
// Returns the text without white space. Two device lists count as equal if they differ only in
// white space.
std::string OsWithoutBlanks(std::string a_text);
