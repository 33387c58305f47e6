// Tests of the settings that select the cameras and the format of their images.

#include "os/config/os_coscfg.h"
#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;

namespace {

class Cameras : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;

    // Returns 1 for each camera that is on, and 0 for the others, in the order of Values().
    static std::vector<int> On(int a_window = 0)
    {
        std::vector<int> all = Values(DB_ID_CAMERAENABLE, a_window);
        for (int& each : all) {
            each = each == DB_ID_CAMERAENABLE_ENUM_TRUE;
        }
        return all;
    }
    static EDBSTS Turn(EDBBIN a_bin, bool a_isOn)
    {
        return DbAt(DB_ID_CAMERAENABLE, a_bin, 0)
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

TEST_F(Cameras, EachScannedSideKeepsOne)
{
    EXPECT_THAT(On(), ElementsAre(1, 1, 0, 0));
    EXPECT_THAT(On(3), Each(0));
    EXPECT_EQ(Turn(bitonalRear, false), DB_STS_SUCCESS) << "one side is enough, as installed";
    EXPECT_EQ(Turn(bitonalFront, false), DB_STS_BADARGUMENT);
    EXPECT_EQ(Turn(bitonalRear, true), DB_STS_SUCCESS);
    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_ALLOW_REAR_ONLY, "0");
    EXPECT_EQ(Turn(bitonalRear, false), DB_STS_BADARGUMENT);
    EXPECT_EQ(Turn(colorRear, true), DB_STS_SUCCESS);
    EXPECT_EQ(Turn(bitonalRear, false), DB_STS_SUCCESS);
    EXPECT_THAT(On(), ElementsAre(1, 0, 0, 1));
    // In windows other than the base window, all cameras can be off.
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, colorFront, 3);
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_FALSE, colorFront, 3);
    {
        const CDbDoing loading(DB_STATE_PROFILE);
        EXPECT_EQ(Turn(colorRear, false), DB_STS_SUCCESS);
    }
    EXPECT_EQ(Turn(bitonalFront, false), DB_STS_BADARGUMENT) << "it's the last one";
}

TEST_F(Cameras, TheyFollowTheSidesThatAreScanned)
{
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    EXPECT_THAT(On(), ElementsAre(0, 1, 0, 0));
    TurnOn({bitonalRear, colorRear});
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_THAT(On(), ElementsAre(1, 0, 1, 0)) << "both images move";
    TurnOn({bitonalFront, colorRear});
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR);
    EXPECT_THAT(On(), ElementsAre(0, 0, 0, 1)) << "there was one at the rear";
    EXPECT_THAT(On(5), Each(0)) << "a window without cameras gets none";

    TurnOn({colorRear}, 2);
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 1));
    EXPECT_THAT(On(2), ElementsAre(0, 0, 1, 1));
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 1)) << "both sides are wanted";
}

TEST_F(Cameras, AFlatbedHasNoRear)
{
    AddFlatbed();
    TurnOn({colorRear}, 3);
    TurnOn({colorRear});
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 0));
    EXPECT_THAT(On(3), ElementsAre(0, 0, 0, 1));
    EXPECT_EQ(DbAt(DB_ID_CAMERAENABLE, colorRear, 3).Access(), DB_ACCESS_DISABLED);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_THAT(Accesses(DB_ID_CAMERAENABLE), Each(DB_ACCESS_READWRITE));
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 0));
}

TEST_F(Cameras, OneImageIsEnoughWhereTheScannerChooses)
{
    TurnOn({bitonalFront, bitonalRear, colorFront, colorRear});
    TurnOn({bitonalFront}, 4);
    Set(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW, colorFront);
    EXPECT_THAT(On(), ElementsAre(0, 1, 1, 1));
    EXPECT_THAT(On(4), Each(0));
}

TEST_F(Cameras, AFoldedSheetComesInThePresentFormat)
{
    Set(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorRear);
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED);
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 1));
    EXPECT_THAT(Values(DB_ID_IMAGEFORMAT), ElementsAre(1, 1, 2, 2));
    EXPECT_EQ(DbAt(DB_ID_WINDOWBIN).Number(), DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
}

TEST_F(Cameras, OtherWindowsTakeAFormatThatTheyCan)
{
    EXPECT_THAT(Values(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 3, 3));
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront);
    EXPECT_THAT(Values(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 3, 2));
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront, 5);
    EXPECT_THAT(Values(DB_ID_IMAGEFORMAT, 4), ElementsAre(1, 1, 2, 2));
    EXPECT_THAT(Sent("imageformat"), ElementsAre("bw", "bw"));
}

TEST_F(CamerasOfASimpleModel, WhatItHasNotIsNeverOn)
{
    db.Config().Delete("duplex");
    db.Config().EnumDelete("imageformat", "bw");
    db.FixDefaultAll();
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 0));
    EXPECT_THAT(Accesses(DB_ID_CAMERAENABLE), ElementsAre(0, 0, DB_ACCESS_READWRITE, 0));
    At(DB_ID_INPUTDOCUMENT).Put(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    g_dbTable.FixCurrentAll(&At(DB_ID_INPUTDOCUMENT));
    EXPECT_THAT(On(), ElementsAre(0, 0, 1, 0));
}
