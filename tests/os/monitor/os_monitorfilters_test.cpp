// Tests of the filters, in which users choose their scanners, and of how the scanner service
// applies them.

#include "os/monitor/os_monitorfilters.h"

#include <atomic>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/network/os_cosdnsmonitor.h"
#include "os/usb/os_cosusb.h"
#include "tests/os/monitor/fake_model.h"
#include "tests/support/disk_faults.h"
#include "tests/support/own_network.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"
#include "tests/support/web_scanner.h"

using testing::HasSubstr;
using testing::Not;

namespace fs = std::filesystem;

// Plays the part of the scanner service that reads the filter of a model and lists the scanners in
// it.
class FakeFilterService {
public:
    explicit FakeFilterService(const std::string& a_model)
        : m_model(a_model), m_thread(&FakeFilterService::Run, this)
    {
    }
    ~FakeFilterService()
    {
        m_isEnding = true;
        m_thread.join();
    }

private:
    void Run()
    {
        const std::string filter = OsScannerServiceFilePath("filters", m_model + ".filter");
        const std::string list = OsScannerServiceFilePath("lists", m_model + ".pnp.list");
        std::string last;
        while (!m_isEnding) {
            const std::string text = TemporaryRoot::Read(filter);
            if (text != last) {
                last = text;
                const bool hasDevice = text.find("<device>") != text.npos;
                if (fs::exists(OsScannerServiceFilePath("filters", m_model + ".pi")) && hasDevice) {
                    std::ignore = OsReplaceTextFile(
                        OsScannerServiceFilePath("filters", m_model + ".pistatus"), "busy");
                }
                std::ignore = // written last, because other code waits for this file
                    OsReplaceTextFile(list, hasDevice ? text : "<devicelist>\n</devicelist>");
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }

    const std::string m_model;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};

class Filters : public testing::Test {
protected:
    std::string GetFilterPath(const std::string& a_name) const
    {
        return OsScannerServiceFilePath("filters", a_name);
    }
    static std::string CreateDeviceList(const std::string& a_device)
    {
        return "<devicelist>\n<device>" + a_device + "</device>\n</devicelist>";
    }
    std::vector<std::string> ListFilterFiles() const
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(OsScannerServiceFilePath("filters", ""))) {
            names.push_back(entry.path().filename());
        }
        return names;
    }

    const RunningServices m_services;
    const TemporaryRoot& m_tree = m_services.Tree();
    COsDeviceList m_known;
    COsDeviceList m_chosen;
};

