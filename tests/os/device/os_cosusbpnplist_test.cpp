// Tests of the file pnp.list. Each process that uses a scanner has an entry there as long as it
// runs.

#include <gtest/gtest.h>

#include <filesystem>
#include <sys/wait.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosusbpnplist.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_pnpchange.h"
#include "os/document/os_xmlelement.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"
#include "tests/support/scanner_record.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace {

OsUsbFind CreateDevice(const std::string& a_name, EOSUSBWIRE a_wire = OS_USBWIRE_USB)
{
    OsUsbFind device = CreateScannerRecord(a_wire, a_name);
    OsStrCopyToField(device.devicefilename, a_name);
    OsStrCopyToField(device.mdnsname, a_name);
    return device;
}

std::string CreateEntry(const std::string& a_name)
{
    return COsDeviceList::CreateDeviceList(CreateDevice(a_name), {.isPnpList = true});
}

// Returns the changes in a list from Poll, such as "added 1, removed 2".
std::string DescribeChanges(const std::string& a_text)
{
    std::string changes;
    for (OsXmlElementIterator devices(a_text, "device"); devices.Next();) {
        const std::string device(devices.Content());
        changes += changes.empty() ? "" : ", ";
        changes +=
            OsXmlReadElement(device, "pnp") + " " + OsXmlReadElement(device, "devicefilename");
    }
    return changes;
}

std::string Poll(COsUsbPnpList& a_list)
{
    std::string text;
    EXPECT_EQ(OS_STS_SUCCESS, a_list.Poll(&text));
    return DescribeChanges(text);
}

// Adds an entry to the list and prints "there". Keeps the entry until a line of input arrives.
SECOND_PROCESS(PnpClient)
{
    OsServicesStart(nullptr);
    {
        COsUsbPnpList list;
        std::puts(list.Open(CreateEntry(a_args[0]).c_str()) == OS_STS_SUCCESS ? "there" : "failed");
        std::fflush(stdout);
        if (a_args.size() > 1 && fork() == 0) {
            std::puts(std::to_string(getpid()).c_str());
            std::fflush(stdout);
            pause();
        }
        std::getchar();
    }
    OsServicesStop();
    return 0;
}

void KillAndWait(SecondProcess& a_process)
{
    a_process.Kill();
    a_process.WaitForExit(); // wait until its locks are released
}

class PnpList : public testing::Test {
protected:
    std::string GetListPath() const
    {
        return COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED) + std::string("/pnp.list");
    }
    std::string ReadListFile() const { return TemporaryRoot::Read(GetListPath()); }

    RunningServices m_services;
};

// The layout of the file must not change, because other versions of the library read it, too.
TEST_F(PnpList, KeepsItsFileLayout)
{
    COsUsbPnpList reader;
    ASSERT_EQ(OS_STS_SUCCESS, reader.Open());
    EXPECT_EQ(4097u, ReadListFile().size());
    EXPECT_STREQ(
        "<header><version>1</version><slotsize>4096</slotsize><locksize>8</locksize></header>",
        ReadListFile().c_str() + 8);

    COsUsbPnpList first;
    ASSERT_EQ(OS_STS_SUCCESS, first.Open("<device>1</device>"));
    EXPECT_EQ(8208u, ReadListFile().size());
    EXPECT_STREQ("<device>1</device>", ReadListFile().c_str() + 4112);
    // This entry fills its slot in the file completely, so the slot has no space for a NUL.
    const std::string full = "<device>" + std::string(4096 - 17, 'x') + "</device>";
    COsUsbPnpList second;
    ASSERT_EQ(OS_STS_SUCCESS, second.Open(full.c_str()));
    EXPECT_EQ(4 * 4104u, ReadListFile().size());
    EXPECT_EQ(full + std::string(8, '\0') + '\0', ReadListFile().substr(8216, 4096 + 8 + 1));

    first.Remove();
    EXPECT_EQ('\0', ReadListFile()[4112]);
    ASSERT_EQ(OS_STS_SUCCESS, first.Add("<device>3</device>"));
    EXPECT_STREQ("<device>3</device>", ReadListFile().c_str() + 4112) << "the free slot";
    ASSERT_EQ(OS_STS_SUCCESS, first.Add("<device>4</device>"));
    EXPECT_EQ('\0', ReadListFile()[4112]) << "an object has one entry";

    const auto before = std::filesystem::last_write_time(GetListPath());
    std::string change;
    ASSERT_EQ(OS_STS_SUCCESS, reader.Poll(&change));
    EXPECT_EQ(before, std::filesystem::last_write_time(GetListPath())) << "watchers would wake up";
}

