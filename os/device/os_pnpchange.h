// Compares two states of pnp.list.

#pragma once

#include <string>
#include <vector>

// Returns true if a_text is a complete <device> element.
bool OsIsPnpEntry(const std::string& a_text);
// Returns a <device> element without its events and without its end tag.
std::string OsGetDeviceXmlBeforeEvents(const std::string& a_deviceXml);

// Compares two states of pnp.list. Each vector contains the texts of all slots of the file (see
// OsSlotFile). Returns a <pnpchange> element with the devices that were connected or disconnected,
// or whose buttons were pressed. Returns an empty string if there are none.
//
// Pass the same a_reportedSlots to each call: it stores which slots were already reported as
// connected.
//
// If a_includesFeeders is false, only flatbeds are reported as connected or disconnected, and their
// data is in a <resource> element inside the <device> element.
std::string OsCreatePnpChangeXml(const std::vector<std::string>& a_entriesBefore,
                                 const std::vector<std::string>& a_entriesNow,
                                 std::vector<bool>* a_reportedSlots, bool a_includesFeeders);
