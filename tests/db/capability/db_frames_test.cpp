// Tests of the settings for frames, and for the paper sizes that set them. A frame is the part of
// the sheet that an image shows.

#include "db/profile/db_profilesettings.h"
#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;

namespace {

constexpr int longPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
constexpr int fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
constexpr int automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
constexpr int letterWidth = 10200;
constexpr int letterHeight = 13200;
constexpr int a4Width = 9912;
constexpr int a4Height = 14028;

class FrameSettings : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;

    void SetCroppingMode(int a_mode)
    {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            Set(DB_ID_CROPPINGMODE, a_mode, bin);
        }
    }
};

class FramesOfASimpleModel : public FrameSettings {
protected:
    FramesOfASimpleModel() : FrameSettings("tav100") {}
};

} // namespace

TEST_F(FrameSettings, FramesHaveThePaperSize)
{
    for (const int window : {0, 5}) {
        EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH, window), Each(letterWidth));
        EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT, window), Each(letterHeight));
    }
    SetCroppingMode(fixed);
    Set(DB_ID_IMAGESKEWANGLE, 50000, DB_BIN_COLOR_FRONT);
    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_A4);
    const int centered = (DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber() - a4Width) / 2 / 12 * 12;
    for (const int window : {0, 5}) {
        EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH, window), Each(a4Width));
        EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT, window), Each(a4Height));
        EXPECT_THAT(GetCameraValues(DB_ID_FRAMEXOFFSET, window), Each(centered));
        EXPECT_THAT(GetCameraValues(DB_ID_WINDOWSIZE, window), Each(DB_ID_WINDOWSIZE_ENUM_A4));
    }
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGESKEWANGLE), Each(0));
    EXPECT_THAT(GetSentValues("imagewidth"), Each(std::to_string(a4Width)));
    EXPECT_THAT(GetSentValues("imageoffsetx"), Each(std::to_string(centered)));

    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_NONE);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH),
                Each(DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber()));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT),
                Each(DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber()));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEXOFFSET), Each(0));
}

TEST_F(FrameSettings, FramesMustNotExtendBeyondTheSheet)
{
    SetCroppingMode(fixed);
    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_A4);
    const DbSetting x = DbGetSetting(DB_ID_FRAMEXOFFSET, DB_BIN_BITONAL_FRONT, 0);
    const int most = DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber() - a4Width;
    EXPECT_EQ(x.Set(most), DB_STS_SUCCESS);
    EXPECT_EQ(x.Set(most + 1), DB_STS_BADVALUE);
    EXPECT_EQ(DbGetSetting(DB_ID_FRAMEYOFFSET, DB_BIN_BITONAL_FRONT, 0).Set(-28), DB_STS_BADVALUE);
    EXPECT_EQ(DbGetSetting(DB_ID_WINDOWSIZE, DB_BIN_BITONAL_FRONT, 0).GetNumber(),
              DB_ID_WINDOWSIZE_ENUM_A4);
    Set(DB_ID_FRAMEYOFFSET, 120, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_WINDOWSIZE),
                ElementsAre(1, DB_ID_WINDOWSIZE_ENUM_A4, DB_ID_WINDOWSIZE_ENUM_A4,
                            DB_ID_WINDOWSIZE_ENUM_A4));
    Set(DB_ID_IMAGESKEWANGLE, 50000, DB_BIN_COLOR_FRONT);
    EXPECT_EQ(DbGetSetting(DB_ID_WINDOWSIZE, DB_BIN_COLOR_FRONT, 0).GetNumber(),
              DB_ID_WINDOWSIZE_ENUM_NONE);
    EXPECT_EQ(DbGetSetting(DB_ID_FRAMEXOFFSET, DB_BIN_COLOR_FRONT, 0).Set(0), DB_STS_BADVALUE)
        << "a corner of the turned frame lies beside the sheet";
}

TEST_F(FrameSettings, AShorterSheetMovesAndCutsFrames)
{
    SetCroppingMode(fixed);
    Set(DB_ID_FRAMEYOFFSET, 1200, DB_BIN_BITONAL_FRONT);
    Set(DB_ID_PHYSICALHEIGHTADJUST, 14000);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEYOFFSET), ElementsAre(800, 0, 0, 0));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT), Each(letterHeight));
    EXPECT_FALSE(DbGetSetting(DB_ID_WINDOWSIZE, DB_BIN_BITONAL_REAR, 0)
                     .ListContains(DB_ID_WINDOWSIZE_ENUM_A4));
    Set(DB_ID_PHYSICALHEIGHTADJUST, 12000);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT), Each(12000));
    EXPECT_THAT(GetCameraValues(DB_ID_WINDOWSIZE), Each(DB_ID_WINDOWSIZE_ENUM_NONE));
    Set(DB_ID_PHYSICALHEIGHTADJUST, 16000);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEHEIGHT), Each(12000));
    EXPECT_EQ(DbGetSetting(DB_ID_FRAMEHEIGHT, DB_BIN_COLOR_REAR, 0).GetLimits().max, 16000);
}

