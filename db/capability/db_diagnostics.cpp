// Settings for service: diagnostic tests, meters, calibrations, magnification and logs.

#include "db/capability/db_rules.h"

// Returns the keyword of a setting. The feeder and the flatbed list the settings that they support
// by these keywords.
static const char* Word(const CDbDatum& a_datum)
{
    return a_datum.GetLookup() == nullptr ? "" : a_datum.GetLookup()->lexicon;
}

static constexpr DbRules s_test = {
    .access = [](CDbDatum& a_datum) { Db().SetAccessDiag(a_datum, Word(a_datum)); },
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
static void FixMeter(CDbDatum& a_datum)
{
    Db().SetAccessMeters(a_datum, Word(a_datum), isFeederOnly);
}
static constexpr DbRules s_meter = {.access = FixMeter<false>, .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_feederMeter = {.access = FixMeter<true>, .triggers = {DB_ID_FIRMWARE}};

DB_RULES(METERFIRSTSCAN, s_meter)
DB_RULES(METERLAMPFRONT, s_meter)
DB_RULES(METERLAMPREAR,
         {.needs = {"duplex"}, .access = FixMeter<true>, .triggers = {DB_ID_FIRMWARE}})
DB_RULES(METERPAGECOUNT, s_meter)
DB_RULES(METERPOWER, s_feederMeter)
DB_RULES(METERREAREXIT, s_feederMeter)
DB_RULES(METERTRANSPORT, s_feederMeter)
DB_RULES(METERTRAY, s_feederMeter)

// Determines the access of a setting for the magnification. The settings for the rear are disabled
// for the flatbed, which only scans one side.
template <bool isRear>
static void FixMagnification(CDbDatum& a_datum)
{
    Db().SetAccessMetersAndCals(a_datum, "magnification", false, "calibrationtypeenabled",
                                "calibrationtype");
    if (isRear && a_datum.GetAccess() != DB_ACCESS_HIDDEN &&
        Is(DB_ID_FIRMWARE_ENUM_FLATBED).Holds(a_datum)) {
        a_datum.SetAccess(DB_ACCESS_DISABLED);
    }
}
static constexpr DbRules s_front = {.access = FixMagnification<false>,
                                    .triggers = {DB_ID_FIRMWARE}};
static constexpr DbRules s_rear = {
    .needs = {"duplex"}, .access = FixMagnification<true>, .triggers = {DB_ID_FIRMWARE}};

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

class CCALIBRATIONTYPE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;

    // Offers the calibrations that the current device supports: the feeder or the flatbed,
    // whichever is selected for service commands.
    void FixAccess() override
    {
        const std::vector<int> offered = Offered();
        SetCurrentList(offered.empty() ? std::vector<int>{DB_ID_CALIBRATIONTYPE_ENUM_IMAGE}
                                       : offered);
        SetAccess(offered.empty() ? DB_ACCESS_HIDDEN : DB_ACCESS_READWRITE);
    }

    void React(const CDbDatum&) override
    {
        FixAccess();
        Put(GetOffered(GetDefaultLong()));
    }

private:
    std::vector<int> Offered() const
    {
        const bool isFlatbed = Is(DB_ID_FIRMWARE_ENUM_FLATBED).Holds(*this);
        const EDBCONFIGTARGET part = isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
        const bool isListed = Db().Config().Exists("calibrationtypeenabled", part);
        std::vector<int> types =
            isListed ? Db().ConfigEnumValues(*this, "calibrationtype", part) : DefaultList();
        std::erase_if(types, [&](int a_type) {
            return isListed ? !HasDefaultItem(a_type)
                            : (isFlatbed && IsOfFeeder(a_type)) ||
                                  (a_type == DB_ID_CALIBRATIONTYPE_ENUM_IMAGENOTARGET &&
                                   HasDefaultItem(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE));
        });
        return types;
    }

    static bool IsOfFeeder(int a_type)
    {
        return a_type == DB_ID_CALIBRATIONTYPE_ENUM_UDDS ||
               a_type == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION ||
               a_type == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST ||
               a_type == DB_ID_CALIBRATIONTYPE_ENUM_PATCHREADER;
    }
};
DB_CLASS(CALIBRATIONTYPE, {.triggers = {DB_ID_FIRMWARE}})

DB_RULES(CALIBRATEKEEPIMAGE,
         {.steps = {{Is(DB_ID_CALIBRATIONTYPE_ENUM_IMAGE, DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL,
                        DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION),
                     DB_ACCESS_READWRITE},
                    {Is(DB_ID_CALIBRATIONTYPE_ENUM_GETRAWIMAGE), DB_ACCESS_DISABLED,
                     DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE},
                    {Changed(DB_ID_CALIBRATIONTYPE), DB_ACCESS_DISABLED,
                     DB_ID_CALIBRATEKEEPIMAGE_ENUM_FALSE}}})

// ---- Learning dropout colors. The device only gets these settings while it learns.

template <class Base>
class CDbLearnt final : public CDbRuled<Base> {
public:
    using CDbRuled<Base>::CDbRuled;
    using Value = std::conditional_t<std::is_base_of_v<CDbString, Base>, const char*, int>;

    // The setting is only supported if the scanner has reported its dropout colors.
    void FixDefault() override
    {
        constexpr const char* count = "gotecdovalues";
        if (Db().Config().Exists(count) && Db().Config().GetNumber(count) == 1) {
            CDbRuled<Base>::FixDefault();
        } else {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        }
    }

    using CDbRuled<Base>::MakeXml;
    void MakeXml(Value a_value, EDBDEVICEDATA a_mask) override
    {
        if (this->TestDbState(DB_STATE_ECDOLEARNING)) {
            CDbRuled<Base>::MakeXml(a_value, a_mask);
        }
    }
};
using CECDOCUSTOMCLEARDATA = CDbLearnt<CDbEnum>;
using CECDOCUSTOMLEARN = CDbLearnt<CDbString>;
DB_CLASS(ECDOCUSTOMCLEARDATA, {.needs = {"ecdocustom"}, .isAlsoBase = true})
DB_CLASS(ECDOCUSTOMLEARN, {.needs = {"ecdocustom"}, .isAlsoBase = true})

// ---- Logs

static bool HasNoChoice(const CDbDatum& a_list)
{
    return static_cast<const CDbEnum&>(a_list).GetCurrentItemCount() < 2;
}
DB_RULES(LOG, {.steps = {{If(HasNoChoice), DB_ACCESS_READONLY}}})
