// Labels in the language of those who read them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/running_driver.h"

using testing::HasSubstr;

TEST(Languages, ReachWhoAsksForASetting)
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
