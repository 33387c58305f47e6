// CDbPrintedCounter: the counters of the imprinter and of stamps.

#include "db/capability/db_imprinterrules.h"

#include "db/indexing/db_cdbia.h"
#include "os/base/os_coslog.h"

static constexpr struct {
    EDBID id;
    EDBID digits;
    const char* fault;
} s_counters[] = {
    {DB_ID_PRINTERINDEX, DB_ID_PRINTERINDEXDIGITS,
     "Length of printer index exceed the maximum number of digits"},
    {DB_ID_PRINTERINDEXRESETVALUE, DB_ID_PRINTERINDEXDIGITS,
     "Length of printer index reset value exceeds the maximum number of digits"},
    {DB_ID_STAMPCOUNT, DB_ID_STAMPTEXTINDEXDIGITS,
     "Length of Stamp Count exceeds the maximum number of digits"},
};

void CDbPrintedCounter::FixAccess()
{
    CDbRuleBased::FixAccess();
    const EDBSTS status = Validate(GetWindow(), GetCurrentLongNoCallback());
    if (status != DB_STS_SUCCESS && status != DB_STS_NOTMODIFIABLE) {
        StoreValue(0);
    }
}

EDBSTS CDbPrintedCounter::Validate(EDBID_WINDOW a_window, int a_value)
{
    const bool isStamp = GetId() == DB_ID_STAMPCOUNT;
    if (isStamp ? TestDbState(DB_STATE_PROFILE) : CDbIa::IsValidationOff()) {
        return DB_STS_SUCCESS;
    }
    const bool isShown =
        isStamp ? Is(DB_ID_STAMPTEXT_ENUM_ON).IsTrueFor(*this)
                : AndChangeable(Is(DB_ID_PRINTERENABLED_ENUM_TRUE)).IsTrueFor(*this) ||
                      g_dbPrintsFront.when.IsTrueFor(*this) || g_dbPrintsRear.when.IsTrueFor(*this);
    return isShown && HasTooManyDigits(a_value) ? DB_STS_BADVALUE
                                                : CDbRuleBased::Validate(a_window, a_value);
}

bool CDbPrintedCounter::HasTooManyDigits(int a_value) const
{
    for (const auto& [id, digits, fault] : s_counters) {
        const int maxDigits = id == GetId() ? DbGetSetting(digits).GetNumber() : 0;
        if (maxDigits != 0 && static_cast<int>(std::to_string(a_value).size()) > maxDigits) {
            OS_LOG_ERROR("%s", fault);
            DbGetDatabase().SetLastPrinterError("E_EXCEEDSMAXIMUMDIGITS");
            return true;
        }
    }
    return false;
}
