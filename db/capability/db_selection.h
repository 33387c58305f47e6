// CDbSelection: a list from which users select several values, the same for the cameras that belong
// together.

#pragma once

#include "db/capability/db_rules.h"

// Both images of a side share what is selected. Both sides do so, too, while they may not differ:
// when the row hears of INPUTDOCUMENT or SIDESDIFFERENT, the front's selection is taken.
class CDbSelection : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override;

private:
    void CopyFrom(const CDbDatum& a_other);
};
