// What the system's DNS-SD browser says of scanners.

#pragma once

#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

// One line of "avahi-browse -p": a scanner on an interface came or went, as the record's action
// says. Of one that went only its name and its place are told. False when the line doesn't count.
bool OsReadDnsLine(std::string_view a_line, OsUsbFind* a_device, std::string* a_nic);
// Where it is reached.
void OsSetIpv4(OsUsbFind* a_device, const std::string& a_address);
