// Tests of the functions by which programs request device lists and network settings from a
// monitor.

#include "os/usb/os_cosusb.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "os/monitor/os_monitoreditor.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/monitor/os_monitorfollower.h"
#include "tests/support/running_services.h"
#include "tests/support/scarce_memory.h"

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;

class MonitorSnapshots : public testing::Test {
protected:
    static std::string CreateDeviceElement(const std::string& a_wire,
                                           const std::string& a_otherElements = "")
    {
        return "<device><group>models</group><devicetype>adf</devicetype><folder>fake</folder>"
               "<vuscannerservice>true</vuscannerservice><" +
               a_wire + "><vid>0x1209</vid><pid>0x00A0</pid>" + a_otherElements + "</" + a_wire +
               "></device>";
    }
    static void WriteList(const std::string& a_file, const std::string& a_devices)
    {
        TemporaryRoot::Write(a_file, CreateDeviceList(a_devices));
    }
    // Returns the IPv4 addresses in the list, or "none" if there is no list.
    static std::vector<std::string> GetIpv4Addresses(const OsPtr<COsDeviceList>& a_list)
    {
        std::vector<std::string> addresses;
        if (a_list == nullptr) {
            return {"none"};
        }
        for (const OsUsbFind& device : a_list->Walk()) {
            addresses.emplace_back(device.ipv4);
        }
        return addresses;
    }

    static std::string CreateDeviceList(const std::string& a_device)
    {
        return "<devicelist>" + a_device + "</devicelist>";
    }

    const RunningServices m_services;
};

TEST_F(MonitorSnapshots, ReturnTheChosenScanners)
{
    OsMonitorEditor editor(CreateDeviceList(CreateDeviceElement("usb")).c_str());
    const auto ask = [&](bool a_isFromFiles, bool a_isConnected, int a_wire) {
        return GetIpv4Addresses(editor.MonitorGetSnapshot(a_isFromFiles, a_isConnected,
                                                          static_cast<EOSUSBWIRE>(a_wire)));
    };
    EXPECT_THAT(ask(false, false, OS_USBWIRE_USB), ElementsAre(""));
    EXPECT_THAT(ask(false, true, OS_USBWIRE_USB), ElementsAre("none"));
    EXPECT_THAT(ask(false, false, OS_USBWIRE_ETHER), ElementsAre("none"));
    EXPECT_THAT(ask(true, false, OS_USBWIRE_1394), ElementsAre("none")) << "in no file";
}

TEST_F(MonitorSnapshots, ReturnTheScannersThatTheServiceHasFound)
{
    OsMonitorEditor monitor(nullptr);
    WriteList(OsScannerServiceFilePath("lists", "usb.list"), CreateDeviceElement("usb"));
    EXPECT_EQ(nullptr, monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_USB)) << "offline";
    EXPECT_EQ(std::nullopt, monitor.NicsGet());

    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    EXPECT_THAT(GetIpv4Addresses(monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_USB)),
                ElementsAre(""));
    EXPECT_EQ(nullptr, monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_ETHER)) << "no list";
    WriteList(OsScannerServiceFilePath("lists", "net.list"),
              CreateDeviceElement("ether", "<ipv4>1.1.1.1</ipv4>") +
                  CreateDeviceElement("staticip", "<ipv4>2.2.2.2</ipv4>"));
    EXPECT_THAT(GetIpv4Addresses(monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_ETHER)),
                ElementsAre("1.1.1.1"));
    EXPECT_EQ(nullptr, monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_WIFI));
    // If a scanner was chosen by its host name, the list contains its current address.
    WriteList(OsFilterFolderPath() + "/" + COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                  ".filter",
              CreateDeviceElement("staticip", "<ipdns>127.0.0.3</ipdns>"));
    EXPECT_THAT(GetIpv4Addresses(monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_STATICIP)),
                ElementsAre("127.0.0.3"));

    // Scanners of models that aren't installed are not in the list.
    OsUsbFind other = {};
    other.vid = 1;
    ASSERT_TRUE(monitor.GetSupportedDevices().LinkCreate(&other));
    EXPECT_EQ(nullptr, monitor.MonitorGetSnapshot(true, false, OS_USBWIRE_USB));

    EXPECT_EQ("<niclist>\n</niclist>", monitor.NicsGet());
    TemporaryRoot::Write(OsScannerServiceFilePath("lists", "nic.list"), "<niclist>1</niclist>");
    EXPECT_EQ("<niclist>1</niclist>", monitor.NicsGet());
}

