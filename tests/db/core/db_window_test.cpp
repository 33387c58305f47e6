// Tests of windows, sides and image types: how their settings are copied, moved and linked.

#include <gtest/gtest.h>

#include <set>

#include "db/values/db_values.h"
#include "tests/support/placed_values.h"

namespace {

class Windows : public testing::Test, public DirectAccessDatabase {
protected:
    Windows() : DirectAccessDatabase("tav900") {}
};

// ---- Windows

TEST_F(Windows, WindowAndCameraAreConvertedToAWindowBin)
{
    for (int window = 0; window < g_dbWindows; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const int windowBin = DbGetWindowBin(window, bin);
            EXPECT_EQ(4 * window + bin - 2, windowBin);
            EXPECT_EQ(window, DbGetWindow(windowBin));
            EXPECT_EQ(bin, DbGetBin(windowBin));
        }
    }
    EXPECT_EQ(-1, DbGetWindowBin(0, DB_BIN_MACHINE));
    EXPECT_EQ(0, DbGetWindowBin(4, DB_BIN_LAST));
    EXPECT_EQ(-1, DbGetWindowBin(10, DB_BIN_LAST));
    for (const int nonsense : {-1, 44, 1000}) {
        EXPECT_EQ(DB_BIN_SEARCH, DbGetBin(nonsense));
        EXPECT_EQ(nullptr,
                  DbGetSetting(DB_ID_FRAMEWIDTH, DbGetBin(nonsense), DbGetWindow(nonsense)));
    }
    EXPECT_EQ(5, DbGetSetting(DB_ID_FRAMEWIDTH, DbGetBin(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05),
                              DbGetWindow(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05))
                     ->GetWindow());
    EXPECT_EQ(0, DbGetSetting(DB_ID_XRESOLUTION, DbGetBin(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05),
                              DbGetWindow(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05))
                     ->GetWindow());
    EXPECT_EQ(DB_BIN_MACHINE, DbGetSetting(DB_ID_UNITS, DbGetBin(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05),
                                           DbGetWindow(DB_ID_WINDOWBIN_ENUM_REARCOLOR_05))
                                  ->GetBin());
}

TEST_F(Windows, ACameraThatIsOnIsSelected)
{
    const struct {
        std::initializer_list<int> cameras;
        int first; // first window in the list
        int expected;
    } cases[] = {
        {{2, 4}, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00},
        {{2, 4}, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00},
        {{3, 4, 5}, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00},
        {{3, 5}, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00},
        {{3}, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_REARBITONAL_00},
        {{}, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00},
    };
    for (const auto& [cameras, first, expected] : cases) {
        SetListDirectly(DB_ID_WINDOWBIN, {first, 0, 1, 2, 3});
        TurnOnCameras(cameras);
        EXPECT_EQ(DB_STS_SUCCESS, db.SetCurrentWindowBin());
        EXPECT_EQ(expected, db.GetWindowBin()) << cameras.size() << " " << first;
    }
}

TEST_F(Windows, SetCamerasTurnsOffAllOthers)
{
    const struct {
        std::set<int> cameras;
        int current;
    } cases[] = {
        {{DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00},
         DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00},
        {{DB_ID_WINDOWBIN_ENUM_REARBITONAL_00}, DB_ID_WINDOWBIN_ENUM_REARBITONAL_00},
        {{DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_02}, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_02},
    };
    for (const auto& [cameras, current] : cases) {
        EXPECT_EQ(DB_STS_SUCCESS, db.SetEnabledCameras(cameras));
        for (int window = 0; window <= DB_ID_WINDOWBIN_ENUM_REARCOLOR_10; ++window) {
            EXPECT_EQ(cameras.contains(window), DbIsCameraOn(DbGetWindow(window), DbGetBin(window)))
                << window;
        }
        EXPECT_EQ(current, db.GetWindowBin());
    }
}

