// Tests of the data that is stored for each scanner: its counters and the history of its scans.

#include "dev/data/dev_cdevdata.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "dev/data/dev_cdevdatacounts.h"
#include "os/document/os_xmlelement.h"
#include "tests/dev/device_session.h"
#include "tests/support/disk_faults.h"
#include "tests/support/running_driver.h"
#include "tests/support/second_process.h"
#include "tests/support/xml_values.h"

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace fs = std::filesystem;

static constexpr EDBID_FIRMWARE s_part = DB_ID_FIRMWARE_ENUM_ADF;

// ---- Several processes

SECOND_PROCESS(DataCounter)
{
    OsServicesStart(nullptr);
    for (int i = 0; i < std::stoi(a_args[0]); ++i) {
        DevDataFolderLock folder;
        if (folder.Open("tav100", "A1") != OS_STS_SUCCESS ||
            DevWriteFailureCounts(folder, {1, {}, 2}, true) != OS_STS_SUCCESS) {
            return 1;
        }
    }
    OsServicesStop();
    return 0;
}

SECOND_PROCESS(DataHolder)
{
    OsServicesStart(nullptr);
    DevDataFolderLock folder;
    std::puts(folder.Open("tav100", "A1") == OS_STS_SUCCESS ? "held" : "refused");
    std::fflush(stdout);
    pause();
    return 0;
}

TEST(DeviceData, CountersWorkWithSeveralAndKilledProcesses)
{
    const RunningServices services;
    {
        SecondProcess one("DataCounter", {"200"});
        SecondProcess other("DataCounter", {"200"});
        EXPECT_EQ(one.WaitForExit(), 0);
        EXPECT_EQ(other.WaitForExit(), 0);
    }
    SecondProcess holder("DataHolder");
    EXPECT_EQ(holder.ReadLine(), "held");
    holder.Kill();
    holder.WaitForExit();
    DevDataFolderLock folder;
    ASSERT_EQ(folder.Open("tav100", "A1"), OS_STS_SUCCESS);
    EXPECT_EQ(TemporaryRoot::Read(folder.GetPath("accumulators.xml")),
              "<accumulators>\n\t<multifeedcount>400</multifeedcount>\n"
              "\t<paperjamcount>0</paperjamcount>\n\t<othererrorcount>800</othererrorcount>\n"
              "</accumulators>");
    EXPECT_EQ(DevDataFolderLock().Open("tav100", "../other"), OS_STS_BADARGUMENT);
}

// ---- The history

class DeviceHistory : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(m_session.Open(), DEV_STS_SUCCESS);
        m_number = DbGetSetting(DB_ID_SERIALNUMBER).GetString();
    }

    void RecordScan(unsigned a_images)
    {
        m_session.device.GetScannerDataStore()->SaveScanResult(
            s_part, m_session.database,
            {.status = DEV_STS_ENDOFJOB, .start = OsSystemTime(), .images = a_images, .sheets = 1});
    }
    fs::path FindHistoryPath() const
    {
        const fs::path folder = m_session.Tree().Path("var/morva/tav100/data/" + m_number);
        for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
            if (entry.path().extension() == ".hst") {
                return entry.path();
            }
        }
        return {};
    }
    std::string ExecuteCommand(const std::string& a_command)
    {
        const char* reply = nullptr;
        m_session.device.GetScannerDataStore()->DataEntry(
            ("<task id='7'>" + a_command + "</task>").c_str(), &reply, &m_session.device);
        return OsXmlReadElement(reply, "status");
    }
    std::string ReadReport(const std::string& a_otherElements = "")
    {
        const std::string file = m_session.Tree().Path("report.xml");
        fs::remove(file);
        m_status = ExecuteCommand("<manageget><id>historyforserialnumber</id><serialnumber>" +
                                  m_number + "</serialnumber><filename>" + file + "</filename>" +
                                  a_otherElements + "</manageget>");
        return TemporaryRoot::Read(file);
    }
    std::vector<std::string> Images(const std::string& a_otherElements = "")
    {
        return GetXmlValues(ReadReport(a_otherElements), "totalimagecount");
    }
    // Runs a_work in a child process, so that a crash doesn't end the test.
    template <class Work>
    static void RunInChildProcess(Work a_work)
    {
        const pid_t child = fork();
        if (child == 0) {
            a_work();
            _exit(0);
        }
        waitpid(child, nullptr, 0);
    }

    DeviceSession m_session;
    std::string m_number;
    std::string m_status;
};

