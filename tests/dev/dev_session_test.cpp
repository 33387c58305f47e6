// Tests of the device session with the simulator, without DriverEntry.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "drv/window/drv_cdrvassistant.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"
#include "os/usb/os_cosusb.h"
#include "tests/dev/device_session.h"
#include "tests/support/thread_count.h"
#include "tests/support/wait_until.h"

using testing::HasSubstr;

TEST(DeviceSession, ScansBothSidesOfEachSheetRepeatedly)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(OsXmlReadElement(session.device.Events().GetInquiry(), "id"), "model");
    for (int scan = 0; scan < 2; ++scan) {
        session.ControlSimulator("sheets 3");
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        std::vector<ScannedImage> images;
        EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
        ASSERT_EQ(images.size(), 6u);
        for (int i = 0; i < 6; ++i) {
            EXPECT_EQ(images[i]["cameratype"], i % 2 == 0 ? "front" : "rear");
            EXPECT_EQ(images[i].sheet, 1 + 3 * scan + i / 2); // counted since the session began
        }
        EXPECT_EQ(session.device.Scan().GetStatistics().sheet,
                  "Sheet " + std::to_string(3 + 3 * scan) + " : Rear");
        DevScanOutput output;
        EXPECT_EQ(session.Next(&output), DEV_STS_ENDOFJOB); // the same status again after the end
        session.device.Scan().End();
        session.device.ResourceEnd();
    }
    // The device library's session is ended only when the next one begins.
    session.device.SessionEnd();
    ASSERT_EQ(session.device.SessionBegin(), DEV_STS_SUCCESS);
    session.ControlSimulator("sheets 1");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
    EXPECT_EQ(CountOccurrences(session.Log(), " sessionend "), 1);
}

// Image data isn't copied. It remains in the device library's file until the caller releases the
// image.
TEST(DeviceSession, ImagesStayInTheirFilesUntilTheyAreReleased)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput first;
    ASSERT_EQ(session.Next(&first), DEV_STS_SUCCESS);
    const std::string file = OsXmlReadElement(first.text, "imagefilename");
    EXPECT_EQ(std::to_string(std::filesystem::file_size(file)),
              OsXmlReadElement(first.text, "imagesize"));
    session.device.Scan().ImageEnd(file);
    EXPECT_TRUE(WaitUntil([&] { return !std::filesystem::exists(file); }));
}

