// Tests of the simulator, which is called as the driver calls a device library.

#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

#include "os/image/os_cosimage.h"
#include "tests/os/image/scanned_picture.h"
#include "tests/simulator/device_library.h"
#include "tests/support/installed_tree.h"
#include "tests/support/running_services.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using testing::ElementsAre;

static std::string CreateWindowXml(const std::string& a_camera, const std::string& a_format,
                                   const std::string& a_otherElements = "")
{
    return "<cameraid>" + a_camera + "</cameraid><imageformat>" + a_format + "</imageformat>" +
           a_otherElements;
}

static std::vector<std::string> GetStatuses(const std::vector<DeviceReply>& a_replies)
{
    std::vector<std::string> statuses;
    for (const DeviceReply& reply : a_replies) {
        statuses.push_back(reply.status);
    }
    return statuses;
}

class SimulatorTest : public testing::Test {
protected:
    SimulatorTest()
    {
        fs::create_directory(m_tree.Path("tmp"));
        setenv("TMPDIR", m_tree.Path("tmp").c_str(), 1);
    }
    void TearDown() override
    {
        EXPECT_TRUE(fs::is_empty(m_tree.Path("tmp"))) << "images are left";
        EXPECT_TRUE(WaitForThreadCount(m_threads));
    }

    TemporaryRoot m_tree;
    int m_threads = CountThreads();
};

TEST_F(SimulatorTest, ReportsItsModelAndSerialNumber)
{
    DeviceLibrary device("tav900", {"flatbed", "config serialnumber AB-12"});
    const DeviceReply support = device.SendTask("querysupport");
    EXPECT_EQ(support["model"], "tav900");
    EXPECT_EQ(support["serialnumber"], "AB-12");
    EXPECT_THAT(support["reportinquiry"], testing::HasSubstr("<id>papersource</id>"));
    EXPECT_EQ(support.text.size(), std::stoul(support.text.substr(support.text.find('\'') + 1)));
    EXPECT_THAT(support.text, testing::HasSubstr(" reply='00000000000000000007'>"));
    EXPECT_EQ(device.SendTask("interfaceopen")["flatbed"], "tav900flatbed");

    DeviceLibrary flatbed("tav900flatbed");
    EXPECT_EQ(flatbed.SendTask("querysupport")["model"], "tav900flatbed");

    device.SendTask("interfaceclose");
    flatbed.SendTask("interfaceclose");
    EXPECT_TRUE(fs::is_empty(m_tree.Path("tmp"))) << "although the libraries are still loaded";
}

TEST_F(SimulatorTest, ScansSheetsOnBothSides)
{
    DeviceLibrary device("tav100", {"sheets 2"});
    const std::string color =
        CreateWindowXml("front", "rgb_24", "<imageresolutionx>100_dpi</imageresolutionx>");
    ASSERT_EQ(device.BeginScan({color, CreateWindowXml("rear", "bw")}).status, "success");
    std::vector<std::string> images;
    std::vector<std::string> statuses;
    for (DeviceReply reply; reply.status != "endofoutput";) {
        reply = device.Next();
        statuses.push_back(reply.status);
        if (reply.status == "success") {
            images.push_back(TemporaryRoot::Read(reply["imagefilename"]));
            EXPECT_EQ(std::to_string(images.back().size()), reply["imagesize"]);
            EXPECT_EQ(device.ReleaseImage(reply).status, "success");
            EXPECT_FALSE(fs::exists(reply["imagefilename"]));
        }
    }
    EXPECT_THAT(statuses, ElementsAre("success", "success", "endofsheet", "success", "success",
                                      "endofsheet", "endofoutput"));
    ASSERT_EQ(images.size(), 4);
    EXPECT_EQ(images[0].size(), 850 * 1100 * 3);
    EXPECT_EQ(images[1].size(), (1700 + 7) / 8 * 2200);

    // The sheets differ only in their number, which is printed near the top.
    const size_t row = 850 * 3;
    EXPECT_NE(images[0], images[2]);
    EXPECT_EQ(images[0].substr(140 * row), images[2].substr(140 * row));
}

