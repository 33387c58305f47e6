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
class FollowingService {
public:
    explicit FollowingService(const std::string& a_model)
        : m_model(a_model), m_thread(&FollowingService::Run, this)
    {
    }
    ~FollowingService()
    {
        m_isEnding = true;
        m_thread.join();
    }

private:
    void Run()
    {
        const std::string filter = OsServiceFile("filters", m_model + ".filter");
        const std::string list = OsServiceFile("lists", m_model + ".pnp.list");
        std::string last;
        while (!m_isEnding) {
            const std::string text = InstalledTree::Read(filter);
            if (text != last) {
                last = text;
                const bool hasDevice = text.find("<device>") != text.npos;
                if (fs::exists(OsServiceFile("filters", m_model + ".pi")) && hasDevice) {
                    std::ignore =
                        OsWriteListFile(OsServiceFile("filters", m_model + ".pistatus"), "busy");
                }
                std::ignore = // written last, because other code waits for this file
                    OsWriteListFile(list, hasDevice ? text : "<devicelist>\n</devicelist>");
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
    std::string File(const std::string& a_name) const { return OsServiceFile("filters", a_name); }
    static std::string List(const std::string& a_device)
    {
        return "<devicelist>\n<device>" + a_device + "</device>\n</devicelist>";
    }
    std::vector<std::string> Files() const
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(OsServiceFile("filters", ""))) {
            names.push_back(entry.path().filename());
        }
        return names;
    }

    const RunningServices m_services;
    const InstalledTree& m_tree = m_services.Tree();
    COsDeviceList m_known;
    COsDeviceList m_chosen;
};

TEST_F(Filters, AreReadWhenTheServiceStarts)
{
    std::string report;
    EXPECT_FALSE(OsFilterLoad(m_chosen, false, &report));
    EXPECT_EQ("\t<reportstatus>\n\t\t<status>uninstall</status>\n\t</reportstatus>\n", report);

    const FakeModel model(m_tree, "fake");
    EXPECT_TRUE(OsFilterLoad(m_chosen, false, &report));
    EXPECT_THAT(report, HasSubstr("<status>notconfigured</status>"));

    // The filter of an installed model must be kept even if the model's library can't be loaded
    // now.
    std::string config = "<devdevicelist>" + List(model.Device("usb")) + "</devdevicelist>";
    const std::string broken = m_tree.Path("opt/morva/broken/lib/device.so");
    InstalledTree::Write(broken, "library");
    ASSERT_EQ(OS_STS_SUCCESS,
              COsResource::Update(broken.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                  config.size(), config.data(), false, nullptr));
    for (const char* const name : {"fake", "gone", "broken", "*"}) {
        InstalledTree::Write(File(name + std::string(".filter")), List(model.Device("usb")));
        InstalledTree::Write(File(name + std::string(".buttons")), "buttons");
    }
    InstalledTree::Write(OsServiceFile("lists", "gone.pnp.list"), "old");
    EXPECT_TRUE(OsFilterLoad(m_chosen, false, &report));
    EXPECT_TRUE(OsFilterLoad(m_chosen, false, &report)) << "again, and nothing twice";
    EXPECT_THAT(report, HasSubstr("<status>success</status>"));
    EXPECT_THAT(Files(),
                testing::UnorderedElementsAre("fake.filter", "fake.buttons", "broken.filter",
                                              "broken.buttons", "*.filter", "*.buttons"));
    EXPECT_TRUE(fs::is_empty(OsServiceFile("lists", "fake.pnp.list")));
    EXPECT_FALSE(fs::exists(OsServiceFile("lists", "gone.pnp.list")));
    EXPECT_EQ(std::set<std::string>{"fake"}, OsFilterModels(m_chosen));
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
        return !fs::is_empty(OsServiceFile("lists", "fake.pnp.list"));
    };
    EXPECT_TRUE(fill());
    EXPECT_TRUE(OsFilterLoad(m_chosen, false, &report));
    EXPECT_TRUE(fs::is_empty(OsServiceFile("lists", "fake.pnp.list")));
    EXPECT_TRUE(fill());

    OsFilterRemove(m_chosen, List(model.Device("usb")).c_str());
    EXPECT_TRUE(m_chosen.LinkIsEmpty());
    EXPECT_FALSE(OsFilterAdd(m_chosen, "<devicelist><vuscannerservice>true</vuscannerservice>"));

    // If the computer is configured to search for scanners without the service, the filter of the
    // model is deleted.
    setenv("TAV_FORCEPROBE", "0", 1);
    EXPECT_TRUE(OsFilterLoad(m_chosen, false, &report));
    EXPECT_FALSE(fs::exists(File("fake.filter")));
}

// A separate base class, because the variable must be set before the services start.
struct UsersFolders {
    UsersFolders() { setenv("TAV_USEUSERSFOLDER", "1", 1); }
};
class UsersFilters : UsersFolders, public Filters {};

