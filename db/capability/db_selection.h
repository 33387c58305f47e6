// CDbSelection: a list from which users select several values.

#pragma once

#include "db/capability/db_rules.h"

// A setting for which users select several values from a list. Both cameras on a side have the same
// selection.
//
// Name the setting itself in DbRules::triggers, so that a new selection is copied to the other
// camera on the side.
class CDbSelection : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override;

private:
    void CopySelectionFrom(const CDbDatum& a_other);
};