TEST_F(Windows, AreListedWithTheCurrentImageTypeFirst)
{
    SetListDirectly(DB_ID_WINDOWBIN, {0, 1, 2, 3, 5, 6});
    SetNumberDirectly(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    const auto order = [] {
        OrderWindowCamera(reinterpret_cast<CWINDOWBIN*>(&GetSettingObject(DB_ID_WINDOWBIN)));
        return static_cast<CDbEnum&>(GetSettingObject(DB_ID_WINDOWBIN)).CurrentList();
    };
    EXPECT_EQ((std::vector{2, 0, 3, 1, 6, 5}), order());
    SetNumberDirectly(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00);
    EXPECT_EQ((std::vector{0, 2, 1, 3, 6, 5}), order());
}

TEST_F(Windows, CopiesAllSelectedValues)
{
    SetNumberDirectly(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_FALSE);
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}) {
        auto& types = static_cast<CDbEnum&>(GetSettingObject(DB_ID_BARCODETYPE, bin));
        SetListDirectly(DB_ID_BARCODETYPE, {2, 3, 4}, bin);
        types.SetSelectionList(true);
        types.SetAccess(DB_ACCESS_READWRITE); // as if barcodes were enabled
        SetNumberDirectly(DB_ID_BARCODETYPE, 2, bin);
    }
    auto& front = static_cast<CDbEnum&>(GetSettingObject(DB_ID_BARCODETYPE, DB_BIN_BITONAL_FRONT));
    front.DeleteCurrentItem(4);
    db.CopySidesDifferent();
    EXPECT_EQ(front.CurrentList(),
              static_cast<CDbEnum&>(GetSettingObject(DB_ID_BARCODETYPE, DB_BIN_BITONAL_REAR))
                  .CurrentList());
}

TEST_F(Windows, DeletingAWindowMovesTheNextOnes)
{
    SetListDirectly(DB_ID_WINDOW, {0, 1, 2, 3, 4, 5});
    SetListDirectly(DB_ID_WINDOWBIN,
                    {DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_03});
    const int untouched = DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 6).GetNumber();
    EXPECT_EQ(DB_STS_NOTMODIFIABLE, db.DeleteCurrentWindow(DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_03));

    for (int window = 1; window <= 5; ++window) {
        TurnOnCameras({DB_BIN_COLOR_FRONT}, window);
        db.SetFrameAngle(window, DB_BIN_COLOR_FRONT, 0, 0, 1000 * window, 1200, 0);
    }
    EXPECT_EQ(DB_STS_SUCCESS, db.SetWindow(3));
    EXPECT_EQ(DB_STS_BADVALUE, db.SetWindow(9));
    ASSERT_EQ(DB_STS_SUCCESS, db.DeleteCurrentWindow(DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_03));
    EXPECT_EQ(2, db.GetWindow());
    const int widths[] = {1000, 2000, 4000, 5000, untouched, untouched};
    for (int window = 1; window <= 6; ++window) {
        EXPECT_EQ(widths[window - 1],
                  DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, window).GetNumber());
        EXPECT_EQ(window < 5, DbIsCameraOn(window, DB_BIN_COLOR_FRONT)) << window;
    }
    // A window that isn't in the list can't be deleted, and no other window is deleted instead.
    EXPECT_EQ(DB_STS_BADVALUE, db.DeleteCurrentWindow(DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_04));
    EXPECT_EQ(4000, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 3).GetNumber());
}

// ---- Sides and images

