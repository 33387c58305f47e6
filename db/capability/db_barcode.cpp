// Settings for the barcodes that the scanner or the imaging component reads. Both cameras on a side
// search for the same barcodes.

#include <string_view>

#include "db/capability/db_selection.h"
#include "db/paper/db_sizes.h"
#include "db/values/db_bins.h"

static constexpr DbStep s_off = Unless(Is(DB_ID_BARCODEENABLE_ENUM_TRUE));

DB_RULES(BARCODECOUNT, {.limits = "barcodecount_adf",
                        .steps = {s_off},
                        .follows = {{OfSide(Changed(DB_ID_BARCODECOUNT)), g_dbItsValue}},
                        .isResting = true})
DB_RULES(BARCODEENHANCEMENT, {.needs = {"barcodeenhancement"}})
DB_RULES(BARCODESEARCHAREA, {.list = DbList::ORDERED,
                             .key = "barcodesearcharea_adf",
                             .steps = {s_off},
                             .follows = {{OfSide(Changed(DB_ID_BARCODESEARCHAREA)), g_dbItsValue}},
                             .isResting = true})

// ---- The component that reads barcodes

// Returns true if the feeder lists a value other than "none" under a_key. If a_isAlsoFlatbed is
// true, the flatbed must list the same value.
static bool IsListed(const char* a_key, bool a_isAlsoFlatbed)
{
    for (const char* word = Db().Config().EnumGetFirst(a_key, DB_CONFIGTARGET_ADF); word != nullptr;
         word = Db().Config().EnumGetNext(a_key, word, DB_CONFIGTARGET_ADF)) {
        if (std::string_view(word) != "none" &&
            (!a_isAlsoFlatbed || Db().Config().EnumExists(a_key, word, DB_CONFIGTARGET_FLATBED))) {
            return true;
        }
    }
    return false;
}

class CBARCODEENABLE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void FixDefault() override
    {
        const bool hasFlatbed = Db().Config().Exists("modeldirectoryflatbed");
        if (!IsListed("barcodetype", false) && !IsListed("mirel_barcodetype", hasFlatbed)) {
            SetAccess(DB_ACCESS_UNDEFINED);
        }
        CDbRuled::FixDefault();
    }
};
DB_CLASS(BARCODEENABLE, {.follows = {{OfSide(Changed(DB_ID_BARCODEENABLE)), g_dbItsValue}}})

// The types of barcodes, or the search mode. If the imaging component reads the barcodes, users can
// see the setting, but not change it.
template <class Base>
class CDbBarcodeList final : public Base {
public:
    using Base::Base;

    void FixDefault() override
    {
        const bool isTypes = this->GetId() == DB_ID_BARCODETYPE;
        this->SetSelectionList(isTypes);
        m_isOfComponent = !IsListed(isTypes ? "barcodetype" : "barcodesearchmode", false);
        if (m_isOfComponent) {
            Db().BuildDefaultEnumFromDbConfig(*this, "mirel", true);
        } else {
            Db().FixDefaultEnumFromDbConfig(*this, DB_CONFIGTARGET_ADF);
        }
        if (this->GetDefaultItemCount() == 0) {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        } else {
            Base::FixDefault();
        }
    }

    void FixAccess() override
    {
        this->SetAccess(!Is(DB_ID_BARCODEENABLE_ENUM_TRUE).Holds(*this) ? DB_ACCESS_DISABLED
                        : m_isOfComponent ? DB_ACCESS_READWRITEDISABLED
                                          : DB_ACCESS_READWRITE);
    }

private:
    bool m_isOfComponent = false;
};
using CBARCODESEARCHMODE = CDbBarcodeList<CDbRuled<CDbEnum>>;
DB_CLASS(BARCODESEARCHMODE, {.triggers = {DB_ID_BARCODEENABLE},
                             .follows = {{OfSide(Changed(DB_ID_BARCODESEARCHMODE)), g_dbItsValue}},
                             .isResting = true})

using CBARCODETYPE = CDbBarcodeList<CDbSelection>;
DB_CLASS(BARCODETYPE, {.triggers = {DB_ID_BARCODEENABLE, DB_ID_BARCODETYPE, DB_ID_INPUTDOCUMENT}})

// ---- The region in which the scanner searches

