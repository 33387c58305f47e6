// Tests of the settings for cropping, deskewing and filling the edges of images.

#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int automatic = DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
constexpr int fixed = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
constexpr int relative = DB_ID_CROPPINGMODE_ENUM_DOCUMENT;
constexpr int longPaper = DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
constexpr int off = 1;
constexpr int on = 2;
constexpr int shut = DB_ACCESS_DISABLED;
constexpr int open = DB_ACCESS_READWRITE;

constexpr int fillNone = DB_ID_IMAGEEDGEFILL_ENUM_NONE;
constexpr int fillWhite = DB_ID_IMAGEEDGEFILL_ENUM_WHITE;
constexpr int fillAutomatic = DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC;

class Cropping : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;
};
class CroppingOfASimpleModel : public Cropping {
protected:
    CroppingOfASimpleModel() : Cropping("tav100") {}
};

} // namespace

TEST_F(Cropping, CroppingModeDeterminesDeskewAndBorder)
{
    Set(DB_ID_ADDBORDER, on, DB_BIN_BITONAL_FRONT);
    Set(DB_ID_CROPPINGMODE, relative, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetCameraAccesses(DB_ID_AUTOMATICDESKEW), ElementsAre(shut, open, open, open));
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOMATICDESKEW), Each(on));
    EXPECT_THAT(GetCameraAccesses(DB_ID_ADDBORDER), ElementsAre(shut, open, open, open));
    EXPECT_THAT(GetCameraValues(DB_ID_ADDBORDER), Each(off));

    Set(DB_ID_CROPPINGMODE, longPaper, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOMATICDESKEW), Each(off));
    EXPECT_THAT(GetCameraAccesses(DB_ID_AUTOMATICDESKEW), Each(shut));
    EXPECT_THAT(GetCameraAccesses(DB_ID_ADDBORDER), Each(shut));
    EXPECT_THAT(GetSentValues("addborder"), IsEmpty());
    Set(DB_ID_CROPPINGMODE, automatic, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOMATICDESKEW), Each(on));
    EXPECT_THAT(GetCameraAccesses(DB_ID_AUTOMATICDESKEW), Each(open));
    EXPECT_THAT(GetCameraAccesses(DB_ID_ADDBORDER), Each(open));

    Set(DB_ID_AUTOMATICDESKEW, off, DB_BIN_COLOR_REAR);
    Set(DB_ID_CROPPINGMODE, fixed, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOMATICDESKEW), ElementsAre(on, on, off, off))
        << "each for itself";
    EXPECT_THAT(GetSentValues("imagedeskew"), ElementsAre("true", "true"));
}

TEST_F(Cropping, AutomaticEdgeFillRequiresAutomaticCroppingAndDeskew)
{
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEEDGEFILL), Each(fillAutomatic));
    Set(DB_ID_CROPPINGMODE, relative, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEEDGEFILL),
                ElementsAre(fillNone, fillAutomatic, fillAutomatic, fillAutomatic));
    Set(DB_ID_AUTOMATICDESKEW, off, DB_BIN_COLOR_FRONT);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGEFILL, DB_BIN_COLOR_FRONT, 0).GetNumber(), fillNone);

    Set(DB_ID_IMAGEEDGEFILL, fillAutomatic, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_CROPPINGMODE), Each(automatic));
    Set(DB_ID_IMAGEEDGEFILL, fillAutomatic, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_AUTOMATICDESKEW), Each(on));
    EXPECT_THAT(GetCameraAccesses(DB_ID_IMAGEEDGETOP), Each(shut));
    EXPECT_THAT(GetSentValues("edgefilltop"), IsEmpty());
}

TEST_F(Cropping, TheTopEdgeSetsAllEdgesWhileTheyAreEqual)
{
    constexpr int rear = DB_BIN_BITONAL_REAR;
    Set(DB_ID_IMAGEEDGEFILL, fillWhite, rear);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGETOP, rear, 0).GetAccess(), open);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGELEFT, rear, 0).GetAccess(), DB_ACCESS_READWRITEDISABLED);
    Set(DB_ID_IMAGEEDGETOP, 600, rear);
    for (const EDBID id : {DB_ID_IMAGEEDGEBOTTOM, DB_ID_IMAGEEDGELEFT, DB_ID_IMAGEEDGERIGHT}) {
        EXPECT_THAT(GetCameraValues(id), ElementsAre(0, 600, 0, 0)) << id;
    }
    Set(DB_ID_IMAGEEDGEFILLALLSIDES, off, rear);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGEFILLALLSIZE, rear, 0).GetNumber(), off);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGELEFT, rear, 0).GetAccess(), open);
    Set(DB_ID_IMAGEEDGETOP, 18000, rear);
    Set(DB_ID_IMAGEEDGELEFT, 12, rear);
    Set(DB_ID_IMAGEEDGEFILLALLSIDES, on, rear);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGEBOTTOM, rear, 0).GetNumber(), 18000);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGELEFT, rear, 0).GetNumber(), 14400)
        << "a sheet isn't that wide";
    EXPECT_THAT(GetSentValues("edgefillleft"), ElementsAre("14400"));
    Set(DB_ID_PHYSICALHEIGHTADJUST, 14004);
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEEDGETOP, rear, 0).GetNumber(), 14004);
}

