// Tests of the settings that select the cameras and the format of their images.

#include "os/config/os_coscfg.h"
#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;

namespace {

class Cameras : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;

    // Returns 1 for each camera that is on, and 0 for the others, in the order of
    // GetCameraValues().
    static std::vector<int> GetCameraStates(int a_window = 0)
    {
        std::vector<int> all = GetCameraValues(DB_ID_CAMERAENABLE, a_window);
        for (int& each : all) {
            each = each == DB_ID_CAMERAENABLE_ENUM_TRUE;
        }
        return all;
    }
    static EDBSTS SetCameraOn(EDBBIN a_bin, bool a_isOn)
    {
        return DbGetSetting(DB_ID_CAMERAENABLE, a_bin, 0)
            .Set(a_isOn ? DB_ID_CAMERAENABLE_ENUM_TRUE : DB_ID_CAMERAENABLE_ENUM_FALSE);
    }
    void AddFlatbed()
    {
        db.Config().Add("inquiryflatbed");
        db.FixDefaultAll();
    }
};

class CamerasOfASimpleModel : public Cameras {
protected:
    CamerasOfASimpleModel() : Cameras("tav100") {}
};

constexpr EDBBIN bitonalFront = DB_BIN_BITONAL_FRONT;
constexpr EDBBIN bitonalRear = DB_BIN_BITONAL_REAR;
constexpr EDBBIN colorFront = DB_BIN_COLOR_FRONT;
constexpr EDBBIN colorRear = DB_BIN_COLOR_REAR;

} // namespace

TEST_F(Cameras, TheLastCameraCannotBeTurnedOff)
{
    EXPECT_THAT(GetCameraStates(), ElementsAre(1, 1, 0, 0));
    EXPECT_THAT(GetCameraStates(3), Each(0));
    EXPECT_EQ(SetCameraOn(bitonalRear, false), DB_STS_SUCCESS)
        << "one side is enough, as installed";
    EXPECT_EQ(SetCameraOn(bitonalFront, false), DB_STS_BADARGUMENT);
    EXPECT_EQ(SetCameraOn(bitonalRear, true), DB_STS_SUCCESS);
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_ALLOW_REAR_ONLY, "0");
    EXPECT_EQ(SetCameraOn(bitonalRear, false), DB_STS_BADARGUMENT);
    EXPECT_EQ(SetCameraOn(colorRear, true), DB_STS_SUCCESS);
    EXPECT_EQ(SetCameraOn(bitonalRear, false), DB_STS_SUCCESS);
    EXPECT_THAT(GetCameraStates(), ElementsAre(1, 0, 0, 1));
    // In windows other than the base window, all cameras can be off.
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, colorFront, 3);
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_FALSE, colorFront, 3);
    {
        const CDbStateScope loading(DB_STATE_PROFILE);
        EXPECT_EQ(SetCameraOn(colorRear, false), DB_STS_SUCCESS);
    }
    EXPECT_EQ(SetCameraOn(bitonalFront, false), DB_STS_BADARGUMENT) << "it's the last one";
}

TEST_F(Cameras, AreSwitchedToTheScannedSides)
{
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 1, 0, 0));
    TurnOnCameras({bitonalRear, colorRear});
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_THAT(GetCameraStates(), ElementsAre(1, 0, 1, 0)) << "both images move";
    TurnOnCameras({bitonalFront, colorRear});
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 0, 1)) << "there was one at the rear";
    EXPECT_THAT(GetCameraStates(5), Each(0)) << "a window without cameras gets none";

    TurnOnCameras({colorRear}, 2);
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 1));
    EXPECT_THAT(GetCameraStates(2), ElementsAre(0, 0, 1, 1));
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 1)) << "both sides are wanted";
}

TEST_F(Cameras, RearCamerasAreTurnedOffForTheFlatbed)
{
    AddFlatbed();
    TurnOnCameras({colorRear}, 3);
    TurnOnCameras({colorRear});
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 0));
    EXPECT_THAT(GetCameraStates(3), ElementsAre(0, 0, 0, 1));
    EXPECT_EQ(DbGetSetting(DB_ID_CAMERAENABLE, colorRear, 3).GetAccess(), DB_ACCESS_DISABLED);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_THAT(GetCameraAccesses(DB_ID_CAMERAENABLE), Each(DB_ACCESS_READWRITE));
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 0));
}

TEST_F(Cameras, AutomaticColorNeedsOnlyOneImageType)
{
    TurnOnCameras({bitonalFront, bitonalRear, colorFront, colorRear});
    TurnOnCameras({bitonalFront}, 4);
    Set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW, colorFront);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 1, 1, 1));
    EXPECT_THAT(GetCameraStates(4), Each(0));
}

TEST_F(Cameras, FoldedSheetsUseTheCurrentFormat)
{
    Set(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorRear);
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED);
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 1));
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEFORMAT), ElementsAre(1, 1, 2, 2));
    EXPECT_EQ(DbGetSetting(DB_ID_WINDOWBIN).GetNumber(), DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
}

TEST_F(Cameras, ANewImageFormatIsCopiedToOtherWindows)
{
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 3, 3));
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront);
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 3, 2));
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront, 5);
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 2, 2));
    EXPECT_THAT(GetSentValues("imageformat"), ElementsAre("bw", "bw"));
}

TEST_F(CamerasOfASimpleModel, MissingCamerasAreNeverOn)
{
    db.Config().Delete("duplex");
    db.Config().EnumDelete("imageformat", "bw");
    db.FixDefaultAll();
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 0));
    EXPECT_THAT(GetCameraAccesses(DB_ID_CAMERAENABLE), ElementsAre(0, 0, DB_ACCESS_READWRITE, 0));
    GetSettingObject(DB_ID_INPUTDOCUMENT).StoreValue(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    g_dbSettingTable.FixCurrentAll(&GetSettingObject(DB_ID_INPUTDOCUMENT));
    EXPECT_THAT(GetCameraStates(), ElementsAre(0, 0, 1, 0));
}
