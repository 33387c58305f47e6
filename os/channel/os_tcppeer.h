// Finds the user whose process is the peer of a TCP connection within this computer.

#pragma once

#include <optional>
#include <sys/types.h>

// Returns the user whose process is at the other end of a TCP connection. Returns nothing if the
// connection is closed, or if the other end is on another computer.
std::optional<uid_t> OsGetTcpPeerUser(int a_socket);
