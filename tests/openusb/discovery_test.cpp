// Tests that device lists are updated when devices are connected and disconnected. The tests use
// the program udevadm of this computer.

#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <set>
#include <umockdev.h>
#include <unistd.h>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosusbenum.h"
#include "os/device/os_cosusbmonitor.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_usbpresent.h"
#include "os/document/os_xmlelement.h"
#include "tests/openusb/fake_scanner.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"
#include "tests/support/wait_until.h"

namespace {

class Discovery : public testing::Test {
protected:
    Discovery()
    {
        std::string model;
        COsDeviceList::IsVuScannerServiceSupported(nullptr, &model);
        EXPECT_EQ(OS_STS_SUCCESS, m_known.Load(false, model.c_str()));
    }

    // Returns the serial numbers in the device list of the scanner service.
    static std::string ReadListedNumbers()
    {
        std::vector<OsUsbFind> devices;
        std::ignore =
            OsAppendDevicesFromFile(OsScannerServiceFilePath("lists", "usb.list"), 1000, &devices);
        std::string numbers;
        for (const OsUsbFind& device : devices) {
            numbers += device.serialnumber + std::string(" ");
        }
        return numbers;
    }
    FakeUsbBus m_bus;
    RunningServices m_services;
    COsDeviceList m_known;
};

// Kills the child process of this name. Returns false if there is none.
bool KillChild(const std::string& a_name)
{
    for (const auto& process : std::filesystem::directory_iterator("/proc")) {
        const std::string stat = TemporaryRoot::Read(process.path() / "stat");
        if (stat.find("(" + a_name + ") ") != stat.npos &&
            stat.find(") S " + std::to_string(getpid()) + " ") != stat.npos) {
            return kill(std::stoi(stat), SIGKILL) == 0;
        }
    }
    return false;
}

TEST_F(Discovery, ReportsConnectedAndDisconnectedScanners)
{
    COsDeviceList::ms_isUpdateFileArmed = true;
    FakeUsbScanner first(m_bus, {.serialNumber = " 1 a", .udevNumber = "1_a"});
    FakeUsbScanner second(m_bus, {.serialNumber = "2"});
    FakeUsbScanner mouse(m_bus, {.vendor = 0x0BAD, .serialNumber = "3"});
    first.Plug();
    mouse.Plug();
    std::string heard;
    COsUsbMonitor monitor(&m_known);
    ASSERT_EQ(OS_STS_SUCCESS, monitor.MonitorStart([&heard](const OsUsbFind& a_device) {
        heard += (a_device.pnp == OS_USBMONITORACTION_ADDED ? "+" : "-") +
                 std::string(a_device.serialnumber);
    }));
    EXPECT_EQ("1_a ", ReadListedNumbers()) << "what is there at the start";
    second.Plug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "1_a 2 "; })) << ReadListedNumbers();
    first.Unplug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "2 "; })) << ReadListedNumbers();
    first.Plug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "2 1_a "; })) << ReadListedNumbers();
    // Devices can be connected and disconnected while udevadm isn't running. These changes are
    // found when it runs again.
    EXPECT_TRUE(WaitUntil([] { return KillChild("udevadm"); }));
    first.Unplug();
    FakeUsbScanner third(m_bus, {.serialNumber = "4"});
    third.Plug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "2 4 "; })) << ReadListedNumbers();
    third.Unplug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "2 "; })) << ReadListedNumbers();
    FakeUsbScanner nameless(m_bus, {.serialNumber = ""});
    FakeUsbScanner another(m_bus, {.serialNumber = ""});
    nameless.Plug();
    another.Plug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "2   "; })) << ReadListedNumbers();
    EXPECT_TRUE(WaitUntil([] { return KillChild("udevadm"); }));
    second.Unplug();
    EXPECT_TRUE(WaitUntil([] { return ReadListedNumbers() == "  "; }))
        << ReadListedNumbers() << "both are still there";
    monitor.MonitorStop();
    EXPECT_EQ("+1_a+2-1_a+1_a-1_a+4-4++-2", heard);
    EXPECT_NE(nullptr, monitor.CacheGetSnapshot());
}