// In a feeder, sheets are centered. On a flatbed, they lie in the top left corner.
TEST_F(SimulatorTest, AFrameShowsItsPartOfTheSheet)
{
    for (const auto& [model, sheetLeft] :
         {std::pair("tav100", 48), {"tav900", 2100}, {"tav900flatbed", 0}}) {
        SCOPED_TRACE(model);
        DeviceLibrary device(model,
                             {"sheets 1", "sheet 1 barcode code128 A", "sheet 1 blank rear"});
        const std::string resolution = "<imageresolutionx>100_dpi</imageresolutionx>";
        const std::string left = std::to_string(sheetLeft + 1200);
        const std::string part =
            resolution + "<imagecroppingmode>fixed</imagecroppingmode><imageoffsetx>" + left +
            "</imageoffsetx><imageoffsety>600</imageoffsety><imagewidth>10200</imagewidth>"
            "<imageheight>9600</imageheight>";
        device.BeginScan({CreateWindowXml("front", "gray_8", resolution),
                          CreateWindowXml("front", "gray_8", part),
                          CreateWindowXml("rear", "gray_8", part)});
        const std::string sheet = TemporaryRoot::Read(device.Next()["imagefilename"]);
        const DeviceReply image = device.Next();
        const std::string frame = TemporaryRoot::Read(image["imagefilename"]);
        ASSERT_EQ(frame.size(), 850 * 800);
        for (size_t row = 0; row < 800; ++row) {
            // The frame extends beyond the sheet. There, the image is black.
            const std::string beside(100, '\0');
            EXPECT_EQ(frame.substr(row * 850, 850),
                      sheet.substr((row + 50) * 850 + 100, 750) + beside)
                << row;
        }
        EXPECT_EQ(ReadElement(image["barcode"], "imageoffsetx"), "-33") << "it stands at 800";
        EXPECT_EQ(device.Next()["blankimagecontent"], "0") << "what is beside a sheet is no ink";
    }
}

// Returns the average difference between the samples of two pictures, or 256 if the pictures have
// different sizes.
static double GetMeanDifference(const Pixels& a_left, const Pixels& a_right)
{
    if (a_left.rgb.size() != a_right.rgb.size()) {
        return 256;
    }
    double sum = 0;
    for (size_t i = 0; i < a_left.rgb.size(); ++i) {
        sum += std::abs(static_cast<uint8_t>(a_left.rgb[i]) - static_cast<uint8_t>(a_right.rgb[i]));
    }
    return sum / static_cast<double>(a_left.rgb.size());
}

TEST_F(SimulatorTest, CompressedImagesShowTheSamePage)
{
    const RunningServices services; // COsImage needs the OS services
    DeviceLibrary device("tav100", {"sheets 1", "sheet 1 size 2410 2530"});
    std::vector<std::string> windows;
    for (const char* format : {"bw", "gray_8", "rgb_24"}) {
        for (const char* compression : {"none", "group4", "jpeg"}) {
            windows.push_back(CreateWindowXml("front", format,
                                              std::string("<compressionmode>") + compression +
                                                  "</compressionmode>"));
        }
    }
    device.BeginScan(windows, 10);
    Pixels plain;
    std::string compressions;
    for (DeviceReply image = device.Next(); image.status == "success"; image = device.Next()) {
        const std::string file = services.Tree().Path(image["imageid"] + ".tif");
        ASSERT_EQ(COsImage().Create(file.c_str(), image["reportimage"].c_str()), OS_STS_SUCCESS);
        const bool isJpeg = image["compressionmode"] == "jpeg";
        const Pixels pixels =
            ReadPixels(isJpeg ? "djpeg -pnm " + image["imagefilename"] : "tifftopnm " + file);
        EXPECT_EQ(pixels.width, 401);
        EXPECT_EQ(pixels.height, 421);
        if (image["compressionmode"] == "none") {
            plain = pixels;
        } else {
            EXPECT_LE(GetMeanDifference(plain, pixels), isJpeg ? 2 : 0) << image["imageformat"];
            compressions += image["imageformat"] + " " + image["compressionmode"] + ", ";
        }
    }
    EXPECT_EQ(compressions, "bw group4, gray_8 jpeg, rgb_24 jpeg, ");

    device.ControlSimulator("sheets 1");
    const std::string jpeg = "<compressionmode>jpeg</compressionmode><compressionjpegquality>";
    device.BeginScan(
        {CreateWindowXml("front", "gray_8", jpeg + "draft</compressionjpegquality>"),
         CreateWindowXml("front", "gray_8", jpeg + "superior</compressionjpegquality>")});
    const int draft = std::stoi(device.Next()["imagesize"]);
    EXPECT_LT(2 * draft, std::stoi(device.Next()["imagesize"]));
}

