// Settings for service: diagnostic tests, meters, calibrations, magnification and logs.

#include "db/capability/db_rules.h"

static const char* GetKeyword(const CDbDatum& a_setting)
{
    return a_setting.GetLookupRecord() == nullptr ? "" : a_setting.GetLookupRecord()->lexicon;
}

static constexpr DbRules s_test = {
    .access =
        [](CDbDatum& a_datum) { DbGetDatabase().SetAccessDiag(a_datum, GetKeyword(a_datum)); },
    .triggers = {DB_ID_FIRMWARE}};

DB_RULES(DIAGBACKGROUNDFRONT, s_test)
DB_RULES(DIAGBACKGROUNDREAR, s_test)
DB_RULES(DIAGCLEANMODE, s_test)
DB_RULES(DIAGCOOLINGFAN, s_test)
DB_RULES(DIAGELEVATOR, s_test)
DB_RULES(DIAGFEEDERCLUTCH, s_test)
DB_RULES(DIAGFLATBED, s_test)
DB_RULES(DIAGFRONTLAMPS, s_test)
DB_RULES(DIAGIMAGETEST, s_test)
DB_RULES(DIAGLOCKCAMERA, s_test)
DB_RULES(DIAGREAREXIT, s_test)
DB_RULES(DIAGREARLAMPS, s_test)
DB_RULES(DIAGTRANSPORTMOTOR, s_test)
DB_RULES(DIAGTRAY, s_test)

