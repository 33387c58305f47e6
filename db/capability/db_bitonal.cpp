// Settings for bitonal images: how they are created from gray images, and how they are improved.

#include "db/capability/db_rules.h"
#include "os/config/os_coscfg.h"

static constexpr DbCondition s_isThreshold =
    Is(DB_ID_HALFTONES_ENUM_ATP, DB_ID_HALFTONES_ENUM_FIXED, DB_ID_HALFTONES_ENUM_STAVEMARK,
       DB_ID_HALFTONES_ENUM_STAVEMARKWITHQUALITYCHECK, DB_ID_HALFTONES_ENUM_STAVEMARKBASIC);

class CHALFTONES final : public CDbEnum {
public:
    void FixDefault() override
    {
        // The value "stavemarkwithqualitycheck" only remains in the list if the model or the front
        // end supports it.
        const auto isSupportedBy = [](const std::string& a_list) {
            return DbGetDatabase().Config().EnumExists(a_list, "stavemarkwithqualitycheck") &&
                   DbGetDatabase().Config().EnumExists(a_list + "_action", "support");
        };
        if (!isSupportedBy("app_binarizationmode") &&
            !isSupportedBy("app_binarizationmode_caller")) {
            DeleteDefaultItem(DB_ID_HALFTONES_ENUM_STAVEMARKWITHQUALITYCHECK);
        }
        if (!DbGetDatabase().Config().Exists("stavemarkbasic")) {
            DeleteDefaultItem(DB_ID_HALFTONES_ENUM_STAVEMARKBASIC);
        }
        FixDefaultReset();
        CDbEnum::FixDefault();
    }
};
DB_CLASS(HALFTONES)

// The front end TWAINBridge sets THRESHOLD even if the value of HALFTONES doesn't need a threshold.
// So THRESHOLD must never be disabled for this front end.
static bool IsTwainBridgeUsed(const CDbDatum&)
{
    return COsCfg::GetLong(OS_CFGTAG_APPLICATION_TWAIN_BRIDGE, 0) != 0;
}
DB_RULES(THRESHOLD,
         {.accessRules = {{If(IsTwainBridgeUsed), DB_ACCESS_READWRITE},
                          Unless(Is(DB_ID_HALFTONES_ENUM_ATP, DB_ID_HALFTONES_ENUM_FIXED))}})
DB_RULES(IMAGEFILTER, {.accessRules = {Unless(s_isThreshold)}})
DB_RULES(NOISEFILTER, {.list = DbListSource::NUMERICAL,
                       .isOptional = true,
                       .accessRules = {Unless(s_isThreshold)}})
DB_RULES(TEXTENHANCEMENT, {.requiredKeys = {"textenhancement"}})
DB_RULES(THINTHICKENAMOUNT, {.limitsName = "thinthickenamount"})
DB_PLAIN(HOLEFILLENABLED)

// ---- Filters for gray images that become bitonal

DB_RULES(FILTERBACKGROUND, {.accessRules = {{s_isThreshold, DB_ACCESS_READWRITE},
                                            Unless(Is(DB_ID_IMAGEFORMAT_ENUM_GRAY_8))}})
DB_RULES(FILTERTHRESHOLD, {.accessRules = {Unless(s_isThreshold)}})
DB_RULES(FILTERPROCESSING,
         {.accessRules = {Unless(Is(DB_ID_HALFTONES_ENUM_ATP, DB_ID_HALFTONES_ENUM_STAVEMARK,
                                    DB_ID_HALFTONES_ENUM_STAVEMARKWITHQUALITYCHECK,
                                    DB_ID_HALFTONES_ENUM_STAVEMARKBASIC))},
          .valueRules = {{OnAnyCamera(HasAnyValue(DB_ID_FILTERPROCESSING)), g_dbChangedValue}}})