TEST_F(SimulatorTest, ReportsWhatTheScriptPutsOnSheets)
{
    DeviceLibrary device("tav100", {"sheets 4", "sheet 1 blank rear", "sheet 2 size 6000 9000",
                                    "sheet 3 multifeed", "sheet 3 patch patchtype2",
                                    "sheet 4 barcode code128 INV-2026"});
    device.BeginScan({CreateWindowXml("front", "gray_8"), CreateWindowXml("rear", "gray_8")});
    std::string barcode;
    std::vector<DeviceReply> images;
    for (DeviceReply reply; reply.status != "endofoutput";) {
        reply = device.Next();
        if (reply.status == "success") {
            images.push_back(reply);
            barcode = TemporaryRoot::Read(ReadElement(reply["barcode"], "filename"));
            device.ReleaseImage(reply);
        }
    }
    ASSERT_EQ(images.size(), 8);
    EXPECT_NE(images[0]["blankimagecontent"], "0");
    EXPECT_EQ(images[1]["blankimagecontent"], "0");
    EXPECT_EQ(images[2]["imagewidth"] + "x" + images[2]["imageheight"], "6000x9000");
    EXPECT_EQ(images[2]["imagesize"], std::to_string(1000 * 1500));
    EXPECT_EQ(images[4]["multifeed"] + " " + images[4]["patchtype"], "true patchtype2");
    EXPECT_EQ(images[6]["multifeed"], "");
    EXPECT_EQ(barcode, "INV-2026");
    const DeviceReply end = device.SendTask("scanend");
    EXPECT_EQ(end["multifeedcount"] + " " + end["patchcountfront"], "1 1");
}

TEST_F(SimulatorTest, APatchSheetChangesTheWindows)
{
    DeviceLibrary device("tav100",
                         {"config patchtogglemode bothsides", "sheet 2 patch patchtype4"});
    device.BeginScan(
        {CreateWindowXml("front", "bw", "<patchtogglestate>on</patchtogglestate>"),
         CreateWindowXml("front", "gray_8", "<patchtogglestate>off</patchtogglestate>")});
    std::string formats;
    for (const DeviceReply& reply : device.ReleaseRemainingImages()) {
        formats += reply["imageformat"] + " ";
    }
    EXPECT_EQ(formats, "bw  bw  gray_8   ");
}

TEST_F(SimulatorTest, AParkedSheetWaitsForItsDestination)
{
    DeviceLibrary device("tav900", {"sheets 2", "sheet 1 parked"});
    device.BeginScan({CreateWindowXml("front", "bw")});
    EXPECT_EQ(device.Next()["paperdestination"], "parked");
    EXPECT_EQ(device.Next().status, "endofsheet");
    EXPECT_EQ(device.SendTask("getoutput").status, "noimageready");
    device.SendTask("passthroughtesselin", "<appinput></appinput>");
    EXPECT_EQ(device.Next().status, "success");
}

TEST_F(SimulatorTest, FailsIfTheScriptRequestsIt)
{
    DeviceLibrary device("tav100",
                         {"on getoutput 4 answer paperjam", "on resourcelock answer busy"});
    EXPECT_EQ(device.SendTask("resourcelock").status, "busy");
    device.BeginScan({CreateWindowXml("front", "bw"), CreateWindowXml("rear", "bw")});
    EXPECT_THAT(GetStatuses(device.ReleaseRemainingImages()),
                ElementsAre("success", "success", "endofsheet", "paperjam"));
    device.SendTask("scanend");

    EXPECT_EQ(device.ControlSimulator("sheets 1"), "");
    EXPECT_EQ(device.ControlSimulator("sheets 1\nshets 2\nsheets 3"), "can't do: shets 2");
    device.ControlSimulator("warmup 1");
    const DeviceReply lamps = device.BeginScan({CreateWindowXml("front", "bw")});
    EXPECT_EQ(lamps.status + " " + lamps["lampwarmuptime"], "lampswarming 1");
    EXPECT_TRUE(WaitUntil([&] { return device.SendTask("scanbegin").status == "success"; }));
    EXPECT_THAT(GetStatuses(device.ReleaseRemainingImages()),
                ElementsAre("success", "endofsheet", "endofoutput"));
}

