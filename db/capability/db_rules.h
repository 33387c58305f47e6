// The rules of most settings, written as rows that the class CDbRuled reads. README.md explains how
// to write a row.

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

// Generated from the catalog of settings. DbBase<id>::Type is the base class of a setting, such as
// CDbEnum. g_dbIdOf is the setting to which a type of values belongs, such as DB_ID_PAPERSOURCE for
// EDBID_PAPERSOURCE.
template <EDBID>
struct DbBase;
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

// The camera whose value a condition checks, if cameras can have different values: the same camera
// (OWN), either camera on the same side (SIDE), or any camera (ANY).
enum class DbWhose { OWN, SIDE, ANY };

// A condition for a setting: the model supports the setting, and its value is one of `values`. If
// isOther is true, the value must be none of them.
struct DbWhen {
    EDBID id = DB_ID_UNDEFINED; // without a setting, `asks` decides
    std::array<int, 6> values = {};
    int count = 0;
    bool isOther = true;
    bool isUsable = false; // also requires that the setting can be changed now
    DbWhose whose = DbWhose::OWN;
    bool (*asks)(const CDbDatum& a_asking) = nullptr; // a condition in code; always true if null

    // Returns true if the condition is met. a_asking is the setting whose rule contains the
    // condition. If a_asking is a machine setting and the condition checks a setting of cameras,
    // one camera that meets the condition is enough.
    bool Holds(const CDbDatum& a_asking) const;
    // Returns true if a_datum is the setting of this condition and has a matching value.
    bool IsMetBy(const CDbDatum& a_datum) const;
};

// Creates a condition: the setting has one of these values. Write
// Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), or, for a plain number, Is(DB_ID_PAGECOUNT, 0).
constexpr DbWhen Is(EDBID a_id, std::same_as<int> auto... a_values)
{
    return {a_id, {a_values...}, sizeof...(a_values), false};
}
template <class Value>
constexpr DbWhen Is(Value a_value, std::same_as<Value> auto... a_others)
{
    static_assert(g_dbIdOf<Value> != DB_ID_UNDEFINED, "no value of a capability");
    return Is(g_dbIdOf<Value>, int{a_value}, int{a_others}...);
}
// Creates a condition: the model supports the setting, and the setting has none of these values.
constexpr DbWhen Not(auto... a_values)
{
    DbWhen when = Is(a_values...);
    when.isOther = true;
    return when;
}
// Creates a condition that is true for any value of the setting. In DbFollow, it stands for every
// change.
constexpr DbWhen Changed(EDBID a_id) { return {a_id}; }
// Creates a condition that the function a_asks checks. a_asking is the setting whose rule contains
// the condition.
constexpr DbWhen If(bool (*a_asks)(const CDbDatum& a_asking)) { return {.asks = a_asks}; }
// Adds a requirement to a condition: the setting can be changed now.
constexpr DbWhen Usable(DbWhen a_when)
{
    a_when.isUsable = true;
    return a_when;
}

// Makes a condition true if either camera on the same side meets it.
constexpr DbWhen OfSide(DbWhen a_when)
{
    a_when.whose = DbWhose::SIDE;
    return a_when;
}
// Makes a condition true if any camera meets it.
constexpr DbWhen OfAny(DbWhen a_when)
{
    a_when.whose = DbWhose::ANY;
    return a_when;
}

// A condition: the cropping mode uses the camera's frame (see CDbFrame).
inline constexpr DbWhen g_dbIsFramed =
    Is(DB_ID_CROPPINGMODE_ENUM_TRANSPORT, DB_ID_CROPPINGMODE_ENUM_DOCUMENT,
       DB_ID_CROPPINGMODE_ENUM_CONTINUOUS, DB_ID_CROPPINGMODE_ENUM_PHOTOINROI);

// A condition: the edges of images are filled automatically. This requires a cropping mode that
// detects the edges.
inline constexpr DbWhen g_dbIsEdgeFound =
    Is(DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC, DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR);

// Returns true if settings are reacting to a change of the cropping mode, and a_camera is a setting
// of the camera that has changed. If the change begins or ends the mode for long paper, returns
// true for all cameras.
bool DbIsCropped(const CDbDatum& a_camera);
inline constexpr DbWhen g_dbIsCropped = If(DbIsCropped);

// ---- Entries of a row

// Special value for DbStep::takes: the step doesn't change the value.
inline constexpr int g_dbKeeps = INT_MIN;
// A step that determines the access of a setting. The first step whose condition is true applies.
// If there is none, the setting can be changed.
struct DbStep {
    DbWhen when; // the condition
    EDBACCESS access = DB_ACCESS_DISABLED;
    int takes = g_dbKeeps; // the setting also gets this value
    bool isUnless = false; // the condition must be false
};
// Creates a step that applies if the condition is false.
constexpr DbStep Unless(const DbWhen& a_when, EDBACCESS a_access = DB_ACCESS_DISABLED)
{
    return {a_when, a_access, g_dbKeeps, true};
}

