// Tests of paper sizes and frames. A frame is the part of the sheet that an image shows.

#include <gtest/gtest.h>

#include <climits>
#include <cstdio>

#include "db/paper/db_cdbframe.h"
#include "db/values/db_values.h"
#include "os/config/os_coscfg.h"
#include "tests/support/placed_values.h"

namespace {

class Frames : public testing::Test, public DirectAccessDatabase {
protected:
    Frames() : DirectAccessDatabase("tav900") {}
};

TEST_F(Frames, FramesMustFitOnThePage)
{
    const auto fits = [](int a_x, int a_y, int a_width, int a_height, int a_angle) {
        return CDbFrame::IsValidFrame(a_x, a_y, a_width, a_height, a_angle, 100, 100, 10200, 16800);
    };
    EXPECT_TRUE(fits(0, 0, 10200, 13200, 0));
    EXPECT_FALSE(fits(0, 0, 10200, 13200, 10000)) << "a degree turns a corner off the page";
    EXPECT_TRUE(fits(1000, 0, 5000, 5000, 10000));
    EXPECT_FALSE(fits(-1, 0, 5000, 5000, 0));
    EXPECT_FALSE(fits(0, 0, 99, 5000, 0));
    EXPECT_FALSE(fits(0, 0, 5000, 5000, 3600001));
    EXPECT_FALSE(fits(0, INT_MAX, INT_MAX, INT_MAX, 450000)) << "sums don't wrap around";

    EXPECT_EQ(13200, CDbFrame::GetMaxHeight(-5, 0, 12000, 13200, 0));
    EXPECT_EQ(0, CDbFrame::GetMaxHeight(-5, 0, 12000, 13200, 900000));
    EXPECT_EQ(12000, CDbFrame::GetMaxHeight(0, 100, 12000, 13200, 900000)) << "its width is down";
}

TEST_F(Frames, FramesAreConvertedToPaperSizesAndBack)
{
    const int a4 = DB_ID_SUPPORTEDSIZES_ENUM_A4;
    EXPECT_EQ(a4, CDbFrame::SupportedSizesFromCurrentFrame(77, 0, 9912, 14028));
    EXPECT_EQ(1, CDbFrame::SupportedSizesFromCurrentFrame(0, 12, 9912, 14028));
    EXPECT_EQ(1, CDbFrame::SupportedSizesFromCurrentFrame(0, 0, 14028, 9912));
    EXPECT_EQ(1, CDbFrame::SupportedSizesFromCurrentFrame(0, 0, 0, 0));
    const auto get = [](int a_size, int a_width, int a_id) {
        return CDbFrame::Cvt1200FromSupportedSizes(a_size, true, a_width, 14028, a_id);
    };
    EXPECT_EQ(144, get(a4, 10200, DB_ID_FRAMEXOFFSET));
    EXPECT_EQ(144, get(a4, 10210, DB_ID_FRAMEXOFFSET));
    EXPECT_EQ(10200, get(1, 10200, DB_ID_FRAMEWIDTH));
    EXPECT_EQ(0, get(85, 10200, DB_ID_FRAMEWIDTH));

    // The label of some paper sizes contains the width and the height, such as "57 x 88 mm".
    int labels = 0;
    for (const DbValueNames& size :
         GetSettingObject(DB_ID_SUPPORTEDSIZES).GetLookupRecord()->values) {
        double width = 0;
        double height = 0;
        char unit = 0;
        if (std::sscanf(size.label, "%lf x %lf %c", &width, &height, &unit) == 3) {
            const double scale = unit == 'm' ? 1200 / 25.4 : 1200;
            EXPECT_NEAR(width * scale, get(size.value, 0, DB_ID_FRAMEWIDTH), 12) << size.label;
            EXPECT_NEAR(height * scale, get(size.value, 0, DB_ID_FRAMEHEIGHT), 12) << size.label;
            ++labels;
        }
    }
    EXPECT_EQ(20, labels);

    // Paper sizes that the user has defined. Width and height are each a whole number of inches or
    // centimeters, followed by hundredths. If there are several valid lines for a size, the last
    // one applies.
    const char* const lines[] = {"USER2 inches 5 50 7 25",
                                 "broken USER3 cm 1",
                                 "USER3 cm 10 0 15 0",
                                 "USER4 inches 99999999 0 1 0",
                                 nullptr,
                                 "USER5 cm 1 0 1 0"};
    for (unsigned i = 0; i < std::size(lines); ++i) {
        ASSERT_EQ(OS_STS_SUCCESS,
                  g_poscfg->Set(OS_CFGSECTION_SUPPORTEDSIZES, OS_CFGTAG_N0 + i, lines[i]));
    }
    CDbFrame::LoadCustomSupportedSizes();
    EXPECT_EQ(6600, get(DB_ID_SUPPORTEDSIZES_ENUM_USER2, 0, DB_ID_FRAMEWIDTH));
    EXPECT_EQ(8700, get(DB_ID_SUPPORTEDSIZES_ENUM_USER2, 0, DB_ID_FRAMEHEIGHT));
    EXPECT_EQ(4724, get(DB_ID_SUPPORTEDSIZES_ENUM_USER3, 0, DB_ID_FRAMEWIDTH));
    EXPECT_EQ(0, get(DB_ID_SUPPORTEDSIZES_ENUM_USER4, 0, DB_ID_FRAMEWIDTH));
    EXPECT_EQ(0, get(DB_ID_SUPPORTEDSIZES_ENUM_USER5, 0, DB_ID_FRAMEWIDTH));

    db.Config().RangeSetMax("sheetwidth", 10200);
    db.Config().RangeSetMax("sheetheight", 12000);
    SetListDirectly(DB_ID_SUPPORTEDSIZES,
                    {DB_ID_SUPPORTEDSIZES_ENUM_USLETTER, DB_ID_SUPPORTEDSIZES_ENUM_USLEGAL,
                     DB_ID_SUPPORTEDSIZES_ENUM_A5});
    db.EnumSizeConstrainDefaultList(&GetSettingObject(DB_ID_SUPPORTEDSIZES));
    EXPECT_EQ(1U, DbSetting(&GetSettingObject(DB_ID_SUPPORTEDSIZES))
                      .GetValueList(DbValueKind::DEFAULT)
                      .size());
}

TEST_F(Frames, FramesAreLimitedToTheSheet)
{
    const EDBBIN bin = DB_BIN_COLOR_FRONT;
    auto& height = static_cast<CDbRange&>(GetSettingObject(DB_ID_FRAMEHEIGHT, bin));
    height.SetDefault(14028, 100, 40800, 1);
    height.FixDefaultReset();
    db.SetFrameAngle(0, bin, 0, 0, 10200, 14028, 0);
    SetNumberDirectly(DB_ID_PHYSICALHEIGHTADJUST, 13200);
    db.FixRangeFromPhysicalHeightAdjust(&height, false);
    EXPECT_EQ(13200, height.GetCurrentLong());
    EXPECT_EQ(13200, DbSetting(&height).GetLimits().max);

    db.Config().RangeSetMax("sheetwidth", 10200, DB_CONFIGTARGET_ADF);
    GetSettingObject(DB_ID_FRAMEXOFFSET, bin).CopyCurrentLong(1000);
    GetSettingObject(DB_ID_FRAMEWIDTH, bin).CopyCurrentLong(9800);
    EXPECT_EQ(9200, db.GetAdjustedFrame(&GetSettingObject(DB_ID_FRAMEWIDTH, bin)));
    EXPECT_EQ(1000, db.GetAdjustedFrame(&GetSettingObject(DB_ID_FRAMEXOFFSET, bin)));

    SetListDirectly(DB_ID_SUPPORTEDSIZES,
                    {DB_ID_SUPPORTEDSIZES_ENUM_USLEGAL, DB_ID_SUPPORTEDSIZES_ENUM_USLETTER,
                     DB_ID_SUPPORTEDSIZES_ENUM_A5});
    SetNumberDirectly(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_USLEGAL);
    db.FixImagePresetFromPhysicalHeightAdjust(&GetSettingObject(DB_ID_SUPPORTEDSIZES));
    EXPECT_EQ(2U, DbSetting(&GetSettingObject(DB_ID_SUPPORTEDSIZES)).GetValueList().size());
    EXPECT_EQ(DB_ID_SUPPORTEDSIZES_ENUM_USLETTER, DbGetSetting(DB_ID_SUPPORTEDSIZES).GetNumber());
}

TEST_F(Frames, CamerasForAutomaticColorNeedAFrame)
{
    TurnOnCameras({DB_BIN_COLOR_FRONT});
    const EDBBIN other = DB_BIN_BITONAL_FRONT;
    SetNumberDirectly(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT, other);
    SetNumberDirectly(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_NONE, other);
    SetNumberDirectly(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_NONE, DB_BIN_COLOR_FRONT);
    EXPECT_FALSE(db.IsDefinedCropbox(other));
    SetNumberDirectly(DB_ID_AUTOCOLORCONTENT, DB_ID_AUTOCOLORCONTENT_ENUM_LOW, DB_BIN_COLOR_FRONT);
    EXPECT_TRUE(db.IsDefinedCropbox(other));
    SetNumberDirectly(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_PHOTO, other);
    EXPECT_FALSE(db.IsDefinedCropbox(other));
}

// Windows that aren't used still have the default frame, which must not affect the paper size.
TEST_F(Frames, ThePaperSizeDoesNotDependOnUnusedWindows)
{
    constexpr int size = DB_ID_SUPPORTEDSIZES_ENUM_A5;
    const auto length = [&](int a_id) {
        return db.Convert1200FromSupportedSizes(size, false, 0, 0, a_id);
    };
    SetNumberDirectly(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE);
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        db.SetFrameAngle(0, bin, 0, 0, length(DB_ID_FRAMEWIDTH), length(DB_ID_FRAMEHEIGHT), 0);
    }
    EXPECT_EQ(size, db.ConvertSupportedSizesFromCurrentFrame());
    EXPECT_EQ(0, g_dbSettingTable.notify.GetSidesCount());
    EXPECT_EQ(0, g_dbSettingTable.notify.GetImagesCount());