template <bool isFeederOnly>
static void UpdateMeterAccess(CDbDatum& a_setting)
{
    DbGetDatabase().SetAccessMeters(a_setting, GetKeyword(a_setting), isFeederOnly);
}
static constexpr DbRules s_meter = {.access = UpdateMeterAccess<false>,
                                    .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_feederMeter = {.access = UpdateMeterAccess<true>,
                                          .triggers = {DB_ID_FIRMWARE}};

DB_RULES(METERFIRSTSCAN, s_meter)
DB_RULES(METERLAMPFRONT, s_meter)
DB_RULES(METERLAMPREAR, {.requiredKeys = {"duplex"},
                         .access = UpdateMeterAccess<true>,
                         .triggers = {DB_ID_FIRMWARE}})
DB_RULES(METERPAGECOUNT, s_meter)
DB_RULES(METERPOWER, s_feederMeter)
DB_RULES(METERREAREXIT, s_feederMeter)
DB_RULES(METERTRANSPORT, s_feederMeter)
DB_RULES(METERTRAY, s_feederMeter)

// Determines the access of a setting for the magnification. The settings for the rear are disabled
// for the flatbed, which only scans one side.
template <bool isRear>
static void UpdateMagnificationAccess(CDbDatum& a_setting)
{
    DbGetDatabase().SetAccessMetersAndCals(a_setting, "magnification", false,
                                           "calibrationtypeenabled", "calibrationtype");
    if (isRear && a_setting.GetAccess() != DB_ACCESS_HIDDEN &&
        Is(DB_ID_FIRMWARE_ENUM_FLATBED).IsTrueFor(a_setting)) {
        a_setting.SetAccess(DB_ACCESS_DISABLED);
    }
}
static constexpr DbRules s_front = {.access = UpdateMagnificationAccess<false>,
                                    .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_rear = {.requiredKeys = {"duplex"},
                                   .access = UpdateMagnificationAccess<true>,
                                   .triggers = {DB_ID_FIRMWARE}};

DB_RULES(MAGNIFICATIONFRONTX, s_front)
DB_RULES(MAGNIFICATIONFRONTY, s_front)
DB_RULES(MAGNIFICATIONREARX, s_rear)
DB_RULES(MAGNIFICATIONREARY, s_rear)

DB_PLAIN(ACDLEARNMODE)
DB_PLAIN(CALIBRATIONDIRECTORY)
DB_PLAIN(IMAGEPROCESSINGTEST)
DB_PLAIN(METERLAMP)
DB_PLAIN(METERPAGECOUNTPLATEN)
DB_PLAIN(MIREL)

// ---- Calibrations

class CCALIBRATIONTYPE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    // Offers the calibrations of the device that is selected with the setting FIRMWARE.
    void FixAccess() override
    {
        const std::vector<int> offered = GetSupportedTypes();
        SetCurrentList(offered.empty() ? std::vector<int>{DB_ID_CALIBRATIONTYPE_ENUM_IMAGE}
                                       : offered);
        SetAccess(offered.empty() ? DB_ACCESS_HIDDEN : DB_ACCESS_READWRITE);
    }

    void ReactToChange(const CDbDatum&) override
    {
        FixAccess();
        StoreValue(GetValueOrFallback(GetDefaultLong()));
    }

private:
    std::vector<int> GetSupportedTypes() const
    {
        const bool isFlatbed = Is(DB_ID_FIRMWARE_ENUM_FLATBED).IsTrueFor(*this);
        const EDBCONFIGTARGET part = isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
        const bool isListed = DbGetDatabase().Config().Exists("calibrationtypeenabled", part);
        std::vector<int> types =
            isListed ? DbGetDatabase().GetModelValues(*this, "calibrationtype", part)
                     : DefaultList();
        std::erase_if(types, [&](int a_type) {
            return isListed ? !HasDefaultItem(a_type)
                            : (isFlatbed && IsOnlyForFeeder(a_type)) ||
                                  (a_type == DB_ID_CALIBRATIONTYPE_ENUM_IMAGENOTARGET &&
                                   HasDefaultItem(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE));
        });
        return types;
    }

    static bool IsOnlyForFeeder(int a_calibrationType)
    {
        return a_calibrationType == DB_ID_CALIBRATIONTYPE_ENUM_UDDS ||
               a_calibrationType == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION ||
               a_calibrationType == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST ||
               a_calibrationType == DB_ID_CALIBRATIONTYPE_ENUM_PATCHREADER;
    }
};
DB_CLASS(CALIBRATIONTYPE, {.triggers = {DB_ID_FIRMWARE}})

DB_RULES(CALIBRATEKEEPIMAGE,
         {.accessRules = {
              {Is(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE, DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL,
                  DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION),
               DB_ACCESS_READWRITE},
              {Is(DB_ID_CALIBRATIONTYPE_ENUM_GETRAWIMAGE), DB_ACCESS_DISABLED,
               DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE},
              {HasAnyValue(DB_ID_CALIBRATIONTYPE), DB_ACCESS_DISABLED,
               DB_ID_CALIBRATEKEEPIMAGE_ENUM_FALSE}}})

// ---- Learning dropout colors. The device only gets these settings while it learns.

template <class Base>
class CDbLearningSetting final : public CDbRuleBased<Base> {
public:
    using CDbRuleBased<Base>::CDbRuleBased;
    using Value = std::conditional_t<std::is_base_of_v<CDbString, Base>, const char*, int>;

    // The setting is only supported if the scanner has reported its dropout colors.
    void FixDefault() override
    {
        constexpr const char* count = "gotecdovalues";
        if (DbGetDatabase().Config().Exists(count) &&
            DbGetDatabase().Config().GetNumber(count) == 1) {
            CDbRuleBased<Base>::FixDefault();
        } else {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        }
    }

    using CDbRuleBased<Base>::MakeXml;
    void MakeXml(Value a_value, EDBDEVICEDATA a_devices) override
    {
        if (this->TestDbState(DB_STATE_ECDOLEARNING)) {
            CDbRuleBased<Base>::MakeXml(a_value, a_devices);
        }
    }
};
using CECDOCUSTOMCLEARDATA = CDbLearningSetting<CDbEnum>;
using CECDOCUSTOMLEARN = CDbLearningSetting<CDbString>;
DB_CLASS(ECDOCUSTOMCLEARDATA, {.requiredKeys = {"ecdocustom"}, .hasExcludableValues = true})
DB_CLASS(ECDOCUSTOMLEARN, {.requiredKeys = {"ecdocustom"}, .hasExcludableValues = true})

// ---- Logs

static bool HasSingleChoice(const CDbDatum& a_list)
{
    return static_cast<const CDbEnum&>(a_list).GetCurrentItemCount() < 2;
}
DB_RULES(LOG, {.accessRules = {{If(HasSingleChoice), DB_ACCESS_READONLY}}})
