// The rules of most settings, written as rows that the class CDbRuleBased reads. README.md explains
// how to write a row.

#pragma once

#include <array>
#include <climits>
#include <concepts>
#include <initializer_list>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"

// DbBase<id>::Type is the class from which the setting derives: CDbEnum, CDbRange or CDbString.
template <EDBID>
struct DbBase;
// g_dbIdOf<T> is the setting whose values have the type T. For EDBID_PAPERSOURCE, this is
// DB_ID_PAPERSOURCE.
template <class Value>
inline constexpr EDBID g_dbIdOf = DB_ID_UNDEFINED;
#define DB_CAPABILITY(a_scope, a_base, a_name)                                                     \
    template <>                                                                                    \
    struct DbBase<DB_ID_##a_name> {                                                                \
        using Type = a_base;                                                                       \
    };                                                                                             \
    enum EDBID_##a_name : int;                                                                     \
    template <>                                                                                    \
    inline constexpr EDBID g_dbIdOf<EDBID_##a_name> = DB_ID_##a_name;
#include "db_registry.inc"
#undef DB_CAPABILITY

// ---- Conditions

// The cameras that a condition checks: only the camera to which the rule belongs (OWN), both
// cameras on its side (SIDE), or all cameras (ANY). It is enough if one of them meets the
// condition.
enum class DbCameraScope { OWN, SIDE, ANY };

// A condition for a setting: the model supports the setting, and its value is one of `values`. If
// isNegated is true, the value must be none of them.
struct DbCondition {
    EDBID id = DB_ID_UNDEFINED;
    std::array<int, 6> values = {};
    int count = 0;
    bool isNegated = true;
    bool requiresChangeable = false; // also requires DB_ACCESS_READWRITE
    DbCameraScope cameraScope = DbCameraScope::OWN;
    // Checks the condition if `id` isn't set. If this function isn't set either, the condition is
    // always met.
    bool (*customCheck)(const CDbDatum& a_ruleOwner) = nullptr;

    // Returns true if the condition is met. a_ruleOwner is the setting whose rule contains the
    // condition. If a_ruleOwner is a machine setting, it is enough if one camera meets the
    // condition.
    bool IsTrueFor(const CDbDatum& a_ruleOwner) const;
    // Returns true if a_setting is the setting of this condition and has a matching value.
    bool MatchesIdAndValueOf(const CDbDatum& a_setting) const;
};

// Creates a condition: the setting a_id has one of the given numbers, as in Is(DB_ID_PAGECOUNT, 0).
constexpr DbCondition Is(EDBID a_id, std::same_as<int> auto... a_values)
{
    return {a_id, {a_values...}, sizeof...(a_values), false};
}
// Creates a condition: a setting has one of the given values, as in
// Is(DB_ID_PAPERSOURCE_ENUM_FLATBED). The type of the values determines the setting.
template <class Value>
constexpr DbCondition Is(Value a_value, std::same_as<Value> auto... a_others)
{
    static_assert(g_dbIdOf<Value> != DB_ID_UNDEFINED, "no value of a capability");
    return Is(g_dbIdOf<Value>, int{a_value}, int{a_others}...);
}
// Creates a condition: a setting has none of the given values. For example, Not(DB_ID_PAGECOUNT, 0)
// is true if the setting PAGECOUNT isn't 0. If the model doesn't support the setting, the condition
// is false.
constexpr DbCondition Not(auto... a_values)
{
    DbCondition when = Is(a_values...);
    when.isNegated = true;
    return when;
}
// Creates a condition that is true if the model supports the setting a_id, whatever its value is.
// In DbValueRule::change, this condition is true for every change of the setting a_id.
constexpr DbCondition HasAnyValue(EDBID a_id) { return {a_id}; }
// Creates a condition that the function a_check checks. a_ruleOwner is the setting whose rule
// contains the condition.
constexpr DbCondition If(bool (*a_check)(const CDbDatum& a_ruleOwner))
{
    return {.customCheck = a_check};
}
// Returns a condition that is met if the setting in a_condition has a matching value and the access
// DB_ACCESS_READWRITE.
constexpr DbCondition AndChangeable(DbCondition a_condition)
{
    a_condition.requiresChangeable = true;
    return a_condition;
}

// Makes a_condition also check the other camera on the same side. It is enough if one of the two
// cameras meets the condition.
constexpr DbCondition OnSameSide(DbCondition a_condition)
{
    a_condition.cameraScope = DbCameraScope::SIDE;
    return a_condition;
}
// Returns a condition that is met if at least one camera meets a_condition.
constexpr DbCondition OnAnyCamera(DbCondition a_condition)
{
    a_condition.cameraScope = DbCameraScope::ANY;
    return a_condition;
}

