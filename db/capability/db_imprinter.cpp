// Settings of the imprinter, which prints a line of text on each sheet or into its images: whether,
// where and how large it prints. The settings for the text are in db_imprintertext.cpp.

#include "db/capability/db_imprinterrules.h"

DB_RULES(CARTRIDGEDETECTED, {.needs = {"cartridgedetect"}})
DB_RULES(PRINTER, {.needs = {"printer"}})

static constexpr DbWhen s_flatbed = Is(DB_ID_PAPERSOURCE_ENUM_FLATBED);
static constexpr DbWhen s_testing = Is(DB_ID_PRINTERTEST_ENUM_TRUE);

// A setting that turns printing on. If documents are indexed, the index must be printed somewhere,
// so this setting reacts to the indexing format.
class CDbPrinter final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override
    {
        CDbRuled::React(a_changed);
        if (a_changed.GetId() == DB_ID_INDEXINGFORMAT && !TestDbState(DB_STATE_PROFILE)) {
            Db().TurnPrintingOnOff(this, a_changed.GetCurrentLongNoCallback());
        }
    }
};
using CPRINTERENABLED = CDbPrinter;
using CPRINTONIMAGEFRONT = CDbPrinter;
using CPRINTONIMAGEREAR = CDbPrinter;
DB_CLASS(PRINTERENABLED, {.needs = {"printer"},
                          .steps = {{s_flatbed}, {s_testing}},
                          .triggers = {DB_ID_INDEXINGFORMAT}})
DB_CLASS(PRINTONIMAGEFRONT, {.needs = {"printonimage"},
                             .steps = {Unless(Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
                                                 DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT),
                                              DB_ACCESS_READWRITEDISABLED)},
                             .triggers = {DB_ID_INDEXINGFORMAT}})
DB_CLASS(PRINTONIMAGEREAR, {.needs = {"printonimage"},
                            .steps = {Unless(Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
                                                DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR),
                                             DB_ACCESS_READWRITEDISABLED)},
                            .triggers = {DB_ID_INDEXINGFORMAT}})
DB_RULES(PRINTERTEST, {.needs = {"printer"}, .steps = {{s_flatbed}}})

// ---- Position and font

DB_RULES(PRINTERPOSITION, {.needs = {"printer"},
                           .limits = "printerposition",
                           .isFromMin = true,
                           .isOnSheet = true,
                           .steps = {{s_testing, DB_ACCESS_READWRITE},
                                     {Is(DB_ID_PRINTERENABLED_ENUM_FALSE)},
                                     {s_flatbed}}})
DB_RULES(PRINTONIMAGEPOSITIONX, {.needs = {"printonimage"},
                                 .limits = "printonimagepositionx",
                                 .isFromMin = true,
                                 .steps = {g_dbPrintsFront, Unless(g_dbPrintsRear.when)}})
DB_RULES(PRINTONIMAGEPOSITIONY, {.needs = {"printonimage"},
                                 .limits = "printonimagepositiony",
                                 .isFromMin = true,
                                 .steps = {g_dbPrintsFront, Unless(g_dbPrintsRear.when)}})
DB_RULES(PRINTERFONT, {.needsOne = g_dbAnyPrinter, .list = DbList::CUT, .steps = g_dbPrinting})
DB_RULES(PRINTERFONTFORMAT, {.needsOne = g_dbAnyPrinter, .steps = g_dbPrinting})
DB_RULES(PRINTERFONTRESIZE,
         {.needsOne = g_dbAnyPrinter, .limits = "printerfontresize", .steps = g_dbPrinting})
