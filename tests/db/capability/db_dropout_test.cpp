// Tests of the settings for dropout colors, which the scanner removes from images. The scanner has
// built-in dropout colors, and can learn others.

#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int none = DB_ID_ECDO_ENUM_NONE;
constexpr int open = DB_ACCESS_READWRITE;
constexpr int shut = DB_ACCESS_DISABLED;
constexpr int hidden = DB_ACCESS_READWRITEHIDDEN;
constexpr int bitonalFront = DB_BIN_BITONAL_FRONT;
constexpr int colorFront = DB_BIN_COLOR_FRONT;

class Dropout : public ModelSettings {
protected:
    Dropout()
    {
        SetColorLists({{"redgreen", "Red And Green", "mmcdo"},
                       {"form", "Form", "normalformdata"},
                       {"blue", "Blue", "normal"}},
                      {{"stamp", "Violet Stamp", "x"}, {"ink", "Ink", "x"}});
        for (const EDBID id : {DB_ID_ECDO, DB_ID_ECDOCUSTOM, DB_ID_ECDOAGGRESSIVENESS,
                               DB_ID_ECDOTREATASCOLOR, DB_ID_ECDOINCLUDENONDROPPED}) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                // Begin with the access that the settings have before the device has listed its
                // colors.
                GetSettingObject(id, bin).SetAccess(DB_ACCESS_READWRITE);
            }
        }
        db.FixDefaultAll();
    }

public:
    struct Color {
        const char* name;
        const char* text;
        const char* algorithm;
    };
    void SetColorLists(std::initializer_list<Color> a_known, std::initializer_list<Color> a_learned)
    {
        const auto list = [](std::vector<DbEcdo>& a_list, std::initializer_list<Color> a_colors) {
            a_list = {{none, "(none)", "(none)", "(none)", "normal"}};
            for (const auto& [name, text, algorithm] : a_colors) {
                a_list.push_back({0, name, std::string("flat") + name, text, algorithm});
            }
        };
        list(db.DeviceGetEcdoHeader(), a_known);
        list(db.DeviceGetEcdoCustomHeader(), a_learned);
        db.Config().SetNumber("gotecdovalues", 1);
    }

protected:
    static DbSetting GetCustomColorSetting(int a_bin)
    {
        return DbGetSetting(DB_ID_ECDOCUSTOM, a_bin, 0);
    }
};

} // namespace

TEST_F(Dropout, UsesTheScannersNamesForColors)
{
    const DbSetting colors = DbGetSetting(DB_ID_ECDO, bitonalFront, 0);
    ASSERT_NE(colors.FindValueNames("blue"), nullptr);
    EXPECT_STREQ(colors.FindValueNames("blue")->label, "Blue");
    EXPECT_EQ(colors.FindValueNames("none"), nullptr);
    EXPECT_THAT(GetSentValues("ecdo"), Each("(none)"));
    Set(DB_ID_ECDO, colors.FindValueNames("blue")->value, bitonalFront);
    EXPECT_THAT(GetSentValues("ecdo"), ElementsAre("blue", "(none)"));
    EXPECT_EQ(DbGetSetting(DB_ID_ECDO, colorFront, 0).GetAccess(), shut);
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront);
    EXPECT_EQ(DbGetSetting(DB_ID_ECDO, colorFront, 0).GetAccess(), open);
}

TEST_F(Dropout, StandardAndCustomColorExcludeEachOther)
{
    EXPECT_STREQ(GetCustomColorSetting(bitonalFront).FindValueNames(3)->label, "Ink")
        << "they are sorted by their texts";
    Set(DB_ID_ECDO, 5, bitonalFront);
    Set(DB_ID_ECDOCUSTOM, 4, bitonalFront);
    EXPECT_THAT(GetCameraValues(DB_ID_ECDO), Each(none));
    EXPECT_THAT(GetSentValues("ecdo"), ElementsAre("stamp", "(none)"));
    Set(DB_ID_ECDO, 3, bitonalFront);
    EXPECT_EQ(GetCustomColorSetting(bitonalFront).GetNumber(), none);
    db.GetOverride()->ecdoCustom = 3;
    EXPECT_THAT(GetSentValues("ecdo"), Each("ink"));
    db.GetOverride()->ecdoCustom = none;
    EXPECT_THAT(GetSentValues("ecdo"), Each("(none)"));
}

TEST_F(Dropout, OptionsDependOnTheColor)
{
    const auto accesses = [](int a_color) {
        Set(DB_ID_ECDO, a_color, bitonalFront);
        std::vector<int> all;
        for (const EDBID id :
             {DB_ID_ECDOAGGRESSIVENESS, DB_ID_ECDOINCLUDENONDROPPED, DB_ID_ECDOTREATASCOLOR}) {
            all.push_back(DbGetSetting(id, bitonalFront, 0).GetAccess());
        }
        return all;
    };
    EXPECT_THAT(accesses(3), ElementsAre(open, open, shut)) << "several colors";
    EXPECT_THAT(accesses(4), ElementsAre(shut, open, open)) << "form data";
    EXPECT_THAT(accesses(none), ElementsAre(hidden, hidden, shut));
    EXPECT_THAT(GetSentValues("ecdoaggressiveness"), IsEmpty());
}

TEST_F(Dropout, KeepsTheSelectedColorWhenTheListsChange)
{
    Set(DB_ID_ECDO, 5, bitonalFront);
    Set(DB_ID_ECDOCUSTOM, 4, DB_BIN_BITONAL_REAR);
    struct Scanner final : DbDeviceCallback {
        explicit Scanner(Dropout& a_test) : test(a_test) {}
        void Exchange(CDbDatum&) override
        {
            test.SetColorLists({{"blue", "Blau", "normal"}},
                               {{"zebra", "A", "x"}, {"stamp", "B", "x"}, {"ink", "C", "x"}});
        }
        Dropout& test;
    } scanner(*this);
    db.RegisterCallback(DB_CALLBACK_LOAD, DB_ID_ECDO, bitonalFront, &scanner);
    Set(DB_ID_LANGUAGE, DB_ID_LANGUAGE_ENUM_DE_DEU);
    EXPECT_THAT(GetSentValues("ecdo"), ElementsAre("blue", "stamp"));
    EXPECT_STREQ(GetCustomColorSetting(bitonalFront).FindValueNames(5)->label, "C");
    Set(DB_ID_ECDOCUSTOM, 5, bitonalFront);
    db.ReloadEcdo();
    EXPECT_THAT(GetSentValues("ecdo"), ElementsAre("ink", "stamp"));
}
