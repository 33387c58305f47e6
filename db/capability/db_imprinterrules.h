// What the settings of the imprinter share, and with them those of stamps.

#pragma once

#include "db/capability/db_rules.h"

// Its text goes onto the sheets or into the images.
inline constexpr std::initializer_list<const char*> g_dbAnyPrinter = {"printer", "printonimage"};

// What shapes the text can be set while something is printed.
inline constexpr DbStep g_dbPrintsFront = {Usable(Is(DB_ID_PRINTONIMAGEFRONT_ENUM_TRUE)),
                                           DB_ACCESS_READWRITE};
inline constexpr DbStep g_dbPrintsRear = {Usable(Is(DB_ID_PRINTONIMAGEREAR_ENUM_TRUE)),
                                          DB_ACCESS_READWRITE};
inline constexpr DbStep g_dbPrintsNothing = Unless(Is(DB_ID_PRINTERENABLED_ENUM_TRUE));
inline constexpr DbStep g_dbPrintsNoFlatbed = {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED)};
inline constexpr DbStep g_dbPrintsTest = {Is(DB_ID_PRINTERTEST_ENUM_TRUE),
                                          DB_ACCESS_READWRITEDISABLED};
inline constexpr std::initializer_list<DbStep> g_dbPrinting = {
    g_dbPrintsFront, g_dbPrintsRear, g_dbPrintsNothing, g_dbPrintsNoFlatbed, g_dbPrintsTest};

// A number that is printed or stamped with so many digits. One that no longer fits begins again.
class CDbCounter final : public CDbRuled<CDbRange> {
public:
    explicit CDbCounter(const DbRules& a_rules) : CDbRuled(a_rules)
    {
        m_looksAtAccess = true; // it counts while the printer can be used
    }
    void FixAccess() override;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override;

private:
    bool HasTooManyDigits(int a_value) const;
};
