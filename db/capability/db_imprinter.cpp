// The imprinter, which prints a line of text on each sheet, or into its images.

#include "db/capability/db_rules.h"
#include "db/indexing/db_cdbia.h"
#include "os/base/os_coslog.h"

static constexpr DbWhen s_flatbed = Is(DB_ID_PAPERSOURCE_ENUM_FLATBED);
static constexpr DbWhen s_testing = Is(DB_ID_PRINTERTEST_ENUM_TRUE);

DB_RULES(PRINTERPOSITION, {.needs = {"printer"},
                           .limits = "printerposition",
                           .isFromMin = true,
                           .isOnSheet = true,
                           .steps = {{s_testing, DB_ACCESS_READWRITE},
                                     {Is(DB_ID_PRINTERENABLED_ENUM_FALSE)},
                                     {s_flatbed}}})

// ---- What shapes the text can be set while something is printed

static constexpr std::initializer_list<const char*> s_anyPrinter = {"printer", "printonimage"};
static constexpr std::initializer_list<DbStep> s_printing = {
    {Usable(Is(DB_ID_PRINTONIMAGEFRONT_ENUM_TRUE)), DB_ACCESS_READWRITE},
    {Usable(Is(DB_ID_PRINTONIMAGEREAR_ENUM_TRUE)), DB_ACCESS_READWRITE},
    Unless(Usable(Is(DB_ID_PRINTERENABLED_ENUM_TRUE))),
    {s_flatbed},
    {s_testing, DB_ACCESS_READWRITEDISABLED}};

// A new format is taken when the whole text still fits with it.
template <class Base, int DbPrintFields::*field>
class CDbPrinted final : public CDbRuled<Base> {
public:
    using CDbRuled<Base>::CDbRuled;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override
    {
        if (CDbIa::IsRelaxed()) {
            return DB_STS_SUCCESS;
        }
        if (!this->IsSupported()) {
            OS_LOG_SEVERE("Printing is not supported");
            return DB_STS_FAILED;
        }
        const EDBSTS status = Base::Validate(a_window, a_value);
        if (status != DB_STS_SUCCESS) {
            return status;
        }
        DbPrintFields fields = Db().GetPrinterFields();
        fields.*field = a_value;
        std::array<std::string, 4> lines;
        return Db().ConstructPrinterStrings(&lines, fields);
    }
};

using CPRINTERDATEDELIMITER = CDbPrinted<CDbEnum, &DbPrintFields::delimiter>;
using CPRINTERINDEXDIGITS = CDbPrinted<CDbRange, &DbPrintFields::counterDigits>;
using CPRINTERTIMEFORMAT = CDbPrinted<CDbEnum, &DbPrintFields::timeFormat>;
static constexpr DbRules s_format = {.needsOne = s_anyPrinter, .steps = s_printing};
DB_CLASS(PRINTERDATEDELIMITER, s_format)
DB_CLASS(PRINTERINDEXDIGITS, s_format)
DB_CLASS(PRINTERTIMEFORMAT, {.needsOne = s_anyPrinter,
                             .list = DbList::ORDERED,
                             .isAlsoBase = true,
                             .steps = s_printing})

DB_PLAIN(PRINTERMODE)

// ---- Rules still missing

DB_PLAIN(CARTRIDGEDETECTED)
DB_PLAIN(PRINTER)
DB_PLAIN(PRINTERDATE)
DB_PLAIN(PRINTERDATEFORMAT)
DB_PLAIN(PRINTERENABLED)
DB_PLAIN(PRINTERFONT)
DB_PLAIN(PRINTERFONTFORMAT)
DB_PLAIN(PRINTERFONTRESIZE)
DB_PLAIN(PRINTERIMAGEADDRESSFORMAT)
DB_PLAIN(PRINTERIMAGEADDRESSLEVEL)
DB_PLAIN(PRINTERINDEX)
DB_PLAIN(PRINTERINDEXFORMAT)
DB_PLAIN(PRINTERINDEXINCREMENT)
DB_PLAIN(PRINTERINDEXRESET)
DB_PLAIN(PRINTERINDEXRESETVALUE)
DB_PLAIN(PRINTERTEST)
DB_PLAIN(PRINTERTIME)
DB_PLAIN(PRINTERWRITESEQUENCE)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE1)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE2)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE3)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE4)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE5)
DB_PLAIN(PRINTERWRITESEQUENCEMESSAGE6)
DB_PLAIN(PRINTERWRITESEQUENCESTRING)
DB_PLAIN(PRINTONIMAGEFRONT)
DB_PLAIN(PRINTONIMAGEPOSITIONX)
DB_PLAIN(PRINTONIMAGEPOSITIONY)
DB_PLAIN(PRINTONIMAGEREAR)
