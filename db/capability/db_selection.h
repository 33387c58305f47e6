// CDbSelection: a list from which users select several values.

#pragma once

#include "db/capability/db_rules.h"

// A setting for which users select several values from a list. Both cameras on a side share the
// selection. If both sides are scanned and must have the same settings, the rear cameras get the
// selection of the front cameras.
//
// DbRules::triggers of such a setting must contain the setting itself. If it also contains
// INPUTDOCUMENT or SIDESDIFFERENT, a change of these settings copies the selection to the rear
// cameras.
class CDbSelection : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override;

private:
    void CopySelectionFrom(const CDbDatum& a_other);
};
