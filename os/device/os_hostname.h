// Finds scanners by the names that people and the network give them.

#pragma once

#include <string>

// The IPv4 address of a host as text, the same when it is one already; empty when nobody knows it.
// May take as long as the network does: hold no lock.
std::string OsHostAddress(const std::string& a_host);
// An IPv4 address as the system itself writes it, so without needless zeros.
bool OsIsIpv4(const std::string& a_text);
