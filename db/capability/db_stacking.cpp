// Dual stacking: the scanner puts some of the documents onto a second stack.

#include "db/capability/db_rules.h"

static constexpr DbWhen s_stacking = {DB_ID_DUALSTACKINGENABLED,
                                      Is(DB_ID_DUALSTACKINGENABLED_ENUM_TRUE)};

static constexpr DbRules s_setting = {.needs = {"dualstacking"}, .open = {s_stacking}};
static constexpr DbRules s_morePatches = {
    .needs = {"dualstacking", "dualstackingpatchtype10thru15"}, .open = {s_stacking}};

DB_RULES(DUALSTACKINGENABLED, {.needs = {"dualstacking"}})
DB_RULES(DUALSTACKINGLENGTHMODE, s_setting)
DB_RULES(DUALSTACKINGMULTIFEED, s_setting)
DB_RULES(DUALSTACKINGPATCHTRANSFER, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE1, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE2, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE3, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE4, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE6, s_setting)
DB_RULES(DUALSTACKINGPATCHTYPE10, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE11, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE12, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE13, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE14, s_morePatches)
DB_RULES(DUALSTACKINGPATCHTYPE15, s_morePatches)
DB_RULES(DUALSTACKINGSTACK, s_setting)

// The second length is never below the first: each takes the other along, as far as it can go.
class CDbStackingLength : public CDbRange {
public:
    void FixDefault() override
    {
        if (!Db().ConfigExists("dualstacking", DB_CONFIGTARGET_COMMON)) {
            SetAccess(DB_ACCESS_UNDEFINED);
        } else if (const char* const limits = GetLookup()->lexicon;
                   DbHasLimits(limits, DB_CONFIGTARGET_COMMON)) {
            DbTakeLimits(*this, limits, DB_CONFIGTARGET_COMMON, true);
        }
    }
    std::vector<EDBID> Triggers() const override
    {
        return {DB_ID_DUALSTACKINGENABLED, DB_ID_DUALSTACKINGLENGTHMODE, DB_ID_DUALSTACKINGLENGTH1,
                DB_ID_DUALSTACKINGLENGTH2};
    }
    void React(const CDbDatum& a_changed) override
    {
        const int other = a_changed.GetCurrentLongNoCallback();
        if (a_changed.GetId() == DB_ID_DUALSTACKINGENABLED ||
            a_changed.GetId() == DB_ID_DUALSTACKINGLENGTHMODE) {
            FixAccess();
        } else if (a_changed.GetId() != GetId() && IsPassedBy(other)) {
            Put(other);
        }
    }

protected:
    virtual bool IsPassedBy(int a_other) const = 0;
};

class CDUALSTACKINGLENGTH1 final : public CDbStackingLength {
public:
    void FixAccess() override
    {
        const bool isUsed =
            s_stacking.Holds(*DbOther(*this, DB_ID_DUALSTACKINGENABLED)) &&
            DbIs(DB_ID_DUALSTACKINGLENGTHMODE, Not(DB_ID_DUALSTACKINGLENGTHMODE_ENUM_NONE));
        SetAccess(isUsed ? DB_ACCESS_READWRITE : DB_ACCESS_DISABLED);
    }

private:
    bool IsPassedBy(int a_other) const override
    {
        return a_other < GetCurrentLongNoCallback() && a_other >= GetMin();
    }
};
DB_CLASS(DUALSTACKINGLENGTH1)

class CDUALSTACKINGLENGTH2 final : public CDbStackingLength {
public:
    void FixAccess() override
    {
        const bool isUsed = s_stacking.Holds(*DbOther(*this, DB_ID_DUALSTACKINGENABLED));
        SetAccess(!DbIs(DB_ID_DUALSTACKINGLENGTHMODE, Is(DB_ID_DUALSTACKINGLENGTHMODE_ENUM_BETWEEN))
                      ? DB_ACCESS_HIDDEN
                  : isUsed ? DB_ACCESS_READWRITE
                           : DB_ACCESS_DISABLED);
    }

private:
    bool IsPassedBy(int a_other) const override
    {
        return a_other > GetCurrentLongNoCallback() && a_other <= GetMax();
    }
};
DB_CLASS(DUALSTACKINGLENGTH2)