TEST_F(Windows, FindsTheSettingOfTheOtherSide)
{
    EXPECT_EQ(DB_BIN_COLOR_FRONT, DbGetCameraForOtherTypeAndSide(DB_BIN_BITONAL_REAR));
    EXPECT_EQ(DB_BIN_MACHINE, DbGetCameraForOtherImageType(DB_BIN_MACHINE));
    EXPECT_EQ(7, DbGetCameraOnOtherSide(static_cast<EDBBIN>(7)));

    CDbDatum* const front = &GetSettingObject(DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT);
    CDbDatum* const rear = &GetSettingObject(DB_ID_CAMERAENABLE, DB_BIN_COLOR_REAR);
    SetNumberDirectly(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE);
    EXPECT_EQ(nullptr, db.GetLinkedSide(front));
    SetNumberDirectly(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_FALSE);
    EXPECT_EQ(rear, db.GetLinkedSide(front));
    SetNumberDirectly(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    CDatabase::SetDbState(DB_STATE_UI);
    EXPECT_EQ(nullptr, db.GetLinkedSide(front));
    EXPECT_NE(nullptr, db.GetLinkedSide(&GetSettingObject(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT)));
    CDatabase::ClearDbState(DB_STATE_UI);
    EXPECT_EQ(nullptr, db.GetLinkedSide(&GetSettingObject(DB_ID_UNITS)));
    SetNumberDirectly(DB_ID_IMAGESDIFFERENT, DB_ID_IMAGESDIFFERENT_ENUM_FALSE);
    EXPECT_EQ(&GetSettingObject(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_FRONT),
              db.GetLinkedImage(front));
}

TEST_F(Windows, CopiesOneSettingToTheOtherSide)
{
    CDbDatum* const front = &GetSettingObject(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT);
    CDbDatum* const rear = &GetSettingObject(DB_ID_XRESOLUTION, DB_BIN_COLOR_REAR);
    CDbDatum* const bitonal = &GetSettingObject(DB_ID_XRESOLUTION, DB_BIN_BITONAL_FRONT);
    ASSERT_EQ(DB_STS_SUCCESS, DbSetting(front).Set(DB_ID_XRESOLUTION_ENUM_300_DPI));
    ASSERT_EQ(DB_STS_SUCCESS, DbSetting(rear).Set(DB_ID_XRESOLUTION_ENUM_200_DPI));
    SetListDirectly(DB_ID_XRESOLUTION, {DB_ID_XRESOLUTION_ENUM_300_DPI}, DB_BIN_COLOR_FRONT);
    EXPECT_EQ(DB_STS_SUCCESS, db.CopySideToSide(rear, front));
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_300_DPI, rear->GetCurrentLong());
    EXPECT_EQ(1U, DbSetting(rear).GetValueList().size()) << "with its list";

    EXPECT_EQ(DB_STS_BADARGUMENT, db.CopySideToSide(front, front));
    EXPECT_EQ(DB_STS_BADARGUMENT, db.CopySideToSide(bitonal, front));
    EXPECT_EQ(DB_STS_BADARGUMENT,
              db.CopySideToSide(rear, &GetSettingObject(DB_ID_ECDO, DB_BIN_COLOR_FRONT)));
    EXPECT_EQ(DB_STS_BADARGUMENT, db.CopySideToSide(nullptr, front));
    EXPECT_EQ(DB_STS_SUCCESS, db.CopyImageToImage(nullptr, front));
    EXPECT_EQ(DB_STS_SUCCESS, db.CopyImageToImage(bitonal, front));
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_300_DPI, bitonal->GetCurrentLong());

    // Changing and copying a setting in window 2 doesn't change the base window.
    CDbDatum* const width = &GetSettingObject(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 2);
    const int base = DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 0).GetNumber();
    ASSERT_EQ(DB_STS_SUCCESS,
              DbSetting(width).SetValueAndLimits(5000, DbSetting(width).GetLimits()));
    EXPECT_EQ(base, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_FRONT, 0).GetNumber());
    const int before = DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 0).GetNumber();
    EXPECT_EQ(DB_STS_SUCCESS,
              db.CopySideToSide(&GetSettingObject(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 2), width));
    EXPECT_EQ(5000, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 2).GetNumber());
    EXPECT_EQ(before, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 0).GetNumber());

    // A folded sleeve copies all settings, with limits that the value of the base window exceeds.
    ASSERT_EQ(DB_STS_SUCCESS,
              DbGetSetting(DB_ID_SIDESDIFFERENT).Set(DB_ID_SIDESDIFFERENT_ENUM_TRUE));
    ASSERT_EQ(DB_STS_SUCCESS, DbSetting(width).SetValueAndLimits(4000, {4000, before - 1, 1}));
    ASSERT_EQ(DB_STS_SUCCESS,
              DbGetSetting(DB_ID_SLEEVEDOCUMENT).Set(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED));
    EXPECT_EQ(4000, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 2).GetNumber());
    EXPECT_EQ(before, DbGetSetting(DB_ID_FRAMEWIDTH, DB_BIN_COLOR_REAR, 0).GetNumber());
}

