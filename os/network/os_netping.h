// Checks whether a network scanner responds.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

// Returns true if the peer is a scanner. After connecting, a scanner sends back the first text that
// it receives, so this function sends a_text and compares the reply. a_pipeName is the name of the
// pipe in the log.
//
// Returns true without a check if the configuration disables the check, or if a_timeoutMs is 0.
bool OsTestScannerEcho(COsSocket& a_socket, const std::string& a_text, unsigned a_timeoutMs,
                       const char* a_pipeName);

// Returns true if the scanner a_host accepts a connection to the port a_lockPort. If a_lockPort is
// 0, uses port 5000. Makes up to a_attempts attempts of a_timeoutMs each. If a_attempts or
// a_timeoutMs is 0, returns true without a check.
//
// *a_resolvedAddress receives the IPv4 address of the host, and *a_usedTls whether the connection
// is encrypted. Both may be null. If a_logsFailure is true, failures are logged, but by default at
// most one in 5 minutes.
bool OsPingScanner(const char* a_host, int a_lockPort, int a_attempts, int a_timeoutMs,
                   EOSSOCKETTLS a_tls, EOSSOCKETTLS* a_usedTls, std::string* a_resolvedAddress,
                   bool a_logsFailure);
