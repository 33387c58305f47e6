// Names of wireless networks (SSIDs). A name consists of up to 32 arbitrary bytes. Records contain
// the bytes, the name as text, and the bytes as hexadecimal digits.

#pragma once

#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

// Stores the name of a wireless network in a_ssid. a_octets contains the bytes of the name. An
// empty name clears a_ssid. If the name is invalid, returns false and doesn't change a_ssid.
bool OsSetSsidFromBytes(OsUsbSsidName* a_ssid, std::string_view a_octets);
// Like OsSetSsidFromBytes, but a_hex contains the bytes as hexadecimal digits.
bool OsSetSsidFromHex(OsUsbSsidName* a_ssid, std::string_view a_hex);
// Returns the bytes of a network's name as hexadecimal digits.
std::string OsSsidToHex(std::string_view a_octets);
