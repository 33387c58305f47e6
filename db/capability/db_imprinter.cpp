// Settings of the imprinter: whether, where and how large it prints. The settings for the printed
// text are in db_imprintertext.cpp.

#include "db/capability/db_imprinterrules.h"

DB_RULES(CARTRIDGEDETECTED, {.requiredKeys = {"cartridgedetect"}})
DB_RULES(PRINTER, {.requiredKeys = {"printer"}})

static constexpr DbCondition s_flatbed = Is(DB_ID_PAPERSOURCE_ENUM_FLATBED);
static constexpr DbCondition s_testing = Is(DB_ID_PRINTERTEST_ENUM_TRUE);

// A setting that turns printing on. Some indexing formats require a printed index, so this setting
// reacts to the indexing format.
class CDbPrintingSwitch final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        CDbRuleBased::ReactToChange(a_changed);
        if (a_changed.GetId() == DB_ID_INDEXINGFORMAT && !TestDbState(DB_STATE_PROFILE)) {
            DbGetDatabase().TurnPrintingOnOff(this, a_changed.GetCurrentLongNoCallback());
        }
    }
};
using CPRINTERENABLED = CDbPrintingSwitch;
using CPRINTONIMAGEFRONT = CDbPrintingSwitch;
using CPRINTONIMAGEREAR = CDbPrintingSwitch;
DB_CLASS(PRINTERENABLED, {.requiredKeys = {"printer"},
                          .accessRules = {{s_flatbed}, {s_testing}},
                          .triggers = {DB_ID_INDEXINGFORMAT}})
DB_CLASS(PRINTONIMAGEFRONT, {.requiredKeys = {"printonimage"},
                             .accessRules = {Unless(Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
                                                       DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT),
                                                    DB_ACCESS_READWRITEDISABLED)},
                             .triggers = {DB_ID_INDEXINGFORMAT}})
DB_CLASS(PRINTONIMAGEREAR, {.requiredKeys = {"printonimage"},
                            .accessRules = {Unless(Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
                                                      DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
                                                   DB_ACCESS_READWRITEDISABLED)},
                            .triggers = {DB_ID_INDEXINGFORMAT}})
DB_RULES(PRINTERTEST, {.requiredKeys = {"printer"}, .accessRules = {{s_flatbed}}})

// ---- Position and font

DB_RULES(PRINTERPOSITION, {.requiredKeys = {"printer"},
                           .limitsName = "printerposition",
                           .isDefaultMin = true,
                           .isLimitedBySheet = true,
                           .accessRules = {{s_testing, DB_ACCESS_READWRITE},
                                           {Is(DB_ID_PRINTERENABLED_ENUM_FALSE)},
                                           {s_flatbed}}})
DB_RULES(PRINTONIMAGEPOSITIONX, {.requiredKeys = {"printonimage"},
                                 .limitsName = "printonimagepositionx",
                                 .isDefaultMin = true,
                                 .accessRules = {g_dbPrintsFront, Unless(g_dbPrintsRear.when)}})
DB_RULES(PRINTONIMAGEPOSITIONY, {.requiredKeys = {"printonimage"},
                                 .limitsName = "printonimagepositiony",
                                 .isDefaultMin = true,
                                 .accessRules = {g_dbPrintsFront, Unless(g_dbPrintsRear.when)}})
DB_RULES(PRINTERFONT, {.alternativeKeys = g_dbAnyPrinter,
                       .list = DbListSource::FILTERED,
                       .accessRules = g_dbPrinting})
DB_RULES(PRINTERFONTFORMAT, {.alternativeKeys = g_dbAnyPrinter, .accessRules = g_dbPrinting})
DB_RULES(PRINTERFONTRESIZE, {.alternativeKeys = g_dbAnyPrinter,
                             .limitsName = "printerfontresize",
                             .accessRules = g_dbPrinting})
