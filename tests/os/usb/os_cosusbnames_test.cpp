// Tests of the functions of COsUsb that return names of networks and scanners.

#include <gtest/gtest.h>

#include <cstring>

#include "os/usb/os_cosusb.h"
#include "tests/support/running_services.h"

namespace {

TEST(UsbNames, NamesOfWirelessNetworksAreConverted)
{
    const RunningServices services;
    const std::string longest(32, 'n');
    OsUsbSsidName name;
    ASSERT_TRUE(COsUsb::SsidNameClear(&name));
    EXPECT_TRUE(COsUsb::SsidNameSetFromName(&name, longest.c_str()));
    EXPECT_FALSE(COsUsb::SsidNameSetFromName(&name, (longest + "n").c_str()));
    EXPECT_FALSE(COsUsb::SsidNameSetFromHex(&name, "4E657"));
    EXPECT_FALSE(COsUsb::SsidNameSetFromHex(&name, "zz-!"));
    EXPECT_FALSE(COsUsb::SsidNameSetFromHex(&name, std::string(66, '0').c_str()));
    EXPECT_FALSE(COsUsb::SsidNameSetFromOctet(&name, name.octets, 0));
    EXPECT_EQ(longest, name.name) << "what is refused changes nothing";

    const unsigned char octets[] = {0xE9, 0, 'x'};
    EXPECT_TRUE(COsUsb::SsidNameSetFromOctet(&name, octets, sizeof octets));
    EXPECT_STREQ("e90078", name.hex);
    EXPECT_EQ(3, name.length);
    EXPECT_TRUE(COsUsb::SsidNameSetFromHex(&name, "4E6574"));
    EXPECT_STREQ("Net", name.name);
    EXPECT_STREQ("4E6574", name.hex);

    OsUsbSsidName copy;
    EXPECT_TRUE(COsUsb::SsidNameCopy(&copy, &name));
    EXPECT_EQ(0, memcmp(&copy, &name, sizeof copy));
    EXPECT_FALSE(COsUsb::SsidNameCopy(&copy, nullptr));
    EXPECT_TRUE(COsUsb::SsidNameSetFromName(&copy, ""));
    EXPECT_EQ(0, copy.length);
}

TEST(UsbNames, NamesOfHostsAreResolved)
{
    const RunningServices services;
    char address[16] = "before";
    EXPECT_EQ(0, COsUsb::DnsLookup("localhost", address, sizeof address));
    EXPECT_STREQ("127.0.0.1", address);
    EXPECT_EQ(0, COsUsb::DnsLookup("192.168.1.20", address, sizeof address));
    EXPECT_EQ(1, COsUsb::DnsLookup("192.168.1.20", address, 12));
    EXPECT_STREQ("", address);
    EXPECT_EQ(1, COsUsb::DnsLookup("nowhere.invalid", address, sizeof address));
    EXPECT_EQ(1, COsUsb::DnsLookup(nullptr, address, sizeof address));
    EXPECT_EQ(1u, COsUsb::GetDnsName("scanner", OS_USBWIRE_ETHER, "127.0.0.1", address,
                                     sizeof address, OS_SOCKETTLS_OFF));
}

} // namespace