TEST_F(Cropping, PreviewsAreNeitherRotatedNorBordered)
{
    Set(DB_ID_ORTHOGONALROTATE, DB_ID_ORTHOGONALROTATE_ENUM_180_DEGREES, DB_BIN_BITONAL_FRONT);
    Set(DB_ID_ADDBORDER, on, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetSentValues("imagerotateorthogonal"), ElementsAre("180_degrees", "0_degrees"));
    EXPECT_THAT(GetSentValues("addborder"), ElementsAre("true", "false"));
    Set(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    EXPECT_THAT(GetSentValues("imagerotateorthogonal"), Each("0_degrees"));
    EXPECT_THAT(GetSentValues("addborder"), Each("false"));
    EXPECT_THAT(GetSentValues("imagedeskew"), Each("true"));
    Set(DB_ID_CROPPINGMODE, longPaper, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetSentValues("imagedeskew"), Each("false"));
}

TEST_F(Cropping, FramesCanBeTurnedOnlyIfTheyFit)
{
    constexpr int front = DB_BIN_BITONAL_FRONT;
    constexpr int across = DB_ID_ORIENTATION_ENUM_ROT270;
    const DbSetting orientation = DbGetSetting(DB_ID_ORIENTATION, front, 0);
    EXPECT_EQ(orientation.GetAccess(), DB_ACCESS_READWRITEDISABLED);
    Set(DB_ID_CROPPINGMODE, fixed, front);
    EXPECT_EQ(orientation.GetAccess(), open);
    EXPECT_EQ(orientation.Set(across), DB_STS_NOTMODIFIABLE) << "it begins too far to the right";
    Set(DB_ID_FRAMEXOFFSET, 0, front);
    EXPECT_EQ(orientation.Set(across), DB_STS_SUCCESS);
    Set(DB_ID_ORIENTATION, DB_ID_ORIENTATION_ENUM_FALSE, front);
    Set(DB_ID_FRAMEHEIGHT, 15000, front);
    EXPECT_EQ(orientation.GetAccess(), DB_ACCESS_READWRITEDISABLED) << "the sheet isn't that wide";
    EXPECT_EQ(orientation.Set(across), DB_STS_NOTMODIFIABLE);
    EXPECT_EQ(orientation.GetNumber(), DB_ID_ORIENTATION_ENUM_FALSE);
}

TEST_F(Cropping, BothImageTypesOfASideHaveTheSameCharacterSets)
{
    const auto sets = [](int a_bin) {
        const OsGuard guard(g_dbLock);
        const auto list = DbGetSetting(DB_ID_IMAGEROTATEORTHOGONALCHARSET, a_bin, 0).GetValueList();
        return std::vector<int>(list.begin(), list.end());
    };
    const auto select = [](int a_bin, const std::vector<int>& a_sets) {
        const DbSetting setting = DbGetSetting(DB_ID_IMAGEROTATEORTHOGONALCHARSET, a_bin, 0);
        EXPECT_EQ(setting.SetList(a_sets), DB_STS_SUCCESS);
        EXPECT_EQ(setting.Set(a_sets[0]), DB_STS_SUCCESS);
    };
    EXPECT_THAT(sets(DB_BIN_BITONAL_FRONT), ElementsAre(2, 3, 4, 5)) << "Arabic is for few";
    EXPECT_THAT(GetCameraAccesses(DB_ID_IMAGEROTATEORTHOGONALCHARSET), Each(shut));
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        Set(DB_ID_ORTHOGONALROTATE, DB_ID_ORTHOGONALROTATE_ENUM_AUTO_180_DEGREES, bin);
    }
    select(DB_BIN_BITONAL_REAR, {3, 5});
    EXPECT_THAT(sets(DB_BIN_COLOR_REAR), ElementsAre(3, 5));
    EXPECT_THAT(sets(DB_BIN_COLOR_FRONT), ElementsAre(2, 3, 4, 5));
    select(DB_BIN_BITONAL_FRONT, {6});
    Set(DB_ID_SIDESDIFFERENT, on);
    Set(DB_ID_SIDESDIFFERENT, off);
    EXPECT_THAT(sets(DB_BIN_COLOR_REAR), ElementsAre(6));
    EXPECT_THAT(GetSentValues("imagerotateorthogonalcharset"), ElementsAre("arabic", "arabic"));
    EXPECT_EQ(DbGetSetting(DB_ID_IMAGEROTATEORTHOGONALCHARSET, DB_BIN_BITONAL_FRONT, 0).Reset(),
              DB_STS_SUCCESS);
    EXPECT_THAT(sets(DB_BIN_BITONAL_FRONT), ElementsAre(2, 3, 4, 5));
}

TEST_F(CroppingOfASimpleModel, OffersOnlyWhatTheModelSupports)
{
    const auto offers = [](EDBID a_id, int a_value) {
        return DbGetSetting(a_id, DB_BIN_COLOR_FRONT, 0).ListContains(a_value);
    };
    EXPECT_FALSE(offers(DB_ID_CROPPINGMODE, longPaper));
    EXPECT_FALSE(offers(DB_ID_IMAGEEDGEFILL, fillAutomatic));
    EXPECT_THAT(GetCameraValues(DB_ID_IMAGEEDGEFILL), Each(fillNone));
    EXPECT_FALSE(db.IsIdSupported(DB_ID_IMAGEROTATEORTHOGONALCHARSET));
    for (const char* word : {"white", "black"}) {
        db.Config().EnumDelete("edgefill", word);
    }
    db.FixDefaultAll();
    for (const EDBID id : {DB_ID_IMAGEEDGEFILL, DB_ID_IMAGEEDGEFILLALLSIDES, DB_ID_IMAGEEDGETOP,
                           DB_ID_IMAGEEDGEBOTTOM}) {
        EXPECT_FALSE(db.IsIdSupported(id)) << id;
    }
}
