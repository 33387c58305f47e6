// The wireless networks that an interface sees.

#pragma once

class COsXmlTask;

// Adds an <ssid> for each to the element that is open. Takes as long as the system's tools do:
// hold no lock.
void LinuxIwlistSsidScan(const char* a_interface, COsXmlTask* a_task);
