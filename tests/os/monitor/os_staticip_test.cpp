// Tests of COsStaticip, which monitors scanners at configured addresses.

#include <gtest/gtest.h>

#include <mutex>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/monitor/os_staticip.h"
#include "tests/support/net_scanner.h"
#include "tests/support/own_network.h"
#include "tests/support/running_services.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"
#include "tests/support/web_scanner.h"

namespace {

std::string CreateSettingsReply(const char* a_serialNumber)
{
    return std::string(R"({"SystemStatus": {"Vid": "0x1209", "Pid": "00A1", "SerialNum": ")") +
           a_serialNumber + "\"}}";
}

class StaticipTest : public testing::Test, public RunningServices {
protected:
    StaticipTest()
    {
        UseSeparateNetwork(); // port 80 must be free
        COsDeviceList::ms_isUpdateFileArmed = true;
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_PROBE, "50");
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_RETRIES, "1");
        m_web = std::make_unique<FakeWebScanner>(80);
        m_scanner = std::make_unique<FakeNetScanner>();
        m_device = m_scanner->GetDeviceRecord();
        m_device.eosusbwire = OS_USBWIRE_STATICIP;
        m_device.vid = 0x1209;
        m_device.pid = 0xA1;
        m_device.tls = OS_SOCKETTLS_OFF;
        OsStrCopyToField(m_device.ipdns, "localhost");
        OsStrCopyToField(m_device.ipv4, "");
        OsStrCopyToField(m_device.address, "");
        OsStrCopyToField(m_device.serialnumber, "42");
        OsStrCopyToField(m_device.folder, "tav100");
    }

    void Start()
    {
        EXPECT_TRUE(m_filter.LinkCreate(&m_device));
        ASSERT_EQ(OS_STS_SUCCESS,
                  m_watch.Start([this](const OsUsbFind& a_device) { RecordChange(a_device); }, 0));
    }

    // Records the change and updates the list of connected devices, as the monitor of the scanner
    // service does.
    void RecordChange(const OsUsbFind& a_device)
    {
        const bool isAdded = a_device.pnp == OS_USBMONITORACTION_ADDED;
        if (isAdded) {
            m_connected.LinkCreate(&a_device);
        } else {
            m_connected.LinkRemove(&a_device, true);
        }
        const std::lock_guard guard(m_lock);
        m_recordedChanges += (isAdded ? "+" : "-") + std::string(a_device.ipv4) + " ";
    }
    std::string GetRecordedChanges()
    {
        const std::lock_guard guard(m_lock);
        return m_recordedChanges;
    }
    bool WaitForRequests(size_t a_count)
    {
        return WaitUntil([&] { return m_web->GetReceivedRequests().size() >= a_count; });
    }

    std::unique_ptr<FakeWebScanner> m_web;
    std::unique_ptr<FakeNetScanner> m_scanner;
    OsUsbFind m_device = {};
    COsDeviceList m_filter;
    COsDeviceList m_connected;
    std::mutex m_lock;
    std::string m_recordedChanges;
    COsStaticip m_watch{m_filter, m_connected, true};
};

TEST_F(StaticipTest, ReportsConnectionAndDisconnection)
{
    m_web->SetReply("GET /api/config/settings", 200, CreateSettingsReply("42"));
    Start();
    ASSERT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 "; }));
    m_scanner.reset();
    ASSERT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 - "; }));
    EXPECT_EQ(1u, m_web->GetReceivedRequests().size());
}

TEST_F(StaticipTest, IgnoresAnotherScannerAtTheAddress)
{
    m_web->SetReply("GET /api/config/settings", 200, CreateSettingsReply("43"));
    Start();
    ASSERT_TRUE(WaitForRequests(2));
    m_web->SetReply("GET /api/config/settings", 500, CreateSettingsReply("42"));
    ASSERT_TRUE(WaitForRequests(4));
    m_web->SetReply("GET /api/config/settings", 200, "{\"SystemStatus\": [");
    ASSERT_TRUE(WaitForRequests(6));
    EXPECT_EQ("", GetRecordedChanges());
    m_web->SetReply("GET /api/config/settings", 200, CreateSettingsReply("42"));
    EXPECT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 "; }));
}

TEST_F(StaticipTest, GivesWayToABetterConnection)
{
    OsStrCopyToField(m_device.folder, "tav_orlenet");
    m_web->SetReply("GET /api/config/settings", 200, R"({"SystemStatus": {"Vid": "1209"}})");
    m_web->SetReply("GET /api/scanner/status", 200,
                    R"({"Status": {"Vid": "1", "Pid": "a1", "SerialNum": "42"}})");
    Start();
    ASSERT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 "; }));
    OsUsbFind cable = {};
    cable.eosusbwire = OS_USBWIRE_USB;
    OsStrCopyToField(cable.folder, "tav_orlenet");
    OsUsbFind other = cable;
    OsStrCopyToField(other.folder, "tav900");
    m_connected.LinkCreate(&other);
    m_connected.LinkCreate(&cable);
    ASSERT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 - "; }));
    const size_t requests = m_web->GetReceivedRequests().size();
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    EXPECT_EQ(requests, m_web->GetReceivedRequests().size())
        << "it comes back only when the cable has gone";
    m_connected.LinkRemoveAll();
    EXPECT_TRUE(WaitUntil([&] { return GetRecordedChanges() == "+127.0.0.1 - +127.0.0.1 "; }));
}

TEST_F(StaticipTest, IsOnlineIfTheSearchIsTurnedOff)
{
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_PROBE, "0");
    Start();
    EXPECT_TRUE(WaitUntil([&] { return (*m_filter.Walk().begin()).online; }));
}

} // namespace
