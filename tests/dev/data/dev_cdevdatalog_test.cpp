// Tests of the logs about a scanner, of its stored description, and of the list of all scanners.

#include "dev/data/dev_cdevdatalog.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "db/model/db_cfgtags.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdatadevices.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_devicelog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "tests/dev/device_session.h"
#include "tests/support/loaded_database.h"
#include "tests/support/running_driver.h"
#include "tests/support/second_process.h"
#include "tests/support/xml_values.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace fs = std::filesystem;

// ---- Layouts

TEST(DeviceLog, HasTheSameDataAsTextAndXml)
{
    LoadedDatabase loaded("tav100");
    const DevScannerFacts facts = {.device = {{"cdname", "Scanners"},
                                              {"versioncd", "7.1"},
                                              {"model", "tav<1>"},
                                              {"connection", "usb"},
                                              {"serialnumber", "A1"},
                                              {"flatbed", "true"},
                                              {"flatbedname", "Glass"},
                                              {"background", "white"},
                                              {"backgroundrear", "black"},
                                              {"versiondriver", "11.2"},
                                              {"versionfirmware", "1.4"},
                                              {"meterpower", "123"},
                                              {"meterlampfront", "50"},
                                              {"meterlamprear", "61"},
                                              {"meterpagecount", "9"},
                                              {"reportconsumablemeters", "<tire>\n\t<used>1</used>"
                                                                         "\n</tire>"}},
                                   .flatbed = {{"model", "glass1"}, {"versionfirmware", "2.0"}}};
    EXPECT_EQ(DevFormatScannerFacts(GLI_TYPE_TEXT, facts, &loaded.db),
              "Scanner:\ntav<1> / glass1\nSerial Number:\nA1\n\n\nDriver.dll:\n11.2\n"
              "Firmware:\n1.4 / 2.0");
    EXPECT_THAT(DevFormatScannerFacts(GLI_TYPE_COLUMNS, facts, &loaded.db),
                HasSubstr("Scanners\n\nVersion:  7.1\n\n"
                          "Scanner:                    tav<1> (usb)\n"
                          "Serial Number:              A1\n"
                          "Accessories:                Glass, White Background\n\n"
                          "Driver.dll:                 11.2\n"
                          "Firmware:                   1.4\n\n"
                          "Turned On: 12.3 hours\n"
                          "Lamps: 5.0 hours in front, 6.1 hours in the rear\nTotal Pages: 9\n\n"));

    const std::string remembered = DevFormatScannerFacts(GLI_TYPE_DEVICEXML, facts, nullptr);
    EXPECT_EQ(remembered, "<device>\n\t<model><![CDATA[tav<1>]]></model>\n"
                          "\t<connection>usb</connection>\n\t<serialnumber>A1</serialnumber>\n"
                          "\t<flatbed>true</flatbed>\n"
                          "\t<flatbedname><![CDATA[Glass]]></flatbedname>\n"
                          "\t<background>white</background>\n"
                          "\t<backgroundrear>black</backgroundrear>\n"
                          "\t<versionfirmware>1.4</versionfirmware>\n"
                          "\t<meterpower>123</meterpower>\n"
                          "\t<meterlampfront>50</meterlampfront>\n"
                          "\t<meterlamprear>61</meterlamprear>\n"
                          "\t<meterpagecount>9</meterpagecount>\n\t<reportconsumablemeters>\n"
                          "\t\t<tire>\n\t\t\t<used>1</used>\n\t\t</tire>\n"
                          "\t</reportconsumablemeters>\n</device>");
    EXPECT_EQ(DevFormatScannerFacts(GLI_TYPE_DEVICEXML,
                                    {.device = DevParseDeviceXmlFile(remembered)}, nullptr),
              remembered);

    EXPECT_THAT(DevFormatScannerFacts(GLI_TYPE_XML, facts, nullptr),
                HasSubstr("\n\t<meterpower>123</meterpower>"));
    std::ignore = g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_METERS_REAL, "1");
    EXPECT_THAT(DevFormatScannerFacts(GLI_TYPE_XML, facts, nullptr),
                HasSubstr("\n\t<meterpower>12.3</meterpower>"));
}

// ---- An open scanner

class DeviceDescription : public testing::Test {
protected:
    std::string ReadDeviceXml() const
    {
        return TemporaryRoot::Read(GetFolderPath() + "/device.xml");
    }
    std::string GetFolderPath() const
    {
        return m_session.Tree().Path("var/morva/tav100/data/") + "SIM00001";
    }
    std::string Log(int a_kind)
    {
        m_log = {.kind = a_kind};
        EXPECT_EQ(m_session.device.GetVersionInfo(&m_log, false), DEV_STS_SUCCESS);
        return m_log.text;
    }