class CDbRegion : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    void FixDefault() override
    {
        if (!IsListed("barcodetype", false) ||
            Db().Config().EnumGetFirst("barcodesearcharea", DB_CONFIGTARGET_ADF) == nullptr) {
            SetAccess(DB_ACCESS_UNDEFINED);
            return;
        }
        // Sheets can also be fed sideways, so the width can be as large as the height.
        const int height = MaxOf("sheetheight");
        const int width = std::max(height, MaxOf("sheetwidth"));
        const auto least = [this](EDBID a_id) { return DbAt(a_id, GetBin(), 0).Limits().min; };
        const auto [min, max, step] = GetDefaultLimits();
        const EDBID id = GetId();
        const int end = id == DB_ID_BARCODESEARCHREGIONHEIGHT  ? height
                        : id == DB_ID_BARCODESEARCHREGIONWIDTH ? width
                        : id == DB_ID_BARCODESEARCHREGIONOFFSETY
                            ? height - least(DB_ID_BARCODESEARCHREGIONHEIGHT)
                            : width - least(DB_ID_BARCODESEARCHREGIONWIDTH);
        const int value = id == DB_ID_BARCODESEARCHREGIONHEIGHT ? std::min(DbLongestSheet(), height)
                          : id == DB_ID_BARCODESEARCHREGIONWIDTH
                              ? std::max(DbLongestSheet(), MaxOf("sheetwidth"))
                              : min;
        // Invalid limits are logged, and the previous ones remain.
        SetDefault(value, min, end, step);
        FixDefaultReset();
        CDbRuled::FixDefault();
    }

protected:
    static int MaxOf(const char* a_sheet)
    {
        return static_cast<int>(Db().Config().RangeGetMax(a_sheet));
    }
};

// The width or height of the region. It is reduced if the region doesn't fit on the sheet. If that
// isn't enough, the region is also moved.
template <EDBID offsetId>
class CDbRegionSize final : public CDbRegion {
public:
    using CDbRegion::CDbRegion;
    void React(const CDbDatum& a_changed) override
    {
        CDbRegion::React(a_changed);
        const EDBID id = a_changed.GetId();
        const bool isOfSide = DbIsRearBin(a_changed.GetBin()) == DbIsRearBin(GetBin());
        if (id == DB_ID_PHYSICALHEIGHTADJUST || (isOfSide && (id == GetId() || id == offsetId))) {
            Fit(a_changed);
        }
    }

private:
    void Fit(const CDbDatum& a_changed)
    {
        const DbSetting itsOffset = DbAt(offsetId, GetBin(), 0);
        const auto valueOf = [&](const CDbDatum& a_datum) {
            // Both cameras on a side get the same value. If the other camera's value has changed,
            // use that one.
            const bool isNew = a_changed.GetId() == a_datum.GetId();
            return (isNew ? a_changed : a_datum).GetCurrentLongNoCallback();
        };
        const int most = GetId() == DB_ID_BARCODESEARCHREGIONWIDTH
                             ? std::max(DbLongestSheet(), MaxOf("sheetwidth"))
                             : DbLongestSheet();
        const int room = most - valueOf(*itsOffset);
        if (room < GetMin()) {
            itsOffset->Put(most - GetMin());
        }
        Put(std::max(std::min(valueOf(*this), room), GetMin()));
    }
};

static constexpr std::initializer_list<DbStep> s_inRegion = {
    s_off, Unless(Is(DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT))};
using CBARCODESEARCHREGIONHEIGHT = CDbRegionSize<DB_ID_BARCODESEARCHREGIONOFFSETY>;
using CBARCODESEARCHREGIONWIDTH = CDbRegionSize<DB_ID_BARCODESEARCHREGIONOFFSETX>;
using CBARCODESEARCHREGIONOFFSETX = CDbRegion;
using CBARCODESEARCHREGIONOFFSETY = CDbRegion;
DB_CLASS(BARCODESEARCHREGIONHEIGHT,
         {.isOnSheet = true,
          .steps = s_inRegion,
          .triggers = {DB_ID_BARCODESEARCHREGIONHEIGHT, DB_ID_BARCODESEARCHREGIONOFFSETY}})
DB_CLASS(BARCODESEARCHREGIONWIDTH,
         {.steps = s_inRegion,
          .triggers = {DB_ID_BARCODESEARCHREGIONWIDTH, DB_ID_BARCODESEARCHREGIONOFFSETX,
                       DB_ID_PHYSICALHEIGHTADJUST}})
DB_CLASS(BARCODESEARCHREGIONOFFSETX,
         {.steps = s_inRegion,
          .follows = {{OfSide(Changed(DB_ID_BARCODESEARCHREGIONOFFSETX)), g_dbItsValue}}})
DB_CLASS(BARCODESEARCHREGIONOFFSETY,
         {.steps = s_inRegion,
          .follows = {{OfSide(Changed(DB_ID_BARCODESEARCHREGIONOFFSETY)), g_dbItsValue}}})
