// Tests of the settings for dropout colors: the colors of the scanner, and those that it has
// learned.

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
        List({{"redgreen", "Red And Green", "mmcdo"},
              {"form", "Form", "normalformdata"},
              {"blue", "Blue", "normal"}},
             {{"stamp", "Violet Stamp", "x"}, {"ink", "Ink", "x"}});
        for (const EDBID id : {DB_ID_ECDO, DB_ID_ECDOCUSTOM, DB_ID_ECDOAGGRESSIVENESS,
                               DB_ID_ECDOTREATASCOLOR, DB_ID_ECDOINCLUDENONDROPPED}) {
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                // Begin with the access that the settings have before the device has listed its
                // colors.
                At(id, bin).SetAccess(DB_ACCESS_READWRITE);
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
    void List(std::initializer_list<Color> a_known, std::initializer_list<Color> a_learned)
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
    static DbSetting Custom(int a_bin) { return DbAt(DB_ID_ECDOCUSTOM, a_bin, 0); }
};

} // namespace

TEST_F(Dropout, AColorIsCalledAsTheScannerDoes)
{
    const DbSetting colors = DbAt(DB_ID_ECDO, bitonalFront, 0);
    ASSERT_NE(colors.Word("blue"), nullptr);
    EXPECT_STREQ(colors.Word("blue")->label, "Blue");
    EXPECT_EQ(colors.Word("none"), nullptr);
    EXPECT_THAT(Sent("ecdo"), Each("(none)"));
    Set(DB_ID_ECDO, colors.Word("blue")->value, bitonalFront);
    EXPECT_THAT(Sent("ecdo"), ElementsAre("blue", "(none)"));
    EXPECT_EQ(DbAt(DB_ID_ECDO, colorFront, 0).Access(), shut);
    Set(DB_ID_IMAGEFORMAT, DB_ID_IMAGEFORMAT_ENUM_GRAY_8, colorFront);
    EXPECT_EQ(DbAt(DB_ID_ECDO, colorFront, 0).Access(), open);
}

TEST_F(Dropout, ACameraDropsOneChoice)
{
    EXPECT_STREQ(Custom(bitonalFront).Word(3)->label, "Ink") << "they are sorted by their texts";
    Set(DB_ID_ECDO, 5, bitonalFront);
    Set(DB_ID_ECDOCUSTOM, 4, bitonalFront);
    EXPECT_THAT(Values(DB_ID_ECDO), Each(none));
    EXPECT_THAT(Sent("ecdo"), ElementsAre("stamp", "(none)"));
    Set(DB_ID_ECDO, 3, bitonalFront);
    EXPECT_EQ(Custom(bitonalFront).Number(), none);
    db.GetOverride()->ecdoCustom = 3;
    EXPECT_THAT(Sent("ecdo"), Each("ink"));
}

TEST_F(Dropout, OptionsAreForSomeColors)
{
    const auto accesses = [](int a_color) {
        Set(DB_ID_ECDO, a_color, bitonalFront);
        std::vector<int> all;
        for (const EDBID id :
             {DB_ID_ECDOAGGRESSIVENESS, DB_ID_ECDOINCLUDENONDROPPED, DB_ID_ECDOTREATASCOLOR}) {
            all.push_back(DbAt(id, bitonalFront, 0).Access());
        }
        return all;
    };
    EXPECT_THAT(accesses(3), ElementsAre(open, open, shut)) << "several colors";
    EXPECT_THAT(accesses(4), ElementsAre(shut, open, open)) << "form data";
    EXPECT_THAT(accesses(none), ElementsAre(hidden, hidden, shut));
    EXPECT_THAT(Sent("ecdoaggressiveness"), IsEmpty());
}

TEST_F(Dropout, AChoiceStaysWhenTheListsComeAnew)
{
    Set(DB_ID_ECDO, 5, bitonalFront);
    Set(DB_ID_ECDOCUSTOM, 4, DB_BIN_BITONAL_REAR);
    struct Scanner final : DbDevice {
        explicit Scanner(Dropout& a_test) : test(a_test) {}
        void Exchange(CDbDatum&) override
        {
            test.List({{"blue", "Blau", "normal"}},
                      {{"zebra", "A", "x"}, {"stamp", "B", "x"}, {"ink", "C", "x"}});
        }
        Dropout& test;
    } scanner(*this);
    db.RegisterCallback(DB_CALLBACK_LOAD, DB_ID_ECDO, bitonalFront, &scanner);
    Set(DB_ID_LANGUAGE, DB_ID_LANGUAGE_ENUM_DE_DEU);
    EXPECT_THAT(Sent("ecdo"), ElementsAre("blue", "stamp"));
    EXPECT_STREQ(Custom(bitonalFront).Word(5)->label, "C");
    Set(DB_ID_ECDOCUSTOM, 5, bitonalFront);
    db.ReloadEcdo();
    EXPECT_THAT(Sent("ecdo"), ElementsAre("ink", "stamp"));
}
