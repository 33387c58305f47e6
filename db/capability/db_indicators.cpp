// Settings for the messages that the front end shows during a scan. Their defaults depend on the
// configuration, and can also depend on the version of the front end.

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "os/config/os_coscfg.h"

enum : int { OFF = DB_ID_INDICATORS_ENUM_FALSE, ON = DB_ID_INDICATORS_ENUM_TRUE };
static_assert(int{ON} == int{DB_ID_INDICATORSWARMUP_ENUM_TRUE});

enum : int {
    NONE = DB_ID_INDICATORSMODE_ENUM_NONE,
    INFO = DB_ID_INDICATORSMODE_ENUM_INFO,
    WARNING = DB_ID_INDICATORSMODE_ENUM_WARNING,
    ERROR = DB_ID_INDICATORSMODE_ENUM_ERROR,
    WARMUP = DB_ID_INDICATORSMODE_ENUM_WARMUP
};

// The numbers that the configuration values ForceIndicators and ForceIndicatorsWarmup can contain.
// Any other number sets INDICATORS or INDICATORSWARMUP to "false".
enum : long {
    FORCE_SILENT = -1, // like any other number, but INDICATORSMODE is also set to "none"
    FORCE_ON = 1,
    FORCE_BY_FRONTEND = 2,
    FORCE_KEEP = 3,
    FORCE_ONLY_WARMUP = 4
};

static long GetForcedMode(EDBCFGTAG a_tag)
{
    const long force = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, a_tag, 0);
    return force == FORCE_BY_FRONTEND && COsCfg::GetLong(OS_CFGTAG_SANE_TWAIN_VERSION, 0) > 0
               ? long{FORCE_SILENT}
               : force;
}

static bool IsNewFrontEnd() { return COsCfg::GetEnvLong("TAV_APPPROTOCOL", 0) >= 203; }

class CINDICATORS final : public CDbEnum {
public:
    void FixDefault() override
    {
        const long force = GetForcedMode(DB_CFGTAG_FORCE_INDICATORS);
        if (force == FORCE_KEEP || (force == FORCE_BY_FRONTEND && !IsNewFrontEnd())) {
            return;
        }
        SetDefaultLong(force == FORCE_ON || force == FORCE_BY_FRONTEND ? ON : OFF);
        StoreValue(GetDefaultLong());
    }
};
DB_CLASS(INDICATORS)

class CINDICATORSWARMUP final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        const long force = GetForcedMode(DB_CFGTAG_FORCE_INDICATORS_WARMUP);
        if (force != FORCE_KEEP && !(force == FORCE_BY_FRONTEND && IsNewFrontEnd())) {
            StoreValue(force == FORCE_ON || force == FORCE_BY_FRONTEND ? ON : OFF);
        }
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        if (TestDbState(DB_STATE_PROFILE)) {
            return; // profiles don't contain this setting, so it keeps its value
        }
        if (a_changed.GetId() == DB_ID_INDICATORSMODE) {
            const auto& kinds = static_cast<const CDbEnum&>(a_changed);
            const bool isWarmup = kinds.HasCurrentItem(WARNING) && kinds.HasCurrentItem(WARMUP) &&
                                  !kinds.HasCurrentItem(INFO) && !kinds.HasCurrentItem(ERROR);
            StoreValue(isWarmup ? ON : OFF);
        } else if (a_changed.GetCurrentLongNoCallback() == OFF) {
            // The setting INDICATORS was turned off. Some front ends must still show that the lamps
            // are warming up.
            const bool isStillShown =
                COsCfg::GetLong(OS_CFGTAG_APPLICATION_BRISK_PANEL, 0) != 0 ||
                COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_INDICATORS_WARMUP_NO_FIX,
                                0) != 0;
            StoreValue(isStillShown ? ON : OFF);
        }
    }
};
DB_CLASS(INDICATORSWARMUP, {.triggers = {DB_ID_INDICATORS, DB_ID_INDICATORSMODE}})

// The kinds of messages that are shown. This setting can have several values at once.
class CINDICATORSMODE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void FixDefault() override
    {
        const long force = GetForcedMode(DB_CFGTAG_FORCE_INDICATORS_WARMUP);
        if (force == FORCE_KEEP || (force == FORCE_BY_FRONTEND && IsNewFrontEnd())) {
            return;
        }
        if (force == FORCE_SILENT) {
            SetCurrentList({NONE});
        } else if (force == FORCE_BY_FRONTEND) {
            SetCurrentList({NONE, WARNING, WARMUP});
        } else if (force == FORCE_ON) {
            ChangeShownMessages({}, {WARNING, WARMUP, NONE});
        } else if (force == FORCE_ONLY_WARMUP) {
            ChangeShownMessages({}, {WARMUP, NONE});
        } else {
            ChangeShownMessages({WARNING, WARMUP}, {NONE});
        }
    }

    void ReactToChange(const CDbDatum& a_changed) override
    {
        const bool isOn = a_changed.GetCurrentLongNoCallback() == ON;
        if (TestDbState(DB_STATE_PROFILE)) {
            return; // profiles don't contain this setting, so it keeps its value
        }
        if (a_changed.GetId() == DB_ID_INDICATORSWARMUP && isOn) {
            ChangeShownMessages({INFO, ERROR}, {NONE, WARNING, WARMUP});
        } else if (a_changed.GetId() == DB_ID_INDICATORSWARMUP) {
            ChangeShownMessages({WARNING, WARMUP}, {NONE, INFO});
        } else if (isOn) {
            ChangeShownMessages({}, {NONE, INFO, ERROR, WARNING, WARMUP});
        }
    }

private:
    void ChangeShownMessages(std::initializer_list<int> a_removed,
                             std::initializer_list<int> a_added)
    {
        for (const int kind : a_added) {
            if (HasDefaultItem(kind)) {
                AddCurrentItem(kind);
            }
        }
        for (const int kind : a_removed) {
            DeleteCurrentItem(kind);
        }
    }
};
DB_CLASS(INDICATORSMODE, {.triggers = {DB_ID_INDICATORS, DB_ID_INDICATORSWARMUP}})