TEST_F(Discovery, ReadsTheDataOfConnectedScanners)
{
    FakeUsbScanner scanner(m_bus);
    scanner.Plug();
    const OsUsbDevicesByPort devices = OsGetConnectedUsbDevices(&m_known);
    ASSERT_EQ(1u, devices.size());
    const OsUsbFind& device = devices.begin()->second;
    EXPECT_EQ(OS_USBVERSION_20, device.speed);
    EXPECT_EQ(0x1209, device.vid);
    EXPECT_STREQ("1324", device.serialnumber);
    EXPECT_STREQ("tav100", device.model);
}

// The list contains all USB devices, including those that aren't scanners.
TEST_F(Discovery, ListsAllDevicesForOtherPrograms)
{
    COsUsbEnum devices;
    EXPECT_EQ(nullptr, devices.GetFirst(__func__, __FILE__, __LINE__));
    FakeUsbScanner scanner(m_bus);
    FakeUsbScanner mouse(m_bus, {.vendor = 0x0BAD, .product = 0xCAFE});
    scanner.Plug();
    mouse.Plug();
    devices.UpdateList();
    std::set<int> vendors;
    for (const OsUsbFind* device = devices.GetFirst(__func__, __FILE__, __LINE__);
         device != nullptr; device = devices.GetNext()) {
        vendors.insert(device->vid);
    }
    EXPECT_EQ((std::set{0x0BAD, 0x1209}), vendors);
    EXPECT_EQ(nullptr, devices.GetNext());
}

TEST_F(Discovery, SurvivesAnyDescriptors)
{
    std::minstd_rand random(1);
    for (int i = 0; i < 50; ++i) {
        std::string bytes(random() % 300, '\0');
        for (char& byte : bytes) {
            byte = static_cast<char>(random() % (i % 2 == 0 ? 10 : 256));
        }
        FakeUsbScanner scanner(m_bus, {.descriptors = bytes + '\0'});
        scanner.Plug();
        EXPECT_LE(OsGetConnectedUsbDevices(nullptr).size(), 1u);
    }
}

TEST(NicList, IsUpdatedWhenInterfacesChange)
{
    UMockdevTestbed* const system = umockdev_testbed_new();
    {
        const RunningServices services;
        COsLinuxUdevadm monitor;
        ASSERT_TRUE(monitor.MonitorStart(OS_USBWIRE_WIFI));
        const auto add = [system](const std::string& a_name, int a_index) {
            const std::string device = "P: /devices/" + a_name +
                                       "\nE: SUBSYSTEM=net\nE: INTERFACE=" + a_name +
                                       "\nE: IFINDEX=" + std::to_string(a_index) +
                                       "\nA: ifindex=" + std::to_string(a_index) + "\\n\n";
            EXPECT_TRUE(umockdev_testbed_add_from_string(system, device.c_str(), nullptr));
        };
        using Names = std::multiset<std::string>;
        const auto listed = [] {
            const std::string list =
                TemporaryRoot::Read(OsScannerServiceFilePath("lists", "nic.list"));
            Names names;
            for (OsXmlElementIterator nics(list, "nic"); nics.Next();) {
                const std::string nic(nics.Content());
                names.insert(OsXmlReadElement(nic, "nicfriendlyname") + " " +
                             OsXmlReadElement(nic, "iftype"));
            }
            return names;
        };
        add("enp3s0", 2);
        add("eth0", 3);
        add("wlan0", 4);
        EXPECT_TRUE(WaitUntil([&] {
            return listed() == Names{"eth0 6", "wlan0 71"};
        })) << testing::PrintToString(listed());
        umockdev_testbed_uevent(system, "/sys/devices/eth0", "remove");
        EXPECT_TRUE(WaitUntil([&] { return listed() == Names{"wlan0 71"}; }))
            << testing::PrintToString(listed());
    }
    g_object_unref(system);
}

} // namespace