TEST(DeviceSession, SavesCopiesOfImagesForDebugging)
{
    DeviceSession session({"sheets 1"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.database.GetDebugSettings()->imagesToApplication = "on";
    const std::filesystem::path folder =
        std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/images";
    std::filesystem::create_directories(folder); // as if left by an earlier scan
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
    int copies = 0;
    for (const auto& copy : std::filesystem::directory_iterator(folder)) {
        copies += copy.path().extension() == ".tif" && copy.file_size() > 0 ? 1 : 0;
    }
    EXPECT_EQ(copies, 2);
}

// The settings determine how many images the scanner may store. With a smaller number, the scanner
// needs less memory.
TEST(DeviceSession, TheNumberOfStoredImagesDependsOnTheSettings)
{
    struct Case {
        const char* forced;
        bool isTwoSided;
        bool isPreview;
        const char* count;
    };
    constexpr Case cases[] = {{"0", true, false, "6"},
                              {"0", false, false, "3"},
                              {"5", false, false, "5"},
                              {"5", true, false, "10"},
                              {"5", true, true, "4"}};
    DeviceSession session({"sheets 100"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    for (const auto& [forced, isTwoSided, isPreview, count] : cases) {
        std::ignore =
            g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_IMAGE_CACHE_SIZE, forced);
        std::ignore = DbGetSetting(DB_ID_INPUTDOCUMENT)
                          .Set(isTwoSided ? DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED
                                          : DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        std::ignore =
            DbGetSetting(DB_ID_PREVIEWMODE)
                .Set(isPreview ? DB_ID_PREVIEWMODE_ENUM_TRUE : DB_ID_PREVIEWMODE_ENUM_FALSE);
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        DevScanOutput output;
        ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
        session.device.Scan().End();
        const std::string log = session.Log();
        EXPECT_EQ(OsXmlReadElement(log.substr(log.rfind("<imagebuffercount>")), "imagebuffercount"),
                  count);
    }
}

TEST(DeviceSession, ClosingDuringAScanReleasesAllResources)
{
    std::string log;
    // When a process starts its first additional thread, a sanitizer starts a thread of its own.
    // Make this happen now, because this test counts the threads.
    std::thread([] {}).join();
    const int threads = CountThreads();
    {
        DeviceSession session({"sheets 500"});
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        ASSERT_EQ(session.device.ResourceLock(), DEV_STS_SUCCESS);
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        DevScanOutput output;
        ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
        session.device.Scan().End();
        session.device.ResourceEnd();
        session.device.SessionEnd();
        log = session.Log();
        // This scan is still running when the session is destroyed.
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    }
    EXPECT_TRUE(WaitForThreadCount(threads));
    const std::string last = log.substr(log.rfind("locks="), 8);
    EXPECT_EQ(last, "locks=0 ");
}

TEST(DeviceSession, ReportsWhyAScanEnded)
{
    struct Case {
        const char* line;
        EDEVSTS status;
        size_t images;
        const char* event;
        const char* error;
    };
    constexpr Case cases[] = {
        {"on getoutput 4 answer paperjam", DEV_STS_PAPERJAM, 2, "paperjam ", "Paper Jam"},
        {"on getoutput 4 answer multifeed", DEV_STS_DOUBLEDOCUMENT, 2, "multifeed ",
         "Multi-Page Paper Feed Detected"},
        {"on getoutput 1 answer coveropen", DEV_STS_COVEROPEN, 0, "imageavailable ", ""},
        {"on getoutput 2 answer strange", DEV_STS_FAIL, 1, "imageavailable ", "Unknown Error"},
        {"on getoutput 2 answer disconnected", DEV_STS_DISCONNECTED, 1, "deviceoffline ", ""},
        {"on scanbegin 1 answer busy", DEV_STS_BUSY, 0, "imageavailable ", ""},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.line);
        DeviceSession session({test.line});
        ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
        session.device.Events().SetImageEventsAllowed(true);
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        std::vector<ScannedImage> images;
        EXPECT_EQ(session.ReleaseRemainingImages(&images), test.status);
        EXPECT_EQ(images.size(), test.images);
        session.device.Scan().End();
        EXPECT_EQ(session.FetchEventNames(), test.event);
        EXPECT_EQ(session.device.Messages().GetLastError(), test.error);
    }
}

TEST(DeviceSession, AStopDeliversTheSheetsThatWereScanned)
{
    DeviceSession session({"sheets 500"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.device.Scan().RequestStop(DEV_STOPACTION_DEVICE), DEV_STS_CANCEL);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    EXPECT_EQ(session.device.Scan().RequestStop(DEV_STOPACTION_DEVICE), DEV_STS_SUCCESS);
    session.device.Scan().ImageEnd(OsXmlReadElement(output.text, "imagefilename"));
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size() % 2, 1u); // these and the image above are complete sheets
    EXPECT_EQ(CountOccurrences(session.Log(), " scanrequeststop "), 1);
}

TEST(DeviceSession, WaitsForPaper)
{
    DeviceSession session({"sheets 0"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    EXPECT_EQ(session.device.Scan().GetOutput(&output), DEV_STS_NOIMAGEAVAILABLE);
    session.ControlSimulator("sheets 1");
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 2u);
}

TEST(DeviceSession, CanScanAgainAfterADisconnection)
{
    DeviceSession session({"sheets 500"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    DevScanOutput output;
    ASSERT_EQ(session.Next(&output), DEV_STS_SUCCESS);
    session.ControlSimulator("offline");
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_DISCONNECTED);
    EXPECT_TRUE(WaitUntil([&] { return !session.device.Events().IsOnline(); }));
    session.device.ApplyChangesFromDeviceLibraries();
    EXPECT_EQ(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber(), DB_ID_DEVICEONLINE_ENUM_FALSE);
    session.device.Scan().End();
    EXPECT_EQ(session.device.SetAttributes(false, false), DEV_STS_DISCONNECTED);
    EXPECT_EQ(session.FetchEventNames(), "deviceoffline ");

    session.ControlSimulator("online");
    EXPECT_TRUE(WaitUntil([&] { return session.device.Events().IsOnline(); }));
    session.ControlSimulator("sheets 1");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
}

TEST(DeviceEvents, AreQueuedBeforeTheScanIsWoken)
{
    const RunningServices services;
    std::string report;
    CDevEvents events(
        [&] {
            COsXmlTask reply(nullptr, 0);
            events.MoveEventsToReply(&reply);
            report = reply.GetTaskBuffer();
        },
        {});
    events.SetLibraryLoaded(DB_ID_FIRMWARE_ENUM_ADF, true);
    events.SetDeviceConnected(DB_ID_FIRMWARE_ENUM_ADF, false);
    EXPECT_THAT(report, HasSubstr("deviceoffline"));
}

TEST(DeviceSession, OpensWhenTheScannerIsConnectedLater)
{
    DeviceSession session({"on sessionbegin 1 answer notcomplete"});
    ASSERT_EQ(session.Open(), DEV_STS_NOTCOMPLETE);
    EXPECT_EQ(session.device.SetAttributes(false, false), DEV_STS_DISCONNECTED);
    EXPECT_EQ(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber(), DB_ID_DEVICEONLINE_ENUM_FALSE);
    session.ControlSimulator("online");
    EXPECT_TRUE(WaitUntil([&] {
        session.device.ApplyChangesFromDeviceLibraries();
        return !session.device.Events().GetInquiry().empty();
    }));
    EXPECT_EQ(session.FetchEventNames(), "deviceonline opencomplete ");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
}

TEST(DeviceSession, OpensWhenFeederAndFlatbedAreConnected)
{
    DeviceSession session({"flatbed", "on sessionbegin 1 answer notcomplete"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_NOTCOMPLETE);
    session.ControlSimulator("online");
    session.device.ApplyChangesFromDeviceLibraries();
    EXPECT_EQ(session.device.Events().GetInquiry(), "");
    session.ControlSimulator("online", "tav900flatbed");
    EXPECT_TRUE(WaitUntil([&] {
        session.device.ApplyChangesFromDeviceLibraries();
        return !session.device.Events().GetInquiry().empty();
    }));
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 6u);
}

// A flatbed in addition to the feeder has its own device library.
TEST(DeviceSession, SupportsAFlatbedInAdditionToTheFeeder)
{
    DeviceSession session({"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_TRUE(session.database.Config().Exists("modeldirectoryflatbed"));

    // The flatbed's library reports that a button was pressed. Only the feeder's library knows
    // which button, so the driver must query it.
    session.ControlSimulator("lose buttonevent\nbutton 4");
    session.ControlSimulator("button 1", "tav900flatbed");
    EXPECT_TRUE(WaitUntil([&] {
        session.device.ApplyChangesFromDeviceLibraries();
        return session.FetchEventNames() == "devicebutton ";
    }));
    const std::string log = session.Log();
    EXPECT_THAT(log, HasSubstr(" tav900 locks=1 getocpbutton "));
    EXPECT_THAT(log.substr(log.rfind(" tav900 ")), HasSubstr("locks=0 "));

    ASSERT_EQ(DbGetSetting(DB_ID_PAPERSOURCE).Set(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    ASSERT_EQ(images.size(), 1u);
    EXPECT_EQ(images[0]["cameraid"], "flatbed");
}

// If the flatbed is controlled by a driver of the operating system instead of a device library, the
// session only adds it to the list of connected scanners.
TEST(DeviceSession, AFlatbedWithASystemDriverIsOnlyListed)
{
    struct Case {
        const char* number;
        EOSSTS found;
    };
    for (const auto& [number, found] :
         {Case{"0815", OS_STS_SUCCESS}, Case{"99", OS_STS_FILENOTFOUND}}) {
        std::string folder; // the configuration points to it, so it must outlive the session
        DeviceSession session;
        folder = session.Tree().Path("own");
        std::string config = "<devdevicelist><devicelist><device><group>flatbed</group>"
                             "<devicetype>flatbedaccessory</devicetype><model>flat</model>"
                             "<devicefriendlyname>Morva flat</devicefriendlyname>"
                             "<minimumserialnumber>100</minimumserialnumber>"
                             "<usb><vid>0x1209</vid><pid>0x0002</pid></usb></device>"
                             "</devicelist></devdevicelist>";
        TemporaryRoot::Write(folder + "/device.dll.so", "library");
        ASSERT_EQ(COsResource::Update((folder + "/device.dll.so").c_str(), "DEVICECONFIG",
                                      OS_RESOURCETYPE_TEXT, config.size(), config.data(), false,
                                      nullptr),
                  OS_STS_SUCCESS);
        TemporaryRoot::Write(
            folder + "/flat/oslib/" + DbGetSetting(DB_ID_DEVICEDLL).GetString() + ".so", "");
        for (const auto& [tag, value] : {std::pair(OS_CFGTAG_HOME_DIRECTORY, folder.c_str()),
                                         std::pair(OS_CFGTAG_SYSTEM_DIRECTORY, folder.c_str()),
                                         std::pair(OS_CFGTAG_MODEL_DIRECTORY, "flat")}) {
            std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, value);
        }
        DbGetSetting(DB_ID_FIRMWARE)->SetDefaultLong(DB_ID_FIRMWARE_ENUM_FLATBED);
        session.database.Config().SetString("devicefilename", "flat");
        session.database.Config().SetString("devicefriendlyname", "Morva flat");
        session.database.Config().SetString("serialnumber", number);

        ASSERT_EQ(session.device.InterfaceOpen(DEV_DRIVER_WIA), DEV_STS_SUCCESS);
        EXPECT_EQ(session.device.SessionBegin(), DEV_STS_SUCCESS);
        EXPECT_EQ(COsUsb().IsResourceAvailable("flat"), found) << number;
    }
}

TEST(DeviceSession, AFailedSessionCanBeTriedAgain)
{
    DeviceSession session({"on sessionbegin 1 answer busy"});
    ASSERT_EQ(session.Open(), DEV_STS_BUSY);
    const std::string event = session.device.Events().GetName();
    session.device.InterfaceClose(); // as the driver does after a failure
    // The library is loaded again, so it fails again at the first <sessionbegin>.
    ASSERT_EQ(session.device.SessionBegin(), DEV_STS_BUSY);
    ASSERT_EQ(session.device.SessionBegin(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.device.Events().GetName(), event);
}

// If a lock remained, no other program could use the scanner.
TEST(DeviceSession, ReleasesTheScannerLockAfterFailures)
{
    {
        DeviceSession session({"on sessionbegin 1 answer fail"});
        EXPECT_NE(session.Open(), DEV_STS_SUCCESS);
        EXPECT_EQ(CountOccurrences(session.Log(), " resourcelock "), 1);
        EXPECT_EQ(CountOccurrences(session.Log(), " resourceunlock "), 1);
    }
    DeviceSession session({"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(CountOccurrences(session.Log(), " tav900 locks=0 resourceunlock "), 2)
        << "the library's own, too";
    session.ControlSimulator("on resourcelock 1 answer busy", "tav900flatbed");
    const size_t before = session.Log().size();
    EXPECT_EQ(session.device.ResourceLock(), DEV_STS_BUSY);
    EXPECT_THAT(session.Log().substr(before), HasSubstr(" tav900 locks=0 resourceunlock "));

    ASSERT_EQ(session.device.ResourceLock(), DEV_STS_SUCCESS);
    session.ControlSimulator("on resourceunlock 1 answer busy", "tav900");
    session.device.ResourceUnlock();
    session.device.SessionEnd();
    const std::string log = session.Log();
    EXPECT_THAT(log.substr(log.rfind(" tav900 ")), HasSubstr("locks=0 "));
}

TEST(DeviceSession, BlankSidesAreLeftOut)
{
    DeviceSession session({"sheet 2 blank rear"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    for (const int bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}) {
        std::ignore = DbGetSetting(DB_ID_BLANKPAGEMODE, bin).Set(DB_ID_BLANKPAGEMODE_ENUM_CONTENT);
        std::ignore = DbGetSetting(DB_ID_BLANKPAGECONTENT, bin).Set(1);
    }
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 5u);
    EXPECT_TRUE(session.device.Scan().HasDiscardedBlankImage());
    session.device.Scan().End();

    // With these values, it is unknown whether the image is blank, so it is delivered.
    const std::string reply = session.Tree().Path("image.xml");
    for (const char* const content : {"unknown", "-", "-1", "0.9", ""}) {
        TemporaryRoot::Write(
            reply, "<task bytes='0' id='1' reply='1'><reportstatus><status>success"
                   "</status></reportstatus><reportimage><cameratype>front</cameratype>"
                   "<imageformat>bw</imageformat><blankimagecontent>" +
                       std::string(content) + "</blankimagecontent></reportimage></task>");
        session.ControlSimulator(("sheets 1\non getoutput 1 reply " + reply).c_str());
        ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
        DevScanOutput image;
        EXPECT_EQ(session.Next(&image), DEV_STS_SUCCESS);
        EXPECT_EQ(OsXmlReadElement(image.text, "blankimagecontent"), content);
        session.device.Scan().End();
    }
}

// The scanner reports the end of a sheet after the last image of the sheet, and perhaps only when
// that image has been released.
TEST(DeviceSession, MarksTheLastImageOfASheet)
{
    DeviceSession session({"sheet 1 size 600 600", "sheet 2 size 600 600", "sheet 3 size 600 600"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.database.Config().Add("endofsheetreportimage");
    session.ControlSimulator(
        "on getoutput 3 delay 500"); // delays the reply for the end of the first sheet
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    ASSERT_EQ(images.size(), 6u);
    for (const ScannedImage& image : images) {
        EXPECT_EQ(image["endofsheet"], image["cameratype"] == "rear" ? "true" : "false");
    }
}

// The driver can't mark an image as the last one of its sheet until it knows that no other image
// follows. Here, the imaging component needs a long time to find out that the next image is blank.
TEST(DeviceSession, MarksTheLastImageIfProcessingTakesLong)
{
    DeviceSession session({"sheets 1", "sheet 1 blank rear"}, "tav100",
                          "pass\non setinput 2 delay 5500");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.database.Config().Add("endofsheetreportimage");
    std::ignore = DbGetSetting(DB_ID_BLANKPAGEMODE, DB_BIN_BITONAL_REAR)
                      .Set(DB_ID_BLANKPAGEMODE_ENUM_CONTENT);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    ASSERT_EQ(images.size(), 1u);
    EXPECT_EQ(images[0]["endofsheet"], "true");
}

// A scanner may store fewer images than the driver allows, or fail to release some. The driver must
// still return all images that the scanner can deliver.
TEST(DeviceSession, DeliversImagesOfAScannerWithLittleMemory)
{
    DeviceSession session({"on imageend answer fail"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.database.Config().Add("endofsheetreportimage");
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    for (int image = 1; image <= 6; ++image) {
        DevScanOutput output;
        EDEVSTS status = session.Next(&output);
        status = status == DEV_STS_ENDOFSHEET ? session.Next(&output) : status;
        ASSERT_EQ(status, DEV_STS_SUCCESS) << image;
        EXPECT_EQ(OsXmlReadElement(output.text, "endofsheet"), image % 2 == 0 ? "true" : "false");
        session.device.Scan().ImageEnd(OsXmlReadElement(output.text, "imagefilename"));
    }
}

TEST(DeviceSession, TheDriverAnswersTheScannersQuestion)
{
    // The delay leaves time for the answer to the scanner's question.
    DeviceSession session({"sheets 2", "on getoutput 4 delay 1000"});
    const std::string question = session.Tree().Path("question.xml");
    TemporaryRoot::Write(question,
                         "<task bytes='0' id='1' reply='1'><reportstatus><status>useraction"
                         "</status></reportstatus><useraction>goon</useraction></task>");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    session.ControlSimulator(("on getoutput 3 reply " + question).c_str());
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 4u);
    EXPECT_NE(session.Log().find(" userinput success <useraction>goon"), std::string::npos);
}

// ---- Events

TEST(DeviceSession, EventsAreQueuedForTheFrontEnd)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(session.FetchEventNames(), "");
    session.ControlSimulator("button 4");
    EXPECT_TRUE(WaitUntil([&] { return session.FetchEventNames() == "devicebutton "; }));

    session.device.Events().Set(
        DEV_EVENT_IMAGEAVAILABLE); // ignored before SetImageEventsAllowed(true)
    session.device.Events().LimitToButtonEvents(true);
    session.device.Events().Set(DEV_EVENT_PAPERJAM);
    session.device.Events().LimitToButtonEvents(false);
    EXPECT_EQ(session.FetchEventNames(), "");

    // Each image has its own event, because some front ends fetch one image for each event.
    session.device.Events().SetImageEventsAllowed(true);
    session.device.Events().Set(DEV_EVENT_IMAGEAVAILABLE);
    session.device.Events().Set(DEV_EVENT_IMAGEAVAILABLE);
    EXPECT_EQ(session.FetchEventNames(), "imageavailable imageavailable ");

    // There is one event too many for the queue, so the oldest one is dropped.
    for (int i = 0; i < 33; ++i) {
        session.device.Events().Set(i == 0 ? DEV_EVENT_UIBUTTON : DEV_EVENT_DEVICEBUTTON);
    }
    for (int i = 0; i < 40; ++i) { // only the first replaces an event of another kind
        session.device.Events().Set(DEV_EVENT_IMAGEAVAILABLE);
    }
    session.device.Events().Set(DEV_EVENT_DEVICEBUTTON);
    const std::string events = session.FetchEventNames();
    EXPECT_EQ(CountOccurrences(events, "imageavailable"), 1);
    EXPECT_EQ(CountOccurrences(events, "devicebutton"), 31);
    EXPECT_EQ(CountOccurrences(events, "uibutton"), 0);

    // Images of a disconnected scanner can't be fetched, so they aren't reported.
    session.device.Events().Set(DEV_EVENT_IMAGEAVAILABLE);
    session.device.Events().Set(DEV_EVENT_DEVICEOFFLINE);
    EXPECT_EQ(session.FetchEventNames(), "deviceoffline ");
}

// Buttons are pressed, and the front end queries events, while a scan is running.
TEST(DeviceSession, EventsAreReportedDuringAScan)
{
    DeviceSession session({"sheets 40"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS);
    std::atomic<bool> isOver = false;
    std::atomic<int> buttons = 0;
    std::thread frontEnd([&] {
        while (!isOver) {
            buttons += CountOccurrences(session.FetchEventNames(), "devicebutton");
        }
    });
    std::thread person([&] {
        for (int i = 0; i < 20; ++i) {
            session.ControlSimulator("button 1");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.ReleaseRemainingImages(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 80u);
    person.join();
    EXPECT_TRUE(WaitUntil([&] { return buttons == 20; }));
    isOver = true;
    frontEnd.join();
}

// ---- Settings

TEST(DeviceSession, SomeSettingsAreReadFromTheScanner)
{
    DeviceSession session({"config timedate 2026/01/31 09:05:00.000"});
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(DbGetSetting(DB_ID_TIMEDATE).GetString(), "2026/01/31 09:05:00.000");
    EXPECT_EQ(CountOccurrences(session.Log(), "<id>timedate</id>"), 1);
    EXPECT_EQ(CountOccurrences(session.Log(), " setconfig "), 0); // the value wasn't sent back

    ASSERT_EQ(DbGetSetting(DB_ID_ENERGYSTAR).Set(30), DB_STS_SUCCESS);
    EXPECT_EQ(CountOccurrences(session.Log(), "<lowpowermodetimeout>30</lowpowermodetimeout>"), 1);

    ASSERT_EQ(session.BeginScan(), DEV_STS_SUCCESS); // settings aren't read during a scan
    const int before = CountOccurrences(session.Log(), "<id>timedate</id>");
    DbGetSetting(DB_ID_TIMEDATE).GetString();
    EXPECT_EQ(CountOccurrences(session.Log(), "<id>timedate</id>"), before);
}

TEST(DeviceSession, SendsSingleTasksToTheScanner)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    CDev& device = session.device;
    struct Case {
        std::function<EDEVSTS()> act;
        const char* told;
    };
    const Case cases[] = {
        {[&] { return device.Sortappconfig("<a>1</a>"); },
         "passthroughtesselin success <sortappconfig><a>1</a></sortappconfig>"},
        {[&] { return device.Appinput("<a>2</a>"); },
         "passthroughtesselin success <appinput><a>2</a></appinput>"},
        {[&] { return device.SetOcpButtons("<a>4</a>"); },
         "setocpbuttons success <language>en_usa</language><a>4</a>"},
        {[&] { return device.DownloadBegin("/tmp/a<b", 5, 0); },
         "<filename><![CDATA[/tmp/a<b]]></filename><datasize>5</datasize>"},
        {[&] { return device.SetupBegin(false); },
         "setupbegin success <setupscan>false</setupscan>"},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(test.act(), DEV_STS_SUCCESS) << test.told;
        EXPECT_EQ(CountOccurrences(session.Log(), test.told), 1) << test.told << session.Log();
    }
    std::string meters;
    EXPECT_EQ(device.GetConsumableMeters(&meters), DEV_STS_SUCCESS);
    EXPECT_EQ(OsXmlReadElement(meters, "feedroller"), "1200");
    session.ControlSimulator("on getconsumablemeters answer busy");
    EXPECT_EQ(device.GetConsumableMeters(&meters), DEV_STS_BUSY);
    std::ignore = device.SetUpdateMeters(false);
    std::ignore = DbGetSetting(DB_ID_METERPAGECOUNT).Set(5);
    EXPECT_TRUE(device.SetUpdateMeters(false)) << "somebody keeps them";
    EXPECT_EQ(device.GetOcpButton(), 0);
    session.ControlSimulator("button 7");
    EXPECT_EQ(device.GetOcpButton(), 7);
}