TEST_F(UsersFilters, WereEverybodysOnce)
{
    InstalledTree::Write(m_tree.Path("all/filters/a.buttons"), "theirs");
    InstalledTree::Write(m_tree.Path("all/avatars/b.png"), "picture");
    InstalledTree::Write(File("pcid.txt"), "id");
    const fs::path avatars = fs::path(OsServiceFile("avatars", "")).parent_path();
    fs::remove_all(avatars);
    InstalledTree::Write(avatars, "no folder");
    OsFilterLoad(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", InstalledTree::Read(m_tree.Path("all/filters/a.buttons")))
        << "what can't be copied stays";
    fs::remove(avatars);
    OsFilterLoad(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", InstalledTree::Read(File("a.buttons")));
    EXPECT_EQ("id", InstalledTree::Read(File("pcid.txt")));
    EXPECT_EQ("picture", InstalledTree::Read(OsServiceFile("avatars", "b.png")));
    EXPECT_FALSE(fs::exists(m_tree.Path("all/filters")));
    InstalledTree::Write(m_tree.Path("all/filters/a.buttons"), "older");
    OsFilterLoad(m_chosen, true, nullptr, m_tree.Path("all/filters"));
    EXPECT_EQ("theirs", InstalledTree::Read(File("a.buttons"))) << "he has some of his own";

    // If the old folder is the current one under another name, its files must remain.
    OsFilterLoad(m_chosen, true, nullptr, OsFilterFolder() + "/");
    EXPECT_EQ("theirs", InstalledTree::Read(File("a.buttons")));
}

TEST_F(Filters, TheServiceFollowsWhatIsChosen)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const FollowingService service(model);
    const std::string filter = File(model + ".filter");
    const std::string device = "<folder>a</folder><ipv4>1.2.3.4</ipv4><ssidadhoc>%</ssidadhoc>"
                               "<adapterindex>3</adapterindex>";
    OsFilterChange change;
    change.devices = List(device) + List(device);
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, change));
    EXPECT_THAT(OsFilterGet(), Not(AnyOf(HasSubstr("1.2.3.4"), HasSubstr(">3<"))));
    OsFilterChange byAddress;
    byAddress.devices = List("<staticip><lockportin>5001</lockportin></staticip>");
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, byAddress));
    EXPECT_THAT(OsFilterGet(), HasSubstr("5001")) << "nobody announces it";

    change.devices.replace(change.devices.find('%'), 1, "true");
    change.displayText = "My scanner";
    change.displayImage = "/etc/hostname";
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, change));
    EXPECT_THAT(OsFilterGet(), HasSubstr("1.2.3.4"));
    const std::string user = COsCfg::GetText(OS_CFGTAG_USERNAME);
    EXPECT_EQ("My scanner", InstalledTree::Read(File(user + ".displaystring")));
    EXPECT_EQ(InstalledTree::Read("/etc/hostname"),
              InstalledTree::Read(File(user + ".displayimage")));

    // If the caller requests a result without a pairing id, the scanner of this model on USB is
    // chosen, regardless of the given devices.
    change = {};
    change.isOnlyList = true;
    change.devices = "anything";
    std::string result;
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, change, &result));
    EXPECT_THAT(result, HasSubstr("<devicefilename>" + model + "</devicefilename>"));
    EXPECT_THAT(result, Not(HasSubstr("usenewpnplist")));
    change.isOnlyList = false;
    std::string waited;
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, change, &waited));
    EXPECT_EQ(result, waited);
    EXPECT_EQ(result, OsFilterGet());

    InstalledTree::Write(File(model + ".buttons"), "buttons");
    InstalledTree::Write(File(model + "b.buttons"), "another model's");
    EXPECT_EQ(OS_STS_SUCCESS, OsFilterSet(m_known, {}));
    EXPECT_THAT(Files(), testing::UnorderedElementsAre(
                             user + ".displaystring", user + ".displayimage", model + "b.buttons"));
}

// Changes the filter while no scanner service is running, so the call waits for the service. With
// an argument, the disk becomes full as soon as the previous scanners were removed from the filter.
SECOND_PROCESS(ConnectionTool)
{
    OsServicesStart(nullptr);
    const std::jthread service([&a_args] {
        if (!a_args.empty()) {
            WaitUntil([] { return OsFilterGet().find("before") == std::string::npos; });
            FillDisk(10);
            std::ignore = COsDeviceList::UpdateFile("*.pnp.list", nullptr);
        }
    });
    COsDeviceList known;
    OsFilterChange change;
    change.devices = "<devicelist><device><folder>new</folder></device></devicelist>";
    return OsFilterSet(known, change);
}

