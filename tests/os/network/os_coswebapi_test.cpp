#include "os/network/os_coswebapi.h"

#include <gmock/gmock.h>

#include "os/config/os_coscfg.h"
#include "tests/support/running_services.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class WebApi : public testing::Test {
protected:
    static WebApiData CreateScannerData()
    {
        WebApiData data;
        data.vid = 0x1209;
        data.pid = 0x0001;
        data.hostName = "scanner1";
        data.serialNumber = "4711";
        data.eth0IpAddress = "192.168.0.7";
        return data;
    }
    // Loads the list of known devices with a model that supports all connections.
    void LoadKnownModel()
    {
        const std::string start = "<device><group>models</group><devicetype>adf</devicetype>"
                                  "<model>tav100</model><folder>tav100</folder>"
                                  "<vuscannerservice>true</vuscannerservice>";
        std::string text = "<devicelist>";
        for (const std::string wire : {"usb", "ether", "wifi", "staticip"}) {
            text += start + "<" + wire + "><vid>0x1209</vid><pid>0x1</pid><mdl>tav100</mdl>" +
                    "<lockportin>5001</lockportin></" + wire + "></device>";
        }
        ASSERT_EQ(OS_STS_SUCCESS, known.Load(true, (text + "</devicelist>").c_str()));
    }

    const RunningServices services;
    COsDeviceList known;
};

TEST_F(WebApi, ReadsTheDataOfAScanner)
{
    WebApiData data;
    EXPECT_TRUE(COsWebApi::GetWebApiData(
        R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"a%20b","WIFI_LINK_QUALITY":"70",
            "ETH0_IP_ADDRESS":"192.168.0.7","UserMode":"MULTI","Mdl":")" +
            std::string(600, 'x') + R"("}})",
        &data, true));
    EXPECT_EQ(0x1209, data.vid);
    EXPECT_EQ("a b", data.hostName);
    EXPECT_EQ(70, data.wifiLinkQuality);
    EXPECT_EQ("", data.mdl) << "too long for any model";

    // From the short form, in which the object is named "Status", only some values are read. The
    // other values remain unchanged, even if the text contains them.
    EXPECT_TRUE(COsWebApi::GetWebApiData(
        R"({"Status":{"SerialNum":"4711","UserMode":"SINGLE","USB_HOST_CONNECTED":"1"}})", &data,
        false));
    EXPECT_EQ("4711", data.serialNumber);
    EXPECT_EQ("MULTI", data.userMode);
    EXPECT_EQ(0, data.usbHostConnected);
    EXPECT_EQ("192.168.0.7", data.eth0IpAddress);

    EXPECT_FALSE(COsWebApi::GetWebApiData("<html>", &data, false));
    EXPECT_TRUE(COsWebApi::GetWebApiData("", &data, false));
    EXPECT_EQ("4711", data.serialNumber);
}

TEST_F(WebApi, WritesTheDataThatItHasRead)
{
    WebApiData data = CreateScannerData();
    data.displayName = "\"}, \\ 100%41";
    const std::string text = COsWebApi::CreateInquiryJson(data);
    EXPECT_THAT(text, HasSubstr("\t\t\"Vid\":\"0x1209\",\n"));
    EXPECT_THAT(text, HasSubstr("\"ETH0_IP_ADDRESS\":\"192.168.0.7\""));
    WebApiData again;
    EXPECT_TRUE(COsWebApi::GetWebApiData(text, &again, true));
    EXPECT_EQ(data.displayName, again.displayName);
    EXPECT_EQ(text, COsWebApi::CreateInquiryJson(again));
}

TEST_F(WebApi, DetectsWhichScannersNeedMdns)
{
    const struct {
        const char* mode;
        const char* network;
        const char* address;
        EOSMDNSNEEDED needed;
    } rows[] = {
        {"", "office", "192.168.0.1", OS_MDNSNEEDED_FALSE},
        {"", "office", "192.168.0.10", OS_MDNSNEEDED_TRUE},
        {"", "", "192.168.0.10", OS_MDNSNEEDED_FALSE},
        {"ap", "office", "192.168.0.10", OS_MDNSNEEDED_FALSE},
        {"STA", "", "", OS_MDNSNEEDED_TRUE},
    };
    for (const auto& row : rows) {
        WebApiData data = CreateScannerData();
        data.wifiMode = row.mode;
        data.wifiEssid = row.network;
        data.wifiIpAddress = row.address;
        const std::vector<OsUsbFind> devices = COsWebApi::BuildOsUsbFindArray(data, known, "");
        ASSERT_EQ(4U, devices.size());
        EXPECT_EQ(OS_USBWIRE_WIFI, devices[2].eosusbwire);
        EXPECT_EQ(row.needed, devices[2].mdnsneeded) << row.mode << row.address;
        EXPECT_EQ(OS_MDNSNEEDED_TRUE, devices[1].mdnsneeded);
    }
}