TEST_F(DeviceHistory, ReportsEachScanWithItsSettings)
{
    EXPECT_THAT(Images(), ElementsAre());
    EXPECT_EQ(m_status, "nodata");
    RecordScan(255);
    const uintmax_t size = fs::file_size(FindHistoryPath());
    RecordScan(256);
    EXPECT_LT(fs::file_size(FindHistoryPath()), size + 50) << "the settings are the same";
    ASSERT_EQ(DbGetSetting(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT).Set(-10), DB_STS_SUCCESS);
    RecordScan(65536);
    ASSERT_EQ(DbGetSetting(DB_ID_INPUTDOCUMENT).Set(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
              DB_STS_SUCCESS);
    RecordScan(1);
    const std::string report = ReadReport();
    EXPECT_EQ(m_status, "success");
    EXPECT_THAT(GetXmlValues(report, "totalimagecount"), ElementsAre("255", "256", "65536", "1"));
    EXPECT_THAT(GetXmlValues(report, "status"), Each("success"));
    EXPECT_THAT(GetXmlValues(report, "contrast.fc00"), ElementsAre("0", "0", "-10", "-10"));
    EXPECT_THAT(GetXmlValues(report, "windowenabled.fb00"),
                ElementsAre("true", "true", "true", "false"));
    EXPECT_THAT(GetXmlValues(report, "windowenabled.rb00"), Each("true"));
    EXPECT_THAT(Images("<timedate>2999/01/01 00:00:00</timedate>"), ElementsAre());
    EXPECT_EQ(m_status, "nodata");
    EXPECT_EQ(ExecuteCommand("<manageclear><id>historyforserialnumber</id><serialnumber>" +
                             m_number + "</serialnumber></manageclear>"),
              "success");
    EXPECT_THAT(Images(), ElementsAre());
}

TEST_F(DeviceHistory, ATruncatedFileReturnsAllCompleteScans)
{
    for (const unsigned images : {1, 2, 3}) {
        RecordScan(images);
    }
    const fs::path file = FindHistoryPath();
    const std::string whole = TemporaryRoot::Read(file);
    std::vector<size_t> cuts = {0, 1, 100, 272, 273, 274, 1000, whole.size() / 2};
    constexpr size_t lastScans = 100;
    for (size_t cut = whole.size() - lastScans; cut <= whole.size(); ++cut) {
        cuts.push_back(cut);
    }
    size_t before = 0;
    for (const size_t cut : cuts) {
        TemporaryRoot::Write(file, whole.substr(0, cut));
        const size_t scans = Images().size();
        EXPECT_LE(before, scans) << cut;
        EXPECT_EQ(m_status, cut == 0 ? "nodata" : scans == 0 ? "fail" : "success") << cut;
        before = scans;
    }
    EXPECT_EQ(before, 3U);
}

// Another user could have moved a scanned page to the path of the file that restores the history.
TEST_F(DeviceHistory, DoesNotCopyOtherFilesIntoTheHistory)
{
    RecordScan(1);
    const fs::path file = FindHistoryPath();
    TemporaryRoot::Write(file.string() + ".before", std::string("\1\0\0\0", 4) + "secret page");
    RecordScan(2);
    EXPECT_THAT(Images(), ElementsAre("1", "2"));
}

// A request with a mistyped serial number must not create a folder for that scanner.
TEST_F(DeviceHistory, IsEmptyForAnUnknownSerialNumber)
{
    const fs::path data = m_session.Tree().Path("var/morva/tav100/data");
    m_number = "TYPO";
    EXPECT_EQ(ReadReport(), "<history>\n</history>");
    EXPECT_EQ(m_status, "nodata");
    EXPECT_EQ(ExecuteCommand(
                  "<manageclear><id>historyforserialnumber</id><serialnumber>TYPO</serialnumber>"
                  "</manageclear>"),
              "success");
    EXPECT_TRUE(fs::exists(data));
    EXPECT_FALSE(fs::exists(data / "TYPO"));
}

TEST_F(DeviceHistory, AFailedWriteLosesOnlyItsOwnScan)
{
    RecordScan(1);
    const uintmax_t size = fs::file_size(FindHistoryPath());
    RunInChildProcess([&] {
        KillWhenFileExceeds(size + 10);
        RecordScan(2);
    });
    EXPECT_EQ(fs::file_size(FindHistoryPath()), size + 10) << "half a record";
    RecordScan(3);
    RunInChildProcess([&] {
        LimitFileSize(fs::file_size(FindHistoryPath()) + 10);
        RecordScan(4);
    });
    RecordScan(5);
    EXPECT_THAT(Images(), ElementsAre("1", "3", "5"));
}

TEST_F(DeviceHistory, ADamagedFileIsRenamed)
{
    RecordScan(1);
    const fs::path file = FindHistoryPath();
    fs::resize_file(file, 200);
    RecordScan(2);
    EXPECT_FALSE(fs::exists(file));
    RecordScan(3);
    EXPECT_THAT(Images(), ElementsAre("3"));
}

TEST_F(DeviceHistory, ConvertsAllHistoriesOfAFolderToXml)
{
    RecordScan(1);
    const fs::path folder = m_session.Tree().Path("histories");
    fs::create_directories(folder / "a.hst/b");
    fs::copy_file(FindHistoryPath(), folder / "a.hst/b/ONE.HST");
    fs::copy_file(FindHistoryPath(), folder / "two.hst.old");
    TemporaryRoot::Write(folder / "none.hst", "To whom it may concern: this is something else.");
    // In a copy of the shared folder, links of other users belong to this user.
    const std::string secret = m_session.Tree().Path("secret");
    TemporaryRoot::Write(secret, "secret");
    fs::create_symlink(secret, folder / "a.hst/b/ONE.xml");
    const std::string source =
        "<export><id>historytoxml</id><source>" + folder.string() + "</source>";
    EXPECT_EQ(ExecuteCommand(source + "</export>"), "success");
    EXPECT_EQ("secret", TemporaryRoot::Read(secret));
    EXPECT_THAT(TemporaryRoot::Read(folder / "a.hst/b/ONE.xml"), HasSubstr("<scan>"));
    const fs::path reports = m_session.Tree().Path("reports/new");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(
            ExecuteCommand(source + "<destination>" + reports.string() + "</destination></export>"),
            "success");
    }
    EXPECT_TRUE(fs::exists(reports / "ONE.000000.xml"));
    EXPECT_TRUE(fs::exists(reports / "ONE.000001.xml"));
    for (const fs::path& created : {reports, reports.parent_path()}) {
        // Other users must not be able to replace the reports.
        EXPECT_EQ(0u, TemporaryRoot::GetPermissions(created) & 0022) << created;
    }
    EXPECT_FALSE(fs::exists(folder / "two.hst.xml"));
    EXPECT_FALSE(fs::exists(folder / "none.xml"));
}

