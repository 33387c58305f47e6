// Tests of device lists as XML texts, and as files that several processes use.

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_ssidname.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"
#include "tests/support/scanner_record.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace {

using Form = OsDeviceListForm;

OsUsbFind CreateDevice(EOSUSBWIRE a_wire, const char* a_serialNumber = "00001324")
{
    return CreateScannerRecord(a_wire, a_serialNumber, 0xFFFE);
}

std::vector<OsUsbFind> CopyRecords(COsDeviceList& a_list)
{
    std::vector<OsUsbFind> records;
    for (const OsUsbFind& device : a_list.Walk()) {
        records.push_back(device);
    }
    return records;
}

class DeviceLists : public testing::Test {
protected:
    std::string ReadListFile(const std::string& a_name)
    {
        return TemporaryRoot::Read(OsScannerServiceFilePath("lists", a_name));
    }

    RunningServices m_services;
    COsDeviceList m_list;
};

TEST_F(DeviceLists, ReadWhatTheyWrote)
{
    OsUsbFind usb = CreateDevice(OS_USBWIRE_USB);
    usb.speed = OS_USBVERSION_30;
    OsStrCopyToField(usb.devicefriendlyname, "A <b>scanner</b> & \xC3\xBC");
    OsStrCopyToField(usb.devicefilename, "tav100");
    OsStrCopyToField(usb.mfg, std::string(255, 'm'));
    OsStrCopyToField(usb.minimumserialnumber, "100");

    OsUsbFind wifi = CreateDevice(OS_USBWIRE_WIFI, "a]] >b");
    wifi.adapterindex = 4'000'000'000;
    wifi.tls = OS_SOCKETTLS_TRY;
    wifi.mdnsneeded = OS_MDNSNEEDED_FALSE;
    OsStrCopyToField(wifi.nicguid, "<enx001122334455>");
    OsStrCopyToField(wifi.ipv4, "192.0.2.7");
    OsStrCopyToField(wifi.address, "192.0.2.7");
    OsStrCopyToField(wifi.mdnsname, "scanner._scanner._tcp.local");
    OsStrCopyToField(wifi.lockportin, "</wifi>");
    ASSERT_TRUE(OsSetSsidFromBytes(&wifi.ssid, "caf\xE9 </ssidname>"));

    OsUsbFind fixed = CreateDevice(OS_USBWIRE_STATICIP);
    fixed.tls = OS_SOCKETTLS_OFF;
    OsStrCopyToField(fixed.hostname, "host");
    OsStrCopyToField(fixed.ipdns, "192.0.2.9");
    OsStrCopyToField(fixed.ipv4, "192.0.2.9");
    OsStrCopyToField(fixed.address, "192.0.2.9");

    const std::vector<OsUsbFind> written = {usb, wifi, fixed};
    for (const OsUsbFind& device : written) {
        ASSERT_TRUE(m_list.LinkCreate(&device));
    }
    COsDeviceList loaded;
    ASSERT_EQ(OS_STS_SUCCESS, loaded.Load(false, COsDeviceList::CreateDeviceList(m_list).c_str()));
    const std::vector<OsUsbFind> read = CopyRecords(loaded);
    ASSERT_EQ(written.size(), read.size());
    for (size_t i = 0; i < read.size(); ++i) {
        EXPECT_EQ(0, std::memcmp(&written[i], &read[i], sizeof read[i]))
            << COsDeviceList::CreateDeviceList(written[i])
            << COsDeviceList::CreateDeviceList(read[i]);
    }
}

// Scanners and networks may have any names. These names must not change the structure of the XML
// text.
TEST_F(DeviceLists, EscapeNamesInXml)
{
    OsUsbFind device = CreateDevice(OS_USBWIRE_USB, "1]]></serialnumber></usb></device>");
    ASSERT_TRUE(m_list.LinkCreate(&device));
    device = CreateDevice(OS_USBWIRE_USB, "2");
    ASSERT_TRUE(m_list.LinkCreate(&device));
    COsDeviceList loaded;
    ASSERT_EQ(OS_STS_SUCCESS, loaded.Load(false, COsDeviceList::CreateDeviceList(m_list).c_str()));
    const std::vector<OsUsbFind> read = CopyRecords(loaded);
    ASSERT_EQ(2u, read.size());
    EXPECT_STREQ("1]] ></serialnumber></usb></device>", read[0].serialnumber);
}