// A condition: the cropping mode uses the camera's frame (see CDbFrame).
inline constexpr DbCondition g_dbIsFramed =
    Is(DB_ID_CROPPINGMODE_ENUM_TRANSPORT, DB_ID_CROPPINGMODE_ENUM_DOCUMENT,
       DB_ID_CROPPINGMODE_ENUM_CONTINUOUS, DB_ID_CROPPINGMODE_ENUM_PHOTOINROI);

// A condition: the edges of images are filled automatically.
inline constexpr DbCondition g_dbIsEdgeFilled =
    Is(DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC, DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR);

// Returns true if the calling rule runs because the cropping mode of a_cameraSetting's camera has
// changed. A change to or from the mode for long paper counts as a change for all cameras.
bool DbHasCroppingModeJustChanged(const CDbDatum& a_cameraSetting);
inline constexpr DbCondition g_dbHasCroppingModeJustChanged = If(DbHasCroppingModeJustChanged);

// ---- Entries of a row

// Special value for DbAccessRule::newValue: the rule doesn't change the value.
inline constexpr int g_dbUnchangedValue = INT_MIN;
// A rule that determines the access of a setting. If a setting has several such rules, the first
// one that applies is used. If none applies, the setting can be changed.
struct DbAccessRule {
    DbCondition when; // the condition
    EDBACCESS access = DB_ACCESS_DISABLED;
    int newValue = g_dbUnchangedValue; // the setting also gets this value
    bool isNegated = false;            // the condition must be false
};
// Creates a rule that applies if a_condition is false.
constexpr DbAccessRule Unless(const DbCondition& a_condition,
                              EDBACCESS a_access = DB_ACCESS_DISABLED)
{
    return {a_condition, a_access, g_dbUnchangedValue, true};
}

// Special value for DbValueRule::newValue: the rule copies the value of the setting that has
// changed.
inline constexpr int g_dbChangedValue = INT_MIN + 1;
// Special value for DbValueRule::newValue: the rule resets the setting to its default value.
inline constexpr int g_dbDefaultValue = INT_MIN + 2;
// A rule that sets the value of a setting in reaction to a change, mostly of another setting. If a
// setting has several such rules, the first one whose conditions are true applies.
struct DbValueRule {
    DbCondition change;           // the changed setting and its new value
    int newValue;                 // the value that this setting gets
    DbCondition condition = {};   // a second condition
    const char* reason = nullptr; // the reason, which is logged
};

// ---- Rows

// How the list of values of a setting is adapted to the model.
enum class DbListSource {
    ALL,          // the list remains as it is
    FILTERED,     // removes the values that the model doesn't list
    NUMERICAL,    // contains the values that the model lists, in numerical order
    ALPHABETICAL, // the same, but in the alphabetical order of the keywords
};

inline constexpr int g_dbNotSent = INT_MIN + 3; // as a value: send nothing to the device

// The rules of one setting, also called its row. The setting's base class (DbBase) handles
// everything that the row doesn't mention.
struct DbRules {
    // The model only supports the setting if Config() contains all keys in `requiredKeys` and at
    // least one key in `alternativeKeys`. An empty list of keys is ignored.
    std::initializer_list<const char*> requiredKeys = {};
    std::initializer_list<const char*> alternativeKeys = {};
    // How the list of values is adapted to the model. If no value remains, the model doesn't
    // support the setting. If fewer than `minCount` values remain, the access becomes
    // `accessBelowMinCount`.
    DbListSource list = DbListSource::ALL;
    const char* key = nullptr; // name of a NUMERICAL list in Config(); by default, the keyword
    int minCount = 1;
    EDBACCESS accessBelowMinCount = DB_ACCESS_UNDEFINED;
    // For numeric settings: the name of the limits in Config(). If Config() doesn't contain these
    // limits, the model doesn't support the setting. Exception: if `isOptional` is true, the
    // setting keeps its built-in limits.
    const char* limitsName = nullptr;
    bool isDefaultMin = false;     // the default value is always the minimum
    bool isLimitedBySheet = false; // the maximum is at most the length of the sheet
    bool isOptional = false; // if the model has no such list or limits, the built-in ones remain
    // If true, the model and the front end can exclude values of this machine setting (see
    // CDbEnum::FixDefault). Values of camera settings can always be excluded.
    bool hasExcludableValues = false;

    // Either these rules or the function `access` determine the access of the setting.
    std::initializer_list<DbAccessRule> accessRules = {};
    void (*access)(CDbDatum& a_datum) = nullptr;
    // The setting with these rules is updated when one of the settings in `triggers` changes for
    // any camera. If a function such as `access` reads a setting, add this setting here. The
    // settings in `accessRules` are added automatically.
    std::initializer_list<EDBID> triggers = {};