// Special values for DbFollow::takes.
inline constexpr int g_dbItsValue = INT_MIN + 1; // the new value of the other setting
inline constexpr int g_dbDefault = INT_MIN + 2;  // the default value of this setting
// A value that a setting gets if another setting changes. The first entry whose conditions are true
// applies.
struct DbFollow {
    DbWhen change;             // the change of the other setting
    int takes;                 // the new value of this setting
    DbWhen during = {};        // a second condition
    const char* why = nullptr; // the reason, which is logged
};

// ---- Rows

// How the list of values of a setting is adapted to the model.
enum class DbList {
    ALL,     // the list remains as it is
    CUT,     // removes the values that the model doesn't list
    ORDERED, // contains the values that the model lists, in numerical order
    LISTED,  // the same, but in the alphabetical order of the keywords
};

inline constexpr int g_dbNothing = INT_MIN + 3; // as a value: send nothing to the device

// The rules of one setting, also called its row. The setting's base class (DbBase) handles
// everything that the row doesn't mention.
struct DbRules {
    // The model supports the setting if Config() contains all keys in `needs` and any key in
    // `needsOne`. An empty list of keys is ignored.
    std::initializer_list<const char*> needs = {};
    std::initializer_list<const char*> needsOne = {};
    // How the list of values is adapted to the model. If no value remains, the model doesn't
    // support the setting. If fewer than `least` values remain, the access becomes `tooFew`.
    DbList list = DbList::ALL;
    const char* key = nullptr; // name of an ORDERED list, by default the setting's keyword
    int least = 1;
    EDBACCESS tooFew = DB_ACCESS_UNDEFINED;
    // The name of the model's limits for a number. Without them, the model doesn't support the
    // setting. The default value is moved into the limits. If `isFromMin` is true, it becomes the
    // minimum. If `isOnSheet` is true, the maximum is the length of the sheet.
    const char* limits = nullptr;
    bool isFromMin = false;
    bool isOnSheet = false;
    bool isOptional = false; // if the model has no such list or limits, the built-in ones remain
    // If true, the model and the front end can restrict the list of values with their own rules
    // (see CDbEnum::FixDefault). This flag is only needed for a machine setting whose row has keys,
    // a `list` or `access`. For all other settings, such rules always apply.
    bool isAlsoBase = false;

    // The access of the setting is determined either by these steps or by the function `access`.
    std::initializer_list<DbStep> steps = {};
    void (*access)(CDbDatum& a_datum) = nullptr;
    // Settings that affect this one, in addition to those in `steps` and `follows`. Name all
    // settings that `access`, a condition with If, or the class of this setting reads. Their
    // changes for any camera have an effect.
    std::initializer_list<EDBID> triggers = {};

    // Values that this setting gets when other settings change.
    std::initializer_list<DbFollow> follows = {};
    // Another setting whose value this number must not exceed (notAbove), or fall below (notBelow).
    // If the other setting changes, this number is adjusted as far as its limits allow.
    EDBID notAbove = DB_ID_UNDEFINED;
    EDBID notBelow = DB_ID_UNDEFINED;
    bool isResting = false; // doesn't react while a profile is loaded

    // Values that the device gets instead of the setting's value: `preview` for a preview, and
    // `closed` if the setting can't be changed. 0 means that the setting's value is sent.
    int preview = 0;
    int closed = 0; // may be g_dbNothing
};

// ---- Functions that apply a row

// Adapt a setting to the model as its row describes: its keys, list or limits. Return false if the
// model doesn't support the setting.
bool DbTakeKeys(CDbDatum& a_datum, const DbRules& a_rules);
bool DbTakeList(CDbEnum& a_enum, const DbRules& a_rules);
bool DbTakeLimits(CDbRange& a_range, const DbRules& a_rules);
// Do the work of FixAccess, React, Triggers, LooksAtAccess and HearsOfCamera (see CDbDatum) for a
// setting with a row.
void DbFixAccess(CDbDatum& a_datum, const DbRules& a_rules);
void DbReact(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed);
std::vector<EDBID> DbTriggers(EDBID a_own, const DbRules& a_rules);
bool DbLooksAtAccess(const DbRules& a_rules);
bool DbHearsOfCamera(EDBBIN a_own, const DbRules& a_rules, EDBID a_id, EDBBIN a_other);

// A setting that follows the rules in a row. If a setting needs more than a row can express, its
// class derives from this one.
template <class Base>
class CDbRuled : public Base {
public:
    explicit CDbRuled(const DbRules& a_rules) : m_rules(a_rules)
    {
        this->m_looksAtAccess = DbLooksAtAccess(a_rules);
    }

