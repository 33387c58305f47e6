// CDbSelection, a setting with several selected values: copies the selection between cameras.

#include "db/capability/db_selection.h"

#include "db/values/db_bins.h"

void CDbSelection::React(const CDbDatum& a_changed)
{
    if (TestDbState(DB_STATE_PROFILE)) {
        return; // the profile contains a selection for each camera
    }
    const EDBID id = a_changed.GetId();
    if (&a_changed == this) {
        CompareWithProfile();
    } else if (id == GetId() && a_changed.GetBin() == DbSameSide(GetBin())) {
        CopyFrom(a_changed);
    } else if ((id == DB_ID_INPUTDOCUMENT || id == DB_ID_SIDESDIFFERENT) &&
               Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED).Holds(*this) &&
               Is(DB_ID_SIDESDIFFERENT_ENUM_FALSE).Holds(*this)) {
        const bool hasBitonal = g_dbTable.bins[DB_BIN_BITONAL_FRONT];
        CopyFrom(*DbAt(GetId(), hasBitonal ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT, 0));
    }
    CDbRuled::React(a_changed);
}

void CDbSelection::CopyFrom(const CDbDatum& a_other)
{
    const auto& other = static_cast<const CDbEnum&>(a_other);
    if (other.CurrentList() == CurrentList()) {
        return;
    }
    std::ignore = DbSetting(this).SetList(other.CurrentList()); // can't fail
    if (!HasCurrentItem(GetCurrentLong())) {
        Put(GetCurrentItemCount() == 0 ? GetDefaultLong() : GetCurrentItem(0));
    }
    CompareWithProfile();
}
