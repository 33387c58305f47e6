// UseSeparateNetwork: gives a test a separate network, in which all ports are free.

#pragma once

#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <gtest/gtest.h>

#include "os/base/os_fd.h"

// Moves the calling thread, and the threads that it starts afterwards, into a new network that has
// only a loopback interface. Does nothing if the process lacks the permission for this.
inline void UseSeparateNetwork()
{
    if (unshare(CLONE_NEWNET) != 0) {
        return;
    }
    ifreq loopback = {};
    std::strcpy(loopback.ifr_name, "lo");
    loopback.ifr_flags = IFF_UP;
    const OsFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(0, ioctl(socket.Get(), SIOCSIFFLAGS, &loopback)) << std::strerror(errno);
}
