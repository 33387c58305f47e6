// Tests of CDispatch: where it stores the data that a device library reports.

#include <gtest/gtest.h>

#include "db/model/db_cdbversion.h"
#include "dev/dp_cdispatch.h"
#include "tests/support/loaded_database.h"

class Reports : public testing::Test {
protected:
    EDEVSTS Process(const std::string& a_reports)
    {
        return CDispatch(loaded.db, DB_ID_FIRMWARE_ENUM_ADF, false)
            .Process("<task bytes='1' id='1' reply='1'>" + a_reports + "</task>");
    }
    // Returns true if CDispatch accepts the reports in a reply with the status "success".
    bool Take(const std::string& a_reports)
    {
        return Process("<reportstatus><status>success</status></reportstatus>" + a_reports) ==
               DEV_STS_SUCCESS;
    }
    std::string Config(const char* a_key) const
    {
        const char* const text = const_cast<CDatabase&>(loaded.db).Config().GetString(a_key);
        return text == nullptr ? "" : text;
    }

    LoadedDatabase loaded{"tav900"};
};

TEST_F(Reports, TellAStatusOrNone)
{
    struct Case {
        const char* word;
        EDEVSTS status;
    };
    constexpr Case cases[] = {{"success", DEV_STS_SUCCESS},      {"busy", DEV_STS_BUSY},
                              {"endofoutput", DEV_STS_ENDOFJOB}, {"endofinput", DEV_STS_FAIL},
                              {"notowner", DEV_STS_NOTOWNER},    {"Success", DEV_STS_FAIL}};
    for (const auto& [word, status] : cases) {
        EXPECT_EQ(
            Process("<reportstatus><status>" + std::string(word) + "</status></reportstatus>"),
            status)
            << word;
    }
    EXPECT_EQ(Process("<reportconfig><wire>usb</wire></reportconfig>"), DEV_STS_SUCCESS);
    EXPECT_EQ(Process("<reportstatus></reportstatus><reportconfig></reportconfig>"), DEV_STS_FAIL);
    EXPECT_EQ(Process(""), DEV_STS_FAIL);
    EXPECT_EQ(Process("<reportunknown><status>success</status></reportunknown>"), DEV_STS_FAIL);
    EXPECT_EQ(CDispatch(loaded.db, DB_ID_FIRMWARE_ENUM_ADF, false).Process(""), DEV_STS_FAIL);
}

TEST_F(Reports, ConfigurationReachesTheCapabilities)
{
    struct Case {
        const char* element;
        EDBID id;
        const char* first;
        int value;
        const char* other; // an invalid value, which is ignored; or null
    };
    constexpr Case cases[] = {
        {"adftimeout", DB_ID_TRANSPORTTIMEOUT, "12abc", 12, nullptr},
        {"adfhandling", DB_ID_FEEDERMODE, "special", DB_ID_FEEDERMODE_ENUM_SPECIAL, "Normal"},
        {"meterpagecount", DB_ID_METERPAGECOUNT, "4711", 4711, nullptr}, // read-only for users
        {"paperdetected", DB_ID_FEEDERLOADED, "false", DB_ID_FEEDERLOADED_ENUM_FALSE, "TRUE"},
    };
    for (const auto& [element, id, first, value, other] : cases) {
        SCOPED_TRACE(element);
        const auto report = [&](const char* a_text) {
            return "<reportconfig><" + std::string(element) + ">" + a_text + "</" + element +
                   "></reportconfig>";
        };
        ASSERT_NE(DbAt(id), nullptr);
        EXPECT_TRUE(Take(report(first)));
        EXPECT_EQ(DbAt(id).Number(), value);
        EXPECT_TRUE(other == nullptr || Take(report(other)));
        EXPECT_EQ(DbAt(id).Number(), value);
    }
}

