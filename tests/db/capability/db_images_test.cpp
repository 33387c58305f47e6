// Tests of the settings for images: their format and colors, and what the scanner detects in them.

#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int gone = DB_ACCESS_UNDEFINED;
constexpr int shut = DB_ACCESS_DISABLED;
constexpr int open = DB_ACCESS_READWRITE;
constexpr int shown = DB_ACCESS_READWRITEDISABLED;
constexpr int bitonalFront = DB_BIN_BITONAL_FRONT;
constexpr int colorFront = DB_BIN_COLOR_FRONT;
constexpr int colorRear = DB_BIN_COLOR_REAR;

class Images : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;

    // After the setting `id` is changed to `value`, the settings in `accesses` must have these
    // accesses.
    struct Case {
        EDBID id;
        int value;
        int bin;
        std::vector<std::pair<EDBID, int>> accesses;
    };
    static void ExpectAccesses(const std::vector<Case>& a_cases)
    {
        for (const auto& [id, value, bin, accesses] : a_cases) {
            Set(id, value, bin);
            for (const auto& [follower, access] : accesses) {
                EXPECT_EQ(DbGetSetting(follower, bin, 0).GetAccess(), access)
                    << GetSettingObject(follower, bin).GetName() << " at "
                    << GetSettingObject(id, bin).GetName() << " " << value;
            }
        }
    }
};
class ImagesOfASimpleModel : public Images {
protected:
    ImagesOfASimpleModel() : Images("tav100") {}
};

} // namespace

TEST_F(Images, DisablesSettingsThatAModeDoesNotUse)
{
    const auto halftones = [](int a_value, int a_threshold, int a_filter, int a_adaptive) {
        return Case{DB_ID_HALFTONES,
                    a_value,
                    bitonalFront,
                    {{DB_ID_THRESHOLD, a_threshold},
                     {DB_ID_IMAGEFILTER, a_filter},
                     {DB_ID_NOISEFILTER, a_filter},
                     {DB_ID_FILTERTHRESHOLD, a_filter},
                     {DB_ID_FILTERBACKGROUND, a_filter},
                     {DB_ID_FILTERPROCESSING, a_adaptive},
                     {DB_ID_CONTRAST, a_adaptive}}};
    };
    const auto balance = [](int a_value, int a_red, int a_aggressiveness) {
        return Case{DB_ID_COLORBALANCEMODE,
                    a_value,
                    colorFront,
                    {{DB_ID_COLORBALANCERED, a_red},
                     {DB_ID_COLORBALANCEAUTOMATICAGGRESSIVENESS, a_aggressiveness}}};
    };
    const auto background = [](int a_value, int a_aggressiveness, int a_applyTo) {
        return Case{DB_ID_BACKGROUNDADJUSTMODE,
                    a_value,
                    colorRear,
                    {{DB_ID_BACKGROUNDADJUSTAGGRESSIVENESS, a_aggressiveness},
                     {DB_ID_BACKGROUNDADJUSTAPPLYTO, a_applyTo}}};
    };
    ExpectAccesses({halftones(DB_ID_HALFTONES_ENUM_FIXED, open, open, shut),
                    halftones(DB_ID_HALFTONES_ENUM_ATP, open, open, open),
                    halftones(DB_ID_HALFTONES_ENUM_STAVEMARKBASIC, shut, open, open),
                    balance(DB_ID_COLORBALANCEMODE_ENUM_MANUAL, open, shut),
                    balance(DB_ID_COLORBALANCEMODE_ENUM_AUTOMATIC, shown, open),
                    balance(DB_ID_COLORBALANCEMODE_ENUM_NONE, shown, shut),
                    background(DB_ID_BACKGROUNDADJUSTMODE_ENUM_AUTOMATIC, open, shut),
                    background(DB_ID_BACKGROUNDADJUSTMODE_ENUM_CHANGETOWHITE, open, open),
                    background(DB_ID_BACKGROUNDADJUSTMODE_ENUM_AUTOMATICBASIC, shut, shut),
                    {DB_ID_COLORBRIGHTNESSMODE,
                     DB_ID_COLORBRIGHTNESSMODE_ENUM_MANUAL,
                     colorFront,
                     {{DB_ID_BRIGHTNESS, open}, {DB_ID_CONTRAST, open}}},
                    {DB_ID_COLORBRIGHTNESSMODE,
                     DB_ID_COLORBRIGHTNESSMODE_ENUM_NONE,
                     colorFront,
                     {{DB_ID_BRIGHTNESS, shown}, {DB_ID_CONTRAST, shown}}},
                    {DB_ID_FOREGROUNDBOLDNESSMODE,
                     DB_ID_FOREGROUNDBOLDNESSMODE_ENUM_AUTOMATIC,
                     colorFront,
                     {{DB_ID_FOREGROUNDBOLDNESSAGGRESSIVENESS, open}}},
                    {DB_ID_STREAKREMOVALENABLED,
                     DB_ID_STREAKREMOVALENABLED_ENUM_FALSE,
                     bitonalFront,
                     {{DB_ID_STREAKREMOVALAGGRESSIVENESS, shut}}},
                    {DB_ID_IMAGEFORMAT,
                     DB_ID_IMAGEFORMAT_ENUM_GRAY_8,
                     colorFront,
                     {{DB_ID_COLORBALANCEMODE, shut}, {DB_ID_COLORBALANCERED, shut}}}});
}

