// The sockets that speak mDNS on one interface.

#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include "os/base/os_fd.h"
#include "os/network/os_cosdnsnics.h"

// The families that do; the others below are for these alone.
bool OsSpeaksDns(int a_family);
sockaddr_storage OsDnsGroup(int a_family); // everybody who listens

// Hears the group on the interface of this address, or sends to it. Empty, with a line in the log,
// when it can't be made.
OsFd OsOpenDnsReceiver(const SocketInfo& a_nic);
OsFd OsOpenDnsSender(const SocketInfo& a_nic);
