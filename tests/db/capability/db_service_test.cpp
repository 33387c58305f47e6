// Tests of the settings for service and power, and for the messages that the front end shows.

#include "os/config/os_coscfg.h"
#include "tests/support/model_settings.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class Service : public ModelSettings {
protected:
    static std::vector<int> GetList(EDBID a_id)
    {
        const OsGuard guard(g_dbLock);
        const std::span<const int> list = DbGetSetting(a_id).GetValueList();
        return {list.begin(), list.end()};
    }
};

TEST_F(Service, CalibrationTypesDependOnTheSelectedDevice)
{
    EXPECT_THAT(GetList(DB_ID_FIRMWARE), ElementsAre(DB_ID_FIRMWARE_ENUM_ADF));
    EXPECT_EQ(GetAccess(DB_ID_FIRMWARE), DB_ACCESS_READWRITEDISABLED);
    db.Config().Add("inquiryflatbed");
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_THAT(GetList(DB_ID_CALIBRATIONTYPE), UnorderedElementsAre(1, 3, 4, 9));
    Set(DB_ID_CALIBRATIONTYPE, DB_ID_CALIBRATIONTYPE_ENUM_UDDS);
    EXPECT_EQ(GetAccess(DB_ID_CALIBRATEKEEPIMAGE), DB_ACCESS_DISABLED);
    db.Config().Delete("calibrationtypeenabled", DB_CONFIGTARGET_FLATBED);
    Set(DB_ID_FIRMWARE, DB_ID_FIRMWARE_ENUM_FLATBED);
    EXPECT_THAT(GetList(DB_ID_CALIBRATIONTYPE), ElementsAre(1, 2, 6, 7, 10, 11));
    EXPECT_EQ(GetNumber(DB_ID_CALIBRATIONTYPE), DB_ID_CALIBRATIONTYPE_ENUM_IMAGE);
    EXPECT_EQ(GetAccess(DB_ID_CALIBRATEKEEPIMAGE), DB_ACCESS_READWRITE);
    Set(DB_ID_CALIBRATIONTYPE, DB_ID_CALIBRATIONTYPE_ENUM_GETRAWIMAGE);
    EXPECT_EQ(GetNumber(DB_ID_CALIBRATEKEEPIMAGE), DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE);
    EXPECT_EQ(GetAccess(DB_ID_CALIBRATEKEEPIMAGE), DB_ACCESS_DISABLED);
}

TEST_F(Service, SendsThePowerOffTimeout)
{
    Set(DB_ID_POWEROFFTIMEOUT, 15);
    EXPECT_THAT(GetSentValues("powerofftimeout"), ElementsAre("15"));
    Set(DB_ID_POWEROFFTIMEOUTENABLED, DB_ID_POWEROFFTIMEOUTENABLED_ENUM_FALSE);
    EXPECT_EQ(GetAccess(DB_ID_POWEROFFTIMEOUT), DB_ACCESS_DISABLED);
    EXPECT_THAT(GetSentValues("ecdocustomlearn"), IsEmpty()) << "only while colors are learnt";
}

TEST_F(Service, TheSerialNumberCanBeSetOnlyInTheSettingsWindow)
{
    const DbSetting number = DbGetSetting(DB_ID_SERIALNUMBER);
    EXPECT_EQ(number.Set("1"), DB_STS_BADVALUE);
    EXPECT_EQ(number.SetFromScanner("2"), DB_STS_SUCCESS) << "the scanner tells it";
    const CDbStateScope ui(DB_STATE_UI);
    EXPECT_EQ(number.Set("3"), DB_STS_SUCCESS);
    EXPECT_EQ(number.GetString(), "3");
}

// By default, old front ends show only warnings (3) and the warm-up of the lamps (5). Front ends
// with a newer protocol show all kinds of messages, because the setting INDICATORS is on. The value
// 1 ("none") has no effect if the list contains other values.
TEST_F(Service, DefaultMessagesDependOnTheFrontEndsProtocol)
{
    EXPECT_EQ(GetNumber(DB_ID_INDICATORSWARMUP), DB_ID_INDICATORSWARMUP_ENUM_TRUE);
    EXPECT_THAT(GetList(DB_ID_INDICATORSMODE), UnorderedElementsAre(1, 3, 5));
    Set(DB_ID_INDICATORS, DB_ID_INDICATORS_ENUM_TRUE);
    EXPECT_THAT(GetList(DB_ID_INDICATORSMODE), UnorderedElementsAre(1, 2, 3, 4, 5));
    Set(DB_ID_INDICATORS, DB_ID_INDICATORS_ENUM_FALSE);
    EXPECT_EQ(GetNumber(DB_ID_INDICATORSWARMUP), DB_ID_INDICATORSWARMUP_ENUM_FALSE);
    Set(DB_ID_INDICATORSWARMUP, DB_ID_INDICATORSWARMUP_ENUM_TRUE);
    EXPECT_THAT(GetList(DB_ID_INDICATORSMODE), UnorderedElementsAre(1, 3, 5));
    Set(DB_ID_INDICATORSWARMUP, DB_ID_INDICATORSWARMUP_ENUM_FALSE);
    EXPECT_THAT(GetList(DB_ID_INDICATORSMODE), UnorderedElementsAre(1, 2));

    ASSERT_EQ(COsCfg::SetEnv("TAV_APPPROTOCOL", "203"), OS_STS_SUCCESS);
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_EQ(GetNumber(DB_ID_INDICATORS), DB_ID_INDICATORS_ENUM_TRUE);
}
