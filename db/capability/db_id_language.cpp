// LANGUAGE: the languages that the locale supports, and the current one.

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
                                                        i == 0); // errors are logged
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

    // This setting reacts to its own changes: it makes the locale use the new language.
    std::vector<EDBID> GetTriggerSettings() const override { return {DB_ID_LANGUAGE}; }
    void ReactToChange(const CDbDatum&) override
    {
        const std::string before = g_poslocale->GetLanguageName();
        if (g_poslocale->SetLanguage(static_cast<EOSLANGUAGE>(GetCurrentLong())) !=
            OS_STS_SUCCESS) {
            return; // the error is logged, and nothing changes
        }
        if (GetCurrentLong() == DB_ID_LANGUAGE_ENUM_AUTO) {
            StoreValue(g_poslocale->GetLanguageId(nullptr));
        }
        if (before != g_poslocale->GetLanguageName()) {
            DbGetDatabase().UpdateLabels();
        }
    }

    void MakeXml(int, EDBDEVICEDATA a_devices) override
    {
        AddElementToSetupTask(g_poslocale->GetLanguageLexicon({}), a_devices);
    }

private:
    std::vector<int> m_registered; // includes variants for other countries
};
DB_CLASS(LANGUAGE)
