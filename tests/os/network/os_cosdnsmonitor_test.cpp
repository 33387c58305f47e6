// Tests of COsDnsMonitor, which finds scanners that announce themselves in the network. The monitor
// runs a program that receives the announcements (the browser). In these tests, a script replaces
// the browser.

#include <gtest/gtest.h>

#include <fstream>
#include <mutex>
#include <sys/stat.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_cosdnsmonitor.h"
#include "os/network/os_cosdnsnics.h"
#include "tests/support/emulator.h"
#include "tests/support/own_network.h"
#include "tests/support/running_services.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace {

// Renames the only interface of this network namespace, and enables it.
void NameAndEnableInterface(const char* a_name)
{
    const OsFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ifreq interface = {};
    std::strcpy(interface.ifr_name, "lo");
    ASSERT_EQ(0, ioctl(socket.Get(), SIOCSIFFLAGS, &interface)) << std::strerror(errno);
    std::strcpy(interface.ifr_newname, a_name);
    ASSERT_EQ(0, ioctl(socket.Get(), SIOCSIFNAME, &interface)) << std::strerror(errno);
    std::strcpy(interface.ifr_name, a_name);
    interface.ifr_flags = IFF_UP;
    ASSERT_EQ(0, ioctl(socket.Get(), SIOCSIFFLAGS, &interface)) << std::strerror(errno);
}

void CreateNetworkWithInterface(const char* a_name)
{
    UseSeparateNetwork();
    NameAndEnableInterface(a_name);
}

class DnsMonitorTest : public testing::Test, public RunningServices {
protected:
    DnsMonitorTest()
        : m_lines(Tree().Path("lines")),
          m_monitor(&m_known, Tree().Path("browser"), Tree().Path("resolver"), 50)
    {
        COsDeviceList::ms_isUpdateFileArmed = true;
        TemporaryRoot::Write(m_lines, "");
        // This file contains what the browser prints if it only lists the current scanners.
        const std::string now = Tree().Path("now");
        TemporaryRoot::Write(now, "");
        TemporaryRoot::Write(Tree().Path("browser"),
                             "#!/bin/sh\n[ $1 = -tpr ] && exec cat " + now + "\necho \"$*\" >> " +
                                 Tree().Path("starts") + "\nexec tail -n +1 -f " + m_lines + "\n");
        TemporaryRoot::Write(Tree().Path("resolver"),
                             "#!/bin/sh\n[ \"$*\" = '-4 -- scanner1.local' ] && "
                             "printf 'scanner1.local\\t10.0.0.7\\n'\n");
        for (const char* const program : {"browser", "resolver"}) {
            chmod(Tree().Path(program).c_str(), 0755);
        }
        OsUsbFind model = {};
        model.eosusbwire = OS_USBWIRE_ETHER;
        model.vid = 0x1209;
        model.pid = 0xA1;
        OsStrCopyToField(model.group, "models");
        OsStrCopyToField(model.devicefriendlyname, "Any TAV 100");
        OsStrCopyToField(model.folder, "tav100");
        EXPECT_TRUE(m_known.LinkCreate(&model));
    }
    ~DnsMonitorTest() override { m_monitor.MonitorStop(); }

    void SetUp() override
    {
        if (IsEmulated()) {
            GTEST_SKIP() << "the emulator can't give an interface its name";
        }
    }

    void Start()
    {
        ASSERT_TRUE(m_monitor.MonitorStart(
            "_scanner._tcp.local", [this](const OsUsbFind& a_device) { RecordChange(a_device); }));
    }

    // Adds lines to the output of the browser. Returns the changes that the monitor reports, such
    // as "+42@10.0.0.2 ". To detect that all lines were processed, an additional scanner is
    // announced after them.
    std::string AddLinesAndGetChanges(const std::string& a_lines)
    {
        const std::string end = "end" + std::to_string(++m_endMarkers);
        std::ofstream(m_lines, std::ios::app)
            << a_lines << "\n=;eth0;IPv4;" << end
            << ";_scanner._tcp;local;h;10.0.0.1;1;\"sn=" << end << "\"\n";
        std::string told;
        EXPECT_TRUE(WaitUntil([&] {
            const std::lock_guard guard(m_lock);
            const size_t at = m_recordedChanges.find("+" + end);
            if (at != m_recordedChanges.npos) {
                told = m_recordedChanges.substr(0, at);
                m_recordedChanges.clear();
            }
            return at != m_recordedChanges.npos;
        }));
        return told;
    }