    // Values that this setting gets when certain settings change.
    std::initializer_list<DbValueRule> valueRules = {};
    // For numeric settings: when the value of `upperBoundSetting` falls below the value of this
    // setting, this setting is reduced to the value of `upperBoundSetting`, if its own limits allow
    // this.
    EDBID upperBoundSetting = DB_ID_UNDEFINED;
    // For numeric settings: when the value of `lowerBoundSetting` rises above the value of this
    // setting, this setting is raised to the value of `lowerBoundSetting`, if its own limits allow
    // this.
    EDBID lowerBoundSetting = DB_ID_UNDEFINED;
    bool isInactiveInProfiles = false; // doesn't react while a profile is being loaded

    // Values that the device gets instead of the setting's value: `previewValue` for a preview, and
    // `unchangeableValue` if the access isn't DB_ACCESS_READWRITE. 0 means that the setting's value
    // is sent.
    int previewValue = 0;
    int unchangeableValue = 0; // may be g_dbNotSent
};

// ---- Functions that apply a row

// Returns true if the model's configuration (Config()) contains the keys that the row a_rules
// requires. Otherwise, the model doesn't support the setting: sets its access to
// DB_ACCESS_UNDEFINED and returns false.
bool DbAdaptAccessAndCheckSupport(CDbDatum& a_setting, const DbRules& a_rules);
// Adapts the list of values of a_enum to the model, as the row a_rules specifies. Returns false if
// the model doesn't support the setting.
bool DbAdaptListAndCheckSupport(CDbEnum& a_enum, const DbRules& a_rules);
// Adapts the limits of a_range to the model, as the row a_rules specifies. Returns false if the
// model doesn't support the setting.
bool DbAdaptLimitsAndCheckSupport(CDbRange& a_range, const DbRules& a_rules);
// Determines the access of a_setting from its row a_rules. Called by FixAccess.
void DbApplyAccessRules(CDbDatum& a_setting, const DbRules& a_rules);
// Adapts a_setting after the setting a_changed has changed. a_rules contains the rules of
// a_setting.
void DbReactToChange(CDbDatum& a_setting, const DbRules& a_rules, const CDbDatum& a_changed);
// Returns the settings that trigger a reaction of the setting a_ownId when they change. a_rules is
// the row of a_ownId.
std::vector<EDBID> DbGetTriggerSettings(EDBID a_ownId, const DbRules& a_rules);
// a_rules is the row of a setting. Returns true if the access of this setting can depend on the
// access of other settings, and not only on their values.
bool DbReactsToAccessChanges(const DbRules& a_rules);
// Returns true if a change for the camera a_changedBin affects the camera a_ownBin. a_changedId is
// the changed setting. a_rules contains the rules of the setting that reacts.
bool DbReactsToSettingOfCamera(EDBBIN a_ownBin, const DbRules& a_rules, EDBID a_changedId,
                               EDBBIN a_changedBin);

// A setting whose rules are in a DbRules object. If a setting needs more than DbRules can express,
// its class derives from this one.
template <class Base>
class CDbRuleBased : public Base {
public:
    explicit CDbRuleBased(const DbRules& a_rules) : m_rules(a_rules)
    {
        this->m_reactsToAccessChanges = DbReactsToAccessChanges(a_rules);
    }

    void FixDefault() override
    {
        bool isSupported = DbAdaptAccessAndCheckSupport(*this, m_rules);
        if constexpr (std::is_base_of_v<CDbEnum, Base>) {
            isSupported = isSupported && DbAdaptListAndCheckSupport(*this, m_rules);
        } else if constexpr (std::is_base_of_v<CDbRange, Base>) {
            isSupported = isSupported && DbAdaptLimitsAndCheckSupport(*this, m_rules);
        }
        const bool hasRule = m_rules.requiredKeys.size() + m_rules.alternativeKeys.size() != 0 ||
                             m_rules.list != DbListSource::ALL || m_rules.access != nullptr;
        if (isSupported &&
            (!hasRule || m_rules.hasExcludableValues || DbIsCameraBin(this->GetBin()))) {
            Base::FixDefault();
        }
    }
    void FixAccess() override { DbApplyAccessRules(*this, m_rules); }
    std::vector<EDBID> GetTriggerSettings() const override
    {
        return DbGetTriggerSettings(this->GetId(), m_rules);
    }
    bool ReactsToSettingOfCamera(EDBID a_changedId, EDBBIN a_changedBin) const override
    {
        return DbReactsToSettingOfCamera(this->GetBin(), m_rules, a_changedId, a_changedBin);
    }
    void ReactToChange(const CDbDatum& a_changed) override
    {
        DbReactToChange(*this, m_rules, a_changed);
    }

