// Names of wireless networks: up to 32 octets of any kind, kept as they are, as text, and as
// hexadecimal text.

#pragma once

#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

// What is no such name is refused, and leaves the record as it was. An empty name empties it.
bool OsSsidFromOctets(OsUsbSsidName* a_ssid, std::string_view a_octets);
bool OsSsidFromHex(OsUsbSsidName* a_ssid, std::string_view a_hex);
std::string OsSsidHex(std::string_view a_octets);
