// Tests how a driver searches for its scanner in the device lists that other processes write.

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosusbprobenewpnplist.h"
#include "os/device/os_cosusbprobepnplist.h"
#include "os/device/os_deviceelements.h"
#include "os/usb/os_cosusbprobelegacy.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"

namespace {

OsUsbFind CreateDevice(const char* a_serialNumber, const char* a_group = "models", int a_pid = 1,
                       EOSUSBWIRE a_wire = OS_USBWIRE_USB)
{
    OsUsbFind device = {};
    device.eosusbwire = a_wire;
    device.vid = 0x1209;
    device.pid = a_pid;
    device.complete = true;
    OsStrCopyToField(device.group, a_group);
    OsStrCopyToField(device.devicetype, "adf");
    OsStrCopyToField(device.model, "model" + std::to_string(a_pid));
    OsStrCopyToField(device.devicefriendlyname, "A scanner");
    OsStrCopyToField(device.devicefilename, "file");
    OsStrCopyToField(device.serialnumber, a_serialNumber);
    return device;
}

std::string CreateDeviceList(const std::vector<OsUsbFind>& a_devices)
{
    COsDeviceList list;
    for (const OsUsbFind& device : a_devices) {
        list.LinkCreate(&device);
    }
    return COsDeviceList::CreateDeviceList(list);
}

// Returns the serial numbers of all devices that the search has found.
std::string GetFoundNumbers(OsUsbProbeBase& a_probe)
{
    std::string numbers;
    OsUsbFind device;
    for (bool isThere = a_probe.GetFirst(&device); isThere; isThere = a_probe.GetNext(&device)) {
        EXPECT_EQ(OS_USBCONNECTION_CONNECTED, device.eosusbconnection);
        numbers += device.serialnumber + std::string(" ");
    }
    return numbers;
}

class UsbProbe : public testing::Test {
protected:
    RunningServices m_services;
    const std::string m_file = m_services.Tree().Path("model.pnp.list");
};

TEST_F(UsbProbe, FindsScannersInTheListOfTheService)
{
    COsUsbProbeNewPnpList probe(m_file);
    const std::string accepted =
        CreateDeviceList({CreateDevice("", "models", 1), CreateDevice("", "flatbed", 2)});
    ASSERT_EQ(OS_STS_SUCCESS, probe.RegisterDevicesForProbe(accepted.c_str(), ""));
    OsUsbFind device;
    EXPECT_FALSE(probe.GetFirst(&device));
    EXPECT_TRUE(probe.GetFirstFilter(&device) && probe.GetNextFilter(&device));
    EXPECT_FALSE(probe.GetNextFilter(&device));

    TemporaryRoot::Write(
        m_file, CreateDeviceList({CreateDevice("9", "models", 3), CreateDevice("8", "flatbed", 2),
                                  CreateDevice("123"), CreateDevice("124")}));
    ASSERT_EQ(OS_STS_SUCCESS, probe.Probe());
    EXPECT_EQ("123 124 ", GetFoundNumbers(probe));
    EXPECT_FALSE(probe.GetNextOnline(&device));
    EXPECT_TRUE(probe.GetFirstOnline(&device));

    EXPECT_TRUE(probe.Online(&device, nullptr));
    EXPECT_STREQ("123", device.serialnumber);
    TemporaryRoot::Write(m_file, CreateDeviceList({CreateDevice("124")}));
    EXPECT_FALSE(probe.Online(&device, nullptr)) << "another scanner";
    TemporaryRoot::Write(m_file, CreateDeviceList({CreateDevice("123")}));
    EXPECT_TRUE(probe.Online(&device, nullptr));
    TemporaryRoot::Write(m_file, "");
    EXPECT_FALSE(probe.Online(&device, nullptr));
}

// Keeps an entry for the device a_args[0] in pnp.list until the input of the process is closed.
SECOND_PROCESS(PnpTeller)
{
    OsServicesStart(nullptr);
    {
        COsUsbPnpList list;
        std::puts(std::to_string(list.Open(a_args[0].c_str())).c_str());
        std::fflush(stdout);
        std::getchar();
    }
    OsServicesStop();
    return 0;
}

TEST_F(UsbProbe, FindsScannersThatOtherProcessesHaveListed)
{
    const auto entry = [](const OsUsbFind& a_device) {
        return COsDeviceList::CreateDeviceList(a_device, {.isPnpList = true});
    };
    const auto tell = [&](const OsUsbFind& a_device) {
        auto process = std::make_unique<SecondProcess>("PnpTeller", std::vector{entry(a_device)});
        EXPECT_EQ("0", process->ReadLine());
        return process;
    };
    COsUsbProbePnpList probe;
    const std::string accepted =
        CreateDeviceList({CreateDevice("", "models", 1), CreateDevice("", "flatbed", 2),
                          CreateDevice("", "models", 1, OS_USBWIRE_ETHER)});
    ASSERT_EQ(OS_STS_SUCCESS, probe.RegisterDevicesForProbe(accepted.c_str(), ""));
    EXPECT_EQ(OS_STS_NOTHING, probe.Probe());

    COsUsbPnpList own;
    ASSERT_EQ(OS_STS_SUCCESS, own.Open(entry(CreateDevice("4")).c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, own.Find(CreateDevice("4")));
    EXPECT_EQ(OS_STS_NOTHING, probe.Probe()) << "it was we who said so";

    const auto flatbed = tell(CreateDevice("2", "flatbed", 2));
    auto scanner = tell(CreateDevice("1"));
    const auto nameless = tell(CreateDevice("3", "models", 1, OS_USBWIRE_ETHER));
    for (int round = 0; round < 2; ++round) { // nothing has changed in the second round
        ASSERT_EQ(OS_STS_SUCCESS, probe.Probe());
        EXPECT_EQ("1 2 ", GetFoundNumbers(probe));
    }
    OsUsbFind device;
    EXPECT_TRUE(probe.Online(&device, nullptr));
    EXPECT_STREQ("1", device.serialnumber);
    scanner.reset();
    EXPECT_FALSE(probe.Online(&device, nullptr));
    EXPECT_EQ(OS_STS_NOTHING, probe.Probe());
    EXPECT_EQ("2 ", GetFoundNumbers(probe));
}

TEST_F(UsbProbe, FindsSimulatedScanners)
{
    OsUsbFind usual = CreateDevice("5", "models", 2);
    usual.simdefault = true;
    const std::string accepted = CreateDeviceList({CreateDevice("4", "models", 1), usual});
    // CreateDeviceList doesn't write the element <simdefault>, so it is added here.
    std::string marked = accepted;
    marked.insert(marked.find("</vuscannerservice>", marked.find("model2")) + 19,
                  "<simdefault>true</simdefault>");
    const struct {
        const char* settings;
        const char* model;
    } cases[] = {
        {"<simulation>once</simulation>", "model2"},
        {"<simulation>true</simulation><mdl><![CDATA[model1]]></mdl>", "model1"},
        {"<simulation>true</simulation><mdl>other</mdl>", "model2"},
        {"<simulation>true</simulation>", "model2"},
    };
    for (const auto& c : cases) {
        COsUsbProbeNewPnpList probe(m_file);
        ASSERT_EQ(OS_STS_SUCCESS, probe.RegisterDevicesForProbe(marked.c_str(), c.settings));
        ASSERT_EQ(OS_STS_SUCCESS, probe.Probe());
        OsUsbFind device;
        ASSERT_TRUE(probe.GetFirst(&device));
        EXPECT_STREQ(c.model, device.model) << c.settings;
        EXPECT_STREQ("0000000000000000", device.serialnumber);
        EXPECT_TRUE(probe.Online(nullptr, nullptr));
        ASSERT_EQ(OS_STS_SUCCESS, probe.RegisterDevicesForProbe("<devicelist></devicelist>", ""));
        EXPECT_EQ(OS_STS_NOTHING, probe.Probe());
    }
}

// If the list of supported devices contains a device of an unknown type, only the devices before it
// are used.
TEST_F(UsbProbe, IgnoresDevicesAfterAnUnknownType)
{
    for (const char* const kind : {"<group>models", "<devicetype>adf"}) {
        std::string list = CreateDeviceList(
            {CreateDevice("", "models", 1), CreateDevice("", "models", 2), CreateDevice("3")});
        const size_t second = list.find(kind, list.find(kind) + 1) + std::strlen(kind);
        list.insert(second, "x");
        COsUsbProbeLegacy probe(nullptr);
        EXPECT_EQ(OS_STS_FAILED, probe.RegisterDevicesForProbe(list.c_str(), ""));
        OsUsbFind device;
        EXPECT_TRUE(probe.GetFirstFilter(&device));
        EXPECT_EQ(1, device.pid);
        EXPECT_FALSE(probe.GetNextFilter(&device));
    }
}

} // namespace
