// Tests of the maintenance of a scanner: calibration, diagnostics, logs and reset.

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

#include "dev/dev_calibration.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_devicelog.h"
#include "dev/dev_diagnostics.h"
#include "dev/dev_logpackage.h"
#include "dev/dev_messages.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/document/os_xmlelement.h"
#include "tests/dev/device_session.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// ---- Calibration

class Calibration : public DeviceSession, public testing::Test {
protected:
    Calibration()
    {
        EXPECT_EQ(Open(), DEV_STS_SUCCESS);
        EXPECT_EQ(device.ResourceBegin(true), DEV_STS_SUCCESS);
    }
    EDEVSTS Run()
    {
        DevCalibration& calibration = device.Calibration();
        EXPECT_EQ(calibration.Run(), DEV_STS_SUCCESS);
        EXPECT_TRUE(WaitUntil([&] { return calibration.GetStatus() != DEV_STS_BUSY; }));
        return calibration.GetStatus();
    }
};

TEST_F(Calibration, ReturnsItsResultAndEndsOnce)
{
    struct Case {
        const char* line;
        EDEVSTS result;
    };
    constexpr Case cases[] = {{"sheets 1", DEV_STS_SUCCESS},
                              {"on calibraterun 1 answer paperjam", DEV_STS_PAPERJAM},
                              {"on calibraterun 1 answer multifeed", DEV_STS_DOUBLEDOCUMENT},
                              {"on calibraterun 1 answer coveropen", DEV_STS_FAIL},
                              {"on calibrateend 1 answer fail", DEV_STS_FAIL}};
    int ends = 0;
    for (const auto& [line, result] : cases) {
        SCOPED_TRACE(line);
        ControlSimulator("sheets 1");
        ControlSimulator(line);
        ASSERT_EQ(device.Calibration().Begin(), DEV_STS_SUCCESS);
        EXPECT_EQ(Run(), result);
        EXPECT_EQ(device.Calibration().End(), DEV_STS_SUCCESS);
        EXPECT_EQ(CountOccurrences(Log(), " calibrateend "), ++ends);
    }
    EXPECT_STREQ(database.Config().GetString("magnificationtestresultfront"), "10012");

    ControlSimulator("sheets 1");
    ControlSimulator("on calibratebegin 1 answer busy");
    EXPECT_EQ(device.Calibration().Begin(), DEV_STS_BUSY);
    EXPECT_EQ(device.Calibration().Begin(), DEV_STS_SUCCESS) << "the scanner is free again";
}

TEST_F(Calibration, CanBeEndedWhileTheLampsWarmUp)
{
    ControlSimulator("warmup 30");
    ASSERT_EQ(device.Calibration().Begin(), DEV_STS_SUCCESS);
    EXPECT_THAT(FetchEventNames(), HasSubstr("lampswarming"));
    ASSERT_EQ(device.Calibration().Run(), DEV_STS_SUCCESS);
    EXPECT_EQ(device.Calibration().GetStatus(), DEV_STS_BUSY) << "from the first moment";
    EXPECT_EQ(device.Calibration().Run(), DEV_STS_BUSY);
    EXPECT_EQ(device.Calibration().Begin(), DEV_STS_BUSY);
    EXPECT_EQ(device.Calibration().End(), DEV_STS_SUCCESS);
    EXPECT_EQ(device.Calibration().GetStatus(), DEV_STS_CANCEL);
    EXPECT_EQ(CountOccurrences(Log(), " calibrateend "), 1);
    EXPECT_EQ(CountOccurrences(Log(), " calibraterun "), 0);
}