TEST_F(FrameSettings, AllCamerasHaveTheSameFrameForLongPaper)
{
    SetCroppingMode(fixed);
    Set(DB_ID_FRAMEYOFFSET, 1200, DB_BIN_COLOR_FRONT);
    Set(DB_ID_FRAMEWIDTH, 6000, DB_BIN_COLOR_FRONT);
    Set(DB_ID_CROPPINGMODE, longPaper, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH), Each(6000));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEYOFFSET), Each(0));
    EXPECT_THAT(GetCameraAccesses(DB_ID_FRAMEYOFFSET), Each(DB_ACCESS_READWRITEDISABLED));
    EXPECT_THAT(GetCameraAccesses(DB_ID_FRAMEXOFFSET), Each(DB_ACCESS_READWRITE));
    Set(DB_ID_FRAMEWIDTH, 5000, DB_BIN_BITONAL_REAR);
    Set(DB_ID_IMAGESKEWANGLE, 50, DB_BIN_BITONAL_REAR);
    Set(DB_ID_FRAMEYOFFSET, 100, DB_BIN_BITONAL_REAR);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH), Each(5000));
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGESKEWANGLE), Each(0));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEYOFFSET), Each(0));
    Set(DB_ID_WINDOWSIZE, DB_ID_WINDOWSIZE_ENUM_A5, DB_BIN_BITONAL_REAR);
    EXPECT_THAT(GetCameraValues(DB_ID_WINDOWSIZE), Each(DB_ID_WINDOWSIZE_ENUM_A5));

    Set(DB_ID_CROPPINGMODE, automatic, DB_BIN_BITONAL_REAR);
    for (const EDBID id : {DB_ID_FRAMEWIDTH, DB_ID_FRAMEXOFFSET, DB_ID_IMAGESKEWANGLE}) {
        EXPECT_THAT(GetCameraAccesses(id), Each(DB_ACCESS_READWRITEDISABLED)) << id;
    }
}

TEST_F(FrameSettings, EachWindowIsSentWithItsOwnFrame)
{
    SetCroppingMode(fixed);
    TurnOnCameras({DB_BIN_BITONAL_FRONT}, 3);
    Set(DB_ID_FRAMEXOFFSET, 0, DB_BIN_BITONAL_FRONT, 3);
    Set(DB_ID_FRAMEWIDTH, 3600, DB_BIN_BITONAL_FRONT, 3);
    EXPECT_THAT(GetSentValues("imagewidth"), ElementsAre("10200", "10200", "3600"));
    Set(DB_ID_IMAGESKEWANGLE, 50000, DB_BIN_BITONAL_FRONT);
    Set(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    EXPECT_THAT(GetSentValues("imagewidth"), Each("14400")) << "a preview shows the whole sheet";
    EXPECT_THAT(GetSentValues("imageskewangle"), Each("0"));
    EXPECT_THAT(GetSentValues("imageoffsetx"), Each("0"));
}

TEST_F(FrameSettings, LoadingAProfileKeepsDifferentFrames)
{
    SetCroppingMode(fixed);
    {
        const CDbStateScope loading(DB_STATE_PROFILE);
        GetSettingObject(DB_ID_IMAGESKEWANGLE, DB_BIN_COLOR_FRONT).StoreValue(70000);
        GetSettingObject(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT).StoreValue(5000);
        GetSettingObject(DB_ID_IMAGEFORMAT, DB_BIN_COLOR_FRONT, 2)
            .StoreValue(DB_ID_IMAGEFORMAT_ENUM_GRAY_8);
        DbRunRules();
    }
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGESKEWANGLE), ElementsAre(0, 0, 70000, 0));
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH),
                ElementsAre(letterWidth, letterWidth, 5000, letterWidth));
    EXPECT_THAT(GetCameraValues(DB_ID_WINDOWSIZE), ElementsAre(2, 2, 1, 2));
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEFORMAT, 2), ElementsAre(1, 1, 2, 3));
}

TEST_F(FramesOfASimpleModel, SizesThatAreTooLargeAreNotOffered)
{
    const DbSetting size = DbGetSetting(DB_ID_WINDOWSIZE, DB_BIN_BITONAL_FRONT, 0);
    EXPECT_TRUE(size.ListContains(DB_ID_WINDOWSIZE_ENUM_USLEGAL));
    EXPECT_FALSE(size.ListContains(DB_ID_WINDOWSIZE_ENUM_A3));
    EXPECT_FALSE(size.ListContains(DB_ID_WINDOWSIZE_ENUM_USLEDGER));
    EXPECT_FALSE(size.ListContains(DB_ID_WINDOWSIZE_ENUM_USER0)) << "nobody has defined it";
    EXPECT_EQ(DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_BITONAL_FRONT, 0).GetLimits().max, 10300);
}