TEST_F(Windows, CompressionIsTranslatedForTheOtherImageType)
{
    const int none = DB_ID_COMPRESSION_ENUM_NONE;
    const int group4 = DB_ID_COMPRESSION_ENUM_GROUP4;
    const int jpeg = DB_ID_COMPRESSION_ENUM_JPEG;
    SetListDirectly(DB_ID_COMPRESSION, {none, group4}, DB_BIN_BITONAL_FRONT);
    SetListDirectly(DB_ID_COMPRESSION, {none, jpeg}, DB_BIN_COLOR_FRONT);
    CDbDatum* const bitonal = &GetSettingObject(DB_ID_COMPRESSION, DB_BIN_BITONAL_FRONT);
    CDbDatum* const color = &GetSettingObject(DB_ID_COMPRESSION, DB_BIN_COLOR_FRONT);
    const struct {
        CDbDatum* from;
        int value;
        CDbDatum* to;
        int expected;
    } cases[] = {{bitonal, group4, color, jpeg},
                 {bitonal, none, color, none},
                 {color, jpeg, bitonal, group4},
                 {color, none, bitonal, none}};
    for (const auto& [from, value, to, expected] : cases) {
        from->CopyCurrentLong(value);
        to->CopyCurrentLong(expected == none ? to == color ? jpeg : group4 : none);
        EXPECT_EQ(DB_STS_SUCCESS, db.CopyImageToImage(to, from));
        EXPECT_EQ(expected, to->GetCurrentLong()) << value;
    }
}

TEST_F(Windows, CopiesAllSettingsOfACameraExceptWhetherItIsOn)
{
    TurnOnCameras({DB_BIN_BITONAL_FRONT});
    SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_300_DPI, DB_BIN_BITONAL_FRONT);
    for (const EDBBIN bin : {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT}) {
        SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_200_DPI, bin);
    }
    const int colors = DbGetSetting(DB_ID_PIXELFLAVOR, DB_BIN_COLOR_FRONT, 0).GetNumber();
    SetNumberDirectly(DB_ID_PIXELFLAVOR,
                      colors == DB_ID_PIXELFLAVOR_ENUM_TRUE ? DB_ID_PIXELFLAVOR_ENUM_FALSE
                                                            : DB_ID_PIXELFLAVOR_ENUM_TRUE,
                      DB_BIN_BITONAL_FRONT);
    db.CopyFromSrcBinToDstBin(DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT);
    EXPECT_EQ(colors, DbGetSetting(DB_ID_PIXELFLAVOR, DB_BIN_COLOR_FRONT, 0).GetNumber());
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_300_DPI,
              DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT, 0).GetNumber());
    EXPECT_FALSE(DbIsCameraOn(0, DB_BIN_COLOR_FRONT));

    db.Config().Delete("duplex");
    db.CopyFromSrcBinToDstBin(DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR);
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_200_DPI,
              DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_BITONAL_REAR, 0).GetNumber());
    db.Config().Add("duplex");
    SetNumberDirectly(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_FALSE);
    SetNumberDirectly(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    GetSettingObject(DB_ID_BLANKPAGECONTENT, DB_BIN_BITONAL_FRONT).SetAccess(DB_ACCESS_DISABLED);
    GetSettingObject(DB_ID_BLANKPAGECONTENT, DB_BIN_BITONAL_REAR).SetAccess(DB_ACCESS_READWRITE);
    db.CopySidesDifferent();
    EXPECT_EQ(DB_ACCESS_DISABLED,
              GetSettingObject(DB_ID_BLANKPAGECONTENT, DB_BIN_BITONAL_REAR).GetAccess());
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_300_DPI,
              DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_BITONAL_REAR, 0).GetNumber());
    EXPECT_TRUE(DbIsCameraOn(0, DB_BIN_BITONAL_REAR));
}

