// A network of the test's own, in which no other program holds a fixed port.

#pragma once

#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <gtest/gtest.h>

#include "os/base/os_fd.h"

// For the calling thread and those that it starts. Who may not have one stays in the common
// network, where the port is mostly free.
inline void UseOwnNetwork()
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
