// Tests of OsResolveHost, which returns the address of a scanner for its host name.

#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_hostname.h"
#include "os/device/os_monitormask.h"
#include "tests/support/running_services.h"

namespace {

TEST(HostName, IsResolvedForAnnouncedScanners)
{
    RunningServices services;
    TemporaryRoot::Write(OsScannerServiceFilePath("lists", "net.list"), R"(<devicelist>
<device><usb><mdnsname>usb._scanner._tcp.local</mdnsname><ipv4>10.0.0.1</ipv4></usb></device>
<device><ether><mdnsname><![CDATA[Scanner1._scanner._tcp.local]]></mdnsname>
    <ipv4><![CDATA[10.0.0.2]]></ipv4></ether></device>
<device><wifi><mdnsname>odd._scanner._tcp.local</mdnsname><ipv4>10.0.0.2; reboot</ipv4></wifi>
</device>
<device><wifi><mdnsname>empty._scanner._tcp.local</mdnsname></wifi></device>
</devicelist>)");
    // The search for announced scanners isn't turned on yet.
    EXPECT_EQ("", OsResolveHost("scanner1.local"));
    g_osScannerSearches = OS_MONITORMASK_DNS;
    const struct {
        const char* host;
        const char* address;
    } cases[] = {
        {"192.168.1.20", "192.168.1.20"},
        {"scanner1", "10.0.0.2"},
        {"SCANNER1.local", "10.0.0.2"},
        {"usb.local", ""},
        {"odd.local", ""},
        {"empty.local", ""},
        {"localhost", "127.0.0.1"},
        {"", ""},
    };
    for (const auto& a_case : cases) {
        EXPECT_EQ(a_case.address, OsResolveHost(a_case.host)) << a_case.host;
    }
}

} // namespace
