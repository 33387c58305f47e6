// Tests of scans with an imaging component, which runs in this process or in a separate one.

#include <chrono>
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>
#include <sstream>
#include <unistd.h>

#include "db/model/db_cdbversion.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_logpackage.h"
#include "dev/dev_mirelroad.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "tests/dev/device_session.h"
#include "tests/support/damage.h"
#include "tests/support/disk_faults.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

static const char* const s_inProcess = "1";
static const char* const s_hosted = "3";

class MirelSession : public DeviceSession {
public:
    explicit MirelSession(const char* a_script, const char* a_callMode = s_hosted,
                          const std::vector<std::string>& a_simulatorLines = {},
                          const char* a_model = "tav100")
        : DeviceSession(a_simulatorLines, a_model, a_script)
    {
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_MIREL_CALL, a_callMode);
    }

    // Scans one sheet, and returns the status that ended the scan.
    EDEVSTS ScanOneSheet(std::vector<ScannedImage>* a_images = nullptr)
    {
        ControlSimulator("sheets 1");
        EDEVSTS status = BeginScan();
        if (status == DEV_STS_SUCCESS) {
            status = ReleaseRemainingImages(a_images);
        }
        device.Scan().End();
        device.ResourceEnd();
        return status;
    }

    // Starts the creation of a log package, and waits until the imaging component is processing the
    // request for its log.
    void StartLogPackage()
    {
        std::string report;
        ASSERT_EQ(device.GetLogPackage().BeginQueryOrCancelPackage(
                      "begin", {.file = Tree().Path("logs.qnl"), .isFromDriver = true}, &report),
                  DEV_STS_SUCCESS);
        ASSERT_TRUE(
            WaitUntil([&] { return Log().find("getdebuglog waits") != std::string::npos; }));
    }

    // Returns the commands that the imaging component has received. Successive equal commands are
    // returned once.
    std::vector<std::string> ReadMirelCommands() const
    {
        std::vector<std::string> tasks;
        std::istringstream log(Log());
        for (std::string line; std::getline(log, line);) {
            std::istringstream words(line);
            std::string time, thread, name, images, task;
            words >> time >> thread >> name >> images >> task;
            if (name.ends_with("-mirel") && (tasks.empty() || tasks.back() != task)) {
                tasks.push_back(task);
            }
        }
        return tasks;
    }
};

class MirelInBothProcesses : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Mirel, MirelInBothProcesses, testing::Values(s_inProcess, s_hosted),
                         [](const auto& a_info) {
                             return std::string(a_info.param == s_hosted ? "Hosted" : "InProcess");
                         });

TEST_P(MirelInBothProcesses, ProcessesEachImageBeforeItIsDelivered)
{
    MirelSession session("", GetParam());
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.database.GetDbVersion()->GetVersionNumberMirelAdf(), "6.10");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    const std::string file = OsXmlReadElement(output.text, "imagefilename");
    EXPECT_THAT(file, HasSubstr("/mirel-"));
    EXPECT_EQ(std::to_string(fs::file_size(file)), OsXmlReadElement(output.text, "imagesize"));
    session.device.Scan().ImageEnd(file);
    EXPECT_TRUE(WaitUntil([&] { return !fs::exists(file); }));
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 5u);
    session.device.Scan().End();
    session.device.ResourceEnd();

    // The imaging component must also work in a second session.
    session.device.SessionEnd();
    ASSERT_EQ(session.device.SessionBegin(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
    session.device.InterfaceClose();
    EXPECT_THAT(session.Log(), Not(HasSubstr("invalidstate")));
    EXPECT_THAT(session.ReadMirelCommands(), testing::Contains("setconfig"));
    EXPECT_TRUE(fs::is_empty(session.Tree().Path("tmp")));
}

TEST(Mirel, CanSplitMergeAndRemoveImages)
{
    struct Case {
        const char* lines;
        std::vector<int> heights; // of the images of a sheet, in 1/1200 inch
    };
    for (const auto& [lines, heights] : {Case{"split 2", {6600, 6600, 6600, 6600}},
                                         Case{"merge", {26400}}, Case{"blank 1", {13200}}}) {
        SCOPED_TRACE(lines);
        MirelSession session(lines, s_inProcess);
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        for (const int bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}) {
            std::ignore =
                DbGetSetting(DB_ID_BLANKPAGEMODE, bin).Set(DB_ID_BLANKPAGEMODE_ENUM_CONTENT);
            std::ignore = DbGetSetting(DB_ID_COMPRESSION, bin).Set(DB_ID_COMPRESSION_ENUM_NONE);
        }
        std::vector<ScannedImage> images;
        EXPECT_EQ(session.ScanOneSheet(&images), DEV_STS_ENDOFJOB);
        std::vector<int> found;
        for (const ScannedImage& image : images) {
            found.push_back(std::stoi(image["imageheight"]));
        }
        EXPECT_EQ(found, heights);
    }
}

