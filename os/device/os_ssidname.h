// Names of wireless networks (SSIDs). A name consists of up to 32 arbitrary bytes. Records contain
// the bytes, the name as text, and the bytes as hexadecimal digits.

#pragma once

#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

// These functions store the name of a wireless network in a_ssid: from its bytes, or from
// hexadecimal digits. An empty name clears a_ssid. If the name is invalid, they return false and
// don't change a_ssid.
bool OsSetSsidFromBytes(OsUsbSsidName* a_ssid, std::string_view a_octets);
bool OsSetSsidFromHex(OsUsbSsidName* a_ssid, std::string_view a_hex);
// Returns the bytes of a network's name as hexadecimal digits.
std::string OsSsidToHex(std::string_view a_octets);