TEST_F(Images, InvertsColorsDependingOnTheCompression)
{
    Set(DB_ID_PIXELFLAVORCODES, DB_ID_PIXELFLAVORCODES_ENUM_CHOCOLATE, bitonalFront);
    EXPECT_THAT(GetSentValues("invertcolor"), ElementsAre("false", "false"));
    Set(DB_ID_COMPRESSION, DB_ID_COMPRESSION_ENUM_GROUP4, bitonalFront);
    EXPECT_THAT(GetCameraAccesses(DB_ID_PIXELFLAVORCODES), ElementsAre(open, shut, shut, shut));
    Set(DB_ID_PIXELFLAVORCODES, DB_ID_PIXELFLAVORCODES_ENUM_VANILLA, bitonalFront);
    EXPECT_THAT(GetSentValues("invertcolor"), ElementsAre("true", "false"));
    Set(DB_ID_PIXELFLAVOR, DB_ID_PIXELFLAVOR_ENUM_TRUE, bitonalFront);
    EXPECT_THAT(GetSentValues("invertcolor"), ElementsAre("false", "false"));
    Set(DB_ID_COMPRESSION, DB_ID_COMPRESSION_ENUM_NONE, bitonalFront);
    EXPECT_THAT(GetSentValues("invertcolor"), ElementsAre("true", "false"));
}

TEST_F(Images, BothImageTypesOfASideHaveTheSameDocumentAndMediaType)
{
    Set(DB_ID_DOCUMENTTYPE, DB_ID_DOCUMENTTYPE_ENUM_TEXT, bitonalFront);
    EXPECT_THAT(GetCameraValues(DB_ID_DOCUMENTTYPE), ElementsAre(3, 2, 3, 2));
    Set(DB_ID_COLORTABLE, DB_ID_COLORTABLE_ENUM_FILE01, colorFront);
    EXPECT_THAT(GetCameraValues(DB_ID_DOCUMENTTYPE), ElementsAre(3, 2, 1, 2));
    EXPECT_THAT(GetCameraValues(DB_ID_MEDIATYPE), ElementsAre(4, 4, 2, 4));
    db.GetOverride()->documentType = DB_ID_DOCUMENTTYPE_ENUM_TEXTWITHPHOTO;
    EXPECT_THAT(GetSentValues("documenttype"), Each("textwithphoto"));

    Set(DB_ID_BACKGROUND, DB_ID_BACKGROUND_ENUM_WHITE, colorRear);
    EXPECT_THAT(GetCameraValues(DB_ID_BACKGROUND), ElementsAre(1, 2, 1, 2));
    EXPECT_THAT(GetSentValues("background"), ElementsAre("black", "white"));

    db.Config().Delete("documentmediatypeperside");
    Set(DB_ID_MEDIATYPE, DB_ID_MEDIATYPE_ENUM_THINPAPER, colorRear);
    EXPECT_THAT(GetCameraValues(DB_ID_MEDIATYPE), Each(DB_ID_MEDIATYPE_ENUM_THINPAPER));
}