TEST(Mirel, FailsIfTheDiskIsFull)
{
    MirelSession session("merge", s_inProcess);
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    std::ignore =
        DbGetSetting(DB_ID_COMPRESSION, DB_BIN_BITONAL_FRONT).Set(DB_ID_COMPRESSION_ENUM_NONE);
    std::ignore =
        DbGetSetting(DB_ID_COMPRESSION, DB_BIN_BITONAL_REAR).Set(DB_ID_COMPRESSION_ENUM_NONE);
    LimitFileSize(600'000); // enough for each image of the scanner, but not for the merged image
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_FAIL);
}

TEST(Mirel, CallersMayKeepAllImagesOfAScan)
{
    MirelSession session("split 20", s_inProcess);
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    std::ignore =
        DbGetSetting(DB_ID_COMPRESSION, DB_BIN_BITONAL_FRONT).Set(DB_ID_COMPRESSION_ENUM_NONE);
    std::ignore =
        DbGetSetting(DB_ID_COMPRESSION, DB_BIN_BITONAL_REAR).Set(DB_ID_COMPRESSION_ENUM_NONE);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    int images = 0;
    DevScanOutput output;
    EDEVSTS status = DEV_STS_SUCCESS;
    for (; status == DEV_STS_SUCCESS || status == DEV_STS_ENDOFSHEET;
         status = session.Next(&output)) {
        images += output.text.empty() ? 0 : 1;
    }
    EXPECT_EQ(status, DEV_STS_ENDOFJOB);
    EXPECT_EQ(images, 3 * 2 * 20);
}

