// Whose process is at the other end of a TCP connection inside this computer.

#pragma once

#include <optional>
#include <sys/types.h>

std::optional<uid_t> OsTcpPeerUser(int a_socket); // none when that end has gone