    DeviceSession m_session{{"config meterpagecount 1000", "sheets 2"}};
    DeviceLog m_log;
};

TEST_F(DeviceDescription, IsUpdatedIfTheMetersCanBeRead)
{
    ASSERT_EQ(m_session.Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(OsXmlReadElement(ReadDeviceXml(), "model"), "tav100");
    EXPECT_EQ(OsXmlReadElement(ReadDeviceXml(), "meterpagecount"), "1000");
    ASSERT_EQ(m_session.BeginScan(), DEV_STS_SUCCESS);
    EXPECT_EQ(m_session.ReleaseRemainingImages(), DEV_STS_ENDOFJOB);
    m_session.device.Scan().End();
    EXPECT_EQ(OsXmlReadElement(ReadDeviceXml(), "meterpagecount"), "1002");

    const std::string before = ReadDeviceXml();
    CDevData& data = *m_session.device.GetScannerDataStore();
    m_session.ControlSimulator("config meterpagecount 5");
    m_session.ControlSimulator("on getconfig answer fail");
    data.UpdateDeviceXml(DB_ID_FIRMWARE_ENUM_ADF, m_session.database, m_session.device);
    EXPECT_EQ(ReadDeviceXml(), before);
    m_session.ControlSimulator("offline");
    data.UpdateDeviceXml(DB_ID_FIRMWARE_ENUM_ADF, m_session.database, m_session.device);
    EXPECT_EQ(ReadDeviceXml(), before);
}

TEST_F(DeviceDescription, MetersAreReadAgainOnlyAfterAChange)
{
    ASSERT_EQ(m_session.Open(), DEV_STS_SUCCESS);
    std::ignore = m_session.device.SetUpdateMeters(false);
    const int asked = CountOccurrences(m_session.Log(), "<id>meterpagecount</id>");
    EXPECT_THAT(Log(DB_ID_LOG_ENUM_INFO), HasSubstr("\nTotal Pages: 1000"));
    EXPECT_EQ(CountOccurrences(m_session.Log(), "<id>meterpagecount</id>"), asked);
    std::ignore = DbGetSetting(DB_ID_METERPAGECOUNT).Set(7);
    const std::string log = Log(DB_ID_LOG_ENUM_GENERAL_XML);
    EXPECT_EQ(OsXmlReadElement(log, "meterpagecount"), "7");
    EXPECT_EQ(OsXmlReadElement(log, "paperjamcount"), "0");
    EXPECT_EQ(OsXmlReadElement(ReadDeviceXml(), "meterpagecount"), "7");
    EXPECT_EQ(m_session.device.SetUpdateMeters(false), false);
}

TEST_F(DeviceDescription, ContainsTheInstalledPackage)
{
    const std::string home = m_session.Tree().Path("home");
    fs::create_directory(home);
    TemporaryRoot::Write(home + "/setup.txt",
                         "[Info]\nDialog=The Package\n[Versions]\nCD=07010000");
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_HOME_DIRECTORY, home.c_str());
    ASSERT_EQ(m_session.Open(), DEV_STS_SUCCESS);
    EXPECT_THAT(Log(DB_ID_LOG_ENUM_ABOUT), HasSubstr("Scanner:\ntav100\n"));
    EXPECT_EQ(m_log.packageName, "The Package");
    EXPECT_EQ(m_log.packageVersion, "7.1");
    EXPECT_THAT(Log(DB_ID_LOG_ENUM_INFO), testing::StartsWith("The Package\n"));
    EXPECT_EQ(m_log.packageName, "");
    EXPECT_THAT(ReadDeviceXml(), Not(HasSubstr("The Package")));
    m_log.kind = DB_ID_LOG_ENUM_VERSION;
    EXPECT_EQ(m_session.device.GetVersionInfo(&m_log, false), DEV_STS_FAIL);
}

TEST(DeviceLogs, DescribeFeederAndFlatbedSeparately)
{
    DeviceSession session({"flatbed"}, "tav900");
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    const auto get = [&](EDBID_FIRMWARE a_part) {
        DeviceLog log = {.part = a_part, .kind = DB_ID_LOG_ENUM_GENERAL_XML};
        EXPECT_EQ(session.device.GetVersionInfo(&log, false), DEV_STS_SUCCESS);
        return log.text;
    };
    const std::string feeder = get(DB_ID_FIRMWARE_ENUM_ADF);
    EXPECT_EQ(OsXmlReadElement(feeder, "model"), "tav900");
    EXPECT_EQ(OsXmlReadElement(feeder, "flatbed"), "true");
    EXPECT_EQ(OsXmlReadElement(feeder, "feedroller"), "1200");
    const std::string flatbed = get(DB_ID_FIRMWARE_ENUM_FLATBED);
    EXPECT_EQ(OsXmlReadElement(flatbed, "model"), "tav900flatbed");
    EXPECT_EQ(OsXmlReadElement(flatbed, "flatbed"), "");
    EXPECT_THAT(flatbed, Not(HasSubstr("backgroundrear")));
}