TEST_F(WebApi, ListsAllConnectionsOfAScanner)
{
    LoadKnownModel();
    WebApiData data = CreateScannerData();
    std::vector<OsUsbFind> devices = COsWebApi::BuildOsUsbFindArray(data, known, "scanner1.office");
    ASSERT_EQ(4U, devices.size());
    EXPECT_STREQ("tav100", devices[0].folder);
    EXPECT_STREQ("scanner1._scanner._tcp.local", devices[1].mdnsname);
    EXPECT_EQ(OS_USBWIRE_STATICIP, devices[3].eosusbwire);
    EXPECT_STREQ("scanner1.office", devices[3].ipdns);
    EXPECT_STREQ("192.168.0.7", devices[3].ipv4);

    data.eth0IpAddress = "nonsense";
    EXPECT_STREQ("", COsWebApi::BuildOsUsbFindArray(data, known, "")[1].ipv4);
    data.hostName = "";
    EXPECT_EQ(1U, COsWebApi::BuildOsUsbFindArray(data, known, "").size());
}

// The values of a scanner are written to device lists, and must not change the structure of these
// XML texts.
TEST_F(WebApi, EscapesValuesOfScanners)
{
    LoadKnownModel();
    WebApiData data;
    EXPECT_TRUE(COsWebApi::GetWebApiData(
        R"({"SystemStatus":{"Vid":"0x1209","Pid":"1","ETH0_IP_ADDRESS":"10.0.0.7",
            "HostName":"a]]%3E%0A%3E%3C/device%3E%00b","SerialNum":"%0A%3E%3C/x%3E]]%3E%0A"}})",
        &data, true));
    COsDeviceList list;
    const std::string filter =
        COsWebApi::CreateDeviceList(data, COsWebApi::BuildOsUsbFindArray(data, known, ""), known);
    ASSERT_EQ(OS_STS_SUCCESS, list.Load(true, filter.c_str())) << filter;
    int devices = 0;
    for (const OsUsbFind& device : list.Walk()) {
        EXPECT_EQ(0x1209, device.vid);
        ++devices;
    }
    EXPECT_EQ(4, devices) << filter;
}

// A filter contains the scanner once for each of its connections, without values that may change,
// such as the speed.
TEST_F(WebApi, WritesAFilter)
{
    LoadKnownModel();
    const OsUsbFind usb = *known.Walk().begin();
    known.LinkCreate(&usb); // a second library lists the same device
    WebApiData data = CreateScannerData();
    data.enableSsl = "ON";
    data.wifiMode = "AP";
    std::vector<OsUsbFind> devices = COsWebApi::BuildOsUsbFindArray(data, known, "");
    devices[1].adapterindex = 3;
    const std::string filter = COsWebApi::CreateDeviceList(data, devices, known);
    EXPECT_THAT(filter, Not(HasSubstr("adapterindex")));
    EXPECT_THAT(filter, Not(HasSubstr("speed")));
    EXPECT_THAT(filter, Not(HasSubstr("[]]>")));
    EXPECT_THAT(filter, HasSubstr("<ssidadhoc>true</ssidadhoc>"));

    COsDeviceList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Load(true, filter.c_str()));
    std::vector<EOSUSBWIRE> wires;
    for (const OsUsbFind& device : list.Walk()) {
        wires.push_back(device.eosusbwire);
        EXPECT_EQ(0x1209, device.vid);
        if (device.eosusbwire != OS_USBWIRE_USB) {
            EXPECT_EQ(OS_SOCKETTLS_ON, device.tls);
            EXPECT_STREQ("4711", device.serialnumber);
        }
        EXPECT_STREQ(device.eosusbwire == OS_USBWIRE_STATICIP ? "192.168.0.7" : "", device.ipv4);
        if (device.eosusbwire == OS_USBWIRE_ETHER || device.eosusbwire == OS_USBWIRE_STATICIP) {
            const bool isAnnounced = device.eosusbwire == OS_USBWIRE_ETHER;
            EXPECT_STREQ(isAnnounced ? "" : "5001", device.lockportin);
        }
    }
    EXPECT_THAT(wires, testing::ElementsAre(OS_USBWIRE_USB, OS_USBWIRE_ETHER, OS_USBWIRE_WIFI,
                                            OS_USBWIRE_STATICIP));
}

} // namespace
