// CDbSelection, a setting with several selected values: copies the selection between cameras.

#include "db/capability/db_selection.h"

#include "db/values/db_bins.h"

void CDbSelection::ReactToChange(const CDbDatum& a_changed)
{
    if (TestDbState(DB_STATE_PROFILE)) {
        return; // the profile contains a selection for each camera
    }
    const EDBID id = a_changed.GetId();
    if (&a_changed == this) {
        UpdateProfileMark();
    } else if (id == GetId() && a_changed.GetBin() == DbGetCameraForOtherImageType(GetBin())) {
        CopySelectionFrom(a_changed);
    } else if ((id == DB_ID_INPUTDOCUMENT || id == DB_ID_SIDESDIFFERENT) &&
               Is(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED).IsTrueFor(*this) &&
               Is(DB_ID_SIDESDIFFERENT_ENUM_FALSE).IsTrueFor(*this)) {
        const bool hasBitonal = g_dbSettingTable.availableCameras[DB_BIN_BITONAL_FRONT];
        CopySelectionFrom(
            *DbGetSetting(GetId(), hasBitonal ? DB_BIN_BITONAL_FRONT : DB_BIN_COLOR_FRONT, 0));
    }
    CDbRuleBased::ReactToChange(a_changed);
}

void CDbSelection::CopySelectionFrom(const CDbDatum& a_other)
{
    const auto& other = static_cast<const CDbEnum&>(a_other);
    if (other.CurrentList() == CurrentList()) {
        return;
    }
    std::ignore = DbSetting(this).SetList(other.CurrentList()); // can't fail
    if (!HasCurrentItem(GetCurrentLong())) {
        StoreValue(GetCurrentItemCount() == 0 ? GetDefaultLong() : GetCurrentItem(0));
    }
    UpdateProfileMark();
}
