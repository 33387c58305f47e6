// What programs ask a device monitor.

#include "os/usb/os_cosusb.h"
#include "os/monitor/os_monitorsnapshot.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/network/os_cosdnsmonitor.h"
#include "tests/support/running_services.h"

using testing::ElementsAre;
using testing::HasSubstr;

class MonitorSnapshots : public testing::Test {
protected:
    static std::string Device(const std::string& a_wire, const std::string& a_more = "")
    {
        return "<device><group>models</group><devicetype>adf</devicetype><folder>fake</folder>"
               "<vuscannerservice>true</vuscannerservice><" +
               a_wire + "><vid>0x1209</vid><pid>0x00A0</pid>" + a_more + "</" + a_wire +
               "></device>";
    }
    static void WriteList(const std::string& a_file, const std::string& a_devices)
    {
        InstalledTree::Write(a_file, "<devicelist>" + a_devices + "</devicelist>");
    }
    // The addresses of its records, or "none".
    static std::vector<std::string> Addresses(const OsPtr<COsDeviceList>& a_list)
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

    const RunningServices m_services;
    OsMonitorState m_state{OS_USBMONITORMODE_FILTER};
};

TEST_F(MonitorSnapshots, TellWhatThisMonitorKnows)
{
    OsUsbFind device = {};
    ASSERT_TRUE(m_state.filter.LinkCreate(&device));
    device.vid = 7;
    ASSERT_TRUE(m_state.connected.LinkCreate(&device));
    const struct {
        bool isConnected;
        int wire;
        int vid; // -1: null
    } cases[] = {{false, 1, 0}, {true, 1, 7}, {true, 8, 7}, {false, 2, -1}, {false, 8, -1}};
    for (const auto& each : cases) {
        for (const bool isFromFiles : {false, true}) {
            if (isFromFiles && each.wire != 8) {
                continue;
            }
            const auto list = OsMonitorGetSnapshot(m_state, isFromFiles, each.isConnected,
                                                   static_cast<EOSUSBWIRE>(each.wire));
            int vid = -1;
            if (list != nullptr) {
                for (const OsUsbFind& found : list->Walk()) {
                    vid = found.vid;
                }
            }
            EXPECT_EQ(each.vid, vid) << each.isConnected << " " << each.wire;
        }
    }
}

TEST_F(MonitorSnapshots, TellWhatTheServiceHasFound)
{
    WriteList(OsServiceFile("lists", "usb.list"), Device("usb"));
    EXPECT_EQ(nullptr, OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_USB)) << "offline";
    EXPECT_EQ(std::nullopt, OsNicsGet(m_state));

    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    EXPECT_THAT(Addresses(OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_USB)),
                ElementsAre(""));
    EXPECT_EQ(nullptr, OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_ETHER)) << "no list";
    WriteList(OsServiceFile("lists", "net.list"),
              Device("ether", "<ipv4>1.1.1.1</ipv4>") + Device("staticip", "<ipv4>2.2.2.2</ipv4>"));
    EXPECT_THAT(Addresses(OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_ETHER)),
                ElementsAre("1.1.1.1"));
    EXPECT_EQ(nullptr, OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_WIFI));
    // The address that the chosen name has now.
    WriteList(m_state.filterFolder + "/" + COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                  ".filter",
              Device("staticip", "<ipdns>127.0.0.3</ipdns>"));
    EXPECT_THAT(Addresses(OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_STATICIP)),
                ElementsAre("127.0.0.3"));

    // Models that aren't installed don't count.
    OsUsbFind other = {};
    other.vid = 1;
    ASSERT_TRUE(m_state.known.LinkCreate(&other));
    EXPECT_EQ(nullptr, OsMonitorGetSnapshot(m_state, true, false, OS_USBWIRE_USB));

    EXPECT_EQ("<niclist>\n</niclist>", OsNicsGet(m_state));
    InstalledTree::Write(OsServiceFile("lists", "nic.list"), "<niclist>1</niclist>");
    EXPECT_EQ("<niclist>1</niclist>", OsNicsGet(m_state));
}

TEST_F(MonitorSnapshots, WishesForTheNetworkGoWhereTheModeSays)
{
    const std::string file = m_services.Tree().Path("request");
    EXPECT_FALSE(OsNicsSet(m_state, file.c_str(), ""));
    EXPECT_TRUE(OsNicsRevert(m_state, file.c_str(), ""));
    EXPECT_EQ("<net>\n\t<revert>true</revert>\n</net>", InstalledTree::Read(file));
    EXPECT_TRUE(OsNicsScanSsid(m_state, file.c_str(), ""));
    EXPECT_THAT(InstalledTree::Read(file),
                HasSubstr("<net>\n\t<scanssid>true</scanssid>\n\t<timestamp>2"));
    EXPECT_FALSE(OsNicsRevert(m_state, "/no/such/folder/file", ""));

    OsMonitorState client(OS_USBMONITORMODE_CALLBACK);
    std::filesystem::remove(file);
    EXPECT_FALSE(OsNicsRevert(client, file.c_str(), ""));
    EXPECT_FALSE(OsNicsScanSsid(client, file.c_str(), ""));
    EXPECT_EQ(std::nullopt, OsNicsGet(client));
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(MonitorSnapshots, AreGivenToOtherPrograms)
{
    COsUsb driver;
    char* text = nullptr;
    EXPECT_EQ(OS_STS_FAILED, driver.MonitorConfigureSet("", "", "", &text, nullptr, nullptr));
    EXPECT_EQ(nullptr, driver.MonitorGetSnapshot(false, true, OS_USBWIRE_USB));
    EXPECT_EQ(nullptr, driver.MonitorConfigureGet());
    EXPECT_EQ(nullptr, driver.MonitorLinkGetFirstAndLock("", "", 0, nullptr));

    setenv("TAV_RAVTSTASVUSCANNERSERVICE", "1", 1);
    WriteList(OsServiceFile("lists", "usb.list"), Device("usb") + Device("usb"));
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    InstalledTree::Write(OsServiceFile("filters", model + ".filter"), "chosen");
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