    using Base::MakeXml;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isClosed =
            m_rules.unchangeableValue != 0 && this->GetAccess() != DB_ACCESS_READWRITE;
        const int instead = isClosed ? m_rules.unchangeableValue
                            : m_rules.previewValue != 0 && DbIsPreviewModeOn()
                                ? m_rules.previewValue
                                : 0;
        if (instead != g_dbNotSent) {
            Base::MakeXml(instead == 0 ? a_value : instead, a_devices);
        }
    }

private:
    const DbRules& m_rules;
};

// ---- How settings are defined

// Only for decltype: finds the class that defines a member function. For example, the result for
// &CDbEnum::GetId has the type CDbDatum*, because CDbDatum defines GetId.
template <class Function, class Class>
Class* DbDeduceClassOfMember(Function Class::*);
// Returns false if the class T overrides ReactToChange without naming the settings to which T
// reacts. GetTriggerSettings or a_rules must name these settings.
template <class T, class Base>
constexpr bool DbHasTriggers(const DbRules& a_rules = {})
{
    constexpr auto isOwn = [](auto* a_owner) {
        using Owner = std::remove_pointer_t<decltype(a_owner)>;
        return !std::is_same_v<Owner, CDbDatum> && !std::is_same_v<Owner, CDbRuleBased<Base>>;
    };
    return !isOwn(decltype(DbDeduceClassOfMember(&T::ReactToChange)){}) ||
           isOwn(decltype(DbDeduceClassOfMember(&T::GetTriggerSettings)){}) ||
           a_rules.accessRules.size() + a_rules.valueRules.size() + a_rules.triggers.size() != 0;
}

// Returns false if a_rules contains rules that SettingClass doesn't support, such as limits for a
// setting that isn't a CDbRange.
template <class SettingClass>
constexpr bool DbDoRulesFitClass(const DbRules& a_rules)
{
    const bool isList = std::is_base_of_v<CDbEnum, SettingClass>;
    const bool isRange = std::is_base_of_v<CDbRange, SettingClass>;
    const bool wantsRange = a_rules.limitsName != nullptr || a_rules.isLimitedBySheet ||
                            a_rules.upperBoundSetting != DB_ID_UNDEFINED ||
                            a_rules.lowerBoundSetting != DB_ID_UNDEFINED;
    return (isList || a_rules.list == DbListSource::ALL) && (isRange || !wantsRange) &&
           (a_rules.key == nullptr || a_rules.list == DbListSource::NUMERICAL);
}

#define DB_MAKE(a_class, a_name, ...)                                                              \
    OsPtr<CDbDatum> DbNew##a_name()                                                                \
    {                                                                                              \
        return OsNewNamedAt<a_class>("C" #a_name, OS_SOURCE, __LINE__ __VA_OPT__(, ) __VA_ARGS__); \
    }
#define DB_ROW(a_name, ...)                                                                        \
    static constexpr DbRules s_rules##a_name = __VA_ARGS__;                                        \
    static_assert(DbDoRulesFitClass<DbBase<DB_ID_##a_name>::Type>(s_rules##a_name),                \
                  "it has no such list or limits");

// Each setting is defined with one of these macros:
// DB_RULES(TOGGLEPATCH, {...})  with a row
// DB_CLASS(PAPERSOURCE)         with the class CPAPERSOURCE
// DB_CLASS(IMAGEMERGE, {...})   with the class CIMAGEMERGE, which reads a row
// DB_PLAIN(UNITS)               only with the base class of the setting
#define DB_RULES(a_name, ...)                                                                      \
    DB_ROW(a_name, __VA_ARGS__)                                                                    \
    DB_MAKE(CDbRuleBased<DbBase<DB_ID_##a_name>::Type>, a_name, s_rules##a_name)
#define DB_CLASS(a_name, ...)                                                                      \
    static_assert(std::is_base_of_v<DbBase<DB_ID_##a_name>::Type, C##a_name>);                     \
    __VA_OPT__(DB_ROW(a_name, __VA_ARGS__))                                                        \
    static_assert(                                                                                 \
        DbHasTriggers<C##a_name, DbBase<DB_ID_##a_name>::Type>(__VA_OPT__(s_rules##a_name)),       \
        "a class that reacts says to what");                                                       \
    DB_MAKE(C##a_name, a_name __VA_OPT__(, s_rules##a_name))
#define DB_PLAIN(a_name) DB_RULES(a_name, {})