    void RecordChange(const OsUsbFind& a_device)
    {
        // The monitor must not hold its lock during this callback. Otherwise, CacheGetSnapshot
        // would wait forever.
        EXPECT_TRUE(m_monitor.CacheGetSnapshot() != nullptr ||
                    a_device.pnp == OS_USBMONITORACTION_REMOVED);
        const std::lock_guard guard(m_lock);
        m_recordedChanges += (a_device.pnp == OS_USBMONITORACTION_ADDED ? "+" : "-") +
                             std::string(a_device.serialnumber) + "@" + a_device.address + " ";
        m_last = a_device;
    }

    const std::string m_lines;
    COsDeviceList m_known;
    COsDnsMonitor m_monitor;
    int m_endMarkers = 0;
    std::mutex m_lock;
    std::string m_recordedChanges;
    OsUsbFind m_last = {};
};

std::string CreateBrowserLine(const std::string& a_protocol, const std::string& a_address,
                              const std::string& a_nic = "eth0")
{
    return "=;" + a_nic + ";" + a_protocol + ";Scanner1;_scanner._tcp;local;scanner1.local;" +
           a_address +
           ";5000;\"vid=1209\" \"pid=A1\" \"sn=42\" \"mdl=TAV;100\" \"displayname=<B\\195\\188ro "
           "\\\"A\\\"]]>\" "
           "\"lockportin=5001\"";
}

TEST_F(DnsMonitorTest, ReportsScannersThatTheBrowserHasFound)
{
    CreateNetworkWithInterface("eth0");
    Start();
    EXPECT_EQ(nullptr, m_monitor.CacheGetSnapshot());
    const struct {
        std::string lines;
        const char* told;
    } steps[] = {
        {"+;eth0;IPv4;Scanner1;_scanner._tcp;local", ""},
        {CreateBrowserLine("IPv4", "10.0.0.2", "docker0"), ""},
        {CreateBrowserLine("IPv4", "10.0.0.2", "eth9"), ""}, // no such interface
        {CreateBrowserLine("IPv5", "10.0.0.2"), ""},
        {CreateBrowserLine("IPv6", "fe80::1") + "\n" + CreateBrowserLine("IPv4", "10.0.0.2"),
         "+42@10.0.0.2 "},
        {CreateBrowserLine("IPv4", "10.0.0.2") + "\n" + CreateBrowserLine("IPv6", "fe80::1"), ""},
        {CreateBrowserLine("IPv4", "10.0.0.3"), "-42@10.0.0.2 +42@10.0.0.3 "},
        {"-;eth0;IPv6;Scanner1;_scanner._tcp;local", ""},
        {"-;eth1;IPv4;Scanner1;_scanner._tcp;local", ""},
        {"-;eth0;IPv4;Scanner1;_scanner._tcp;local\r", "-42@10.0.0.3 "},
        {"-;eth0;IPv4;Scanner1;_scanner._tcp;local", ""},
        {"=;eth0;;;;;;;;\n;;;;;;;;;;;;;;\n=\n" + std::string(100'000, 'x'), ""},
        // Connections need IPv4, so the host name is resolved.
        {CreateBrowserLine("IPv4", "fe80::1"), "+42@10.0.0.7 "},
        {CreateBrowserLine("IPv4", "10.0.0.7"), ""},
        {"=;eth0;IPv4;s;_scanner._tcp;local;unknown.local;fe80::2;1;\"sn=3\"", ""},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(step.told, AddLinesAndGetChanges(step.lines)) << step.lines;
    }
    EXPECT_EQ("-vpr _scanner._tcp\n", TemporaryRoot::Read(Tree().Path("starts")));
}

// After a power failure, the browser may not report that a scanner has another address now. The
// monitor therefore also lists the scanners regularly.
TEST_F(DnsMonitorTest, FindsScannersWithANewAddress)
{
    CreateNetworkWithInterface("eth0");
    Start();
    EXPECT_EQ("+42@10.0.0.2 ", AddLinesAndGetChanges(CreateBrowserLine("IPv4", "10.0.0.2")));
    const auto look = [&](const std::string& a_line, const char* a_told) {
        TemporaryRoot::Write(Tree().Path("now"), a_line + "\n");
        EXPECT_TRUE(WaitUntil([&] {
            const std::lock_guard guard(m_lock);
            const bool isTold = m_recordedChanges == a_told;
            m_recordedChanges = isTold ? "" : m_recordedChanges;
            return isTold;
        })) << a_told;
    };
    look(CreateBrowserLine("IPv4", "10.0.0.3"), "-42@10.0.0.2 +42@10.0.0.3 ");
    std::string other = CreateBrowserLine("IPv4", "10.0.0.3"); // another scanner with the same name
    other.replace(other.find("sn=42"), 5, "sn=43");
    look(other, "-42@10.0.0.3 +43@10.0.0.3 ");
}

// When a computer starts, the scanner service may be running before the network is available.
TEST_F(DnsMonitorTest, FindsScannersOnANewInterface)
{
    ASSERT_EQ(0, unshare(CLONE_NEWNET)); // all interfaces are disabled here
    Start();
    NameAndEnableInterface("eth0");
    EXPECT_EQ("+42@10.0.0.2 ", AddLinesAndGetChanges(CreateBrowserLine("IPv4", "10.0.0.2")));
}

// The browser ends, for example, when the system's avahi-daemon is updated. A scanner must remain
// connected then, because it may be scanning.
TEST_F(DnsMonitorTest, KeepsScannersWhileTheBrowserIsRestarted)
{
    CreateNetworkWithInterface("eth0");
    TemporaryRoot::Write(m_lines, CreateBrowserLine("IPv4", "10.0.0.2") + "\n");
    TemporaryRoot::Write(Tree().Path("browser"),
                         "#!/bin/sh\ncat " + m_lines + "\necho >> " + Tree().Path("starts") + "\n");
    COsDnsMonitor monitor(&m_known, Tree().Path("browser"));
    std::string changes;
    ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", [&](const OsUsbFind& a_device) {
        changes += a_device.pnp == OS_USBMONITORACTION_ADDED ? "+" : "-";
    }));
    EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(Tree().Path("starts")).size() > 2; }));
    EXPECT_NE(nullptr, monitor.CacheGetSnapshot());
    monitor.MonitorStop();
    EXPECT_EQ("+", changes);
}

