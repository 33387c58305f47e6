// Settings for the barcodes that the scanner or the imaging component reads. Both cameras on a side
// search for the same barcodes.

#include <string_view>

#include "db/capability/db_selection.h"
#include "db/paper/db_sizes.h"
#include "db/values/db_bins.h"

static constexpr DbAccessRule s_off = Unless(Is(DB_ID_BARCODEENABLE_ENUM_TRUE));

DB_RULES(BARCODECOUNT,
         {.limitsName = "barcodecount_adf",
          .accessRules = {s_off},
          .valueRules = {{OnSameSide(HasAnyValue(DB_ID_BARCODECOUNT)), g_dbChangedValue}},
          .isInactiveInProfiles = true})
DB_RULES(BARCODEENHANCEMENT, {.requiredKeys = {"barcodeenhancement"}})
DB_RULES(BARCODESEARCHAREA,
         {.list = DbListSource::NUMERICAL,
          .key = "barcodesearcharea_adf",
          .accessRules = {s_off},
          .valueRules = {{OnSameSide(HasAnyValue(DB_ID_BARCODESEARCHAREA)), g_dbChangedValue}},
          .isInactiveInProfiles = true})

// ---- The component that reads barcodes

// Returns true if the feeder supports a value other than "none" in the list a_listName of Config().
// If a_isAlsoForFlatbed is true, the flatbed must support the same value.
static bool HasListedValue(const char* a_listName, bool a_isAlsoForFlatbed)
{
    for (const char* word = DbGetDatabase().Config().EnumGetFirst(a_listName, DB_CONFIGTARGET_ADF);
         word != nullptr;
         word = DbGetDatabase().Config().EnumGetNext(a_listName, word, DB_CONFIGTARGET_ADF)) {
        if (std::string_view(word) != "none" &&
            (!a_isAlsoForFlatbed ||
             DbGetDatabase().Config().EnumExists(a_listName, word, DB_CONFIGTARGET_FLATBED))) {
            return true;
        }
    }
    return false;
}

class CBARCODEENABLE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void FixDefault() override
    {
        const bool hasFlatbed = DbGetDatabase().Config().Exists("modeldirectoryflatbed");
        if (!HasListedValue("barcodetype", false) &&
            !HasListedValue("mirel_barcodetype", hasFlatbed)) {
            SetAccess(DB_ACCESS_UNDEFINED);
        }
        CDbRuleBased::FixDefault();
    }
};
DB_CLASS(BARCODEENABLE,
         {.valueRules = {{OnSameSide(HasAnyValue(DB_ID_BARCODEENABLE)), g_dbChangedValue}}})

// The class of the settings BARCODETYPE and BARCODESEARCHMODE. If the imaging component reads the
// barcodes, the settings window shows these settings as disabled.
template <class Base>
class CDbBarcodeList final : public Base {
public:
    using Base::Base;

    void FixDefault() override
    {
        const bool isTypes = this->GetId() == DB_ID_BARCODETYPE;
        this->SetSelectionList(isTypes);
        m_isFromImaging = !HasListedValue(isTypes ? "barcodetype" : "barcodesearchmode", false);
        if (m_isFromImaging) {
            DbGetDatabase().BuildDefaultEnumFromDbConfig(*this, "mirel", true);
        } else {
            DbGetDatabase().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_ADF);
        }
        if (this->GetDefaultItemCount() == 0) {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        } else {
            Base::FixDefault();
        }
    }

    void FixAccess() override
    {
        this->SetAccess(!Is(DB_ID_BARCODEENABLE_ENUM_TRUE).IsTrueFor(*this) ? DB_ACCESS_DISABLED
                        : m_isFromImaging ? DB_ACCESS_READWRITEDISABLED
                                          : DB_ACCESS_READWRITE);
    }

private:
    bool m_isFromImaging = false;
};
using CBARCODESEARCHMODE = CDbBarcodeList<CDbRuleBased<CDbEnum>>;
DB_CLASS(BARCODESEARCHMODE,
         {.triggers = {DB_ID_BARCODEENABLE},
          .valueRules = {{OnSameSide(HasAnyValue(DB_ID_BARCODESEARCHMODE)), g_dbChangedValue}},
          .isInactiveInProfiles = true})

using CBARCODETYPE = CDbBarcodeList<CDbSelection>;
DB_CLASS(BARCODETYPE, {.triggers = {DB_ID_BARCODEENABLE, DB_ID_BARCODETYPE, DB_ID_INPUTDOCUMENT}})

// ---- The region in which the scanner searches

