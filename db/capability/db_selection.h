// CDbSelection: a list from which users select several values.

#pragma once

#include "db/capability/db_rules.h"

// A list from which users select several values. Both cameras on a side share the selection. If
// both sides are scanned and must have the same settings, the rear cameras get the selection of the
// front cameras.
//
// In the row of such a setting, `triggers` must contain the setting itself. Also add INPUTDOCUMENT,
// SIDESDIFFERENT or both: the rear cameras get the selection when one of these settings changes.
class CDbSelection : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override;

private:
    void CopySelectionFrom(const CDbDatum& a_other);
};