TEST_F(DeviceHistory, InvalidTasksReturnAStatus)
{
    const std::string get = "<manageget><id>historyforserialnumber</id>";
    const std::string file = "<filename>" + m_session.Tree().Path("x.xml") + "</filename>";
    const std::string odd[] = {
        "",
        "text",
        "<",
        "<other/>",
        "<export/>",
        "<manageget/>",
        "<manageclear/>",
        "<debugset><debugtypes><value>all</value></debugtypes></debugset>",
        get + "</manageget>",
        get + file + "<serialnumber>../..</serialnumber></manageget>",
        get + file + "<serialnumber>1</serialnumber><timedate>2020-01-01</timedate></manageget>",
        get + "<serialnumber>1</serialnumber><filename>/none/x.xml</filename></manageget>",
        "<manageclear><id>historyforserialnumber</id><serialnumber>*</serialnumber></manageclear>",
    };
    for (const std::string& command : odd) {
        EXPECT_EQ(ExecuteCommand(command), "fail") << command;
    }
    EXPECT_EQ(ExecuteCommand(
                  "<setaccumulators><serialnumber>B2</serialnumber><accumulators><paperjamcount>5"
                  "</paperjamcount></accumulators></setaccumulators>"),
              "success");
    EXPECT_THAT(
        TemporaryRoot::Read(m_session.Tree().Path("var/morva/tav100/data/B2/accumulators.xml")),
        HasSubstr("<paperjamcount>5</paperjamcount>"));
}

// ---- From a front end

TEST(DeviceData, ScansAreRecordedInHistoryAndMetrics)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    driver.ControlSimulator("sheets 2");
    driver.RunScan();
    driver.SendCommands("<scanend/>");
    std::string history;
    std::string metrics;
    for (const fs::directory_entry& entry :
         fs::recursive_directory_iterator(driver.Tree().Path("var"))) {
        history = entry.path().extension() == ".hst" ? entry.path().string() : history;
        metrics = entry.path().filename() == "metrics.txt" ? entry.path().string() : metrics;
    }
    EXPECT_TRUE(fs::exists(history));
    EXPECT_EQ(TemporaryRoot::Read(metrics),
              "<metrics><sheetcount>2</sheetcount><imagecount>4</imagecount></metrics>");
}

TEST(DeviceData, KeepsCountersIfTheirFileCannotBeRead)
{
    const RunningServices services;
    DevDataFolderLock folder;
    ASSERT_EQ(folder.Open("tav100", "A1"), OS_STS_SUCCESS);
    ASSERT_EQ(DevWriteFailureCounts(folder, {1, {}, 2}, true), OS_STS_SUCCESS);
    MakeFileUnreadable(folder.GetPath("accumulators.xml"));
    EXPECT_NE(DevWriteFailureCounts(folder, {1, {}, 2}, true), OS_STS_SUCCESS);
}