TEST_F(Calibration, WaitsForTheCalibrationSheet)
{
    ControlSimulator("sheets 0");
    database.Config().Add("paperdetectable");
    std::ignore = DbGetSetting(DB_ID_TRANSPORTAUTOSTART).Set(DB_ID_TRANSPORTAUTOSTART_ENUM_TRUE);
    const auto begin = [this](const auto& a_meanwhile) {
        std::thread other([&] {
            COsTime::Sleep(100);
            a_meanwhile();
        });
        const EDEVSTS status = device.Calibration().Begin();
        other.join();
        return status;
    };
    EXPECT_EQ(begin([this] { std::ignore = device.Calibration().End(); }), DEV_STS_CANCEL);
    EXPECT_EQ(CountOccurrences(Log(), " calibratebegin "), 0);
    EXPECT_EQ(CountOccurrences(Log(), " calibrateend "), 0) << "nothing has begun";
    EXPECT_EQ(begin([this] { ControlSimulator("sheets 1"); }), DEV_STS_SUCCESS);
    EXPECT_EQ(CountOccurrences(Log(), " calibratebegin "), 1);
}

TEST_F(Calibration, SendsNothingToADisconnectedScanner)
{
    ASSERT_EQ(device.Calibration().Begin(), DEV_STS_SUCCESS);
    ControlSimulator("offline");
    ASSERT_TRUE(WaitUntil([this] { return !device.Events().IsOnline(); }));
    const std::string before = Log();
    EXPECT_EQ(device.Calibration().Run(), DEV_STS_FAIL);
    EXPECT_EQ(device.Calibration().End(), DEV_STS_FAIL);
    EXPECT_EQ(device.Calibration().Reset(), DEV_STS_FAIL);
    EXPECT_EQ(device.Calibration().Begin(), DEV_STS_FAIL);
    EXPECT_EQ(Log(), before);
}

// ---- Diagnostics

TEST(Diagnostics, CountsCallsAndEndsWithTheConnection)
{
    DeviceSession session({}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    DevDiagnostics& diagnostics = session.device.Diagnostics();
    EXPECT_EQ(diagnostics.End(), DEV_STS_SUCCESS);
    EXPECT_EQ(diagnostics.Begin(true), DEV_STS_SUCCESS);
    EXPECT_FALSE(CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)) << "only for the window";
    EXPECT_EQ(diagnostics.Begin(false), DEV_STS_SUCCESS);
    EXPECT_TRUE(CDatabase::TestDbState(DB_STATE_DIAGNOSTICS));
    EXPECT_EQ(diagnostics.End(), DEV_STS_SUCCESS);
    EXPECT_EQ(diagnostics.End(), DEV_STS_SUCCESS);
    EXPECT_FALSE(CDatabase::TestDbState(DB_STATE_DIAGNOSTICS));
    EXPECT_EQ(CountOccurrences(session.Log(), " diagnosticbegin "), 1);
    EXPECT_EQ(CountOccurrences(session.Log(), " diagnosticend "), 1);

    ASSERT_EQ(diagnostics.Begin(false), DEV_STS_SUCCESS);
    session.ControlSimulator("offline");
    ASSERT_TRUE(WaitUntil([&] { return !session.device.Events().IsOnline(); }));
    EXPECT_EQ(diagnostics.End(), DEV_STS_FAIL);
    EXPECT_FALSE(CDatabase::TestDbState(DB_STATE_DIAGNOSTICS));
    session.ControlSimulator("online");
    ASSERT_TRUE(WaitUntil([&] { return session.device.Events().IsOnline(); }));
    EXPECT_EQ(diagnostics.Begin(false), DEV_STS_SUCCESS);
    EXPECT_EQ(CountOccurrences(session.Log(), " diagnosticbegin "), 3) << "it begins anew";
}

