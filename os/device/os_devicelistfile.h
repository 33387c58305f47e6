// The list files of the scanner service.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

// Readers find the old text or the new one, whoever is killed meanwhile.
EOSSTS OsWriteListFile(const std::string& a_path, const std::string& a_text);
// Waits up to a_milliseconds for whoever writes the file.
EOSSTS OsReadListFile(const std::string& a_path, int a_milliseconds, std::string* a_text);
// The records of a list, as COsDeviceList::Load reads them; null: of every model.
EOSSTS OsLoadDevices(const char* a_text, std::vector<OsUsbFind>* a_devices);
EOSSTS OsLoadListFile(const std::string& a_path, int a_milliseconds,
                      std::vector<OsUsbFind>* a_devices);
// What the clients of this model are told, in a file that ends so: ".pnp.list", ".events".
std::string OsClientFile(const char* a_ending);
// A text that differs from another one in nothing but blanks is the same list.
std::string OsWithoutBlanks(std::string a_text);
