// LANGUAGE: the languages are those of the locale, and so is the one in force.

#include "db/capability/db_rules.h"
#include "os/base/text/os_coslocale.h"

class CLANGUAGE final : public CDbEnum {
public:
    void FixDefault() override
    {
        if (!m_registered.empty() && DefaultList() == m_registered) {
            return;
        }
        for (int i = 0; i < GetDefaultItemCount(); ++i) {
            const auto language = static_cast<EOSLANGUAGE>(GetDefaultItem(i));
            std::ignore = g_poslocale->RegisterLanguage(language, OS_LANGREGISTER_SUBLANGUAGES,
                                                        i == 0); // it has said what it doesn't know
        }
        DeleteAllDefaultItems();
        for (EOSLANGUAGE language = g_poslocale->GetRegisteredLanguage({}); language != 0;
             language = g_poslocale->GetRegisteredLanguage(language)) {
            AddDefaultItem(language);
        }
        m_registered = DefaultList();
        FixDefaultReset();
    }

    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        FixDefault();
        return CDbEnum::Validate(a_window, a_value);
    }

    // Whoever works out the defaults lets each capability react to itself: the stored language
    // counts from then on.
    std::vector<EDBID> Triggers() const override { return {DB_ID_LANGUAGE}; }
    void React(const CDbDatum&) override
    {
        const std::string before = g_poslocale->GetLanguageName();
        if (g_poslocale->SetLanguage(static_cast<EOSLANGUAGE>(GetCurrentLong())) !=
            OS_STS_SUCCESS) {
            return; // it has said so; everything stays as it was
        }
        if (GetCurrentLong() == DB_ID_LANGUAGE_ENUM_AUTO) {
            Put(g_poslocale->GetLanguageId(nullptr));
        }
        if (before != g_poslocale->GetLanguageName()) {
            Db().UpdateLabels();
        }
    }

    void MakeXml(int, EDBDEVICEDATA a_mask) override
    {
        MakeXmlText(g_poslocale->GetLanguageLexicon({}), a_mask);
    }

private:
    std::vector<int> m_registered; // also the languages of other countries
};
DB_CLASS(LANGUAGE)