TEST_F(PnpList, RefusesIncompatibleFiles)
{
    const auto open = [this](const std::string& a_header) {
        TemporaryRoot::Write(GetListPath(), std::string(8, '\0') + a_header);
        COsUsbPnpList list;
        const bool isOpen = list.Open() == OS_STS_SUCCESS;
        EXPECT_TRUE(isOpen || ReadListFile().substr(8) == a_header);
        return isOpen;
    };
    const auto header = [](const char* a_version, const char* a_slot, const char* a_lock) {
        return std::string("<header><version>") + a_version + "</version><slotsize>" + a_slot +
               "</slotsize><locksize>" + a_lock + "</locksize></header>";
    };
    EXPECT_TRUE(open(header("1", "4096", "8")));
    EXPECT_FALSE(open(header("0", "4096", "8")));
    EXPECT_FALSE(open(header("1", "511", "8")));
    EXPECT_FALSE(open(header("1", "4294967295", "8")));
    EXPECT_FALSE(open(header("1", "4096", "7")));
    EXPECT_FALSE(open("something else"));
    EXPECT_TRUE(open("")) << "its maker was killed before he wrote the header";

    std::minstd_rand random(1);
    for (int i = 0; i < 100; ++i) {
        open(DamageText(header("1", "4096", "8") + std::string(9000, '\0') + CreateEntry("1"),
                        random));
    }
}

TEST_F(PnpList, ReportsStartedAndEndedProcesses)
{
    COsUsbPnpList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Open());
    EXPECT_EQ("", Poll(list));
    {
        SecondProcess first("PnpClient", {"1"});
        SecondProcess second("PnpClient", {"2"});
        ASSERT_EQ("there", first.ReadLine());
        ASSERT_EQ("there", second.ReadLine());
        const std::string both = Poll(list);
        EXPECT_TRUE(both == "added 1, added 2" || both == "added 2, added 1") << both;
        EXPECT_EQ("", Poll(list));
        EXPECT_EQ(OS_STS_SUCCESS, list.Find(CreateDevice("1")));
        EXPECT_EQ(OS_STS_FILENOTFOUND, list.Find(CreateDevice("3")));
        EXPECT_EQ(OS_STS_FILENOTFOUND, list.Find(CreateDevice("1", OS_USBWIRE_ETHER)));

        first.WriteLine("");
        ASSERT_EQ(0, first.WaitForExit());
        EXPECT_EQ("removed 1", Poll(list));
        KillAndWait(second);
        EXPECT_EQ("removed 2", Poll(list));
    }
    // If a process ends, its entry is removed, even if a child process that it has forked is still
    // running.
    SecondProcess parent("PnpClient", {"3", "forks"});
    ASSERT_EQ("there", parent.ReadLine());
    const int child = std::stoi(parent.ReadLine());
    EXPECT_EQ("added 3", Poll(list));
    KillAndWait(parent);
    EXPECT_EQ("removed 3", Poll(list));
    kill(child, SIGKILL);
}