TEST_F(DeviceLists, LeaveOutUnwantedDevices)
{
    const auto count = [](const OsUsbFind& a_device, const Form& a_form) {
        COsDeviceList list;
        const OsUsbFind found = CreateDevice(OS_USBWIRE_ETHER);
        EXPECT_TRUE(list.LinkCreate(&found) && list.LinkCreate(&a_device));
        const std::string text = COsDeviceList::CreateDeviceList(list, a_form);
        int devices = -1;
        for (OsXmlElementIterator elements(text, "device"); elements.Next();) {
            devices++;
        }
        return devices;
    };
    OsUsbFind fixed = CreateDevice(OS_USBWIRE_STATICIP);
    OsStrCopyToField(fixed.ipdns, "192.0.2.9");
    EXPECT_EQ(1, count(fixed, {}));
    EXPECT_EQ(0, count(fixed, {.omitsStaticAddressesOfFoundModel = true})) << "the model was found";
    EXPECT_EQ(0, count(fixed, {.refreshesStaticIp = true})) << "no host name";
    OsStrCopyToField(fixed.ipdns, "");
    EXPECT_EQ(0, count(fixed, {})) << "no address";

    OsUsbFind device = CreateDevice(OS_USBWIRE_USB);
    device.complete = false;
    EXPECT_EQ(0, count(device, {}));
    device = CreateDevice(OS_USBWIRE_USB);
    OsStrCopyToField(device.group, "");
    EXPECT_EQ(0, count(device, {}));
    device = CreateDevice(OS_USBWIRE_USB);
    OsStrCopyToField(device.folder, "tav900");
    EXPECT_EQ(0, count(device, {.folder = "tav100"}));
}

TEST_F(DeviceLists, ChooseTheAddressOfAConfiguredScanner)
{
    struct Case {
        const char *hostname, *ipdns, *ipv4;
        Form form;
        const char *writtenDns, *writtenIpv4, *comment;
    };
    const Form refresh = {.refreshesStaticIp = true};
    const Case cases[] = {
        {"", "192.0.2.9", "192.0.2.1", {}, "192.0.2.9", "192.0.2.9", "refreshed the ip"},
        {"", "localhost", "192.0.2.1", {}, "localhost", "127.0.0.1", "refreshed the ip"},
        {"", "no.invalid", "192.0.2.1", {}, "no.invalid", "192.0.2.1", "refreshed the ip"},
        {"", "no.invalid", "192.0.2.1", {.isRawIpv4 = true}, "", "192.0.2.1", "refreshed the ip"},
        {"host", "scanner.example", "192.0.2.1", refresh, "scanner.example", "192.0.2.1",
         "use hostname"},
        {"host", "192.0.2.9", "192.0.2.1", refresh, "192.0.2.1", "192.0.2.1", "use raw ip"},
        {"host", "192.0.2.9", "", refresh, "192.0.2.9", "192.0.2.9", "use raw ip"},
    };
    for (const Case& c : cases) {
        OsUsbFind device = CreateDevice(OS_USBWIRE_STATICIP);
        OsStrCopyToField(device.hostname, c.hostname);
        OsStrCopyToField(device.ipdns, c.ipdns);
        OsStrCopyToField(device.ipv4, c.ipv4);
        const std::string text = COsDeviceList::CreateDeviceList(device, c.form);
        EXPECT_EQ(c.writtenDns, OsXmlReadElement(text, "ipdns")) << c.ipdns;
        EXPECT_EQ(c.writtenIpv4, OsXmlReadElement(text, "ipv4")) << c.ipdns;
        EXPECT_EQ(c.comment, OsXmlReadElement(text, "comment")) << c.ipdns;
    }
}