// If the browser doesn't report a scanner again after it was restarted, the scanner is reported as
// disconnected.
TEST_F(DnsMonitorTest, RemovesScannersThatTheRestartedBrowserDoesNotReport)
{
    CreateNetworkWithInterface("eth0");
    TemporaryRoot::Write(m_lines, CreateBrowserLine("IPv4", "10.0.0.2") + "\n");
    TemporaryRoot::Write(Tree().Path("browser"),
                         "#!/bin/sh\ncat " + m_lines + "\n: > " + m_lines + "\n");
    Start();
    EXPECT_TRUE(WaitUntil([&] {
        const std::lock_guard guard(m_lock);
        return m_recordedChanges == "+42@10.0.0.2 -42@10.0.0.2 ";
    }));
}

TEST_F(DnsMonitorTest, CombinesDataOfTheScannerAndItsModel)
{
    CreateNetworkWithInterface("eth0");
    Start();
    std::string line = CreateBrowserLine("IPv4", "10.0.0.2");
    line.replace(line.find("Scanner1"), 8, "B\\195\\188ro\\0322\\.");
    std::ofstream(m_lines, std::ios::app) << line << "\n";
    ASSERT_TRUE(WaitUntil([&] {
        return TemporaryRoot::Read(OsScannerServiceFilePath("lists", "net.list"))
                   .find("10.0.0.2") != std::string::npos;
    }));
    const std::lock_guard guard(m_lock);
    EXPECT_EQ(OS_USBWIRE_ETHER, m_last.eosusbwire);
    EXPECT_EQ(100u, m_last.adapterindex);
    EXPECT_STREQ("tav100", m_last.folder);
    EXPECT_STREQ("<Büro \"A\"]]>", m_last.devicefriendlyname);
    EXPECT_STREQ("TAV;100", m_last.mdl);
    EXPECT_STREQ("5000", m_last.lockportout);
    EXPECT_STREQ("5001", m_last.lockportin);
    EXPECT_STREQ("Büro 2.._scanner._tcp.local", m_last.mdnsname);
    EXPECT_EQ(2, m_last.ipv4raw[3]);
    EXPECT_EQ(120'000u, m_last.ttl);
    COsDeviceList read;
    const std::string list = TemporaryRoot::Read(OsScannerServiceFilePath("lists", "net.list"));
    EXPECT_EQ(OS_STS_SUCCESS, read.Load(false, list.c_str()));
    EXPECT_EQ("10.0.0.2", OsXmlReadElement(list, "ipv4")) << list;
}

TEST_F(DnsMonitorTest, RestartsTheBrowser)
{
    CreateNetworkWithInterface("eth0");
    TemporaryRoot::Write(Tree().Path("browser"), "#!/bin/sh\necho >> " + Tree().Path("starts"));
    const int threads = CountThreads();
    Start();
    EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(Tree().Path("starts")).size() > 1; }));
    m_monitor.MonitorStop();
    EXPECT_EQ(nullptr, m_monitor.CacheGetSnapshot());
    EXPECT_TRUE(WaitForThreadCount(threads)) << "nobody is left who could start it";
    EXPECT_FALSE(m_monitor.MonitorStart(",", nullptr));
    EXPECT_FALSE(m_monitor.MonitorStart(nullptr, nullptr));
}

} // namespace