// A process may be killed at any moment. Its entry is then removed, and other processes can still
// use the list.
TEST_F(PnpList, RemovesTheEntriesOfKilledProcesses)
{
    COsUsbPnpList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Open(CreateEntry("own").c_str()));
    EXPECT_EQ("added own", Poll(list));
    for (int round = 0; round < 30; ++round) {
        SecondProcess client("PnpClient", {"1"});
        std::this_thread::sleep_for(std::chrono::milliseconds(2 * round));
        KillAndWait(client);
        EXPECT_EQ("", Poll(list));
    }
    EXPECT_EQ(std::vector<std::string>{"own"}, list.PnpGetSerialNumbers());
}

TEST_F(PnpList, ReportsAccessoriesAndButtonEvents)
{
    COsUsbPnpList flatbed;
    COsUsbPnpList scanner;
    ASSERT_EQ(OS_STS_SUCCESS, flatbed.Open(CreateEntry("flatbed").c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, flatbed.IsResourceAvailable("flatbed"));
    EXPECT_EQ(OS_STS_FILENOTFOUND, flatbed.IsResourceAvailable("flat"));
    OsUsbFind device = CreateDevice("scanner");
    OsStrCopyToField(device.resourcemodelname, "tav900flatbed");
    OsStrCopyToField(device.resourcedevicetype, "flatbedaccessory");
    OsStrCopyToField(device.resourcedevicefilename, "flatbed");
    const std::string entry = COsDeviceList::CreateDeviceList(device, {.isPnpList = true});
    ASSERT_EQ(OS_STS_SUCCESS, scanner.Open(entry.c_str()));
    EXPECT_EQ(OS_STS_BUSY, flatbed.IsResourceAvailable("flatbed"));

    EXPECT_EQ(1u, scanner.GetSlot("<device><serialnumber>flatbed</serialnumber></device>"));
    EXPECT_EQ(0u, scanner.GetSlot("<device><serialnumber>other</serialnumber></device>"));
    EXPECT_EQ(OS_STS_FAILED, scanner.UpdateEvents(0, ""));
    EXPECT_EQ("added flatbed, added scanner", Poll(scanner));
    ASSERT_EQ(OS_STS_SUCCESS, scanner.UpdateEvents(2, "<events>1</events>"));
    EXPECT_EQ("events scanner", Poll(scanner));
    ASSERT_EQ(OS_STS_SUCCESS, scanner.UpdateEvents(2, "<events>2</events>"));
    EXPECT_EQ("events scanner", Poll(scanner));
    ASSERT_EQ(OS_STS_SUCCESS, scanner.UpdateEvents(2, ""));
    EXPECT_EQ("", Poll(scanner));
    EXPECT_EQ(OS_STS_NOROOM, scanner.UpdateEvents(2, std::string(4096, 'x').c_str()));
    EXPECT_EQ("", Poll(scanner));
}

// Other programs create their entries with BuildPnpListEntry, with or without a device record.
TEST_F(PnpList, AcceptsTheEntriesOfOtherPrograms)
{
    char entry[2048];
    const auto build = [&](const OsUsbFind* a_device, unsigned a_size, const char* a_resource) {
        return BuildPnpListEntry(entry, a_size, a_device, "a <model>", nullptr, "adf", "file", "7",
                                 a_resource, "flatbedaccessory", "flatbed");
    };
    const OsUsbFind device = CreateDevice("1");
    ASSERT_TRUE(build(&device, sizeof entry, nullptr));
    EXPECT_EQ(CreateEntry("1"), entry);
    EXPECT_FALSE(build(&device, 100, nullptr));
    EXPECT_STREQ("", entry);

    ASSERT_TRUE(build(nullptr, sizeof entry, nullptr));
    EXPECT_EQ(std::string::npos, std::string(entry).find("resource"));
    ASSERT_TRUE(build(nullptr, sizeof entry, "tav900flatbed"));
    COsUsbPnpList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Open(entry));
    EXPECT_EQ("added file", Poll(list));
    EXPECT_EQ(OS_STS_BUSY, list.IsResourceAvailable("flatbed"));
    std::vector<OsUsbFind> devices;
    ASSERT_EQ(OS_STS_SUCCESS, list.GetDevices(&devices, false));
    ASSERT_EQ(1u, devices.size());
    EXPECT_STREQ("a <model>", devices[0].model);
    EXPECT_EQ(OS_USBWIRE_USB, devices[0].eosusbwire);
}