TEST_F(Windows, ImageTypesDifferOnlyIfBothAreOn)
{
    SetNumberDirectly(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_NONE);
    TurnOnCameras({DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT});
    db.FixImagesDifferent(false);
    EXPECT_EQ(DB_ID_IMAGESDIFFERENT_ENUM_TRUE, DbGetSetting(DB_ID_IMAGESDIFFERENT).GetNumber());

    // When one of the image types is turned off, it gets the settings of the other one. They aren't
    // copied again until both types have been on again.
    TurnOnCameras({DB_BIN_BITONAL_FRONT});
    SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_300_DPI, DB_BIN_BITONAL_FRONT);
    SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_200_DPI, DB_BIN_COLOR_FRONT);
    db.FixImagesDifferent(false);
    EXPECT_EQ(DB_ID_IMAGESDIFFERENT_ENUM_FALSE, DbGetSetting(DB_ID_IMAGESDIFFERENT).GetNumber());
    db.CopyImagesDifferent(false);
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_300_DPI,
              DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT, 0).GetNumber());
    SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_200_DPI, DB_BIN_COLOR_FRONT);
    db.CopyImagesDifferent(false);
    EXPECT_EQ(DB_ID_XRESOLUTION_ENUM_200_DPI,
              DbGetSetting(DB_ID_XRESOLUTION, DB_BIN_COLOR_FRONT, 0).GetNumber());
}

TEST_F(Windows, ConvertsPageCountsToImageCounts)
{
    db.Config().Delete("sheetcount");
    TurnOnCameras({DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR});
    EXPECT_EQ(6, db.GetOutputImageCountGivenPageCount(3));
    EXPECT_EQ(0, db.GetOutputImageCountGivenPageCount(-1));
    GetSettingObject(DB_ID_ECDOINCLUDENONDROPPED, DB_BIN_BITONAL_REAR)
        .SetAccess(DB_ACCESS_READWRITE);
    SetNumberDirectly(DB_ID_ECDOINCLUDENONDROPPED, DB_ID_ECDOINCLUDENONDROPPED_ENUM_TRUE,
                      DB_BIN_BITONAL_REAR);
    EXPECT_EQ(9, db.GetOutputImageCountGivenPageCount(3));
    db.Config().Add("sheetcount");
    EXPECT_EQ(0, db.GetOutputImageCountGivenPageCount(3));
}

TEST_F(Windows, FoldedSleevesRequireOneImagePerSide)
{
    SetListDirectly(DB_ID_SLEEVEDOCUMENT,
                    {DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED});
    SetNumberDirectly(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED);
    SetNumberDirectly(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_NONE);
    SetNumberDirectly(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    TurnOnCameras({DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_REAR});
    db.ValidateSleeveDocument();
    EXPECT_EQ(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DbGetSetting(DB_ID_SLEEVEDOCUMENT).GetNumber());
    SetNumberDirectly(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    db.ValidateSleeveDocument();
    EXPECT_EQ(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DbGetSetting(DB_ID_SLEEVEDOCUMENT).GetNumber());
}

TEST_F(Windows, EdgeFillDependsOnTheModel)
{
    CDbDatum& bottom = GetSettingObject(DB_ID_IMAGEEDGEBOTTOM, DB_BIN_COLOR_FRONT);
    CDbDatum& fill = GetSettingObject(DB_ID_IMAGEEDGEFILL, DB_BIN_COLOR_FRONT);
    db.Config().EnumAdd("edgefill", "none");
    db.Config().EnumAdd("edgefill", "white");
    SetListDirectly(DB_ID_IMAGEEDGEFILL,
                    {DB_ID_IMAGEEDGEFILL_ENUM_NONE, DB_ID_IMAGEEDGEFILL_ENUM_WHITE},
                    DB_BIN_COLOR_FRONT);
    EXPECT_EQ(bottom.GetAccess(), db.FixAccessEdgeFill(&bottom));
    EXPECT_TRUE(bottom.IsSupported());
    db.Config().EnumDelete("edgefill", "white");
    EXPECT_EQ(DB_ACCESS_UNDEFINED, db.FixAccessEdgeFill(&bottom));
    EXPECT_FALSE(fill.IsSupported());
    EXPECT_EQ(DB_ACCESS_UNDEFINED,
              db.FixAccessEdgeFill(&GetSettingObject(DB_ID_IMAGEEDGELEFT, DB_BIN_COLOR_FRONT)));
}

} // namespace