TEST_F(Filters, AreReadWhenTheServiceStarts)
{
    std::string report;
    EXPECT_FALSE(OsLoadFilters(m_chosen, false, &report));
    EXPECT_EQ("\t<reportstatus>\n\t\t<status>uninstall</status>\n\t</reportstatus>\n", report);

    const FakeModel model(m_tree, "fake");
    EXPECT_TRUE(OsLoadFilters(m_chosen, false, &report));
    EXPECT_THAT(report, HasSubstr("<status>notconfigured</status>"));

    // The filter of an installed model must be kept even if the model's library can't be loaded
    // now.
    std::string config = "<devdevicelist>" + CreateDeviceList(model.CreateDeviceElements("usb")) +
                         "</devdevicelist>";
    const std::string broken = m_tree.Path("opt/morva/broken/lib/device.so");
    TemporaryRoot::Write(broken, "library");
    ASSERT_EQ(OS_STS_SUCCESS,
              COsResource::Update(broken.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                  config.size(), config.data(), false, nullptr));
    for (const char* const name : {"fake", "gone", "broken", "*"}) {
        TemporaryRoot::Write(GetFilterPath(name + std::string(".filter")),
                             CreateDeviceList(model.CreateDeviceElements("usb")));
        TemporaryRoot::Write(GetFilterPath(name + std::string(".buttons")), "buttons");
    }
    TemporaryRoot::Write(OsScannerServiceFilePath("lists", "gone.pnp.list"), "old");
    EXPECT_TRUE(OsLoadFilters(m_chosen, false, &report));
    EXPECT_TRUE(OsLoadFilters(m_chosen, false, &report)) << "again, and nothing twice";
    EXPECT_THAT(report, HasSubstr("<status>success</status>"));
    EXPECT_THAT(ListFilterFiles(),
                testing::UnorderedElementsAre("fake.filter", "fake.buttons", "broken.filter",
                                              "broken.buttons", "*.filter", "*.buttons"));
    EXPECT_TRUE(fs::is_empty(OsScannerServiceFilePath("lists", "fake.pnp.list")));
    EXPECT_FALSE(fs::exists(OsScannerServiceFilePath("lists", "gone.pnp.list")));
    EXPECT_EQ(std::set<std::string>{"fake"}, OsGetChosenModelFolders(m_chosen));
    int count = 0;
    for (const OsUsbFind& device : m_chosen.Walk()) {
        count += device.pid == 0xA0;
    }
    EXPECT_EQ(1, count);

    // Loading the filters empties the device lists for clients. The lists must then be written
    // again, even if the scanners are the same.
    COsDeviceList::ms_isUpdateFileArmed = true;
    const auto fill = [&] {
        std::ignore = COsDeviceList::UpdateFile("fake.pnp.list", &m_chosen);
        return !fs::is_empty(OsScannerServiceFilePath("lists", "fake.pnp.list"));
    };
    EXPECT_TRUE(fill());
    EXPECT_TRUE(OsLoadFilters(m_chosen, false, &report));
    EXPECT_TRUE(fs::is_empty(OsScannerServiceFilePath("lists", "fake.pnp.list")));
    EXPECT_TRUE(fill());

    OsRemoveFromChosenDevices(m_chosen,
                              CreateDeviceList(model.CreateDeviceElements("usb")).c_str());
    EXPECT_TRUE(m_chosen.LinkIsEmpty());
    EXPECT_FALSE(
        OsAddToChosenDevices(m_chosen, "<devicelist><vuscannerservice>true</vuscannerservice>"));

    // If the computer is configured to search for scanners without the service, the filter of the
    // model is deleted.
    setenv("TAV_FORCEPROBE", "0", 1);
    EXPECT_TRUE(OsLoadFilters(m_chosen, false, &report));
    EXPECT_FALSE(fs::exists(GetFilterPath("fake.filter")));
}

// A separate base class, because the variable must be set before the services start.
struct PrivateFoldersSetting {
    PrivateFoldersSetting() { setenv("TAV_USEUSERSFOLDER", "1", 1); }
};
class UsersFilters : PrivateFoldersSetting, public Filters {};