TEST_F(SimulatorTest, SimulatesQuestionsJamsAndInterruptions)
{
    DeviceLibrary device("tav100", {"sheets 2", "sheet 1 question goon", "sheet 2 jam"});
    device.BeginScan({CreateWindowXml("front", "bw")});
    EXPECT_EQ(device.Next()["useraction"], "showgoon");
    EXPECT_EQ(device.Next().status, "endofsheet");
    EXPECT_EQ(device.Next()["useraction"], "goon");
    EXPECT_EQ(device.SendTask("getoutput").status, "noimageready") << "it waits for an answer";
    device.SendTask("userinput", "<useraction>goon</useraction>");
    EXPECT_EQ(device.Next().status, "paperjam");
    EXPECT_EQ(device.Next().status, "endofoutput") << "the feeder goes on";
    device.BeginScan({CreateWindowXml("front", "bw")});
    EXPECT_THAT(GetStatuses(device.ReleaseRemainingImages()),
                ElementsAre("success", "endofsheet", "endofoutput"));

    device.ControlSimulator("taken 200");
    EXPECT_EQ(device.SendTask("resourcelock").status, "busy");
    EXPECT_TRUE(WaitUntil([&] { return device.SendTask("resourcelock").status == "success"; }));
    device.ControlSimulator("blink 100");
    EXPECT_EQ(device.SendTask("querysupport").status, "disconnected");
    EXPECT_TRUE(WaitUntil([&] { return device.SendTask("querysupport").status == "success"; }));
}

TEST_F(SimulatorTest, RefusesCommandsInTheWrongState)
{
    DeviceLibrary device("tav100"); // begins a session and reserves the scanner
    for (const char* const task : {"sessionbegin", "resourcebegin", "windowadd", "setupend",
                                   "getoutput", "imageend", "scanend"}) {
        EXPECT_EQ(device.SendTask(task).status, "invalidstate") << task;
    }
    device.BeginScan({CreateWindowXml("front", "bw")});
    for (const char* const task : {"scanbegin", "setupbegin", "resourceend", "sessionend"}) {
        EXPECT_EQ(device.SendTask(task).status, "invalidstate") << task;
    }
    EXPECT_EQ(device.SendTask("scanend").status, "success");
    EXPECT_EQ(device.SendTask("resourceend").status, "success");
    EXPECT_EQ(device.SendTask("scanbegin").status, "invalidstate");
}

TEST_F(SimulatorTest, KeepsColorsUnderAnyName)
{
    DeviceLibrary device("tav100");
    device.SendTask("ecdocustombegin");
    device.SendTask("ecdocustomnew", "<ecdo><![CDATA[R&D red]]></ecdo>");
    EXPECT_THAT(device.SendTask("getecdocustom").text,
                testing::HasSubstr("<ecdo><![CDATA[R&D red]]></ecdo>"));
}

TEST_F(SimulatorTest, FailsWithoutAFolderForImages)
{
    DeviceLibrary device("tav100");
    fs::remove_all(*fs::directory_iterator(m_tree.Path("tmp")));
    device.BeginScan({CreateWindowXml("front", "bw")});
    EXPECT_EQ(device.Next().status, "fail");
}

TEST_F(SimulatorTest, HoldsNoMoreImagesThanTheDriverAllows)
{
    DeviceLibrary device("tav100", {"sheets 20"});
    device.BeginScan({CreateWindowXml("front", "bw"), CreateWindowXml("rear", "bw")}, 2);
    const DeviceReply first = device.Next();
    const DeviceReply second = device.Next();
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(device.SendTask("getoutput").status, "noimageready");
    }
    EXPECT_EQ(device.ReleaseImage(first).status, "success");
    EXPECT_EQ(device.ReleaseImage(first).status, "fail");
    EXPECT_EQ(device.Next().status, "endofsheet");
    EXPECT_EQ(device.Next().status, "success");
    EXPECT_EQ(device.ReleaseImage(second).status, "success");

    // After a stop, the scanner delivers the images that it has scanned already, and no others.
    // Their number isn't defined, but the scanner must stop before the feeder is empty.
    device.SendTask("scanrequeststop");
    const std::vector<DeviceReply> rest = device.ReleaseRemainingImages();
    EXPECT_LT(rest.size(), 20);
    EXPECT_EQ(rest.back().status, "endofoutput");
}

struct CallbackRecord {
    DeviceLibrary* device;
    std::atomic<int> calls;
    std::string text;
    std::string answer;
    pid_t thread;
};
static CallbackRecord s_lastCallback;