TEST_F(Filters, AToolThatIsKilledLosesNoScanners)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = List("<folder>before</folder>");
    OsFilterChange change;
    change.devices = before;
    for (const bool isServiceNext : {true, false}) {
        // The second time, the filter is already empty.
        for (const std::string& filter : {before, List("")}) {
            InstalledTree::Write(File(model + ".filter"), filter);
            SecondProcess tool("ConnectionTool");
            EXPECT_TRUE(WaitUntil([&] { return OsFilterGet().find("new") != std::string::npos; }));
            OsFilterLoad(m_chosen, true, nullptr);
            EXPECT_EQ(OS_STS_BUSY, OsFilterSet(m_known, change));
            EXPECT_THAT(OsFilterGet(), HasSubstr("new")) << "it is still at work";
            tool.Kill();
            tool.Wait();
        }
        if (isServiceNext) {
            OsFilterLoad(m_chosen, true, nullptr);
        } else {
            COsUsb next(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_FILTER,
                        "<devicelist></devicelist>");
        }
        EXPECT_EQ(before, OsFilterGet());
        EXPECT_THAT(Files(), testing::ElementsAre(model + ".filter"));
    }
}

TEST_F(Filters, ADiskThatFillsUpMeanwhileLosesNoScanners)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = List("<folder>before</folder>");
    InstalledTree::Write(File(model + ".filter"), before);
    InstalledTree::Write(OsServiceFile("lists", model + ".pnp.list"), before);
    EXPECT_EQ(OS_STS_FAILED, SecondProcess("ConnectionTool", {"full disk"}).Wait());
    EXPECT_EQ(before, OsFilterGet());
    EXPECT_THAT(Files(), testing::ElementsAre(model + ".filter"));
}

TEST_F(Filters, AScannerInTheNetworkSaysWhoItIsAndWhetherItIsFree)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const FollowingService service(model);
    const std::string known = "<group>models</group><devicetype>adf</devicetype><folder>" + model +
                              "</folder><vuscannerservice>true</vuscannerservice>"
                              "<ether><vid>0x1209</vid><pid>0x0001</pid></ether>";
    ASSERT_EQ(OS_STS_SUCCESS, m_known.Load(false, List(known).c_str()));
    UseOwnNetwork();
    WebScanner scanner(80);
    const std::string settings =
        R"({"SystemStatus":{"Vid":"0x1209","Pid":"0x0001","HostName":"office",)"
        R"("UserMode":"single","ETH0_IP_ADDRESS":"127.0.0.1"}})";
    scanner.Answer("GET /api/scanner/status", 200, R"({"Status":{"SerialNum":"SN5"}})");
    OsFilterChange change;
    // The hexadecimal form of 127.0.0.1, with letters that look like the digits on the panel.
    change.pairingId = "127.0.0.1:1 7FOOoOOl";
    std::string result;
    // If the scanner's reply can't be used, the previously chosen scanners remain in the filter.
    const std::string before = List("<folder>before</folder>");
    InstalledTree::Write(File(model + ".filter"), before);
    scanner.Answer("GET /api/config/settings", {{200, "no JSON"}, {200, settings}});
    EXPECT_EQ(OS_STS_FAILED, OsFilterSet(m_known, change, &result));
    EXPECT_EQ(before, OsFilterGet());
    ASSERT_TRUE(WaitUntil([&] { // the service lists these scanners again, too
        return InstalledTree::Read(OsServiceFile("lists", model + ".pnp.list")).find("before") !=
               std::string::npos;
    }));
    EXPECT_EQ(OS_STS_BUSY, OsFilterSet(m_known, change, &result));
    EXPECT_THAT(result, AllOf(HasSubstr("<ether>"), HasSubstr("SN5")));
    EXPECT_EQ(result, OsFilterGet());
    EXPECT_THAT(scanner.Heard(),
                testing::ElementsAre("GET /api/config/settings", "GET /api/config/settings",
                                     "GET /api/scanner/status"));
    EXPECT_THAT(Files(), testing::Each(testing::EndsWith(".filter"))) << "the rest was for the way";

    InstalledTree::Write(File(model + ".filter"), before);
    FillDisk(2 * before.size());
    EXPECT_NE(OS_STS_SUCCESS, OsFilterSet(m_known, change, &result));
    EXPECT_EQ(before, OsFilterGet());
}

TEST_F(Filters, AScannerIsNeverAskedInClearWhereThatIsForbidden)
{
    InstalledTree::Write(m_tree.Path("opt/morva/common/const.ini"),
                         "[dsIdentity]\r\nTlsSecurityLevel=2\r\n");
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string before = List("<folder>before</folder>");
    InstalledTree::Write(File(model + ".filter"), before);
    InstalledTree::Write(File(model + ".pifilterold"), "of a tool that was killed long ago");
    UseOwnNetwork();
    WebScanner scanner(80);
    OsFilterChange change;
    change.pairingId = "127.0.0.1";
    std::string result;
    EXPECT_EQ(OS_STS_TIMEOUT, OsFilterSet(m_known, change, &result));
    EXPECT_EQ(before, OsFilterGet()) << "nobody answers: all stays as it is";
    EXPECT_EQ(2, COsCfg::TlsSecurityLevel());
    EXPECT_THAT(scanner.Heard(), testing::IsEmpty());
}