TEST_F(UsersFilters, AreMovedFromTheSharedFolder)
{
    TemporaryRoot::Write(m_tree.Path("all/filters/a.buttons"), "theirs");
    TemporaryRoot::Write(m_tree.Path("all/avatars/b.png"), "picture");
    TemporaryRoot::Write(GetFilterPath("pcid.txt"), "id");
    const fs::path avatars = fs::path(OsScannerServiceFilePath("avatars", "")).parent_path();
    fs::remove_all(avatars);
    TemporaryRoot::Write(avatars, "no folder");
    OsLoadFilters(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", TemporaryRoot::Read(m_tree.Path("all/filters/a.buttons")))
        << "what can't be copied stays";
    fs::remove(avatars);
    OsLoadFilters(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", TemporaryRoot::Read(GetFilterPath("a.buttons")));
    EXPECT_EQ("id", TemporaryRoot::Read(GetFilterPath("pcid.txt")));
    EXPECT_EQ("picture", TemporaryRoot::Read(OsScannerServiceFilePath("avatars", "b.png")));
    EXPECT_FALSE(fs::exists(m_tree.Path("all/filters")));
    TemporaryRoot::Write(m_tree.Path("all/filters/a.buttons"), "older");
    OsLoadFilters(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", TemporaryRoot::Read(GetFilterPath("a.buttons")))
        << "he has some of his own";

    // If the old folder is the current one under another name, its files must remain.
    OsLoadFilters(m_chosen, true, nullptr, OsFilterFolderPath() + "/");
    EXPECT_EQ("theirs", TemporaryRoot::Read(GetFilterPath("a.buttons")));
}

TEST_F(Filters, TheServiceAppliesChanges)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const FakeFilterService service(model);
    const std::string filter = GetFilterPath(model + ".filter");
    const std::string device = "<folder>a</folder><ipv4>1.2.3.4</ipv4><ssidadhoc>%</ssidadhoc>"
                               "<adapterindex>3</adapterindex>";
    OsFilterChange change;
    change.deviceListXml = CreateDeviceList(device) + CreateDeviceList(device);
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, change));
    EXPECT_THAT(OsReadFilterOfOwnModel(), Not(AnyOf(HasSubstr("1.2.3.4"), HasSubstr(">3<"))));
    OsFilterChange byAddress;
    byAddress.deviceListXml =
        CreateDeviceList("<staticip><lockportin>5001</lockportin></staticip>");
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, byAddress));
    EXPECT_THAT(OsReadFilterOfOwnModel(), HasSubstr("5001")) << "nobody announces it";

    change.deviceListXml.replace(change.deviceListXml.find('%'), 1, "true");
    change.displayText = "My scanner";
    change.displayImage = "/etc/hostname";
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, change));
    EXPECT_THAT(OsReadFilterOfOwnModel(), HasSubstr("1.2.3.4"));
    const std::string user = COsCfg::GetText(OS_CFGTAG_USERNAME);
    EXPECT_EQ("My scanner", TemporaryRoot::Read(GetFilterPath(user + ".displaystring")));
    EXPECT_EQ(TemporaryRoot::Read("/etc/hostname"),
              TemporaryRoot::Read(GetFilterPath(user + ".displayimage")));

    // If the caller requests a result, but gives no pairing id, the scanner of this model on USB is
    // chosen, regardless of the given devices.
    change = {};
    change.skipsWaiting = true;
    change.deviceListXml = "anything";
    std::string result;
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, change, &result));
    EXPECT_THAT(result, HasSubstr("<devicefilename>" + model + "</devicefilename>"));
    EXPECT_THAT(result, Not(HasSubstr("usenewpnplist")));
    change.skipsWaiting = false;
    std::string waited;
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, change, &waited));
    EXPECT_EQ(result, waited);
    EXPECT_EQ(result, OsReadFilterOfOwnModel());

    TemporaryRoot::Write(GetFilterPath(model + ".buttons"), "buttons");
    TemporaryRoot::Write(GetFilterPath(model + "b.buttons"), "another model's");
    EXPECT_EQ(OS_STS_SUCCESS, OsChangeFilter(m_known, {}));
    EXPECT_THAT(ListFilterFiles(),
                testing::UnorderedElementsAre(user + ".displaystring", user + ".displayimage",
                                              model + "b.buttons"));
}

// Changes the filter while no scanner service is running, so the call waits for the service. With
// an argument, the disk becomes full as soon as the previous scanners were removed from the filter.
SECOND_PROCESS(ConnectionTool)
{
    OsServicesStart(nullptr);
    const std::jthread service([&a_args] {
        if (!a_args.empty()) {
            WaitUntil([] { return OsReadFilterOfOwnModel().find("before") == std::string::npos; });
            LimitFileSize(10);
            std::ignore = COsDeviceList::UpdateFile("*.pnp.list", nullptr);
        }
    });
    COsDeviceList known;
    OsFilterChange change;
    change.deviceListXml = "<devicelist><device><folder>new</folder></device></devicelist>";
    return OsChangeFilter(known, change);
}

TEST_F(Filters, AKilledToolLosesNoScanners)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = CreateDeviceList("<folder>before</folder>");
    OsFilterChange change;
    change.deviceListXml = before;
    for (const bool isServiceNext : {true, false}) {
        // The second time, the filter is already empty.
        for (const std::string& filter : {before, CreateDeviceList("")}) {
            TemporaryRoot::Write(GetFilterPath(model + ".filter"), filter);
            SecondProcess tool("ConnectionTool");
            EXPECT_TRUE(WaitUntil(
                [&] { return OsReadFilterOfOwnModel().find("new") != std::string::npos; }));
            OsLoadFilters(m_chosen, true, nullptr);
            EXPECT_EQ(OS_STS_BUSY, OsChangeFilter(m_known, change));
            EXPECT_THAT(OsReadFilterOfOwnModel(), HasSubstr("new")) << "it is still at work";
            tool.Kill();
            tool.WaitForExit();
        }
        if (isServiceNext) {
            OsLoadFilters(m_chosen, true, nullptr);
        } else {
            COsUsb next(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_FILTER,
                        "<devicelist></devicelist>");
        }
        EXPECT_EQ(before, OsReadFilterOfOwnModel());
        EXPECT_THAT(ListFilterFiles(), testing::ElementsAre(model + ".filter"));
    }
}

