// What programs ask a device monitor, and what they tell it: which scanners there are, who is
// logged in, and the settings of the network.

#pragma once

#include <optional>
#include <string>

#include "os/monitor/os_cosmonitor.h"

// What this monitor knows itself: the scanners that are there, or with a_wire those that count.
// With a_isFromFiles what the scanner service has found, while it runs. Null when there is nothing.
OsPtr<COsDeviceList> OsMonitorGetSnapshot(OsMonitorState& a_state, bool a_isFromFiles,
                                          bool a_isConnected, EOSUSBWIRE a_wire);
void OsMonitorUserChanged(OsMonitorState& a_state, const OsMonitorUser& a_user);

// The computer's network interfaces. The service itself follows; who edits filters writes his wish
// into the file that he names.
std::optional<std::string> OsNicsGet(OsMonitorState& a_state);
bool OsNicsSet(OsMonitorState& a_state, const char* a_first, const char* a_second);
bool OsNicsRevert(OsMonitorState& a_state, const char* a_file, const char* a_text);
bool OsNicsScanSsid(OsMonitorState& a_state, const char* a_file, const char* a_text);