// If a memory allocation fails, the caller gets either no list or a complete one.
TEST_F(MonitorSnapshots, AreCompleteOrNullWithoutMemory)
{
    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    WriteList(OsScannerServiceFilePath("lists", "usb.list"),
              CreateDeviceElement("usb") + CreateDeviceElement("usb"));
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_FILTER,
               CreateDeviceList(CreateDeviceElement("usb")).c_str());
    const auto lack = [&usb](int a_good) {
        const FailingAllocations scarce(a_good, 1);
        return OsPtr<COsDeviceList>(usb.MonitorGetSnapshot(true, false, OS_USBWIRE_USB));
    };
    int good = 0;
    do {
        EXPECT_THAT(GetIpv4Addresses(lack(good)), AnyOf(ElementsAre("none"), ElementsAre("", "")))
            << good;
        ++good;
    } while (FailingAllocations::HasFailed());
    EXPECT_THAT(GetIpv4Addresses(lack(good)), ElementsAre("", ""));
}

TEST_F(MonitorSnapshots, WriteNetworkRequestsOnlyInFilterMode)
{
    OsMonitorEditor monitor(nullptr);
    const std::string file = m_services.Tree().Path("request");
    EXPECT_FALSE(monitor.NicsSet(file.c_str(), ""));
    EXPECT_TRUE(monitor.NicsRevert(file.c_str(), ""));
    EXPECT_EQ("<net>\n\t<revert>true</revert>\n</net>", TemporaryRoot::Read(file));
    EXPECT_TRUE(monitor.NicsScanSsid(file.c_str(), ""));
    EXPECT_THAT(TemporaryRoot::Read(file),
                HasSubstr("<net>\n\t<scanssid>true</scanssid>\n\t<timestamp>2"));
    EXPECT_FALSE(monitor.NicsRevert("/no/such/folder/file", ""));

    OsClientMonitor client(OS_USBMONITORMODE_CALLBACK, nullptr, nullptr);
    std::filesystem::remove(file);
    EXPECT_FALSE(client.NicsRevert(file.c_str(), ""));
    EXPECT_FALSE(client.NicsScanSsid(file.c_str(), ""));
    EXPECT_EQ(std::nullopt, client.NicsGet());
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(MonitorSnapshots, AreAvailableToOtherPrograms)
{
    COsUsb driver;
    char* text = nullptr;
    EXPECT_EQ(OS_STS_FAILED, driver.MonitorConfigureSet("", "", "", &text, nullptr, nullptr));
    EXPECT_EQ(nullptr, driver.MonitorGetSnapshot(false, true, OS_USBWIRE_USB));
    EXPECT_EQ(nullptr, driver.MonitorConfigureGet());
    EXPECT_EQ(nullptr, driver.MonitorLinkGetFirstAndLock("", "", 0, nullptr));

    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    WriteList(OsScannerServiceFilePath("lists", "usb.list"),
              CreateDeviceElement("usb") + CreateDeviceElement("usb"));
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    TemporaryRoot::Write(OsScannerServiceFilePath("filters", model + ".filter"), "chosen");
    COsUsb tool(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_NEWPNPLIST);
    EXPECT_STREQ("chosen", tool.MonitorConfigureGet());
    COsDeviceList* list = tool.MonitorGetSnapshot(true, false, OS_USBWIRE_USB);
    ASSERT_NE(nullptr, list);
    OsUsbFind* const first = tool.MonitorLinkGetFirstAndLock(__func__, __FILE__, __LINE__, list);
    OsUsbFind* const second = tool.MonitorLinkGetNext(list, first);
    EXPECT_NE(nullptr, second);
    EXPECT_EQ(nullptr, tool.MonitorLinkGetNext(list, second));
    tool.MonitorLinkUnlock(list);
    tool.MonitorFreeSnapshot(&list);
    EXPECT_EQ(nullptr, list);

    EXPECT_EQ(OS_STS_SUCCESS,
              tool.MonitorConfigureSet(nullptr, nullptr, nullptr, &text, nullptr, nullptr));
    EXPECT_EQ(nullptr, text);
    EXPECT_STREQ("", tool.MonitorConfigureGet());
}
