// Settings for the sides of a sheet that are scanned, and for sheets in sleeves.

#include "db/capability/db_rules.h"

enum : int {
    BOTH = DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
    FRONT = DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT,
    REAR = DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR
};

class CINPUTDOCUMENT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        if (!DbGetDatabase().Config().Exists("duplex")) {
            DeleteDefaultItem(BOTH);
            DeleteDefaultItem(REAR);
        }
        SetDefaultLong(GetScannedSides());
        FixDefaultReset();
        CDbRuleBased::FixDefault();
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_CAMERAENABLE) {
            if (GetCurrentItemCount() != 1) {
                StoreValue(GetScannedSides());
            }
        } else if (a_changed.GetId() == DB_ID_PAPERSOURCE) {
            // A flatbed only scans the front.
            const bool isFlatbed =
                Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).MatchesIdAndValueOf(a_changed);
            const bool wasFlatbed = GetCurrentItemCount() == 1;
            SetCurrentList(isFlatbed ? std::vector<int>{FRONT} : DefaultList());
            if (wasFlatbed && !isFlatbed) {
                StoreValue(GetScannedSides()); // cameras for the rear may also be on
            }
        } else {
            CDbRuleBased::ReactToChange(a_changed);
        }
    }

private:
    // Returns the sides for which a camera is turned on.
    static int GetScannedSides()
    {
        const auto isOn = [](EDBBIN a_bin) {
            return DbIsCameraOn(0, a_bin) || DbIsCameraOn(0, DbGetCameraForOtherImageType(a_bin));
        };
        return !isOn(DB_BIN_BITONAL_REAR) ? FRONT : isOn(DB_BIN_BITONAL_FRONT) ? BOTH : REAR;
    }
};
DB_CLASS(INPUTDOCUMENT,
         {.triggers = {DB_ID_CAMERAENABLE, DB_ID_PAPERSOURCE},
          .valueRules = {
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED), BOTH},
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT), FRONT,
               Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR)},
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR), REAR,
               Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT)}}})

// ---- Sleeves

class CSLEEVEDOCUMENT final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_AUTOCOLORCONTENT || a_changed.GetId() == DB_ID_TOGGLEPATCH) {
            DbGetDatabase().ValidateSleeveDocument();
        }
        CDbRuleBased::ReactToChange(a_changed);
    }
};
static constexpr int s_none = DB_ID_SLEEVEDOCUMENT_ENUM_NONE;
static constexpr DbCondition s_folded = Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED);
// How documents in sleeves are scanned. With FOLDED, both sides of a sheet become one image.
DB_CLASS(SLEEVEDOCUMENT,
         {.list = DbListSource::FILTERED,
          .minCount = 2,
          .accessRules = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_READWRITEDISABLED}},
          .triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_TOGGLEPATCH},
          .valueRules = {
              {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT), DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT,
               Not(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT),
               "Sleeve must be onesidedfront when InputDoc is onesidedfront"},
              {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR), DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR,
               Not(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR),
               "Sleeve must be onesidedrear when InputDoc is onesidedrear"},
              {Is(DB_ID_SIDESDIFFERENT_ENUM_TRUE), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SidesDifferent is TRUE"},
              {AndChangeable(Is(DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_ON)), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SLEEVE MUDL is TRUE"},
              {AndChangeable(Not(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SplitDocument is On"}}})
