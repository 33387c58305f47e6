// Settings for patch sheets, which separate documents and switch between image types. The settings
// for patch sheets that increment image addresses are in db_indexing.cpp.

#include "db/capability/db_rules.h"

static constexpr int s_none = DB_ID_TOGGLEPATCH_ENUM_NONE;
DB_RULES(TOGGLEPATCH,
         {.list = DbListSource::FILTERED,
          .valueRules = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), s_none},
                         {Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS), s_none},
                         {AndChangeable(Is(DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_ON)), s_none},
                         {AndChangeable(Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED)), s_none},
                         {AndChangeable(Is(DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_ON)), s_none},
                         {AndChangeable(Not(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)), s_none},
                         {Not(DB_ID_AUTOCOLORCONTENT_ENUM_NONE), s_none}},
          .previewValue = s_none})

// The action for one type of patch sheet. If the user selects the same action for another type,
// this setting changes to NONE.
class CDbPatchAction final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        const int action = GetCurrentLongNoCallback();
        if (&a_changed != this && action != DB_ID_PATCHTYPE10_ENUM_NONE &&
            action == a_changed.GetCurrentLongNoCallback()) {
            StoreValue(DB_ID_PATCHTYPE10_ENUM_NONE);
        }
    }
};
static constexpr DbRules s_action = {.list = DbListSource::NUMERICAL,
                                     .key = "patchtypeaction",
                                     .hasExcludableValues = true,
                                     .triggers = {DB_ID_PATCHTYPE10, DB_ID_PATCHTYPE11,
                                                  DB_ID_PATCHTYPE12, DB_ID_PATCHTYPE13,
                                                  DB_ID_PATCHTYPE14, DB_ID_PATCHTYPE15}};
using CPATCHTYPE10 = CDbPatchAction;
using CPATCHTYPE11 = CDbPatchAction;
using CPATCHTYPE12 = CDbPatchAction;
using CPATCHTYPE13 = CDbPatchAction;
using CPATCHTYPE14 = CDbPatchAction;
using CPATCHTYPE15 = CDbPatchAction;
DB_CLASS(PATCHTYPE10, s_action)
DB_CLASS(PATCHTYPE11, s_action)
DB_CLASS(PATCHTYPE12, s_action)
DB_CLASS(PATCHTYPE13, s_action)
DB_CLASS(PATCHTYPE14, s_action)
DB_CLASS(PATCHTYPE15, s_action)

DB_PLAIN(ALARMVOLUME)
DB_PLAIN(PATCHALARM)
