// Rules that several settings of the imprinter and of stamps share.

#pragma once

#include "db/capability/db_rules.h"

// A model whose configuration contains any of these keys can print texts on sheets or into images.
// For DbRules::alternativeKeys.
inline constexpr std::initializer_list<const char*> g_dbAnyPrinter = {"printer", "printonimage"};

// ---- Access rules for the settings that determine the printed text (see DbRules::accessRules)

// Allows changes of the setting while PRINTONIMAGEFRONT is on.
inline constexpr DbAccessRule g_dbPrintsFront = {
    AndChangeable(Is(DB_ID_PRINTONIMAGEFRONT_ENUM_TRUE)), DB_ACCESS_READWRITE};
// Allows changes of the setting while PRINTONIMAGEREAR is on.
inline constexpr DbAccessRule g_dbPrintsRear = {AndChangeable(Is(DB_ID_PRINTONIMAGEREAR_ENUM_TRUE)),
                                                DB_ACCESS_READWRITE};
// Disables the setting while the imprinter is off.
inline constexpr DbAccessRule g_dbPrintsNothing = Unless(Is(DB_ID_PRINTERENABLED_ENUM_TRUE));
// Disables the setting while the paper source is the flatbed.
inline constexpr DbAccessRule g_dbPrintsNoFlatbed = {Is(DB_ID_PAPERSOURCE_ENUM_FLATBED)};
// Shows the setting as disabled while the test print is on.
inline constexpr DbAccessRule g_dbPrintsTest = {Is(DB_ID_PRINTERTEST_ENUM_TRUE),
                                                DB_ACCESS_READWRITEDISABLED};
// All rules above. The first one that applies is used.
inline constexpr std::initializer_list<DbAccessRule> g_dbPrinting = {
    g_dbPrintsFront, g_dbPrintsRear, g_dbPrintsNothing, g_dbPrintsNoFlatbed, g_dbPrintsTest};

// ---- Counters

// The counter in a printed or stamped text, or the value to which this counter is reset. While the
// text is turned on, another setting limits the number of digits. Values with more digits are
// refused. If the current value has become too long, FixAccess changes it to 0.
class CDbPrintedCounter final : public CDbRuleBased<CDbRange> {
public:
    explicit CDbPrintedCounter(const DbRules& a_rules) : CDbRuleBased(a_rules)
    {
        // Check the value again when the access of a setting such as PRINTERENABLED changes.
        m_reactsToAccessChanges = true;
    }
    void FixAccess() override;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override;

private:
    bool HasTooManyDigits(int a_value) const;
};
