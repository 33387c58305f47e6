// What most capabilities do, as rows that one class reads. README.md shows how one is written.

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

// From the catalogue: the base of each capability, and the capability that a value belongs to.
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

// Whose it is, if cameras have it: that of the same camera, of one of both images of a side, or
// any.
enum class DbWhose { OWN, SIDE, ANY };

// The model has a capability, with one of these values or, if it says so, with any other one.
struct DbWhen {
    EDBID id = DB_ID_UNDEFINED; // without one it always holds
    std::array<int, 6> values = {};
    int count = 0;
    bool isOther = true;
    bool isUsable = false; // and it can be set right now
    DbWhose whose = DbWhose::OWN;
    bool (*asks)(const CDbDatum& a_asking) = nullptr; // or what only code can say

    // When the machine asks for what cameras have, any of them is enough.
    bool Holds(const CDbDatum& a_asking) const;
    bool IsMetBy(const CDbDatum& a_datum) const; // this is the capability, and so is its value
};

// Is(DB_ID_PAPERSOURCE_ENUM_FLATBED). A number has to say whose it is: Is(DB_ID_PAGECOUNT, 0).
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
constexpr DbWhen Not(auto... a_values)
{
    DbWhen when = Is(a_values...);
    when.isOther = true;
    return when;
}
constexpr DbWhen Changed(EDBID a_id) { return {a_id}; } // to whatever
constexpr DbWhen If(bool (*a_asks)(const CDbDatum& a_asking)) { return {.asks = a_asks}; }
constexpr DbWhen Usable(DbWhen a_when)
{
    a_when.isUsable = true;
    return a_when;
}

constexpr DbWhen OfSide(DbWhen a_when)
{
    a_when.whose = DbWhose::SIDE;
    return a_when;
}
constexpr DbWhen OfAny(DbWhen a_when)
{
    a_when.whose = DbWhose::ANY;
    return a_when;
}

// Cropping goes by a frame.
inline constexpr DbWhen g_dbIsFramed =
    Is(DB_ID_CROPPINGMODE_ENUM_TRANSPORT, DB_ID_CROPPINGMODE_ENUM_DOCUMENT,
       DB_ID_CROPPINGMODE_ENUM_CONTINUOUS, DB_ID_CROPPINGMODE_ENUM_PHOTOINROI);

// Edges are filled automatically, for which cropping has to find them.
inline constexpr DbWhen g_dbIsEdgeFound =
    Is(DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATIC, DB_ID_IMAGEEDGEFILL_ENUM_AUTOMATICWITHTEAR);

// The change on its way gives this camera a cropping mode. Long paper begins and ends for all of
// them at once.
bool DbIsCropped(const CDbDatum& a_camera);
inline constexpr DbWhen g_dbIsCropped = If(DbIsCropped);

// ---- What a row says line by line

// What can be done with it now. The first that holds decides; without one it can be set.
inline constexpr int g_dbKeeps = INT_MIN;
struct DbStep {
    DbWhen when;
    EDBACCESS access = DB_ACCESS_DISABLED;
    int takes = g_dbKeeps; // this value
    bool isUnless = false;
};
constexpr DbStep Unless(const DbWhen& a_when, EDBACCESS a_access = DB_ACCESS_DISABLED)
{
    return {a_when, a_access, g_dbKeeps, true};
}

// What it becomes when another one changes. The first that fits decides.
inline constexpr int g_dbItsValue = INT_MIN + 1; // that of the other one
inline constexpr int g_dbDefault = INT_MIN + 2;  // its own, as for a value that isn't offered
struct DbFollow {
    DbWhen change;
    int takes;
    DbWhen during = {};        // only while this holds
    const char* why = nullptr; // for the log
};

// ---- Rows

// Which of its values an enumeration offers.
enum class DbList {
    ALL,
    CUT,     // those that the model lists under the capability's own word
    ORDERED, // the same, in the order of their numbers, also when they aren't built in
    LISTED,  // the same, in the model's order
};

inline constexpr int g_dbNothing = INT_MIN + 3;

// What a row doesn't mention, the capability does as its base does.
struct DbRules {
    // The model has it with all of these keys, or with any of `needsOne`.
    std::initializer_list<const char*> needs = {};
    std::initializer_list<const char*> needsOne = {};
    // Without a value an enumeration is gone; with fewer than `least` it has the access `tooFew`.
    DbList list = DbList::ALL;
    const char* key = nullptr; // the name of an ordered list, if it isn't the capability's own
    int least = 1;
    EDBACCESS tooFew = DB_ACCESS_UNDEFINED;
    // A range takes the model's limits of this name, and is gone without them. Its default moves
    // into them, or to their beginning. On a sheet it ends where the sheet does.
    const char* limits = nullptr;
    bool isFromMin = false;
    bool isOnSheet = false;
    bool isOptional = false; // a model that has no such list or limits leaves them as built in
    // The base's rule comes after these: always for cameras, for the machine if it says so. It
    // lets applications cut the list.
    bool isAlsoBase = false;

    std::initializer_list<DbStep> steps = {};
    void (*access)(CDbDatum& a_datum) = nullptr; // or a rule that several share
    // Either is asked again when something changes that the steps name, or one of these: what an
    // If looks at, or a class reacts to. Of these it hears whichever camera's it is.
    std::initializer_list<EDBID> triggers = {};

    std::initializer_list<DbFollow> follows = {};
    // Of two ranges neither passes the other: it takes it along, as far as it can go.
    EDBID notAbove = DB_ID_UNDEFINED;
    EDBID notBelow = DB_ID_UNDEFINED;
    bool isResting = false; // it doesn't react while a profile is applied

    // What the device is sent instead: during a preview, and while it can't be set.
    int preview = 0;
    int closed = 0; // or g_dbNothing
};

// ---- What rows do

bool DbTakeKeys(CDbDatum& a_datum, const DbRules& a_rules);
bool DbTakeList(CDbEnum& a_enum, const DbRules& a_rules);
bool DbTakeLimits(CDbRange& a_range, const DbRules& a_rules);
void DbFixAccess(CDbDatum& a_datum, const DbRules& a_rules);
void DbReact(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed);
std::vector<EDBID> DbTriggers(EDBID a_own, const DbRules& a_rules);
bool DbLooksAtAccess(const DbRules& a_rules);
bool DbHearsOfCamera(EDBBIN a_own, const DbRules& a_rules, EDBID a_id, EDBBIN a_other);

// A capability that does what its row says. A class on a row derives from it and does the rest.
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

// ---- How the registry gets them

// Whether a class that reacts says to what, itself or in its row.
template <class Function, class Class>
Class* DbOwnerOf(Function Class::*);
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

// Whether a row says only what its base can do.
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

// DB_RULES(TOGGLEPATCH, {...}): a row. DB_CLASS(PAPERSOURCE): the class CPAPERSOURCE, which derives
// from the same base. DB_CLASS(IMAGEMERGE, {...}): a class on a row. DB_PLAIN(UNITS): an empty row.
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