TEST(DeviceLogs, CanBeReadByFrontEnds)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [id, start] :
         {std::pair("loggeneral", "Scanner: "), std::pair("loggeneralxml", "<tw_log>\n")}) {
        SCOPED_TRACE(id);
        const DriverReply reply = driver.Get(id);
        EXPECT_EQ(reply.Status(), "success");
        const std::string log = TemporaryRoot::Read(reply["filename"]);
        EXPECT_THAT(log, HasSubstr(start));
        EXPECT_THAT(log, HasSubstr("SIM00001"));
        EXPECT_EQ(reply["datasize"], std::to_string(log.size()));
    }
}

// GetFileSetScanIni() finds the log of other ISIS drivers. It ignores a log in the folder of this
// model's driver.
TEST(IsisLog, IsFoundThroughItsSettingsFile)
{
    const RunningServices services;
    const std::string root = services.Tree().Path("appdata");
    const std::string own = COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY) + std::string("/a.log");
    const auto find = [&](const std::string& a_settings) {
        TemporaryRoot::Write(root + "/ISIS Drivers/setscan.ini", "[Scanner]\n" + a_settings);
        return CDevData::GetFileSetScanIni();
    };
    unsetenv("APPDATA");
    EXPECT_EQ(CDevData::GetFileSetScanIni(), "");
    setenv("APPDATA", root.c_str(), 1);
    EXPECT_EQ(CDevData::GetFileSetScanIni(), "");
    fs::create_directories(root + "/ISIS Drivers");
    EXPECT_EQ(find("SDKDebug=-1\nSDKDebugFile=/tmp/other.log\n"), "/tmp/other.log");
    EXPECT_EQ(find("SDKDebug=0\nSDKDebugFile=/tmp/another.log\n"), "");
    EXPECT_EQ(find("SDKDebug=-1\nSDKDebugFile=" + own + "\n"), "");
    EXPECT_EQ(CDevData::GetIsisName(), "morva");
}

// ---- Scanners in use

SECOND_PROCESS(ScannerKeeper)
{
    COsFile mark;
    std::ignore =
        mark.Open(a_args[0].c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE, OS_FILESHARE_NONE);
    std::puts("open");
    std::fflush(stdout);
    pause();
    return 0;
}

TEST_F(DeviceDescription, IsListedAsBusyWhileAProcessUsesTheScanner)
{
    const std::string list = m_session.Tree().Path("list.xml");
    const auto read = [&](const char* a_element) {
        EXPECT_EQ(DevWriteDeviceList(list), OS_STS_SUCCESS);
        return GetXmlValues(TemporaryRoot::Read(list), a_element);
    };
    EXPECT_THAT(read("device"), ElementsAre());
    m_session.database.Config().Add("monitorbuttonevents");
    ASSERT_EQ(m_session.Open(), DEV_STS_SUCCESS);
    const std::string mark = GetFolderPath() + "/online";
    EXPECT_TRUE(fs::exists(mark));
    EXPECT_THAT(read("deviceonline"), ElementsAre("true"));
    EXPECT_THAT(read("meterpagecount"), ElementsAre("1000"));
    EXPECT_THAT(TemporaryRoot::Read(list),
                HasSubstr("\n\t<device>\n\t\t<deviceonline>true</deviceonline>\n\t\t<devicebusy>"));

    m_session.device.InterfaceClose();
    EXPECT_FALSE(fs::exists(mark));
    EXPECT_THAT(read("deviceonline"), ElementsAre("false"));
    EXPECT_THAT(read("devicebusy"), ElementsAre("false"));
    fs::create_directory(GetFolderPath() + "/../.7.1.new"); // as if left by a killed program
    EXPECT_THAT(read("serialnumber"), ElementsAre("SIM00001"));

    SecondProcess keeper("ScannerKeeper", {mark});
    EXPECT_EQ(keeper.ReadLine(), "open");
    EXPECT_THAT(read("deviceonline"), ElementsAre("true"));
    keeper.Kill();
    keeper.WaitForExit();
    EXPECT_TRUE(fs::exists(mark));
    EXPECT_THAT(read("deviceonline"), ElementsAre("false"));
    EXPECT_FALSE(fs::exists(mark));

    const std::string process = GetFolderPath() + "/a.pnp.list";
    TemporaryRoot::Write(process, "<pid>" + std::to_string(getpid()) + "</pid>");
    EXPECT_THAT(read("deviceonline"), ElementsAre("true"));
    TemporaryRoot::Write(process, "<pid>0</pid>");
    EXPECT_THAT(read("deviceonline"), ElementsAre("false"));
}