TEST_F(Filters, AFullDiskLosesNoScanners)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = CreateDeviceList("<folder>before</folder>");
    TemporaryRoot::Write(GetFilterPath(model + ".filter"), before);
    TemporaryRoot::Write(OsScannerServiceFilePath("lists", model + ".pnp.list"), before);
    EXPECT_EQ(OS_STS_FAILED, SecondProcess("ConnectionTool", {"full disk"}).WaitForExit());
    EXPECT_EQ(before, OsReadFilterOfOwnModel());
    EXPECT_THAT(ListFilterFiles(), testing::ElementsAre(model + ".filter"));
}

TEST_F(Filters, NetworkScannersAreQueriedBeforeTheyAreAdded)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const FakeFilterService service(model);
    const std::string known = "<group>models</group><devicetype>adf</devicetype><folder>" + model +
                              "</folder><vuscannerservice>true</vuscannerservice>"
                              "<ether><vid>0x1209</vid><pid>0x0001</pid></ether>";
    ASSERT_EQ(OS_STS_SUCCESS, m_known.Load(false, CreateDeviceList(known).c_str()));
    UseSeparateNetwork();
    FakeWebScanner scanner(80);
    const std::string settings =
        R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"office",)"
        R"("UserMode":"single","ETH0_IP_ADDRESS":"127.0.0.1"}})";
    scanner.SetReply("GET /api/scanner/status", 200, R"({"Status":{"SerialNum":"SN5"}})");
    OsFilterChange change;
    // Nothing answers at the first address. The second one is 127.0.0.1 in hexadecimal form, in
    // which the user has typed letters instead of similar digits.
    change.pairingId = "127.0.0.1:1 7FOOoOOl";
    std::string result;
    // If the scanner's reply can't be used, the previously chosen scanners remain in the filter.
    const std::string before = CreateDeviceList("<folder>before</folder>");
    TemporaryRoot::Write(GetFilterPath(model + ".filter"), before);
    scanner.SetReply("GET /api/config/settings", {{200, "no JSON"}, {200, settings}});
    EXPECT_EQ(OS_STS_FAILED, OsChangeFilter(m_known, change, &result));
    EXPECT_EQ(before, OsReadFilterOfOwnModel());
    ASSERT_TRUE(WaitUntil([&] { // the service lists these scanners again, too
        return TemporaryRoot::Read(OsScannerServiceFilePath("lists", model + ".pnp.list"))
                   .find("before") != std::string::npos;
    }));
    EXPECT_EQ(OS_STS_BUSY, OsChangeFilter(m_known, change, &result));
    EXPECT_THAT(result, AllOf(HasSubstr("<ether>"), HasSubstr("SN5")));
    EXPECT_EQ(result, OsReadFilterOfOwnModel());
    EXPECT_THAT(scanner.GetReceivedRequests(),
                testing::ElementsAre("GET /api/config/settings", "GET /api/config/settings",
                                     "GET /api/scanner/status"));
    EXPECT_THAT(ListFilterFiles(), testing::Each(testing::EndsWith(".filter")))
        << "the rest was for the way";

    TemporaryRoot::Write(GetFilterPath(model + ".filter"), before);
    LimitFileSize(2 * before.size());
    EXPECT_NE(OS_STS_SUCCESS, OsChangeFilter(m_known, change, &result));
    EXPECT_EQ(before, OsReadFilterOfOwnModel());
}

TEST_F(Filters, NetworkScannersAreNotQueriedWithoutRequiredTls)
{
    TemporaryRoot::Write(m_tree.Path("opt/morva/common/const.ini"),
                         "[dsIdentity]\r\nTlsSecurityLevel=2\r\n");
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = CreateDeviceList("<folder>before</folder>");
    TemporaryRoot::Write(GetFilterPath(model + ".filter"), before);
    TemporaryRoot::Write(GetFilterPath(model + ".pifilterold"),
                         "of a tool that was killed long ago");
    UseSeparateNetwork();
    FakeWebScanner scanner(80);
    OsFilterChange change;
    change.pairingId = "127.0.0.1";
    std::string result;
    EXPECT_EQ(OS_STS_TIMEOUT, OsChangeFilter(m_known, change, &result));
    EXPECT_EQ(before, OsReadFilterOfOwnModel()) << "nobody answers: all stays as it is";
    EXPECT_EQ(2, COsCfg::TlsSecurityLevel());
    EXPECT_THAT(scanner.GetReceivedRequests(), testing::IsEmpty());
}
