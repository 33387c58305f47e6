// Settings for the sides of a sheet that are scanned, and for sheets in sleeves.

#include "db/capability/db_rules.h"

enum : int {
    BOTH = DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED,
    FRONT = DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT,
    REAR = DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR
};

class CINPUTDOCUMENT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    void FixDefault() override
    {
        if (!Db().Config().Exists("duplex")) {
            DeleteDefaultItem(BOTH);
            DeleteDefaultItem(REAR);
        }
        SetDefaultLong(ScannedSides());
        FixDefaultReset();
        CDbRuled::FixDefault();
    }

    void React(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_CAMERAENABLE) {
            if (GetCurrentItemCount() != 1) {
                Put(ScannedSides());
            }
        } else if (a_changed.GetId() == DB_ID_PAPERSOURCE) {
            // A flatbed only scans the front.
            const bool isFlatbed = Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).IsMetBy(a_changed);
            const bool wasFlatbed = GetCurrentItemCount() == 1;
            SetCurrentList(isFlatbed ? std::vector<int>{FRONT} : DefaultList());
            if (wasFlatbed && !isFlatbed) {
                Put(ScannedSides()); // cameras for the rear may also be on
            }
        } else {
            CDbRuled::React(a_changed);
        }
    }

private:
    // Returns the sides for which a camera is turned on.
    static int ScannedSides()
    {
        const auto isOn = [](EDBBIN a_bin) {
            return DbIsCameraOn(0, a_bin) || DbIsCameraOn(0, DbSameSide(a_bin));
        };
        return !isOn(DB_BIN_BITONAL_REAR) ? FRONT : isOn(DB_BIN_BITONAL_FRONT) ? BOTH : REAR;
    }
};
DB_CLASS(INPUTDOCUMENT,
         {.triggers = {DB_ID_CAMERAENABLE, DB_ID_PAPERSOURCE},
          .follows = {
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED, DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED), BOTH},
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT), FRONT,
               Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR)},
              {Is(DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR), REAR,
               Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT)}}})

// ---- Sleeves

class CSLEEVEDOCUMENT final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void React(const CDbDatum& a_changed) override
    {
        if (a_changed.GetId() == DB_ID_AUTOCOLORCONTENT || a_changed.GetId() == DB_ID_TOGGLEPATCH) {
            Db().ValidateSleeveDocument();
        }
        CDbRuled::React(a_changed);
    }
};
static constexpr int s_none = DB_ID_SLEEVEDOCUMENT_ENUM_NONE;
static constexpr DbWhen s_folded = Is(DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED);
// With the value FOLDED, both sides of a sheet become one image. The value is reset to NONE if
// another setting doesn't allow this.
DB_CLASS(SLEEVEDOCUMENT,
         {.list = DbList::CUT,
          .least = 2,
          .steps = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_READWRITEDISABLED}},
          .triggers = {DB_ID_AUTOCOLORCONTENT, DB_ID_TOGGLEPATCH},
          .follows = {
              {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT), DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT,
               Not(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT),
               "Sleeve must be onesidedfront when InputDoc is onesidedfront"},
              {Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR), DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR,
               Not(DB_ID_SLEEVEDOCUMENT_ENUM_NONE, DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR),
               "Sleeve must be onesidedrear when InputDoc is onesidedrear"},
              {Is(DB_ID_SIDESDIFFERENT_ENUM_TRUE), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SidesDifferent is TRUE"},
              {Usable(Is(DB_ID_SLEEVEMULTIDOCLOCATE_ENUM_ON)), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SLEEVE MUDL is TRUE"},
              {Usable(Not(DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE)), s_none, s_folded,
               "Sleeve cannot be 'FOLDED' when SplitDocument is On"}}})
