// Parses the output of avahi-browse, with which the system finds scanners in the network.

#pragma once

#include <string>
#include <string_view>

#include "os/device/os_usbfind.h"

// Parses a line of "avahi-browse -p". Returns false if the line must be ignored. Otherwise a_device
// describes a scanner that has appeared or disappeared (see OsUsbFind::pnp), and *a_interfaceName
// receives the name of the network interface.
//
// If the scanner has disappeared, only the fields pnp, mdnsname, eosusbwire and adapterindex are
// set.
bool OsParseAvahiLine(std::string_view a_line, OsUsbFind* a_device, std::string* a_interfaceName);
// Stores a_address in all fields of the record that contain the scanner's IPv4 address.
void OsSetIpv4(OsUsbFind* a_device, const std::string& a_address);
