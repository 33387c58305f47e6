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

std::string Settings(const char* a_serialNumber)
{
    return std::string(R"({"SystemStatus": {"Vid": "0x1209", "Pid": "00A1", "SerialNum": ")") +
           a_serialNumber + "\"}}";
}

class StaticipTest : public testing::Test, public RunningServices {
protected:
    StaticipTest()
    {
        UseOwnNetwork(); // port 80 must be free
        COsDeviceList::ms_isUpdateFileArmed = true;
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_PROBE, "50");
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_RETRIES, "1");
        m_web = std::make_unique<WebScanner>(80);
        m_scanner = std::make_unique<NetScanner>();
        m_device = m_scanner->Device();
        m_device.eosusbwire = OS_USBWIRE_STATICIP;
        m_device.vid = 0x1209;
        m_device.pid = 0xA1;
        m_device.tls = OS_SOCKETTLS_OFF;
        OsSetField(m_device.ipdns, "localhost");
        OsSetField(m_device.ipv4, "");
        OsSetField(m_device.address, "");
        OsSetField(m_device.serialnumber, "42");
        OsSetField(m_device.folder, "tav100");
    }

    void Start()
    {
        EXPECT_TRUE(m_filter.LinkCreate(&m_device));
        ASSERT_EQ(OS_STS_SUCCESS,
                  m_watch.Start([this](const OsUsbFind& a_device) { Tell(a_device); }, 0));
    }

    // Records the change and updates the list of connected devices, as the monitor of the scanner
    // service does.
    void Tell(const OsUsbFind& a_device)
    {
        const bool isAdded = a_device.pnp == OS_USBMONITORACTION_ADDED;
        if (isAdded) {
            m_connected.LinkCreate(&a_device);
        } else {
            m_connected.LinkRemove(&a_device, true);
        }
        const std::lock_guard guard(m_lock);
        m_told += (isAdded ? "+" : "-") + std::string(a_device.ipv4) + " ";
    }
    std::string Told()
    {
        const std::lock_guard guard(m_lock);
        return m_told;
    }
    bool WaitForRequests(size_t a_count)
    {
        return WaitUntil([&] { return m_web->Heard().size() >= a_count; });
    }

    std::unique_ptr<WebScanner> m_web;
    std::unique_ptr<NetScanner> m_scanner;
    OsUsbFind m_device = {};
    COsDeviceList m_filter;
    COsDeviceList m_connected;
    std::mutex m_lock;
    std::string m_told;
    COsStaticip m_watch{m_filter, m_connected, true};
};

TEST_F(StaticipTest, IsFoundAgainAfterItWasAway)
{
    m_web->Answer("GET /api/config/settings", 200, Settings("42"));
    Start();
    ASSERT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 "; }));
    m_scanner.reset();
    ASSERT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 - "; }));
    EXPECT_EQ(1u, m_web->Heard().size());
}

TEST_F(StaticipTest, AnotherScannerAtItsAddressIsNotTaken)
{
    m_web->Answer("GET /api/config/settings", 200, Settings("43"));
    Start();
    ASSERT_TRUE(WaitForRequests(2));
    m_web->Answer("GET /api/config/settings", 500, Settings("42"));
    ASSERT_TRUE(WaitForRequests(4));
    m_web->Answer("GET /api/config/settings", 200, "{\"SystemStatus\": [");
    ASSERT_TRUE(WaitForRequests(6));
    EXPECT_EQ("", Told());
    m_web->Answer("GET /api/config/settings", 200, Settings("42"));
    EXPECT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 "; }));
}

TEST_F(StaticipTest, GivesWayToABetterConnection)
{
    OsSetField(m_device.folder, "tav_orlenet");
    m_web->Answer("GET /api/config/settings", 200, R"({"SystemStatus": {"Vid": "1209"}})");
    m_web->Answer("GET /api/scanner/status", 200,
                  R"({"Status": {"Vid": "1", "Pid": "a1", "SerialNum": "42"}})");
    Start();
    ASSERT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 "; }));
    OsUsbFind cable = {};
    cable.eosusbwire = OS_USBWIRE_USB;
    OsSetField(cable.folder, "tav_orlenet");
    OsUsbFind other = cable;
    OsSetField(other.folder, "tav900");
    m_connected.LinkCreate(&other);
    m_connected.LinkCreate(&cable);
    ASSERT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 - "; }));
    const size_t requests = m_web->Heard().size();
    ASSERT_TRUE(HaveOthersLooked());
    EXPECT_EQ(requests, m_web->Heard().size()) << "it comes back only when the cable has gone";
    m_connected.LinkRemoveAll();
    EXPECT_TRUE(WaitUntil([&] { return Told() == "+127.0.0.1 - +127.0.0.1 "; }));
}

TEST_F(StaticipTest, CountsAsThereWhenNobodyLooks)
{
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_NET_STATICIP_PROBE, "0");
    Start();
    EXPECT_TRUE(WaitUntil([&] { return (*m_filter.Walk().begin()).online; }));
}

} // namespace
