// Finds the addresses of network scanners by their host names.

#pragma once

#include <string>

// Returns the IPv4 address of a host as text, or an empty string if the host isn't found. If a_host
// is an IPv4 address already, returns it unchanged. Hold no lock during the call: it may wait for
// the network.
std::string OsResolveHost(const std::string& a_host);
// Returns true if a_text is an IPv4 address without unnecessary zeros, such as "192.0.2.1".
bool OsIsIpv4(const std::string& a_text);
