// Tests of the settings for barcodes: which types are read, by the device or the imaging component,
// and in which region of the sheet.

#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int on = DB_ID_BARCODEENABLE_ENUM_TRUE;
constexpr int shut = DB_ACCESS_DISABLED;
constexpr int open = DB_ACCESS_READWRITE;

class Barcodes : public ModelSettings {
protected:
    using ModelSettings::ModelSettings;

    static std::vector<int> GetTypes(int a_bin)
    {
        const OsGuard guard(g_dbLock);
        const auto list = DbGetSetting(DB_ID_BARCODETYPE, a_bin, 0).GetValueList();
        return {list.begin(), list.end()};
    }
    static void SetTypes(int a_bin, const std::vector<int>& a_types)
    {
        const DbSetting types = DbGetSetting(DB_ID_BARCODETYPE, a_bin, 0);
        EXPECT_EQ(types.SetList(a_types), DB_STS_SUCCESS);
        EXPECT_EQ(types.Set(a_types[0]), DB_STS_SUCCESS);
    }
};
class BarcodesOfASimpleModel : public Barcodes {
protected:
    BarcodesOfASimpleModel() : Barcodes("tav100") {}
};

} // namespace

TEST_F(Barcodes, BothImageTypesOfASideHaveTheSameSettings)
{
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODEENABLE), Each(1));
    EXPECT_THAT(GetSentValues("barcodetype"), IsEmpty());
    Set(DB_ID_BARCODEENABLE, on, DB_BIN_BITONAL_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODEENABLE), ElementsAre(on, 1, on, 1));
    for (const EDBID id : {DB_ID_BARCODECOUNT, DB_ID_BARCODESEARCHAREA, DB_ID_BARCODESEARCHMODE,
                           DB_ID_BARCODETYPE}) {
        EXPECT_THAT(GetCameraAccesses(id), ElementsAre(open, shut, open, shut)) << id;
    }
    Set(DB_ID_BARCODECOUNT, 4, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODECOUNT), ElementsAre(4, 1, 4, 1));
    EXPECT_EQ(DbGetSetting(DB_ID_BARCODECOUNT, DB_BIN_COLOR_FRONT, 0).GetLimits().max, 10);

    SetTypes(DB_BIN_COLOR_FRONT, {5, 10});
    EXPECT_THAT(GetTypes(DB_BIN_BITONAL_FRONT), ElementsAre(5, 10));
    EXPECT_EQ(GetTypes(DB_BIN_BITONAL_REAR).size(), 10U);
    EXPECT_THAT(GetSentValues("barcodetype"), ElementsAre("code128", "ean8"));
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    EXPECT_THAT(GetTypes(DB_BIN_COLOR_REAR), ElementsAre(5, 10));
}

TEST_F(Barcodes, SearchRegionsAreLimitedToTheSheet)
{
    constexpr int front = DB_BIN_BITONAL_FRONT;
    constexpr int part = DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT;
    const int longest = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber();
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONHEIGHT), Each(longest));
    Set(DB_ID_BARCODEENABLE, on, front);
    EXPECT_THAT(GetCameraAccesses(DB_ID_BARCODESEARCHREGIONWIDTH), Each(shut));
    Set(DB_ID_BARCODESEARCHAREA, part, front);
    EXPECT_THAT(GetCameraAccesses(DB_ID_BARCODESEARCHREGIONWIDTH),
                ElementsAre(open, shut, open, shut));

    Set(DB_ID_BARCODESEARCHREGIONOFFSETY, 1000, front);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONHEIGHT),
                ElementsAre(longest - 1000, longest, longest - 1000, longest));
    Set(DB_ID_BARCODESEARCHREGIONHEIGHT, 12000, DB_BIN_COLOR_FRONT);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONHEIGHT),
                ElementsAre(12000, longest, 12000, longest));
    Set(DB_ID_BARCODESEARCHREGIONOFFSETY, 8000, front);
    Set(DB_ID_PHYSICALHEIGHTADJUST, 8400);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONHEIGHT),
                ElementsAre(600, 8400, 600, 8400));
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONOFFSETY), ElementsAre(7800, 0, 7800, 0));

    db.SetBarcodeSearchRegion(2, front, 100, 200, 3000, 50000);
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONHEIGHT),
                ElementsAre(8200, 8400, 8200, 8400));
    EXPECT_THAT(GetCameraValues(DB_ID_BARCODESEARCHREGIONWIDTH)[2], 3000);
    EXPECT_THAT(GetSentValues("region"), testing::SizeIs(1));
}

TEST_F(BarcodesOfASimpleModel, AreOfferedIfTheImagingComponentReadsThem)
{
    EXPECT_FALSE(db.IsIdSupported(DB_ID_BARCODEENABLE));
    EXPECT_FALSE(db.IsIdSupported(DB_ID_BARCODETYPE));
    for (const char* word : {"none", "qrcode", "code128"}) {
        db.Config().EnumAdd("mirel_barcodetype", word, DB_CONFIGTARGET_ADF);
    }
    db.Config().EnumAdd("barcodetype", "none", DB_CONFIGTARGET_ADF);
    db.Config().EnumAdd("mirel_barcodetype", "code128", DB_CONFIGTARGET_FLATBED);
    for (const EDBID id : {DB_ID_BARCODEENABLE, DB_ID_BARCODETYPE}) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            GetSettingObject(id, bin).SetAccess(DB_ACCESS_READWRITE);
        }
    }
    db.FixDefaultAll();
    EXPECT_THAT(GetTypes(DB_BIN_BITONAL_FRONT), testing::UnorderedElementsAre(21, 5));
    Set(DB_ID_BARCODEENABLE, on, DB_BIN_BITONAL_FRONT);
    EXPECT_EQ(DbGetSetting(DB_ID_BARCODETYPE, DB_BIN_BITONAL_FRONT, 0).GetAccess(),
              DB_ACCESS_READWRITEDISABLED);
    EXPECT_FALSE(db.IsIdSupported(DB_ID_BARCODESEARCHREGIONWIDTH)) << "only the scanner has these";
    db.Config().Add("modeldirectoryflatbed");
    db.FixDefaultAll();
    EXPECT_THAT(GetTypes(DB_BIN_BITONAL_FRONT), ElementsAre(5)) << "the flatbed knows no more";
}
