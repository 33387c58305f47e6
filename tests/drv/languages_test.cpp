// Tests of the labels in replies, which are in the user's language.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"

using testing::HasSubstr;

TEST(Languages, AreUsedForTheTextsOfSettings)
{
    const struct {
        const char* language;
        const char* feeder;
    } cases[] = {
        {"ar_arb", "وحدة تغذية المستندات"},
        {"ch_chn", "进纸器"},
        {"ch_twn", "進紙器"},
        {"cs_cze", "Podavač dokumentů"},
        {"de_deu", "Dokumenteneinzug"},
        {"el_grc", "Τροφοδότης εγγράφων"},
        {"es_esp", "Alimentador de documentos"},
        {"fr_fra", "Chargeur de documents"},
        {"hu_hun", "Lapadagoló"},
        {"it_ita", "Alimentatore documenti"},
        {"jp_jpn", "ドキュメントフィーダー"},
        {"ko_kor", "문서 공급 장치"},
        {"nl_nld", "Documentinvoer"},
        {"pl_pol", "Podajnik dokumentów"},
        {"pt_bra", "Alimentador de documentos"},
        {"ro_rom", "Alimentator de documente"},
        {"ru_rus", "Податчик документов"},
        {"tr_tur", "Belge besleyici"},
        {"en_usa", "Document Feeder"},
    };
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const auto& [language, feeder] : cases) {
        ASSERT_EQ(driver.Set("language", language).Status(), "success") << language;
        EXPECT_THAT(driver.Get("papersource").text,
                    HasSubstr("<text><![CDATA[" + std::string(feeder) + "]]></text>"));
    }
}

TEST(Languages, AreResetAfterARefusedTaskAndASession)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto texts = [&] {
        EXPECT_EQ(driver.Set("ecdoenum", "red").Status(), "success");
        return driver.Get("papersource")["reportenum"] + driver.Get("ecdoenum")["reportenum"] +
               driver.Get("ecdolist")["reportecdolist"];
    };
    const std::string english = texts();
    EXPECT_THAT(english, HasSubstr("Document Feeder"));
    EXPECT_THAT(english, HasSubstr("(none)"));
    ASSERT_EQ(driver.Set("ecdoenum", "red").Status(), "success");
    const std::string german = "<set><id>language</id><valuecurrent>de_deu</valuecurrent></set>";
    EXPECT_EQ(
        driver
            .SendCommands("<setmany>" + german +
                          "<set><id>contrast</id><valuecurrent>999</valuecurrent></set></setmany>")
            .Status(),
        "badvalue");
    EXPECT_EQ(texts(), english);

    ASSERT_EQ(driver.SendCommands(german).Status(), "success");
    EXPECT_THAT(texts(), HasSubstr("(keine)"));
    for (const char* const next : {"", "<language>auto</language>"}) {
        ASSERT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
        ASSERT_EQ(
            driver.SendCommands("<sessionbegin>" + std::string(next) + "</sessionbegin>").Status(),
            "success");
        EXPECT_EQ(texts(), english);
        ASSERT_EQ(driver.SendCommands(german).Status(), "success");
    }
}