// If the imaging component fails, the images that it has finished are still delivered. The scan
// ends with the correct status, and the next scan works.
TEST_P(MirelInBothProcesses, FaultsEndOnlyTheCurrentScan)
{
    struct Case {
        std::string line;
        EDEVSTS status;
        size_t images;
        const char* call = nullptr; // s_inProcess, s_hosted, or null for both
    };
    const std::string nonsense = "/tmp/" + std::to_string(getpid()) + ".nonsense";
    const std::string same = nonsense + ".same";
    TemporaryRoot::Write(nonsense, "nonsense</task>");
    TemporaryRoot::Write(same, "<task bytes='0'><reportstatus><status>success</status>"
                               "</reportstatus><reportimage><imagefilename>a</imagefilename>"
                               "</reportimage></task>");
    const Case cases[] = {
        {"on setinput 2 answer fail", DEV_STS_FAIL, 1},
        {"on getoutput 3 answer nomemory", DEV_STS_LOWMEMORY, 1},
        {"on getoutput 3 answer success", DEV_STS_FAIL, 1}, // without an image
        {"on getoutput 3 reply " + nonsense, DEV_STS_FAIL, 1},
        {"on getoutput reply " + same, DEV_STS_FAIL, 1}, // the same image each time
        {"on scanbegin 1 answer fail", DEV_STS_FAIL, 0},
        {"on setupbegin 1 answer fail", DEV_STS_FAIL, 0},
        {"on setupend 1 answer fail", DEV_STS_FAIL, 0},
        {"on resourcebegin 1 answer nomemory", DEV_STS_LOWMEMORY, 0},
        {"on getoutput 3 mute", DEV_STS_FAIL, 1, s_inProcess},
        {"on getoutput 3 die", DEV_STS_FAIL, 1, s_hosted},
    };
    for (const Case& test : cases) {
        if (test.call != nullptr && test.call != GetParam()) {
            continue;
        }
        SCOPED_TRACE(test.line);
        MirelSession session(test.line.c_str(), GetParam());
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        std::vector<ScannedImage> images;
        EXPECT_EQ(session.ScanOneSheet(&images), test.status);
        EXPECT_EQ(images.size(), test.images);
        images.clear();
        // If the fault is permanent, or if a new process reads the same script, the next scan
        // fails, too.
        const bool isSame = test.call == s_hosted || test.line.ends_with(same);
        EXPECT_EQ(session.ScanOneSheet(&images), isSame ? DEV_STS_FAIL : DEV_STS_ENDOFJOB);
        EXPECT_EQ(images.size(), isSame ? 1u : 2u);
    }
    fs::remove(nonsense);
    fs::remove(same);
}

// If the imaging component hangs, the driver stops waiting for it. If the component ran in a
// separate process, the driver starts a new process. Otherwise, the driver continues without the
// component.
TEST_P(MirelInBothProcesses, AHangingComponentIsAbandoned)
{
    const bool isHosted = GetParam() == s_hosted;
    MirelSession session(isHosted ? "on setinput 2 hang" : "on setinput 2 delay 100000",
                         GetParam());
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    EXPECT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    ASSERT_TRUE(
        WaitUntil([&] { return session.Log().find("setinput waits") != std::string::npos; }));
    EXPECT_EQ(session.device.Scan().GetOutput(&output), DEV_STS_NOIMAGEAVAILABLE);
    session.device.Scan().End();
    session.device.ResourceEnd();
    session.ControlSimulator("sheets 1");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.Next(&output), DEV_STS_SUCCESS);
}

TEST_P(MirelInBothProcesses, ABusyComponentIsKept)
{
    MirelSession session("on getdebuglog delay 300", GetParam());
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.StartLogPackage();
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
    EXPECT_EQ(CountOccurrences(session.Log(), "-mirel images=0 sessionbegin "), 1);
}

