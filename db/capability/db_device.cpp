// Settings of the scanner itself: its connection, clock, power and keys.

#include "db/capability/db_rules.h"

DB_PLAIN(DEVICEDLL)
DB_PLAIN(DEVICEONLINE)
DB_PLAIN(ENERGYSTAR)
DB_PLAIN(FUNCTIONKEY1)
DB_PLAIN(FUNCTIONKEY2)
DB_PLAIN(FUNCTIONKEY3)
DB_PLAIN(LOWPOWERMODEUNIQUE)
DB_PLAIN(TIMEDATE)
DB_PLAIN(TIMEDATEUTC)

// ---- The device to which service commands apply: feeder or flatbed

class CFIRMWARE final : public CDbEnum {
public:
    void FixDefault() override
    {
        const auto has = [](const char* a_key) { return DbGetDatabase().Config().Exists(a_key); };
        if (has("modeldirectoryflatbed")) {
            const bool isIntegrated =
                has("devicetypeflatbed") &&
                std::string_view(DbGetDatabase().Config().GetString("devicetypeflatbed")) ==
                    "flatbedintegrated";
            if (!isIntegrated) {
                SetDefaultLong(DB_ID_FIRMWARE_ENUM_FLATBED);
            }
        } else {
            SetDefaultLong(DB_ID_FIRMWARE_ENUM_ADF);
            if (!has("inquiryflatbed")) {
                DeleteDefaultItem(DB_ID_FIRMWARE_ENUM_FLATBED);
                SetAccess(DB_ACCESS_READWRITEDISABLED);
            }
        }
        FixDefaultReset();
        CDbEnum::FixDefault();
    }
};
DB_CLASS(FIRMWARE)

// ---- Power

class CPOWEROFFTIMEOUT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    // On models without the setting ENERGYSTAR, the flatbed enters its low-power mode after a_value
    // minutes instead of turning off.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if (DbGetDatabase().NeedScanFromFlatbed(false) &&
            !DbGetDatabase().IsIdSupported(DB_ID_ENERGYSTAR)) {
            AddElementToSetupTask(std::to_string(a_value).c_str(), a_devices,
                                  "lowpowermodetimeout");
            a_value = 0;
        }
        CDbRuleBased::MakeXml(a_value, a_devices);
    }
};
DB_CLASS(POWEROFFTIMEOUT, {.accessRules = {{Not(DB_ID_POWEROFFTIMEOUTENABLED_ENUM_TRUE)}}})
DB_RULES(POWEROFFTIMEOUTENABLED,
         {.requiredKeys = {"powerofftimeoutenabled"},
          .accessRules = {Unless(HasAnyValue(DB_ID_POWEROFFTIMEOUT), DB_ACCESS_UNDEFINED)}})

// ---- The serial number

// The scanner reports its serial number. Only the settings window can change it, for service
// technicians.
class CSERIALNUMBER final : public CDbString {
public:
    using CDbString::Validate;
    EDBSTS Validate(EDBID_WINDOW, const char*) override
    {
        return TestDbState(DB_STATE_UI) ? DB_STS_SUCCESS : DB_STS_BADVALUE;
    }
};
DB_CLASS(SERIALNUMBER)
