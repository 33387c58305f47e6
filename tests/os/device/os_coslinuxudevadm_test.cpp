// Tests that the output of udevadm is converted to device records.

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <sstream>

#include "os/config/os_coscfg.h"
#include "os/device/os_coslinuxudevadm.h"
#include "os/device/os_cosusbmonitor.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_usbpresent.h"
#include "os/document/os_xmlelement.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

// Returns the device record of the last event in a_text, or an empty record if there is no event.
OsUsbFind ParseLastEvent(bool a_isUsb, const std::string& a_text)
{
    OsUdevEventParser events(a_isUsb);
    OsUsbFind device = {};
    OsUsbFind last = {};
    std::istringstream lines(a_text);
    for (std::string line; std::getline(lines, line);) {
        if (events.ParseLine(line + "\n", &device)) {
            last = device;
        }
    }
    return last;
}

constexpr const char* s_scanner = " /devices/pci0000:00/usb1/1-2 (usb)\n"
                                  "ACTION=add\n"
                                  "ID_VENDOR_ID=1209\n"
                                  "ID_MODEL_ID=00A1\n"
                                  "ID_REVISION=0100\n"
                                  "ID_SERIAL_SHORT=1324\r\n"
                                  "\n";

TEST(UdevEvents, ConnectionsOfScannersAreParsed)
{
    const OsUsbFind added =
        ParseLastEvent(true, std::string("UDEV  [5823.9] add     ") + s_scanner);
    EXPECT_EQ(OS_USBMONITORACTION_ADDED, added.pnp);
    EXPECT_EQ(OS_USBWIRE_USB, added.eosusbwire);
    EXPECT_EQ(0x1209, added.vid);
    EXPECT_EQ(0xA1, added.pid);
    EXPECT_EQ(0x100, added.revision);
    EXPECT_STREQ("1324", added.serialnumber);
    EXPECT_STREQ("1324", added.usbserialnumber);
    EXPECT_EQ(OS_USBMONITORACTION_REMOVED,
              ParseLastEvent(true, std::string("UDEV  [5823.9] remove  ") + s_scanner).pnp);

    const char* const nothing[] = {
        "UDEV  [5823.9] bind    ",
        "UDEV  [5823.9] change  ",
        "KERNEL[5823.9] add     ",
        "",
    };
    for (const char* const start : nothing) {
        EXPECT_EQ(OS_USBMONITORACTION_NONE,
                  ParseLastEvent(true, start + std::string(s_scanner)).pnp)
            << start;
    }
    EXPECT_EQ(0, ParseLastEvent(true, "UDEV  [1.1] add      /devices/x (block)\nID_VENDOR_ID=1209\n"
                                      "ID_MODEL_ID=1\n\n")
                     .vid)
        << "the disk in it";
    EXPECT_EQ(
        0,
        ParseLastEvent(true, "UDEV  [1.1] add      /devices/x (usb)\nID_VENDOR_ID=1209\n\n").vid);

    std::minstd_rand random(1);
    for (int i = 0; i < 10'000; ++i) {
        ParseLastEvent(true,
                       DamageText(std::string("UDEV  [5823.9] add     ") + s_scanner, random));
    }
}

// The file "serial" of a device contains the serial number as the device reports it. In the events
// of udev, some characters of the serial number are replaced.
TEST(UdevEvents, SerialNumbersAreConvertedToThoseOfUdev)
{
    const char* const cases[][2] = {
        {"1324\n", "1324"},       {" A  1324 ", "A_1324"}, {"A_1324", "A_1324"},
        {"a/b\\c\xC3", "a_b_c_"}, {"#+-.:=@", "#+-.:=@"},  {"  ", ""},
    };
    for (const auto& [device, udev] : cases) {
        EXPECT_EQ(udev, OsToUdevSerialNumber(device));
    }
}

TEST(UdevEvents, NetworkInterfacesAreParsed)
{
    const auto parse = [](const std::string& a_interface) {
        return ParseLastEvent(false, "UDEV  [1.1] add      /devices/x (net)\n"
                                     "ID_OUI_FROM_DATABASE=Somebody\n"
                                     "ID_MODEL_FROM_DATABASE=A card = good\n"
                                     "ID_OUI_FROM_DATABASE=Somebody else\n"
                                     "INTERFACE=" +
                                         a_interface +
                                         "\nIFINDEX=3\nID_NET_NAME_MAC=enx001122334455\n\n");
    };
    const OsUsbFind ether = parse("eth0");
    EXPECT_EQ(OS_USBWIRE_ETHER, ether.eosusbwire);
    EXPECT_STREQ("eth0", ether.nicfriendlyname);
    EXPECT_STREQ("A card = good", ether.nicdescription);
    EXPECT_STREQ("enx001122334455", ether.nicguid);
    EXPECT_EQ(3u, ether.adapterindex);
    EXPECT_EQ(OS_USBWIRE_WIFI, parse("WLAN1").eosusbwire);
    EXPECT_EQ(OS_USBWIRE_UNDEFINED, parse("enp3s0").eosusbwire);
}

// The result depends on this computer: the list is empty if there is no interface "eth0".
TEST(UdevMonitor, ListsTheNetworkInterfaces)
{
    RunningServices services;
    const std::string path = OsScannerServiceFilePath("lists", "nic.list");
    const bool hasNic = std::filesystem::exists("/sys/class/net/eth0");
    const auto isListed = [&] {
        const std::string list = TemporaryRoot::Read(path);
        return !list.empty() && (list.find("[eth0]") != list.npos) == hasNic;
    };
    COsLinuxUdevadm monitor;
    ASSERT_TRUE(monitor.MonitorStart(OS_USBWIRE_WIFI));
    EXPECT_TRUE(WaitUntil(isListed));
    std::filesystem::remove(path);
    monitor.RequestNicListFileUpdate();
    EXPECT_TRUE(WaitUntil(isListed)) << "told anew";
    monitor.RequestNicListFileUpdate();
    const auto start = std::chrono::steady_clock::now();
    monitor.MonitorStop();
    EXPECT_GT(std::chrono::seconds(30), std::chrono::steady_clock::now() - start);
}

} // namespace
