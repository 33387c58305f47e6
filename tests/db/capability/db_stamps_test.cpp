// Tests of the settings for stamps: their text, graphic and border.

#include "os/config/os_coscfg.h"
#include "tests/support/model_settings.h"

using testing::ElementsAre;

class StampSettings : public ModelSettings {
protected:
    StampSettings() { Set(DB_ID_STAMPTEXT, DB_ID_STAMPTEXT_ENUM_ON); }

    // Writes a PNG file that consists only of a header. The database doesn't read the rest of such
    // files.
    std::string AddGraphic(const std::string& a_name)
    {
        const std::string path =
            std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY_SHARED)) +
            "/profiles/stamps/" + a_name;
        std::string head("\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x10\0\0\0\x10\x08\x06\0\0\0", 29);
        TemporaryRoot::Write(path, head + std::string(8, '\0'));
        return path;
    }
};

TEST_F(StampSettings, RefuseInvalidCodesAndTooLongTexts)
{
    const DbSetting codes = DbGetSetting(DB_ID_STAMPTEXTTEMPLATE);
    ASSERT_EQ(codes.Set("yntn1n2"), DB_STS_SUCCESS);
    EXPECT_EQ(codes.GetString(), "YNTN12Z");
    EXPECT_EQ(codes.Set("A"), DB_STS_BADVALUE);
    const std::string longest = "Y" + std::string(50, 'N') + "TTTT";
    ASSERT_EQ(codes.Set(longest), DB_STS_SUCCESS);
    EXPECT_EQ(codes.GetString(), "YNNTTTT" + std::string(48, 'Z'));

    ASSERT_EQ(codes.Set("1Y"), DB_STS_SUCCESS);
    const DbSetting message = DbGetSetting(DB_ID_STAMPTEXTMESSAGE1);
    EXPECT_EQ(message.Set(std::string(53, 'x')), DB_STS_SUCCESS);
    EXPECT_EQ(message.Set(std::string(54, 'x')), DB_STS_BADVALUE);
    EXPECT_EQ(DbGetSetting(DB_ID_STAMPTEXTMESSAGE2).Set(std::string(63, 'x')), DB_STS_SUCCESS)
        << "nobody stamps it";
    Set(DB_ID_STAMPTEXT, DB_ID_STAMPTEXT_ENUM_OFF);
    EXPECT_EQ(GetAccess(DB_ID_STAMPTEXTSIZE), DB_ACCESS_DISABLED);
    EXPECT_EQ(message.Set("later"), DB_STS_SUCCESS);
    EXPECT_EQ(message.GetString(), "later");
}

TEST_F(StampSettings, LimitTheCounterToItsDigits)
{
    Set(DB_ID_STAMPTEXTINDEXDIGITS, 3);
    EXPECT_EQ(DbGetSetting(DB_ID_STAMPCOUNT).Set(1000), DB_STS_BADVALUE);
    EXPECT_EQ(DbGetSetting(DB_ID_STAMPCOUNT).Set(999), DB_STS_SUCCESS);
    Set(DB_ID_STAMPTEXTINDEXDIGITS, 2);
    EXPECT_EQ(GetNumber(DB_ID_STAMPCOUNT), 0);
    Set(DB_ID_STAMPTEXT, DB_ID_STAMPTEXT_ENUM_OFF);
    EXPECT_EQ(GetAccess(DB_ID_STAMPCOUNT), DB_ACCESS_READWRITEDISABLED);
    EXPECT_EQ(DbGetSetting(DB_ID_STAMPCOUNT).Set(1000), DB_STS_SUCCESS);
}

TEST_F(StampSettings, RefuseInvalidColors)
{
    const DbSetting color = DbGetSetting(DB_ID_STAMPTEXTCOLORHEX);
    for (const char* text : {"ABC", "7", "00ff00"}) {
        EXPECT_EQ(color.Set(std::string(text)), DB_STS_SUCCESS) << text;
    }
    for (const char* text : {"", "#00FF00", "1234567", "0x12", "<a/>"}) {
        EXPECT_EQ(color.Set(std::string(text)), DB_STS_FAILED) << text;
    }
    EXPECT_THAT(GetSentValues("stamptextcolorhex"), ElementsAre("00ff00"));
    // SetFromScanner doesn't check the value. If the value contains markup, the driver must send it
    // in a CDATA section.
    ASSERT_EQ(color.SetFromScanner("<a/>"), DB_STS_SUCCESS);
    EXPECT_THAT(GetSetupTasks(), testing::HasSubstr("<stamptextcolorhex><![CDATA[<a/>]]>"));
}

// Users can add and remove graphics at any time, so the list must be kept up to date.
TEST_F(StampSettings, OfferTheExistingGraphics)
{
    const DbSetting graphic = DbGetSetting(DB_ID_STAMPGRAPHICFILENAME);
    EXPECT_EQ(graphic.GetNumber(), 0);
    const std::string path = AddGraphic("R&D.png");
    Set(DB_ID_STAMPGRAPHIC, DB_ID_STAMPGRAPHIC_ENUM_ON);
    EXPECT_EQ(graphic.GetAccess(), DB_ACCESS_READWRITE);
    ASSERT_NE(graphic.GetNumber(), 0) << "it came while there were no graphics";
    EXPECT_EQ(graphic.FindValueNames(graphic.GetNumber())->lexicon, path);
    EXPECT_THAT(GetSetupTasks(), testing::HasSubstr("<![CDATA[" + path + "]]>"));

    AddGraphic("another.png");
    g_dbSettingTable.FixCurrentAll(graphic.GetSettingObject());
    EXPECT_EQ(graphic.FindValueNames(graphic.GetNumber())->lexicon, path) << "the chosen one stays";
    const OsGuard guard(g_dbLock);
    EXPECT_EQ(graphic.GetValueList().size(), 2u);
}