TEST(Diagnostics, SettingsMovePartsOfTheScanner)
{
    DeviceSession session({"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.device.Diagnostics().Begin(false), DEV_STS_SUCCESS);
    std::ignore = DbGetSetting(DB_ID_FIRMWARE).Set(DB_ID_FIRMWARE_ENUM_ADF);
    const DbSetting elevator = DbGetSetting(DB_ID_DIAGELEVATOR);
    ASSERT_EQ(elevator.Set(DB_ID_DIAGELEVATOR_ENUM_UP), DB_STS_SUCCESS);
    DeviceLog inputs;
    ASSERT_EQ(session.device.Diagnostics().ReadSensorStates(&inputs), DEV_STS_SUCCESS);
    EXPECT_THAT(inputs.text, HasSubstr("diagelevator: up\n"));

    // The carriage of the flatbed moves back and forth, and doesn't stop at the ends.
    std::ignore = DbGetSetting(DB_ID_FIRMWARE).Set(DB_ID_FIRMWARE_ENUM_FLATBED);
    const DbSetting carriage = DbGetSetting(DB_ID_DIAGFLATBED);
    ASSERT_EQ(carriage.Set(DB_ID_DIAGFLATBED_ENUM_CYCLE), DB_STS_SUCCESS);
    const auto moves = [&](const char* a_place) {
        return CountOccurrences(session.Log(),
                                std::string("<diagnosticvalue>") + a_place + "</diagnosticvalue>");
    };
    EXPECT_TRUE(WaitUntil([&] { return moves("end") > 2 && moves("home") > 2; }));
    EXPECT_EQ(carriage.GetNumber(), DB_ID_DIAGFLATBED_ENUM_CYCLE) << "wherever it is";
    ASSERT_EQ(carriage.Set(DB_ID_DIAGFLATBED_ENUM_HOME), DB_STS_SUCCESS);
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    const int before = moves("end");
    ASSERT_TRUE(WaitForOtherThreadsToPoll());
    EXPECT_EQ(moves("end"), before);
}

TEST(Diagnostics, IgnoresPartsThatTheModelLacks)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    std::string value = "up";
    EXPECT_EQ(session.device.Diagnostics().Run("diagelevator", &value), DEV_STS_SUCCESS);
    EXPECT_THAT(session.Log(), Not(HasSubstr(" diagnosticrun ")));
    value = "on";
    EXPECT_EQ(session.device.Diagnostics().Run("diagclearflash", &value), DEV_STS_SUCCESS);
    EXPECT_THAT(session.Log(), HasSubstr(" diagnosticrun "));
    EXPECT_THAT(session.Log(), Not(HasSubstr("<diagnosticvalue>"))) << "it has none";
}

// ---- Logs

TEST(DeviceLogs, AllKindsCanBeRead)
{
    DeviceSession session({}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    const auto get = [&](int a_kind) {
        DeviceLog log;
        log.kind = a_kind;
        EXPECT_EQ(session.device.GetLog(&log, true), DEV_STS_SUCCESS) << a_kind;
        return log;
    };
    EXPECT_EQ(get(DB_ID_LOG_ENUM_VERSION).text, "tav900 version\nfirmware: 1.4.2\n");
    const DeviceLog trace = get(DB_ID_LOG_ENUM_TRACE);
    EXPECT_EQ(trace.text, "tav900 trace\n") << "without the head of its file";
    EXPECT_EQ(trace.size, trace.text.size());
    EXPECT_EQ(trace.otherFiles.size(), 1u);
    EXPECT_EQ(get(DB_ID_LOG_ENUM_DRIVERDEBUG).file, COsCfg::GetText(OS_CFGTAG_TAV_LOG));
    EXPECT_THAT(get(DB_ID_LOG_ENUM_SCANNERDEBUG).text, HasSubstr("serialnumber: SIM00001"));

    // If the file of a log can't be read, GetLog fails.
    const std::string reply = session.Tree().Path("reply.xml");
    TemporaryRoot::Write(reply, "<task bytes='0' id='0' reply='0'><reportstatus><status>success"
                                "</status></reportstatus><reportlog><logtype>activity</logtype>"
                                "<filename>/nowhere</filename></reportlog></task>");
    session.ControlSimulator(("on getlog reply " + reply).c_str());
    DeviceLog log;
    log.kind = DB_ID_LOG_ENUM_ACTIVITY;
    EXPECT_EQ(session.device.GetLog(&log, true), DEV_STS_FAIL);
}

TEST(DeviceLogs, OnlySomeKindsCanBeCleared)
{
    struct Case {
        const char* type;
        const char* sent; // type of log that the scanner must clear; empty if none
        EDEVSTS status = DEV_STS_SUCCESS;
    };
    constexpr Case cases[] = {{"meter", ""},
                              {"operator", "activity"},
                              {"driverdebug", "debug"},
                              {"about", "", DEV_STS_FAIL},
                              {"nonsense", "", DEV_STS_FAIL}};
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    for (const auto& [type, sent, status] : cases) {
        SCOPED_TRACE(type);
        const size_t before = session.Log().size();
        EXPECT_EQ(session.device.ClearLog(type), status);
        EXPECT_EQ(OsXmlReadElement(session.Log().substr(before), "logtype"), sent);
    }
}

// ---- Log packages

static DevLogPackageOptions CreateLogPackageOptions(const std::string& a_packagePath)
{
    return {.file = a_packagePath, .text = "It hums", .isFromDriver = true};
}

TEST(LogPackage, ContainsTheUsersTextAndTheLogsOfTheScanner)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    const std::string file = session.Tree().Path("logs.qnl");
    const fs::path service =
        COsCfg::GetText(OS_CFGTAG_ROOT_PATH) + std::string("/vuscannerservice");
    fs::create_directories(service);
    TemporaryRoot::Write(service / "service.log", "no filters");
    ASSERT_EQ(session.device.GetLogPackage().Save(CreateLogPackageOptions(file)), DEV_STS_SUCCESS);
    const std::string folder = session.Tree().Path("unpacked");
    ASSERT_EQ(COsFile::Unpackage(folder.c_str(), file.c_str(), false, nullptr, false),
              OS_STS_SUCCESS);
    std::string text;
    std::string activity;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        std::string* const content = name == "text.log"              ? &text
                                     : name.starts_with("activity_") ? &activity
                                                                     : nullptr;
        if (content != nullptr) {
            *content = TemporaryRoot::Read(entry.path());
        }
    }
    EXPECT_EQ(text, "It hums");
    EXPECT_THAT(activity, HasSubstr("tav100 activity"));
    EXPECT_TRUE(fs::exists(folder + "/vuscannerservice/service.log"));
}