TEST_F(Images, AutomaticColorIsSetForBothImageTypes)
{
    constexpr int none = DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
    constexpr int high = DB_ID_AUTOCOLORCONTENT_ENUM_HIGH;
    EXPECT_THAT(GetSentValues("autocolordetect"), ElementsAre("off", "off"));
    Set(DB_ID_AUTOCOLORCONTENT, high, colorFront);
    Set(DB_ID_AUTOCOLORCONTENT, high, colorRear);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOCOLORCONTENT), Each(high));
    EXPECT_THAT(GetCameraAccesses(DB_ID_AUTOCOLORIGNOREBACKGROUND), Each(open));
    EXPECT_THAT(GetSentValues("autocolordetect"), ElementsAre("on", "on"));
    Set(DB_ID_AUTOCOLORIGNOREBACKGROUND, 2, colorFront);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOCOLORIGNOREBACKGROUND), ElementsAre(2, 1, 2, 1));

    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, colorFront, 3);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOCOLORCONTENT), ElementsAre(none, high, none, high));
    Set(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOCOLORCONTENT), Each(none));
    EXPECT_THAT(GetCameraAccesses(DB_ID_AUTOCOLORIGNOREBACKGROUND), Each(shut));
}

TEST_F(Images, BlankPagesAreDetectedByContentOrSize)
{
    Set(DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGEMODE_ENUM_CONTENT, bitonalFront);
    Set(DB_ID_BLANKPAGECONTENT, 3, bitonalFront);
    EXPECT_EQ(DbGetSetting(DB_ID_BLANKPAGESIZE, bitonalFront, 0).GetAccess(), shown);
    EXPECT_THAT(GetSentValues("blankimagemode"), ElementsAre("content", "none"));
    EXPECT_THAT(GetSentValues("blankimagecontent"), ElementsAre("3"));
    Set(DB_ID_BLANKPAGESIZE, 2048, bitonalFront);
    EXPECT_THAT(GetSentValues("blankimagecontent"), IsEmpty());
    Set(DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGEMODE_ENUM_SIZE, bitonalFront);
    EXPECT_THAT(GetSentValues("blankimagemode"), ElementsAre("none", "none")) << "it is done here";
    EXPECT_EQ(DbGetSetting(DB_ID_BLANKPAGESIZE, bitonalFront, 0).GetAccess(), open);
}

TEST_F(ImagesOfASimpleModel, OfferOnlyWhatTheModelSupports)
{
    const auto list = [](EDBID a_id, int a_bin) {
        const OsGuard guard(g_dbLock);
        const auto values = DbGetSetting(a_id, a_bin, 0).GetValueList();
        return std::vector<int>(values.begin(), values.end());
    };
    EXPECT_THAT(list(DB_ID_HALFTONES, bitonalFront), ElementsAre(24, 2, 3));
    EXPECT_THAT(list(DB_ID_NOISEFILTER, bitonalFront), ElementsAre(1, 3));
    EXPECT_THAT(list(DB_ID_COLORBALANCEMODE, colorFront), ElementsAre(1, 3, 2));
    EXPECT_THAT(GetCameraAccesses(DB_ID_BACKGROUND), Each(DB_ACCESS_READONLY));
    for (const EDBID id : {DB_ID_TEXTENHANCEMENT, DB_ID_THINTHICKENAMOUNT,
                           DB_ID_AUTOCOLORIGNOREBACKGROUND, DB_ID_BARCODEENHANCEMENT}) {
        EXPECT_THAT(GetCameraAccesses(id), Each(gone)) << id;
    }
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, colorFront);
    EXPECT_THAT(GetSentValues("documenttype"), Each("textwithgraphics"));
}
