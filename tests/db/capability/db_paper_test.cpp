// Tests of the settings for the paper: its sides, sleeves and sizes, and the number of sheets.

#include "tests/support/model_settings.h"

using testing::ElementsAre;
using testing::IsEmpty;

class Paper : public ModelSettings {
protected:
    explicit Paper(const char* a_model = "tav900") : ModelSettings(a_model)
    {
        db.Config().Add("inquiryflatbed");
        db.ResetForNewSession();
        db.FixDefaultAll();
    }
    static std::vector<int> GetList(EDBID a_id)
    {
        const OsGuard guard(g_dbLock);
        const std::span<const int> list = DbGetSetting(a_id).GetValueList();
        return {list.begin(), list.end()};
    }
};

TEST_F(Paper, ScannedSidesDependOnTheSourceAndTheCameras)
{
    EXPECT_EQ(GetNumber(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_THAT(GetList(DB_ID_INPUTDOCUMENT), ElementsAre(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT));
    EXPECT_EQ(GetNumber(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_EQ(GetAccess(DB_ID_SLEEVEDOCUMENT), DB_ACCESS_READWRITEDISABLED);
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED);
    EXPECT_EQ(GetNumber(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);

    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_THAT(GetList(DB_ID_INPUTDOCUMENT), ElementsAre(1, 2, 3));
    EXPECT_EQ(GetNumber(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    Set(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, DB_BIN_COLOR_REAR);
    EXPECT_EQ(GetNumber(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);

    db.Config().Delete("duplex");
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_THAT(GetList(DB_ID_INPUTDOCUMENT), ElementsAre(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT));
}

TEST_F(Paper, TheSleeveSettingMatchesTheScannedSides)
{
    const struct {
        int sleeve;
        EDBID id;
        int value;
        int then;
    } cases[] = {
        {DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DB_ID_INPUTDOCUMENT,
         DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT},
        {DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED, DB_ID_INPUTDOCUMENT,
         DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR},
        {DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR,
         DB_ID_SLEEVEDOCUMENT_ENUM_NONE},
        {DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE,
         DB_ID_SLEEVEDOCUMENT_ENUM_NONE},
        {DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED, DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_TRUE,
         DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED},
        {DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES,
         DB_ID_SLEEVEDOCUMENT_ENUM_NONE},
    };
    for (const auto& [sleeve, id, value, then] : cases) {
        Set(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_NONE);
        Set(DB_ID_SIDESDIFFERENT, DB_ID_SIDESDIFFERENT_ENUM_FALSE);
        Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        Set(DB_ID_SLEEVEDOCUMENT, sleeve);
        Set(id, value);
        EXPECT_EQ(GetNumber(DB_ID_SLEEVEDOCUMENT), then) << sleeve << " " << id << " " << value;
    }
    Set(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_NONE);
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED);
    EXPECT_EQ(GetAccess(DB_ID_SLEEVEMULTIDOCLOCATE), DB_ACCESS_READWRITE);
    EXPECT_EQ(db.SetEnabledCameras({DB_ID_WINDOWBIN_ENUM_FRONTBITONAL_00}), DB_STS_SUCCESS);
    EXPECT_EQ(GetNumber(DB_ID_SLEEVEDOCUMENT), DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED)
        << "for the next job with both sides";
}

TEST_F(Paper, PaperSizesFitTheSheetAndSetTheFrames)
{
    EXPECT_EQ(GetNumber(DB_ID_SUPPORTEDSIZES), DB_ID_SUPPORTEDSIZES_ENUM_USLETTER);
    EXPECT_EQ(GetNumber(DB_ID_PHYSICALWIDTH), 14400);
    EXPECT_EQ(GetNumber(DB_ID_UNITS), DB_ID_UNITS_ENUM_INCHES);
    EXPECT_FALSE(DbGetSetting(DB_ID_SUPPORTEDSIZES).ListContains(DB_ID_SUPPORTEDSIZES_ENUM_A2));
    EXPECT_FALSE(DbGetSetting(DB_ID_SUPPORTEDSIZES).ListContains(DB_ID_SUPPORTEDSIZES_ENUM_USER0));
    Set(DB_ID_PHYSICALHEIGHTADJUST, 13200);
    EXPECT_FALSE(DbGetSetting(DB_ID_SUPPORTEDSIZES).ListContains(DB_ID_SUPPORTEDSIZES_ENUM_A4));
    Set(DB_ID_PHYSICALHEIGHTADJUST, 20400);

    EXPECT_EQ(GetAccess(DB_ID_SUPPORTEDSIZES), DB_ACCESS_READWRITEDISABLED)
        << "images find their own";
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        Set(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT, bin);
    }
    EXPECT_EQ(GetAccess(DB_ID_SUPPORTEDSIZES), DB_ACCESS_READWRITE);
    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_A5);
    EXPECT_THAT(GetCameraValues(DB_ID_FRAMEWIDTH), testing::Each(6984));
    Set(DB_ID_FRAMEWIDTH, 6000, DB_BIN_BITONAL_REAR);
    EXPECT_EQ(GetNumber(DB_ID_SUPPORTEDSIZES), DB_ID_SUPPORTEDSIZES_ENUM_NONE);
}

TEST_F(Paper, TheMaximumDocumentLengthCoversTheFrames)
{
    const DbSetting longest = DbGetSetting(DB_ID_PAGESIZELIMIT);
    EXPECT_EQ(longest.GetAccess(), DB_ACCESS_DISABLED);
    Set(DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE);
    ASSERT_EQ(longest.GetAccess(), DB_ACCESS_READWRITE);
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        Set(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT, bin);
    }
    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_A5);
    EXPECT_EQ(longest.GetLimits().min, 9912);
    ASSERT_EQ(longest.Set(9912), DB_STS_SUCCESS);
    Set(DB_ID_SUPPORTEDSIZES, DB_ID_SUPPORTEDSIZES_ENUM_USLEGAL);
    EXPECT_EQ(longest.GetNumber(), 16800);
    db.SetFrameAngle(0, DB_BIN_BITONAL_FRONT, 0, 0, 6000, 18000, 0);
    EXPECT_EQ(longest.GetNumber(), 18000) << "also when a region was set";
    Set(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED);
    EXPECT_EQ(longest.GetLimits().min, 18000) << "no other setting forgets the frames";
    Set(DB_ID_PHYSICALHEIGHTADJUST, 12000);
    EXPECT_EQ(longest.GetNumber(), 12000);
    EXPECT_EQ(longest.GetLimits().max, 12000);
}

TEST_F(Paper, SnapSizesMustNotBeEmpty)
{
    EXPECT_THAT(GetList(DB_ID_SNAPTOSIZE),
                ElementsAre(DB_ID_SNAPTOSIZE_ENUM_USLEDGER, DB_ID_SNAPTOSIZE_ENUM_USLETTER));
    EXPECT_EQ(GetAccess(DB_ID_SNAPTOSIZE), DB_ACCESS_DISABLED);
    EXPECT_THAT(GetSentValues("snaptosize"), IsEmpty());
    Set(DB_ID_SNAPTOSIZEENABLED, DB_ID_SNAPTOSIZEENABLED_ENUM_TRUE);
    const DbSetting sizes = DbGetSetting(DB_ID_SNAPTOSIZE);
    ASSERT_EQ(sizes.SetList({DB_ID_SNAPTOSIZE_ENUM_A4}), DB_STS_SUCCESS);
    ASSERT_EQ(sizes.Set(DB_ID_SNAPTOSIZE_ENUM_A4), DB_STS_SUCCESS);
    EXPECT_THAT(GetSentValues("snaptosize"), ElementsAre("a4"));
    ASSERT_EQ(sizes.SetList({}), DB_STS_SUCCESS);
    g_dbSettingTable.FixCurrentAll(sizes.GetSettingObject());
    EXPECT_THAT(GetSentValues("snaptosize"), ElementsAre("usledger", "usletter"));

    // The description of a model can restrict the list of sizes, here to A3 and A4.
    db.Config().EnumAdd("app_snaptosize_action", "constrain");
    for (const char* const word : {"a3", "a4"}) {
        db.Config().EnumAdd("app_snaptosize", word);
    }
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_THAT(GetList(DB_ID_SNAPTOSIZE),
                ElementsAre(DB_ID_SNAPTOSIZE_ENUM_A3, DB_ID_SNAPTOSIZE_ENUM_A4));
}

TEST_F(Paper, SheetCountAndImageCountExcludeEachOther)
{
    Set(DB_ID_PAGECOUNT, 3);
    Set(DB_ID_XFERCOUNT, 10);
    EXPECT_EQ(GetNumber(DB_ID_PAGECOUNT), 0);
    EXPECT_THAT(GetSentValues("sheetcount"), ElementsAre("0"));
    EXPECT_THAT(GetSentValues("imagecount"), ElementsAre("10"));
    Set(DB_ID_PAGECOUNT, 5);
    EXPECT_EQ(GetNumber(DB_ID_XFERCOUNT), 0);
    EXPECT_THAT(GetSentValues("sheetcount"), ElementsAre("5"));
    EXPECT_THAT(GetSentValues("imagecount"), ElementsAre("0"));
    Set(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    EXPECT_THAT(GetSentValues("imagecount"), ElementsAre("2")) << "one of each camera";
    Set(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_FALSE);

    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_EQ(GetAccess(DB_ID_PAGECOUNT), DB_ACCESS_DISABLED);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_EQ(GetAccess(DB_ID_PAGECOUNT), DB_ACCESS_READWRITE);
    Set(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_CONTINUOUS, DB_BIN_COLOR_REAR);
    EXPECT_EQ(GetNumber(DB_ID_PAGECOUNT), 0);
}

class PaperOfPlainScanner : public Paper {
protected:
    PaperOfPlainScanner() : Paper("tav100") {}
};

TEST_F(PaperOfPlainScanner, SheetCountIsSentAsImageCount)
{
    EXPECT_FALSE(db.IsIdSupported(DB_ID_SLEEVEDOCUMENT));
    EXPECT_FALSE(db.IsIdSupported(DB_ID_SNAPTOSIZE));
    EXPECT_FALSE(DbGetSetting(DB_ID_SUPPORTEDSIZES).ListContains(DB_ID_SUPPORTEDSIZES_ENUM_A3));
    Set(DB_ID_PAGECOUNT, 4);
    EXPECT_THAT(GetSentValues("sheetcount"), IsEmpty());
    EXPECT_THAT(GetSentValues("imagecount"), ElementsAre("8")) << "two cameras are on";
}
