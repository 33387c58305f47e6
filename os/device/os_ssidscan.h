// Lists the wireless networks in range.

#pragma once

#include <string>

class COsXmlTask;

// Adds an <ssid> element to a_task for each wireless network that the system has found on the
// interface a_interface. Doesn't start a new search. a_depth is the depth of the element that is
// open in a_task.
//
// a_toolFolder is the folder of the programs iwlist and iwgetid. Hold no lock during the call,
// because it waits for these programs.
void LinuxIwlistSsidScan(const char* a_interface, COsXmlTask* a_task, int a_depth = 1,
                         const std::string& a_toolFolder = "/sbin");
