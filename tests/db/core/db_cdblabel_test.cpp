// Tests of CDbLabel, which contains the texts for users in their language.

#include <gtest/gtest.h>

#include <string>

#include "db/model/db_cdblabel.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/damage.h"
#include "tests/support/running_services.h"

namespace {

class Label : public testing::Test {
protected:
    void SetLanguage(const char* a_language)
    {
        ASSERT_EQ(OS_STS_SUCCESS, g_poslocale->SetLanguage(a_language));
    }

    RunningServices m_services;
    CDbLabel m_labels;
};

constexpr const char* s_texts =
    "<labels records='5'><a>bytes=0,0</a><en_usa>bytes=0,1</en_usa><fr_fra>bytes=0,2</fr_fra>"
    "<de_deu>bytes=0</de_deu><endlangs></endlangs>"
    "<a>on</a><c>On</c><d>Oui</d><a>from</a><c><![CDATA[<From></c><a> %s]]></c><d>De %s</d>"
    "<a>cut</a><c>Cut</c></labels>";

TEST_F(Label, UsesTheClosestAvailableLanguage)
{
    const struct {
        const char* language;
        const char* text;
    } cases[] = {
        {"fr_fra", "Oui"},
        {"fr_can", "Oui"},
        {"sv_swe", "On"},
        {"en_usa", "On"},
        // The list of languages has no column number for German, so the first language is used.
        {"de_deu", "On"},
    };
    for (const auto& [language, text] : cases) {
        SetLanguage(language);
        ASSERT_EQ(OS_STS_SUCCESS, m_labels.Open(s_texts));
        EXPECT_STREQ(text, m_labels.Get("on")) << language;
    }
    SetLanguage("en_usa");
    ASSERT_EQ(OS_STS_SUCCESS, m_labels.Open(s_texts));
    const char* english = m_labels.Get("from");
    SetLanguage("fr_fra");
    ASSERT_EQ(OS_STS_SUCCESS, m_labels.Open(s_texts));
    EXPECT_STREQ("De %s", m_labels.Get("from"));
    EXPECT_STREQ("", m_labels.Get("cut"));
    EXPECT_STREQ("<From></c><a> %s", english); // strings that were returned before remain valid
    EXPECT_EQ(nullptr, m_labels.Get("nosuch"));
    EXPECT_EQ("cut", m_labels.FindByIndex(0)->name);
    EXPECT_EQ(nullptr, m_labels.FindByIndex(3));
}

TEST_F(Label, IsReadFromTheLibrary)
{
    EXPECT_EQ(nullptr, m_labels.Get("adfactivefeed"));
    ASSERT_EQ(OS_STS_SUCCESS, m_labels.Open());
    EXPECT_STREQ("Active Feed:", m_labels.Get("adfactivefeed"));
    for (int index = 1; m_labels.FindByIndex(index) != nullptr; ++index) {
        EXPECT_LT(m_labels.FindByIndex(index - 1)->name, m_labels.FindByIndex(index)->name);
    }
    m_labels.Dump(m_services.Tree().RootPath().c_str());
    const std::string dump = TemporaryRoot::Read(m_services.Tree().Path("TavLabel.txt"));
    EXPECT_NE(dump.npos,
              dump.find("\nadfactivefeed                            0000 <Active Feed:>\r"));
}

TEST_F(Label, SurvivesDamagedTexts)
{
    COsResource resource;
    ASSERT_EQ(OS_STS_SUCCESS, resource.Open(g_osResourceLocal, "LABELS"));
    std::string few(resource.GetText().substr(0, 20000));
    few.replace(few.rfind("<a>"), few.npos, "</labels>");
    std::minstd_rand random(1);
    for (int round = 0; round < 500; ++round) {
        // Log only the errors of the first rounds, because logging is slow.
        g_poslog->SetHopeless(round > 20);
        CDbLabel labels;
        const std::string damaged = DamageText(few, random);
        if (labels.Open(damaged + " ") != OS_STS_SUCCESS) {
            EXPECT_EQ(nullptr, labels.FindByIndex(0));
        }
        labels.Get("adfactivefeed");
    }
}

} // namespace