// A front end may handle Ctrl+C and continue to scan. The imaging component's process, which
// receives the signal as well, must not end.
TEST(Mirel, ContinuesAfterCtrlC)
{
    ASSERT_EQ(setpgid(0, 0), 0); // so that the signal reaches only this test
    signal(SIGINT, [](int) {});
    MirelSession session("", s_hosted, {"sheets 5"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    kill(0, SIGINT);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 9u);
}

// The imaging component can also hang while it returns its log. The session must still end.
TEST_P(MirelInBothProcesses, AComponentThatHangsInItsLogIsAbandoned)
{
    MirelSession session("on getdebuglog 1 hang", GetParam());
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.StartLogPackage();
    session.device.SessionEnd();
    session.device.InterfaceClose();
    EXPECT_THAT(session.Log(), HasSubstr(" interfaceclose "));
}

TEST(Mirel, OpensWithoutTheComponentOfTheFlatbed)
{
    const std::string feeder = "for tav900-mirel on interfaceopen answer fail";
    const std::string flatbed = "for tav900flatbed-mirel on sessionbegin answer fail";
    {
        MirelSession session(feeder.c_str(), s_inProcess, {"flatbed"}, "tav900");
        EXPECT_EQ(session.Open(), DEV_STS_FAIL);
        EXPECT_THAT(session.Log(), HasSubstr("tav900-mirel images=0 interfaceclose "))
            << "it may have begun things";
    }
    MirelSession session(flatbed.c_str(), s_inProcess, {"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_FALSE(session.database.Config().Exists("modeldirectoryflatbed"));
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
}

TEST(Mirel, IsStartedUpToThreeTimes)
{
    MirelSession session("die");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(session.Open(), DEV_STS_FAIL);
    // The driver waits before each of the two restarts of the imaging component.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

// When the driver closes the port for `ravexe`, another user can take over the port. `ravexe` must
// not connect to this user, so it must end first.
TEST(Mirel, KeepsItsPortUntilAProgramThatHasNotConnectedEnds)
{
    const RunningServices services;
    const std::string program = services.Tree().Path("ravexe");
    // Creates the file "waits", waits until nobody listens on the port, and creates the file
    // "late".
    TemporaryRoot::Write(program, R"(#!/bin/bash
port=$(printf ':%04X 00000000:0000 0A' "${4#port:}")
touch "${0%/*}/waits"
while grep -q "$port" /proc/net/tcp; do :; done
touch "${0%/*}/late"
)");
    fs::permissions(program, fs::perms::owner_all);
    OsPtr<DevMirelProcess> process = DevMirelProcess::StartProgram(program, "mirel");
    ASSERT_TRUE(WaitUntil([&] { return fs::exists(services.Tree().Path("waits")); }));
    process.reset();
    EXPECT_FALSE(fs::exists(services.Tree().Path("late")));
}

// Only the processing of images may take long. If the imaging component hangs in another task, the
// driver soon replaces it, and the next scan works.
TEST(Mirel, IsReplacedIfItHangsAtTheEndOfAScan)
{
    MirelSession session("on scanend 1 hang");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
    // The new process reads this empty script, so it doesn't hang.
    TemporaryRoot::Write(session.Tree().Path("mirel.txt"), "");
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
}

// When a session begins, the driver passes messages between the imaging component and the device
// library, which they need to work together.
TEST(Mirel, ExchangesMessagesWithTheDeviceLibrary)
{
    const std::string message = "/tmp/" + std::to_string(getpid()) + ".message";
    TemporaryRoot::Write(message, "<task bytes='0' id='1' reply='1'><reportstatus><status>success"
                                  "</status></reportstatus><reportmessage><gamma>7</gamma>"
                                  "</reportmessage></task>");
    MirelSession session(("on messagerelay 1 reply " + message).c_str(), s_inProcess);
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    fs::remove(message);
    EXPECT_THAT(session.Log(), HasSubstr("tav100 locks=1 messagerelay endofmessages <gamma>7"));
}

TEST(Mirel, GetsALanguageThatItSupports)
{
    for (const auto& [chosen, sent] : {std::pair(DB_ID_LANGUAGE_ENUM_DE_DEU, "de_deu"),
                                       std::pair(DB_ID_LANGUAGE_ENUM_FR_FRA, "en_usa")}) {
        MirelSession session("", s_inProcess);
        ASSERT_EQ(DbGetSetting(DB_ID_LANGUAGE).Set(chosen), DB_STS_SUCCESS);
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        EXPECT_THAT(session.Log(), testing::ContainsRegex("mirel .*sessionbegin .*<language>" +
                                                          std::string(sent)));
    }
}

// If the imaging component of the flatbed never works, the flatbed is used without it. Later
// sessions don't try to open the component again.
class BrokenFlatbedMirel : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Mirel, BrokenFlatbedMirel,
                         testing::Values("for tav900flatbed-mirel die",
                                         "for tav900flatbed-mirel on interfaceopen answer fail"));

TEST_P(BrokenFlatbedMirel, IsOpenedOnlyOnce)
{
    MirelSession session(GetParam(), s_hosted, {"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.device.SessionEnd();
    EXPECT_EQ(session.device.SessionBegin(), DEV_STS_SUCCESS);
    EXPECT_EQ(CountOccurrences(session.Log(), "tav900flatbed locks=0 interfaceopen"), 1);
}

TEST(Mirel, RepliesWithoutAStatusAreAccepted)
{
    const std::string reply = "/tmp/" + std::to_string(getpid()) + ".reply";
    TemporaryRoot::Write(reply, "<task bytes='0' id='1' reply='1'><reportinquiry></reportinquiry>"
                                "</task>");
    MirelSession session(
        ("on querysupport reply " + reply + "\non setupend reply " + reply).c_str(), s_inProcess);
    EXPECT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
    fs::remove(reply);
}

TEST(Mirel, IsNotUsedForScansThatOnlyCountSheets)
{
    MirelSession session("", s_inProcess);
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    DbGetSetting(DB_ID_COUNTONLYMODE).SetFromScanner(DB_ID_COUNTONLYMODE_ENUM_TRUE);
    EXPECT_EQ(session.ScanOneSheet(), DEV_STS_ENDOFJOB);
    EXPECT_THAT(session.ReadMirelCommands(), Not(testing::Contains("scanbegin")));
    EXPECT_EQ(OsXmlReadElement(session.device.PassThroughMirel(
                                   "<passthroughravexe><getfreememory/></passthroughravexe>"),
                               "freememory"),
              "1800000000");
}

// Even if the replies of the imaging component are damaged, the functions of the driver return, and
// the scanner can be opened again.
TEST(Mirel, DamagedRepliesAreTolerated)
{
    const std::string replies[] = {
        "<task bytes='0' id='1' reply='1'><reportstatus><status>success</status></reportstatus>"
        "<reportimage><imagefilename>/tmp/none</imagefilename><imageformat>bw</imageformat>"
        "</reportimage></task>",
        "<task bytes='0' id='1' reply='1'><reportstatus><status>success</status></reportstatus>"
        "<reportinquiry><enum><id>language</id><value>en_usa</value></enum></reportinquiry>"
        "<reportmessage>text</reportmessage></task>",
    };
    std::minstd_rand random(7);
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        const std::string file = "/tmp/" + std::to_string(getpid()) + ".damaged";
        TemporaryRoot::Write(file, DamageText(replies[round % 2], random));
        std::string script;
        for (const char* const task :
             {"interfaceopen", "sessionbegin", "querysupport", "getversion", "messagerelay",
              "resourcebegin", "setupbegin", "scanbegin", "setinput", "getoutput", "scanend"}) {
            if (random() % 3 == 0) {
                script += std::string("on ") + task + " reply " + file + "\n";
            }
        }
        MirelSession session(script.c_str(), s_inProcess, {"sheets 1"});
        if (session.Open() == DEV_STS_SUCCESS) {
            std::ignore = session.ScanOneSheet(); // some scans succeed
        }
        fs::remove(file);
    }
}

TEST(Mirel, KeepsPatchSheetsThatSwitchNothing)
{
    MirelSession session("", s_inProcess, {"sheet 1 patch patchtype2"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ScanOneSheet(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 2u);
}

// The imaging component may return the scanner's own file as its output. The driver must not
// release this file before the caller has read it.
TEST(Mirel, CanReturnTheFilesOfTheScanner)
{
    MirelSession session("pass", s_inProcess, {"sheets 20"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput image;
    int images = 0;
    for (EDEVSTS status = session.Next(&image); status != DEV_STS_ENDOFJOB;
         status = session.Next(&image)) {
        if (status != DEV_STS_SUCCESS) {
            ASSERT_EQ(status, DEV_STS_ENDOFSHEET);
            continue;
        }
        const std::string file = OsXmlReadElement(image.text, "imagefilename");
        ASSERT_TRUE(fs::exists(file)) << images;
        session.device.Scan().ImageEnd(file);
        ++images;
    }
    EXPECT_EQ(images, 40) << "the scanner has room for a few only";
}