TEST_F(DeviceLists, FilesAreWrittenOnlyAfterChanges)
{
    const OsUsbFind device = CreateDevice(OS_USBWIRE_USB);
    ASSERT_TRUE(m_list.LinkCreate(&device));
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("usb.list", &m_list));
    EXPECT_EQ("", ReadListFile("usb.list")) << "only the service writes";

    COsDeviceList::ms_isUpdateFileArmed = true;
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("usb.list", &m_list));
    const std::string text = COsDeviceList::CreateDeviceList(m_list);
    EXPECT_EQ(text, ReadListFile("usb.list"));
    const std::string path = OsScannerServiceFilePath("lists", "usb.list");
    TemporaryRoot::Write(path, "ours");
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("usb.list", &m_list));
    EXPECT_EQ("ours", ReadListFile("usb.list")) << "nothing has changed";
    std::filesystem::remove(path);
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("usb.list", &m_list));
    EXPECT_EQ(text, ReadListFile("usb.list"));

    // The new list differs from the previous one only in the order of some digits. UpdateFile must
    // detect this change, too.
    m_list.LinkRemoveAll();
    const OsUsbFind other = CreateDevice(OS_USBWIRE_USB, "00002413");
    ASSERT_TRUE(m_list.LinkCreate(&other));
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("usb.list", &m_list));
    EXPECT_EQ("00002413", OsXmlReadElement(ReadListFile("usb.list"), "serialnumber"));

    EXPECT_EQ(OS_STS_BADARGUMENT, COsDeviceList::UpdateFile("../usb.list", &m_list));
}

TEST_F(DeviceLists, AreCopiedToTheDataFolderOfTheScanner)
{
    COsDeviceList::ms_isUpdateFileArmed = true;
    const std::string data =
        COsCfg::GetText(OS_CFGTAG_ROOT_PATH_LEGACY) + std::string("/tav100/data/");
    const std::string name = std::string("/") + COsCfg::GetText(OS_CFGTAG_USERNAME) + ".pnp.list";
    const OsUsbFind device = CreateDevice(OS_USBWIRE_USB, "42");
    ASSERT_TRUE(m_list.LinkCreate(&device));
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("tav100.pnp.list", &m_list));
    // UpdateFile also writes a copy of the list to the data folder of the scanner. The first <pid>
    // element in this copy contains the id of this process. The USB product id comes later.
    EXPECT_EQ(std::to_string(getpid()),
              OsXmlReadElement(TemporaryRoot::Read(data + "42" + name), "pid"));
    EXPECT_EQ("0xfffe", OsXmlReadElement(ReadListFile("tav100.pnp.list"), "pid"));

    OsUsbFind fixed = CreateDevice(OS_USBWIRE_STATICIP);
    fixed.online = true;
    COsDeviceList online;
    ASSERT_TRUE(online.LinkCreate(&fixed));
    ASSERT_EQ(OS_STS_SUCCESS, COsDeviceList::UpdateFile("*.pnp.list", nullptr, {}, &online));
    EXPECT_FALSE(CopyRecords(online)[0].online);
    EXPECT_EQ("", ReadListFile("tav100.pnp.list"));
    EXPECT_EQ("", TemporaryRoot::Read(data + "42" + name));

    // A scanner may report any text as its serial number, even a path.
    m_list.LinkRemoveAll();
    const OsUsbFind evil = CreateDevice(OS_USBWIRE_USB, "../../../evil");
    ASSERT_TRUE(m_list.LinkCreate(&evil));
    EXPECT_EQ(OS_STS_BADARGUMENT, COsDeviceList::UpdateFile("tav100.pnp.list", &m_list));
    EXPECT_NE("", ReadListFile("tav100.pnp.list"));
    EXPECT_FALSE(std::filesystem::exists(data + "../../../evil"));
}

TEST_F(DeviceLists, SurviveDamagedTexts)
{
    for (const EOSUSBWIRE wire : {OS_USBWIRE_USB, OS_USBWIRE_ETHER, OS_USBWIRE_WIFI}) {
        const OsUsbFind device = CreateDevice(wire);
        ASSERT_TRUE(m_list.LinkCreate(&device));
    }
    const std::string text = COsDeviceList::CreateDeviceList(m_list);
    std::minstd_rand random(1);
    for (int i = 0; i < 200; ++i) {
        COsDeviceList list;
        const std::string damaged = DamageText(text, random);
        const bool isLoaded = list.Load(false, damaged.c_str()) == OS_STS_SUCCESS;
        EXPECT_TRUE(isLoaded || list.LinkIsEmpty()) << damaged;
    }
    EXPECT_NE(OS_STS_SUCCESS, m_list.Load(false, text.substr(0, text.size() / 2).c_str()));
}

// Writes a list with one scanner and a list with forty scanners in turn, until the process is
// killed.
SECOND_PROCESS(ListWriter)
{
    OsServicesStart(nullptr);
    COsDeviceList::ms_isUpdateFileArmed = true;
    COsDeviceList one;
    COsDeviceList many;
    for (int i = 0; i < 40; ++i) {
        const OsUsbFind device = CreateDevice(OS_USBWIRE_USB, std::to_string(i).c_str());
        many.LinkCreate(&device);
        if (i == 0) {
            one.LinkCreate(&device);
        }
    }
    for (bool isMany = false;; isMany = !isMany) {
        std::ignore = COsDeviceList::UpdateFile("usb.list", isMany ? &many : &one);
    }
}