class CDbBarcodeRegionSetting : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    void FixDefault() override
    {
        if (!HasListedValue("barcodetype", false) ||
            DbGetDatabase().Config().EnumGetFirst("barcodesearcharea", DB_CONFIGTARGET_ADF) ==
                nullptr) {
            SetAccess(DB_ACCESS_UNDEFINED);
            return;
        }
        // Sheets can also be fed sideways, so the width can be as large as the height.
        const int height = GetModelMax("sheetheight");
        const int width = std::max(height, GetModelMax("sheetwidth"));
        const auto least = [this](EDBID a_id) {
            return DbGetSetting(a_id, GetBin(), 0).GetLimits().min;
        };
        const auto [min, max, step] = GetDefaultLimits();
        const EDBID id = GetId();
        const int end = id == DB_ID_BARCODESEARCHREGIONHEIGHT  ? height
                        : id == DB_ID_BARCODESEARCHREGIONWIDTH ? width
                        : id == DB_ID_BARCODESEARCHREGIONOFFSETY
                            ? height - least(DB_ID_BARCODESEARCHREGIONHEIGHT)
                            : width - least(DB_ID_BARCODESEARCHREGIONWIDTH);
        const int value = id == DB_ID_BARCODESEARCHREGIONHEIGHT
                              ? std::min(DbGetMaxSheetLength(), height)
                          : id == DB_ID_BARCODESEARCHREGIONWIDTH
                              ? std::max(DbGetMaxSheetLength(), GetModelMax("sheetwidth"))
                              : min;
        // Invalid limits are logged, and the previous ones remain.
        SetDefault(value, min, end, step);
        FixDefaultReset();
        CDbRuleBased::FixDefault();
    }

protected:
    static int GetModelMax(const char* a_rangeName)
    {
        return static_cast<int>(DbGetDatabase().Config().RangeGetMax(a_rangeName));
    }
};

// The width or height of the region. It is reduced if the region doesn't fit on the sheet. If that
// isn't enough, the region is also moved.
template <EDBID offsetId>
class CDbBarcodeRegionSize final : public CDbBarcodeRegionSetting {
public:
    using CDbBarcodeRegionSetting::CDbBarcodeRegionSetting;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        CDbBarcodeRegionSetting::ReactToChange(a_changed);
        const EDBID id = a_changed.GetId();
        const bool isOfSide = DbIsRearBin(a_changed.GetBin()) == DbIsRearBin(GetBin());
        if (id == DB_ID_PHYSICALHEIGHTADJUST || (isOfSide && (id == GetId() || id == offsetId))) {
            FitOnSheet(a_changed);
        }
    }

private:
    void FitOnSheet(const CDbDatum& a_changed)
    {
        const DbSetting itsOffset = DbGetSetting(offsetId, GetBin(), 0);
        const auto valueOf = [&](const CDbDatum& a_setting) {
            // Both cameras on a side get the same value. If the value of the other camera has
            // changed, this camera takes over the new value.
            const bool isNew = a_changed.GetId() == a_setting.GetId();
            return (isNew ? a_changed : a_setting).GetCurrentLongNoCallback();
        };
        const int most = GetId() == DB_ID_BARCODESEARCHREGIONWIDTH
                             ? std::max(DbGetMaxSheetLength(), GetModelMax("sheetwidth"))
                             : DbGetMaxSheetLength();
        const int room = most - valueOf(*itsOffset);
        if (room < GetMin()) {
            itsOffset->StoreValue(most - GetMin());
        }
        StoreValue(std::max(std::min(valueOf(*this), room), GetMin()));
    }
};

static constexpr std::initializer_list<DbAccessRule> s_onlyInRegion = {
    s_off, Unless(Is(DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT))};
using CBARCODESEARCHREGIONHEIGHT = CDbBarcodeRegionSize<DB_ID_BARCODESEARCHREGIONOFFSETY>;
using CBARCODESEARCHREGIONWIDTH = CDbBarcodeRegionSize<DB_ID_BARCODESEARCHREGIONOFFSETX>;
using CBARCODESEARCHREGIONOFFSETX = CDbBarcodeRegionSetting;
using CBARCODESEARCHREGIONOFFSETY = CDbBarcodeRegionSetting;
DB_CLASS(BARCODESEARCHREGIONHEIGHT,
         {.isLimitedBySheet = true,
          .accessRules = s_onlyInRegion,
          .triggers = {DB_ID_BARCODESEARCHREGIONHEIGHT, DB_ID_BARCODESEARCHREGIONOFFSETY}})
DB_CLASS(BARCODESEARCHREGIONWIDTH,
         {.accessRules = s_onlyInRegion,
          .triggers = {DB_ID_BARCODESEARCHREGIONWIDTH, DB_ID_BARCODESEARCHREGIONOFFSETX,
                       DB_ID_PHYSICALHEIGHTADJUST}})
DB_CLASS(BARCODESEARCHREGIONOFFSETX,
         {.accessRules = s_onlyInRegion,
          .valueRules = {
              {OnSameSide(HasAnyValue(DB_ID_BARCODESEARCHREGIONOFFSETX)), g_dbChangedValue}}})
DB_CLASS(BARCODESEARCHREGIONOFFSETY,
         {.accessRules = s_onlyInRegion,
          .valueRules = {
              {OnSameSide(HasAnyValue(DB_ID_BARCODESEARCHREGIONOFFSETY)), g_dbChangedValue}}})
