// Tests of COsDnsNics, the list of this computer's network interfaces.

#include <gtest/gtest.h>

#include <algorithm>
#include <arpa/inet.h>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/network/os_cosdnsnics.h"
#include "tests/support/emulator.h"
#include "tests/support/own_network.h"
#include "tests/support/running_services.h"

namespace {

class DnsNicsTest : public testing::Test, public RunningServices {
protected:
    DnsNicsTest() { UseSeparateNetwork(); }

    const unsigned m_loopback = 1;
};

TEST_F(DnsNicsTest, ListsTheInterfacesOfTheSystem)
{
    if (IsEmulated()) {
        GTEST_SKIP() << "the emulator doesn't know IP_MULTICAST_IF";
    }
    COsDnsNics all;
    ASSERT_TRUE(all.UpdateList());
    EXPECT_FALSE(all.UpdateList()) << "it has just looked";
    SocketInfo nic;
    ASSERT_TRUE(all.FindSocketInfo(m_loopback, &nic));
    EXPECT_EQ("lo", nic.name);
    EXPECT_EQ(AF_INET, nic.family);
    EXPECT_EQ(OS_USBWIRE_WIFI, nic.wire);
}

TEST_F(DnsNicsTest, UpdatesChangedAddresses)
{
    if (IsEmulated()) {
        GTEST_SKIP() << "the emulator doesn't know IP_MULTICAST_IF";
    }
    COsDnsNics nics;
    nics.UpdateList();
    std::this_thread::sleep_for(std::chrono::milliseconds(5100));
    const OsFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ifreq change = {};
    std::strcpy(change.ifr_name, "lo");
    auto& address = reinterpret_cast<sockaddr_in&>(change.ifr_addr);
    address.sin_family = AF_INET;
    inet_pton(AF_INET, "127.0.0.9", &address.sin_addr);
    ASSERT_EQ(0, ioctl(socket.Get(), SIOCSIFADDR, &change)) << std::strerror(errno);
    std::vector<std::string> gone;
    EXPECT_TRUE(nics.UpdateList([&](const SocketInfo& a_nic) { gone.push_back(a_nic.address); }));
    EXPECT_EQ(std::vector<std::string>{std::string("\x7F\0\0\1", 4)}, gone);
    EXPECT_TRUE(nics.FindSocketInfo(m_loopback));
}

TEST_F(DnsNicsTest, UsesOnlyConfiguredInterfaces)
{
    std::ignore =
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_ADAPTER_INDEX, "3,x,5");
    COsDnsNics nics;
    EXPECT_FALSE(nics.UpdateList());
    EXPECT_FALSE(nics.FindSocketInfo(m_loopback));
    SocketInfo nic;
    nic.index = 5;
    EXPECT_FALSE(nics.AddAdapter(nic)) << "of no family";
}

} // namespace