// Serial numbers are used in the names of files, so other characters must be removed.
TEST_F(Reports, SerialNumbersAreCutToWhatFilesMayBeCalled)
{
    const std::string longest(127, 'x');
    const std::pair<std::string, std::string> cases[] = {{"AB12-3_4", "AB12-3_4"},
                                                         {"AB12 CD", "AB12"},
                                                         {"../etc", "00000000"},
                                                         {"", "00000000"},
                                                         {longest + "yz", longest}};
    for (const auto& [number, kept] : cases) {
        EXPECT_TRUE(
            Take("<reportconfig><serialnumber>" + number + "</serialnumber></reportconfig>"));
        EXPECT_EQ(Config("serialnumber"), kept);
    }
}

TEST_F(Reports, VersionsAreWrittenAsPeopleReadThem)
{
    const std::pair<const char*, const char*> cases[] = {
        {"3020000", "3.2"}, {"6010203", "6.1.2.3"}, {"6010200", "6.1.2"}, {"1.2.7", "1.2.7"}};
    for (const auto& [number, text] : cases) {
        EXPECT_TRUE(Take("<reportversion><versionnumber>" + std::string(number) +
                         "</versionnumber></reportversion>"));
        EXPECT_EQ(loaded.db.GetDbVersion()->GetVersionFirmwareAdf(), text);
    }
}

TEST_F(Reports, OthersReachTheirPlaces)
{
    EXPECT_TRUE(Take("<reportresource><flatbed>tav900flatbed</flatbed><resource><devicefilename>"
                     "<![CDATA[usb/2]]></devicefilename></resource></reportresource>"
                     "<reportmessage><a>1</a></reportmessage>"
                     "<reportlampstatus><lampwarmuptime>30</lampwarmuptime></reportlampstatus>"
                     "<reportmeter><meterpagecount>7</meterpagecount></reportmeter>"
                     "<reportserialnumber><serialnumber>SN1</serialnumber></reportserialnumber>"));
    EXPECT_EQ(DbAt(DB_ID_METERPAGECOUNT).Number(), 7);
    EXPECT_EQ(Config("serialnumber"), "SN1");
    EXPECT_EQ(Config("modeldirectoryflatbed"), "tav900flatbed");
    EXPECT_EQ(Config("devicefilenameflatbed"), "usb/2");
    EXPECT_EQ(loaded.db.GetData(false), "<a>1</a>");
    EXPECT_EQ(loaded.db.Config().GetNumber("lampwarmuptime"), 30u);

    EXPECT_TRUE(Take("<reportdiagnostic><diagnostictype>diaglampfront</diagnostictype>"
                     "<diagnosticvalue>on</diagnosticvalue><diagnostictype>diagadfmotor"
                     "</diagnostictype><diagnosticvalue>on</diagnosticvalue></reportdiagnostic>"));
    EXPECT_EQ(DbAt(DB_ID_DIAGFRONTLAMPS).Number(), DB_ID_DIAGFRONTLAMPS_ENUM_ON);
    EXPECT_EQ(DbAt(DB_ID_DIAGTRANSPORTMOTOR).Number(), DB_ID_DIAGTRANSPORTMOTOR_ENUM_ON);
    EXPECT_TRUE(Take("<reportdiagnostic><diagnosticvalue>off</diagnosticvalue><diagnostictype>"
                     "diaglampfront</diagnostictype></reportdiagnostic>"));
    EXPECT_EQ(DbAt(DB_ID_DIAGFRONTLAMPS).Number(), DB_ID_DIAGFRONTLAMPS_ENUM_OFF);

    // The model of the flatbed isn't offered as a model to simulate.
    EXPECT_TRUE(Take("<reportinterfaceopen><simulate><simflatbed>Glass</simflatbed>"
                     "<simmodel>one</simmodel><simmodel>glass</simmodel></simulate>"
                     "</reportinterfaceopen>"));
    EXPECT_EQ(loaded.db.GetDeviceSimulation()->models, std::vector<std::string>{"one"});

    const DbSetting cartridges = DbAt(DB_ID_CARTRIDGEDETECTED);
    if (cartridges != nullptr) {
        EXPECT_TRUE(Take("<reportcartridgedetected></reportcartridgedetected>"));
        EXPECT_EQ(cartridges.List().size(), 1U); // only "none"
        EXPECT_FALSE(Take("<reportcartridgedetected><printer><value>elsewhere</value></printer>"
                          "</reportcartridgedetected>"));
    }
}
