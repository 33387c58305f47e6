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
    bool IsAccepted(const std::string& a_reports)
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

TEST_F(Reports, ReturnTheStatusOfTheReply)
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

TEST_F(Reports, ConfigurationIsStoredInTheSettings)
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
        ASSERT_NE(DbGetSetting(id), nullptr);
        EXPECT_TRUE(IsAccepted(report(first)));
        EXPECT_EQ(DbGetSetting(id).GetNumber(), value);
        EXPECT_TRUE(other == nullptr || IsAccepted(report(other)));
        EXPECT_EQ(DbGetSetting(id).GetNumber(), value);
    }
}

// Serial numbers are used in file names. They therefore end before the first character that isn't
// suitable for file names.
TEST_F(Reports, SerialNumbersContainOnlyCharactersForFileNames)
{
    const std::string longest(127, 'x');
    const std::pair<std::string, std::string> cases[] = {{"AB12-3_4", "AB12-3_4"},
                                                         {"AB12 CD", "AB12"},
                                                         {"../etc", "00000000"},
                                                         {"", "00000000"},
                                                         {longest + "yz", longest}};
    for (const auto& [number, kept] : cases) {
        EXPECT_TRUE(
            IsAccepted("<reportconfig><serialnumber>" + number + "</serialnumber></reportconfig>"));
        EXPECT_EQ(Config("serialnumber"), kept);
    }
}

TEST_F(Reports, VersionsAreFormattedForUsers)
{
    const std::pair<const char*, const char*> cases[] = {
        {"3020000", "3.2"}, {"6010203", "6.1.2.3"}, {"6010200", "6.1.2"}, {"1.2.7", "1.2.7"}};
    for (const auto& [number, text] : cases) {
        EXPECT_TRUE(IsAccepted("<reportversion><versionnumber>" + std::string(number) +
                               "</versionnumber></reportversion>"));
        EXPECT_EQ(loaded.db.GetDbVersion()->GetVersionFirmwareAdf(), text);
    }
}

TEST_F(Reports, OtherReportsAreStored)
{
    EXPECT_TRUE(
        IsAccepted("<reportresource><flatbed>tav900flatbed</flatbed><resource><devicefilename>"
                   "<![CDATA[usb/2]]></devicefilename></resource></reportresource>"
                   "<reportmessage><a>1</a></reportmessage>"
                   "<reportlampstatus><lampwarmuptime>30</lampwarmuptime></reportlampstatus>"
                   "<reportmeter><meterpagecount>7</meterpagecount></reportmeter>"
                   "<reportserialnumber><serialnumber>SN1</serialnumber></reportserialnumber>"));
    EXPECT_EQ(DbGetSetting(DB_ID_METERPAGECOUNT).GetNumber(), 7);
    EXPECT_EQ(Config("serialnumber"), "SN1");
    EXPECT_EQ(Config("modeldirectoryflatbed"), "tav900flatbed");
    EXPECT_EQ(Config("devicefilenameflatbed"), "usb/2");
    EXPECT_EQ(loaded.db.GetData(false), "<a>1</a>");
    EXPECT_EQ(loaded.db.Config().GetNumber("lampwarmuptime"), 30u);

    EXPECT_TRUE(
        IsAccepted("<reportdiagnostic><diagnostictype>diaglockcamera</diagnostictype>" // no value
                   "<diagnostictype>diaglampfront</diagnostictype>"
                   "<diagnosticvalue>on</diagnosticvalue><diagnostictype>diagadfmotor"
                   "</diagnostictype><diagnosticvalue>on</diagnosticvalue></reportdiagnostic>"));
    EXPECT_EQ(DbGetSetting(DB_ID_DIAGFRONTLAMPS).GetNumber(), DB_ID_DIAGFRONTLAMPS_ENUM_ON);
    EXPECT_EQ(DbGetSetting(DB_ID_DIAGTRANSPORTMOTOR).GetNumber(), DB_ID_DIAGTRANSPORTMOTOR_ENUM_ON);
    EXPECT_TRUE(
        IsAccepted("<reportdiagnostic><diagnosticvalue>off</diagnosticvalue><diagnostictype>"
                   "diaglampfront</diagnostictype></reportdiagnostic>"));
    EXPECT_EQ(DbGetSetting(DB_ID_DIAGFRONTLAMPS).GetNumber(), DB_ID_DIAGFRONTLAMPS_ENUM_OFF);

    // The model of the flatbed isn't offered as a model to simulate.
    EXPECT_TRUE(IsAccepted("<reportinterfaceopen><simulate><simflatbed>Glass</simflatbed>"
                           "<simmodel>one</simmodel><simmodel>glass</simmodel></simulate>"
                           "</reportinterfaceopen>"));
    EXPECT_EQ(loaded.db.GetSupportedSimulatorOptions()->models, std::vector<std::string>{"one"});

    const DbSetting cartridges = DbGetSetting(DB_ID_CARTRIDGEDETECTED);
    if (cartridges != nullptr) {
        EXPECT_TRUE(IsAccepted("<reportcartridgedetected></reportcartridgedetected>"));
        EXPECT_EQ(cartridges.GetValueList().size(), 1U); // only "none"
        EXPECT_FALSE(
            IsAccepted("<reportcartridgedetected><printer><value>elsewhere</value></printer>"
                       "</reportcartridgedetected>"));
    }
}
