// The wireless networks that an interface sees.

#pragma once

#include <string>

class COsXmlTask;

// Adds an <ssid> for each to the element that is open, which lies a_depth deep. Takes as long as
// the system's tools do: hold no lock. a_tools is their folder.
void LinuxIwlistSsidScan(const char* a_interface, COsXmlTask* a_task, int a_depth = 1,
                         const std::string& a_tools = "/sbin");