TEST(LogPackage, IsCreatedInTheBackgroundOneAtATime)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    const std::string file = session.Tree().Path("logs.qnl");
    DevLogPackage& package = session.device.GetLogPackage();
    const auto act = [&](const char* a_action) {
        std::string report;
        const EDEVSTS status =
            package.BeginQueryOrCancelPackage(a_action, CreateLogPackageOptions(file), &report);
        return status == DEV_STS_SUCCESS ? report : CDev::GetLexiconStatus(status);
    };
    const auto status = [&] { return OsXmlReadElement(act("status"), "proressstatus"); };
    EXPECT_EQ(act("cancel"), "") << "there is nothing to cancel";
    EXPECT_EQ(act("nonsense"), "fail");
    EXPECT_EQ(act("begin"), "");
    EXPECT_EQ(act("begin"), "busy");
    EXPECT_EQ(package.Save(CreateLogPackageOptions(file)), DEV_STS_BUSY);
    // Other processes must not use the folder for the collected files in the meantime.
    EXPECT_TRUE(OsIsLockFileHeld(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) +
                                 std::string("/qnlog_data.lock")));
    EXPECT_EQ(status(), "notcomplete");
    ASSERT_TRUE(WaitUntil([&] { return status() != "notcomplete"; }));
    const std::string report = act("status");
    EXPECT_EQ(OsXmlReadElement(report, "proressstatus"), "success");
    EXPECT_EQ(OsXmlReadElement(report, "progressstepssofar"), "3");
    EXPECT_EQ(OsXmlReadElement(report, "size"), std::to_string(fs::file_size(file)));

    fs::remove(file);
    EXPECT_EQ(act("begin"), "");
    EXPECT_EQ(act("cancel"), "");
    ASSERT_TRUE(WaitUntil([&] { return status() != "notcomplete"; }));
    EXPECT_EQ(status(), "cancel");
    EXPECT_FALSE(fs::exists(file));
    EXPECT_THAT(session.Log(), HasSubstr("locks=0 "));
}