static void OnCallback(void* a_text, void* a_record)
{
    EXPECT_EQ(a_record, nullptr);
    s_lastCallback.text = static_cast<const char*>(a_text);
    s_lastCallback.thread = gettid();
    // The simulator holds no lock during a callback, so the callback may send tasks to the library.
    s_lastCallback.answer = s_lastCallback.device->SendTask("getocpbutton")["ocpbutton"];
    ++s_lastCallback.calls;
}

TEST_F(SimulatorTest, CallsCallbacksOnASeparateThread)
{
    DeviceLibrary device("tav100");
    s_lastCallback.device = &device;
    for (const char* name : {"buttonevent", "connectionchange", "pnpchange"}) {
        device.RegisterCallback(name, OnCallback, &s_lastCallback);
    }
    const auto hear = [&](const std::string& line) {
        s_lastCallback.calls = 0;
        EXPECT_EQ(device.ControlSimulator(line), "");
        EXPECT_TRUE(WaitUntil([] { return s_lastCallback.calls == 1; })) << line;
        return ReadElement(s_lastCallback.text, "callbackname");
    };
    EXPECT_EQ(hear("button 3"), "buttonevent");
    EXPECT_EQ(s_lastCallback.answer, "3");
    EXPECT_EQ(ReadElement(s_lastCallback.text, "button") +
                  ReadElement(s_lastCallback.text, "buttonnumber"),
              "33");
    EXPECT_NE(s_lastCallback.thread, gettid());
    EXPECT_EQ(hear("offline"), "connectionchange");
    EXPECT_EQ(ReadElement(s_lastCallback.text, "deviceonline"), "false");
    EXPECT_EQ(device.SendTask("querysupport").status, "disconnected");
    EXPECT_EQ(hear("online"), "connectionchange");
    EXPECT_EQ(device.SendTask("querysupport").status, "success");
    TemporaryRoot::Write(m_tree.Path("pnp.xml"), "<device><pnp>removed</pnp></device>");
    EXPECT_EQ(hear("pnp " + m_tree.Path("pnp.xml")), "pnpchange");
    EXPECT_EQ(ReadElement(s_lastCallback.text, "pnp"), "removed");
}

TEST_F(SimulatorTest, WakesTheDriverWhenTheScannerIsDisconnected)
{
    DeviceLibrary device("tav100", {"pace 60000", "sheets 5"});
    device.BeginScan({CreateWindowXml("front", "bw")});
    std::thread cable([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        device.ControlSimulator("offline");
    });
    EXPECT_EQ(device.Next().status, "disconnected");
    cable.join();
}

// While a thread fetches the images, another thread stops the scan, reads settings and presses
// buttons.
TEST_F(SimulatorTest, CanBeUsedBySeveralThreads)
{
    DeviceLibrary device("tav100", {"sheets 1000", "log " + m_tree.Path("tasks.log")});
    device.SendTask("resourceunlock"); // an unlock without a lock
    device.SendTask("resourcelock");
    for (int round = 0; round < 5; ++round) {
        device.BeginScan({CreateWindowXml("front", "bw"), CreateWindowXml("rear", "bw")});
        std::thread other([&] {
            for (int i = 0; i < 50; ++i) {
                EXPECT_EQ(device.SendTask("getconfig", "<id>timedate</id>")["timedate"].size(), 23);
                device.ControlSimulator("button 1");
            }
            device.SendTask("scanrequeststop");
        });
        EXPECT_EQ(device.ReleaseRemainingImages().back().status, "endofoutput");
        other.join();
        device.SendTask("scanend");
    }
    const std::string log = TemporaryRoot::Read(m_tree.Path("tasks.log"));
    EXPECT_THAT(log, testing::ContainsRegex("tav100 locks=1 getconfig success <id>timedate</id>"));
}

TEST_F(SimulatorTest, ClosingDuringAScanReleasesAllResources)
{
    const auto files = std::distance(fs::directory_iterator("/proc/self/fd"), {});
    for (int round = 0; round < 3; ++round) {
        DeviceLibrary device("tav100", {"sheets 100", "log " + m_tree.Path("tasks.log")});
        device.BeginScan({CreateWindowXml("front", "rgb_24"), CreateWindowXml("rear", "rgb_24")});
        EXPECT_EQ(device.Next().status, "success");
        EXPECT_FALSE(fs::is_empty(m_tree.Path("tmp")));
    }
    // The library is also unloaded completely, so the next session starts with a new simulator.
    EXPECT_EQ(std::distance(fs::directory_iterator("/proc/self/fd"), {}), files);
    EXPECT_EQ(dlopen(DeviceLibrary::GetPath("tav100").c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
}