// The entry of this scanner contains <ssidadhoc>false</ssidadhoc>, because the network isn't
// created by the scanner itself. The search must still find the entry.
TEST_F(PnpList, FindsAScannerInAWirelessNetwork)
{
    const OsUsbFind device = CreateDevice("1", OS_USBWIRE_WIFI);
    const std::string entry = COsDeviceList::CreateDeviceList(device, {.isPnpList = true});
    EXPECT_NE(entry.npos, entry.find("<ssidadhoc>false</ssidadhoc>"));
    COsUsbPnpList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Open(entry.c_str()));
    EXPECT_EQ(OS_STS_SUCCESS, list.Find(device));
    EXPECT_EQ(OS_STS_FILENOTFOUND, list.Find(CreateDevice("2", OS_USBWIRE_WIFI)));
}

TEST_F(PnpList, NotifiesItsListenerOfChanges)
{
    std::atomic<int> calls = 0;
    COsUsbPnpList list;
    ASSERT_EQ(OS_STS_SUCCESS, list.Open());
    const auto listener = [&calls] { ++calls; };
    ASSERT_EQ(OS_STS_SUCCESS, list.MonitorStart(listener));
    EXPECT_EQ(1, calls) << "for what is there already";
    EXPECT_EQ(OS_STS_FAILED, list.MonitorStart(listener));
    COsUsbPnpList other;
    ASSERT_EQ(OS_STS_SUCCESS, other.Open(CreateEntry("1").c_str()));
    EXPECT_TRUE(WaitUntil([&calls] { return calls > 1; }));
    list.MonitorStop();
}

TEST_F(PnpList, FindsAddedAndRemovedDevices)
{
    const auto entry = [](const std::string& a_name, const std::string& a_more = "") {
        return "<device><model>m</model><devicefilename>" + a_name + "</devicefilename>" + a_more +
               "</device>";
    };
    const std::string flat = "<devicetype>flatbedaccessory</devicetype>";
    struct Case {
        const char* name;
        std::vector<std::string> before, now;
        const char *all, *flatbeds;
    };
    const Case cases[] = {
        {"nothing", {}, {"header"}, "", ""},
        {"came", {"", ""}, {"", entry("1")}, "added 1", ""},
        {"a flatbed came", {"", ""}, {"", entry("1", flat)}, "added 1", "added 1"},
        {"went", {"", entry("1")}, {"", ""}, "removed 1", ""},
        {"changed", {"", entry("1", "a")}, {"", entry("1", "b")}, "removed 1, added 1", ""},
        {"two processes have it", {"", "", ""}, {"", entry("1"), entry("1", "a")}, "added 1", ""},
        {"one of two went", {"", entry("1"), entry("1")}, {"", entry("1"), ""}, "", ""},
        {"without a name", {"", ""}, {"", "<device><model>m</model></device>"}, "", ""},
        {"half written", {"", ""}, {"", "<device><model>m</model>"}, "", ""},
    };
    for (const Case& c : cases) {
        for (const bool isAll : {true, false}) {
            std::vector<bool> reported;
            OsCreatePnpChangeXml({}, c.before, &reported, true);
            EXPECT_EQ(isAll ? c.all : c.flatbeds,
                      DescribeChanges(OsCreatePnpChangeXml(c.before, c.now, &reported, isAll)))
                << c.name << isAll;
            EXPECT_EQ("", OsCreatePnpChangeXml(c.now, c.now, &reported, isAll)) << c.name << isAll;
        }
    }
}

} // namespace
