// Tests of the scanner service: for which scanners it runs button monitors, which scanners it
// reports to clients, and on which connections it searches.

#include "os/monitor/os_monitorconnections.h"

#include <filesystem>
#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitormask.h"
#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/monitor/os_monitorfilters.h"
#include "tests/support/running_services.h"
#include "tests/support/scanner_record.h"

namespace {

std::string CreateDeviceElement(const std::string& a_wire)
{
    return "<device><group>models</group><devicetype>adf</devicetype><folder>tav100</folder>"
           "<vuscannerservice>true</vuscannerservice><" +
           a_wire + "><vid>0x1209</vid><pid>1</pid><ipdns>10.0.0.1</ipdns></" + a_wire +
           "></device>";
}

class Connections : public testing::Test {
protected:
    Connections() { COsDeviceList::ms_isUpdateFileArmed = true; }

    void AddToFilter(const std::string& a_devices)
    {
        ASSERT_TRUE(OsAddToChosenDevices(m_chosen, "<devicelist>" + a_devices + "</devicelist>"));
    }
    void ReportDevice(EOSUSBWIRE a_wire, const char* a_serialNumber, EOSUSBMONITORACTION a_action)
    {
        OsUsbFind device = CreateScannerRecord(a_wire, a_serialNumber);
        device.pnp = a_action;
        a_wire == OS_USBWIRE_USB ? m_connections.OnUsbDevice(device)
                                 : m_connections.OnNetworkDevice(device);
    }
    void Add(EOSUSBWIRE a_wire, const char* a_serialNumber)
    {
        ReportDevice(a_wire, a_serialNumber, OS_USBMONITORACTION_ADDED);
    }
    void Remove(EOSUSBWIRE a_wire, const char* a_serialNumber)
    {
        ReportDevice(a_wire, a_serialNumber, OS_USBMONITORACTION_REMOVED);
    }
    // Returns the device list for clients, with the connection and the serial number of each
    // scanner.
    static std::string ReadClientList()
    {
        std::vector<OsUsbFind> devices;
        std::ignore = OsAppendDevicesFromFile(OsFilePathForClients(".pnp.list"), 1000, &devices);
        std::string text;
        for (const OsUsbFind& device : devices) {
            text += std::to_string(device.eosusbwire) + ":" + device.serialnumber + " ";
        }
        return text;
    }
    size_t CountButtonMonitors() { return m_connections.GetButtonMonitors().GetAll().size(); }

    RunningServices m_services;
    COsDeviceList m_known;
    COsDeviceList m_chosen;
    OsMonitorConnections m_connections{m_known, m_chosen};
};

TEST_F(Connections, OfChosenScannersAreListedInOrderOfPreference)
{
    Add(OS_USBWIRE_USB, "1");
    Add(OS_USBWIRE_ETHER, "1");
    EXPECT_EQ("", ReadClientList()) << "nothing is chosen";
    EXPECT_EQ(0u, CountButtonMonitors());

    AddToFilter(CreateDeviceElement("usb") + CreateDeviceElement("ether") +
                CreateDeviceElement("wifi") + CreateDeviceElement("staticip"));
    Add(OS_USBWIRE_STATICIP, "1");
    Add(OS_USBWIRE_WIFI, "1");
    Add(OS_USBWIRE_ETHER, "1");
    Add(OS_USBWIRE_ETHER, "2");
    Add(OS_USBWIRE_USB, "1");
    Add(OS_USBWIRE_USB, "2");
    Add(OS_USBWIRE_USB, "1");
    EXPECT_EQ("1:2 1:1 2:1 2:2 4:1 16:1 ", ReadClientList());
    EXPECT_EQ(6u, CountButtonMonitors());

    Remove(OS_USBWIRE_USB, "1");
    Remove(OS_USBWIRE_ETHER, "3");
    Remove(OS_USBWIRE_WIFI, "1");
    EXPECT_EQ("1:2 2:1 2:2 16:1 ", ReadClientList());
    EXPECT_EQ(4u, CountButtonMonitors());
    m_connections.Clear();
    m_connections.UpdatePnpListFiles();
    EXPECT_EQ("", ReadClientList());
    EXPECT_EQ(0u, CountButtonMonitors());
}

// Scanners on USB that no user has chosen get a button monitor, but they aren't reported to
// clients.
TEST_F(Connections, MonitorsButtonsOfUnchosenUsbScanners)
{
    AddToFilter(CreateDeviceElement("wifi"));
    Add(OS_USBWIRE_USB, "1");
    EXPECT_EQ(0u, CountButtonMonitors()) << "of no installed model";
    const std::string models = "<devicelist>" + CreateDeviceElement("usb") + "</devicelist>";
    ASSERT_EQ(OS_STS_SUCCESS, m_known.Load(false, models.c_str()));
    Add(OS_USBWIRE_USB, "1");
    Add(OS_USBWIRE_ETHER, "1");
    EXPECT_EQ(1u, CountButtonMonitors());
    EXPECT_EQ("", ReadClientList());
    Remove(OS_USBWIRE_USB, "1");
    EXPECT_EQ(0u, CountButtonMonitors());

    std::ignore = COsCfg::SetEnv("TAV_FORCEPROBE", "0");
    Add(OS_USBWIRE_USB, "1");
    EXPECT_EQ(0u, CountButtonMonitors()) << "the model does without the service";
}

TEST(MonitorMask, DependsOnTheConfigurationAndTheModels)
{
    RunningServices services;
    const auto choose = [](const char* a_mask) {
        std::ignore = COsCfg::SetEnv("TAV_MONITORMASK", a_mask);
        return OsGetScannerKindsToMonitor();
    };
    EXPECT_EQ(1u, choose(""));
    EXPECT_EQ(1u, choose("7")) << "not forced";
    EXPECT_EQ(1u, choose("0xf")) << "no model for the network";

    std::string config = "<devdevicelist>" + CreateDeviceElement("ether") + "</devdevicelist>";
    const std::string library = services.Tree().Path("opt/morva/net/lib/device.so");
    std::filesystem::create_directories(std::filesystem::path(library).parent_path());
    TemporaryRoot::Write(library, "library");
    ASSERT_EQ(OS_STS_SUCCESS,
              COsResource::Update(library.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                  config.size(), config.data(), false, nullptr));
    EXPECT_EQ(7u, choose("0xf"));
    EXPECT_EQ(4u, choose("12"));
    EXPECT_EQ(1u, choose("7"));
    EXPECT_EQ(1u, choose("-1"));
}

} // namespace