// A front end can name the folder for the collected logs. LogPackage first deletes the content of
// this folder, so the name must not lead to a folder of other programs.
TEST(LogPackage, ChangesNothingOutsideItsFolders)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH);
    const std::string beside = fs::path(root).parent_path() / "qnlog_data/keep";
    fs::create_directories(fs::path(beside).parent_path());
    TemporaryRoot::Write(beside, "mine");
    DevLogPackageOptions order = CreateLogPackageOptions("");
    order.folder = "..";
    order.isWithoutPackage = true;
    EXPECT_EQ(session.device.GetLogPackage().Save(order), DEV_STS_SUCCESS);
    EXPECT_TRUE(fs::exists(beside));
    EXPECT_EQ(TemporaryRoot::Read(root + "/__/qnlog_data/text.log"), "It hums");
}

// ---- The end of a session

TEST(DeviceSession, EndsRunningOperations)
{
    DeviceSession session({"warmup 30"}, "tav900");
    // When a process starts its first additional thread, a sanitizer starts a thread of its own.
    // Make this happen now, because this test counts the threads.
    std::thread([] {}).join();
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.device.ResourceBegin(true), DEV_STS_SUCCESS);
    const int threads = CountThreads();
    ASSERT_EQ(session.device.Calibration().Begin(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.device.Calibration().Run(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.device.Diagnostics().Begin(false), DEV_STS_SUCCESS);
    std::string report;
    ASSERT_EQ(session.device.GetLogPackage().BeginQueryOrCancelPackage(
                  "begin", CreateLogPackageOptions(session.Tree().Path("logs.qnl")), &report),
              DEV_STS_SUCCESS);
    session.device.SessionEnd();
    EXPECT_TRUE(WaitForThreadCount(threads));
    EXPECT_FALSE(CDatabase::TestDbState(DB_STATE_DIAGNOSTICS));
    EXPECT_EQ(session.device.Calibration().GetStatus(), DEV_STS_CANCEL);
}

// ---- Reset

TEST(ScannerReset, SavesTheOldLogs)
{
    struct Case {
        const char* model;
        bool isByItself;
    };
    for (const auto& [model, isByItself] : {Case{"tav100", false}, Case{"tav900", true}}) {
        SCOPED_TRACE(model);
        DeviceSession session({"config serialnumber A-1"}, model);
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        ASSERT_EQ(session.device.ResetScanner(), DEV_STS_SUCCESS);
        const std::string record = TemporaryRoot::Read(
            std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) + "/A-1.log");
        EXPECT_THAT(record, HasSubstr("[System Information]\r\n"));
        EXPECT_THAT(record, HasSubstr("[Version]\r\n" + std::string(model) + " version"));
        EXPECT_THAT(record, HasSubstr("[Log]\r\n" + std::string(model) + " activity"));
        EXPECT_EQ(CountOccurrences(session.Log(), " eolreset "), isByItself);
        EXPECT_EQ(CountOccurrences(session.Log(), " clearlog "), !isByItself);
        EXPECT_EQ(CountOccurrences(session.Log(), "<meterpagecount>0</meterpagecount>") > 0,
                  !isByItself);
    }
}

TEST(ScannerReset, ReportsWhyItFailed)
{
    {
        DeviceSession session({"on eolreset answer busy"}, "tav900");
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        EXPECT_EQ(session.device.ResetScanner(), DEV_STS_BUSY);
        EXPECT_THAT(session.device.Messages().GetLastError(), HasSubstr("could not finish"));
    }
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.ControlSimulator("on clearlog 1 answer fail");
    EXPECT_EQ(session.device.ResetScanner(), DEV_STS_FAIL);
    EXPECT_THAT(session.device.Messages().GetLastError(), HasSubstr("log can't be cleared"));
    EXPECT_THAT(session.Log(), Not(HasSubstr("<meterpagecount>")));
    session.ControlSimulator("on setconfig answer fail");
    EXPECT_EQ(session.device.ResetScanner(), DEV_STS_FAIL);
    EXPECT_THAT(session.device.Messages().GetLastError(), HasSubstr("meters can't be cleared"));
}