TEST_F(DeviceLists, AreCompleteAfterTheirWriterWasKilled)
{
    for (int round = 0; round < 10; ++round) {
        SecondProcess writer("ListWriter");
        ASSERT_TRUE(WaitUntil([&] { return !ReadListFile("usb.list").empty(); }));
        size_t counts[2] = {};
        for (int i = 0; i < 200 + 37 * round; ++i) {
            if (i == 150 + 37 * round) {
                writer.Kill();
            }
            ASSERT_EQ(OS_STS_SUCCESS, m_list.Load(false, ReadListFile("usb.list").c_str()));
            const size_t count = CopyRecords(m_list).size();
            ASSERT_TRUE(count == 1 || count == 40) << count;
            counts[count == 40]++;
        }
        EXPECT_GT(counts[0] + counts[1], 0u);
    }
}

TEST_F(DeviceLists, AreReadFromDeviceLibraries)
{
    EXPECT_EQ("tav100", OsXmlReadElement(OsReadDeviceConfig(), "devicefilename"));
    EXPECT_EQ("", OsReadDeviceConfig("/bin/true"));
    const std::string library = m_services.Tree().Path("model/lib/device.so");
    EXPECT_FALSE(COsDeviceList::IsVuScannerServiceSupported(library.c_str()));

    bool isNetworkCapable = true;
    std::string text;
    EXPECT_TRUE(COsDeviceList::IsVuScannerServiceSupported(nullptr, &text, &isNetworkCapable));
    EXPECT_FALSE(isNetworkCapable);
    ASSERT_EQ(OS_STS_SUCCESS, m_list.Load(false, text.c_str()));
    EXPECT_EQ(0x1209, CopyRecords(m_list).at(0).vid);

    // The list of a model that doesn't use the scanner service is ignored.
    ASSERT_EQ(OS_STS_SUCCESS, m_list.Load(false, "<devicelist><device/></devicelist>"));
    EXPECT_TRUE(m_list.LinkIsEmpty());
}

TEST_F(DeviceLists, ForceProbeSelectsTheSearchMethod)
{
    const std::string file = m_services.Tree().Path("const.ini");
    EXPECT_EQ(3, GetForceProbe(file.c_str()));
    TemporaryRoot::Write(file, "[dsidentity]\nForceProbe=1\n");
    EXPECT_EQ(1, GetForceProbe(file.c_str()));
    EXPECT_TRUE(UseNewPnpList(nullptr));
    const char* const wanted = "<folder>tav100</folder><usenewpnplist>true</usenewpnplist>";
    EXPECT_TRUE(UseNewPnpList(wanted));
    EXPECT_FALSE(UseNewPnpList("<folder>tav100</folder>"));
    setenv("TAV_FORCEPROBE", "0", 1);
    EXPECT_EQ(0, GetForceProbe(file.c_str()));
    EXPECT_FALSE(UseNewPnpList(wanted));
}

SECOND_PROCESS(DeviceOwner)
{
    COsFile file;
    std::ignore = file.Open(a_args[0].c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                            OS_FILESHARE_READWRITE);
    std::puts(file.Lock(0, 1, 0, nullptr, false, false) == OS_STS_SUCCESS ? "locked" : "failed");
    std::fflush(stdout);
    return std::getchar();
}

TEST_F(DeviceLists, DetectScannersInUse)
{
    const std::string folder = m_services.Tree().Path("Device");
    EXPECT_EQ(-1, OsIsAnyScannerInUse(folder.c_str()));
    EXPECT_EQ(-1, OsIsAnyScannerInUse("/"));
    std::filesystem::create_directory(folder);
    EXPECT_EQ(0, OsIsAnyScannerInUse(folder.c_str()));
    SecondProcess owner("DeviceOwner", {folder + "/1209_0001.lock"});
    ASSERT_EQ("locked", owner.ReadLine());
    EXPECT_EQ(1, OsIsAnyScannerInUse(folder.c_str()));
    owner.Kill();
    owner.WaitForExit();
    EXPECT_EQ(0, OsIsAnyScannerInUse(folder.c_str()));
}

} // namespace