    void FixDefault() override
    {
        bool isSupported = DbTakeKeys(*this, m_rules);
        if constexpr (std::is_base_of_v<CDbEnum, Base>) {
            isSupported = isSupported && DbTakeList(*this, m_rules);
        } else if constexpr (std::is_base_of_v<CDbRange, Base>) {
            isSupported = isSupported && DbTakeLimits(*this, m_rules);
        }
        const bool hasRule = m_rules.needs.size() + m_rules.needsOne.size() != 0 ||
                             m_rules.list != DbList::ALL || m_rules.access != nullptr;
        if (isSupported && (!hasRule || m_rules.isAlsoBase || DbIsCameraBin(this->GetBin()))) {
            Base::FixDefault();
        }
    }
    void FixAccess() override { DbFixAccess(*this, m_rules); }
    std::vector<EDBID> Triggers() const override { return DbTriggers(this->GetId(), m_rules); }
    bool HearsOfCamera(EDBID a_id, EDBBIN a_other) const override
    {
        return DbHearsOfCamera(this->GetBin(), m_rules, a_id, a_other);
    }
    void React(const CDbDatum& a_changed) override { DbReact(*this, m_rules, a_changed); }

    using Base::MakeXml;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isClosed = m_rules.closed != 0 && this->GetAccess() != DB_ACCESS_READWRITE;
        const int instead = isClosed                                ? m_rules.closed
                            : m_rules.preview != 0 && DbIsPreview() ? m_rules.preview
                                                                    : 0;
        if (instead != g_dbNothing) {
            Base::MakeXml(instead == 0 ? a_value : instead, a_mask);
        }
    }

private:
    const DbRules& m_rules;
};

// ---- How settings are defined

// For DbHears: returns the class that defines a member function.
template <class Function, class Class>
Class* DbOwnerOf(Function Class::*);
// Returns true if a class that overrides React also names the settings to which it reacts. They can
// be in its function Triggers or in its row.
template <class T, class Base>
constexpr bool DbHears(const DbRules& a_rules = {})
{
    constexpr auto isOwn = [](auto* a_owner) {
        using Owner = std::remove_pointer_t<decltype(a_owner)>;
        return !std::is_same_v<Owner, CDbDatum> && !std::is_same_v<Owner, CDbRuled<Base>>;
    };
    return !isOwn(decltype(DbOwnerOf(&T::React)){}) || isOwn(decltype(DbOwnerOf(&T::Triggers)){}) ||
           a_rules.steps.size() + a_rules.follows.size() + a_rules.triggers.size() != 0;
}

// Returns true if the base class of a setting supports all rules in its row.
template <class Base>
constexpr bool DbSuits(const DbRules& a_rules)
{
    const bool isList = std::is_base_of_v<CDbEnum, Base>;
    const bool isRange = std::is_base_of_v<CDbRange, Base>;
    const bool wantsRange = a_rules.limits != nullptr || a_rules.isOnSheet ||
                            a_rules.notAbove != DB_ID_UNDEFINED ||
                            a_rules.notBelow != DB_ID_UNDEFINED;
    return (isList || a_rules.list == DbList::ALL) && (isRange || !wantsRange) &&
           (a_rules.key == nullptr || a_rules.list == DbList::ORDERED);
}

#define DB_MAKE(a_class, a_name, ...)                                                              \
    OsPtr<CDbDatum> DbNew##a_name()                                                                \
    {                                                                                              \
        return OsNewNamedAt<a_class>("C" #a_name, OS_SOURCE, __LINE__ __VA_OPT__(, ) __VA_ARGS__); \
    }
#define DB_ROW(a_name, ...)                                                                        \
    static constexpr DbRules s_rules##a_name = __VA_ARGS__;                                        \
    static_assert(DbSuits<DbBase<DB_ID_##a_name>::Type>(s_rules##a_name),                          \
                  "it has no such list or limits");

// Each setting is defined with one of these macros:
// DB_RULES(TOGGLEPATCH, {...})  with a row
// DB_CLASS(PAPERSOURCE)         with the class CPAPERSOURCE
// DB_CLASS(IMAGEMERGE, {...})   with the class CIMAGEMERGE, which reads a row
// DB_PLAIN(UNITS)               only with the base class of the setting
#define DB_RULES(a_name, ...)                                                                      \
    DB_ROW(a_name, __VA_ARGS__)                                                                    \
    DB_MAKE(CDbRuled<DbBase<DB_ID_##a_name>::Type>, a_name, s_rules##a_name)
#define DB_CLASS(a_name, ...)                                                                      \
    static_assert(std::is_base_of_v<DbBase<DB_ID_##a_name>::Type, C##a_name>);                     \
    __VA_OPT__(DB_ROW(a_name, __VA_ARGS__))                                                        \
    static_assert(DbHears<C##a_name, DbBase<DB_ID_##a_name>::Type>(__VA_OPT__(s_rules##a_name)),   \
                  "a class that reacts says to what");                                             \
    DB_MAKE(C##a_name, a_name __VA_OPT__(, s_rules##a_name))
#define DB_PLAIN(a_name) DB_RULES(a_name, {})