    GetSettingObject(DB_ID_CAMERAENABLE, DB_BIN_COLOR_REAR, 3)
        .StoreValue(DB_ID_CAMERAENABLE_ENUM_TRUE);
    EXPECT_EQ(DB_ID_SUPPORTEDSIZES_ENUM_NONE, db.ConvertSupportedSizesFromCurrentFrame());
    EXPECT_LT(0, g_dbSettingTable.notify.GetSidesCount());
    GetSettingObject(DB_ID_CAMERAENABLE, DB_BIN_COLOR_REAR, 3)
        .StoreValue(DB_ID_CAMERAENABLE_ENUM_FALSE);
    EXPECT_EQ(0, g_dbSettingTable.notify.GetSidesCount());
}

TEST_F(Frames, ThePageHeightDependsOnTheLowestFrame)
{
    const EDBBIN bin = DB_BIN_COLOR_FRONT;
    TurnOnCameras({bin});
    SetNumberDirectly(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_NONE);
    SetNumberDirectly(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT, bin);
    db.SetFrameAngle(0, bin, 0, 600, 10200, 13200, 0);
    db.SetFrameAngle(2, bin, 0, 12000, 1200, 2400, 0);
    EXPECT_EQ(13800, db.GetHeightMax(&GetSettingObject(DB_ID_FRAMEHEIGHT, bin)))
        << "nobody uses window 2";
    TurnOnCameras({bin}, 2);
    EXPECT_EQ(14400, db.GetHeightMax(&GetSettingObject(DB_ID_FRAMEHEIGHT, bin)));
    SetNumberDirectly(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_A4);
    EXPECT_EQ(14028, db.GetHeightMax(&GetSettingObject(DB_ID_SUPPORTEDSIZES)));
    EXPECT_EQ(0, db.GetHeightMax(&GetSettingObject(DB_ID_UNITS)));
    SetNumberDirectly(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_PHOTO, bin);
    EXPECT_EQ(0, db.GetHeightMax(&GetSettingObject(DB_ID_FRAMEHEIGHT, bin)));
}

} // namespace
