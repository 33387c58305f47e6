// What most capabilities do, as rows that one class reads. README.md shows how one is added.

#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"

// Some values of a capability; or all but these.
constexpr uint64_t Is(auto... a_values) { return ((uint64_t{1} << a_values) | ...); }
constexpr uint64_t Not(auto... a_values) { return ~Is(a_values...); }

// A capability has one of these values.
struct DbWhen {
    EDBID id;
    uint64_t values;
    bool isUsable = false; // and can be set right now

    bool Holds(const CDbDatum& a_datum) const;
};

// Which of its values an enumeration offers.
enum class DbList {
    ALL,
    CUT,     // those that the model lists under the capability's own word
    ORDERED, // the same, in the order of their numbers, also when they aren't built in
};

// A row. What it doesn't mention, the capability does as its base does.
struct DbRules {
    // The model has it with all of these keys, or with any of `needsOne`.
    std::initializer_list<const char*> needs = {};
    std::initializer_list<const char*> needsOne = {};
    // Without a value an enumeration is gone; with fewer than `least` it has the access `tooFew`.
    DbList list = DbList::ALL;
    int least = 1;
    EDBACCESS tooFew = DB_ACCESS_UNDEFINED;
    // A range takes the model's limits of this name, which it needs. Its default moves into them,
    // or to their beginning.
    const char* limits = nullptr;
    bool isFromMin = false;
    // The keys above are those of the whole scanner, unless it says whose.
    EDBCONFIGTARGET target = DB_CONFIGTARGET_COMMON;
    bool isAlsoBase = false; // the base's rule for defaults comes after these

    // It can be set while all of `open` and none of `shut` hold; else it has the access `closed`,
    // and while shut the value `idle`.
    std::initializer_list<DbWhen> open = {};
    std::initializer_list<DbWhen> shut = {};
    EDBACCESS closed = DB_ACCESS_DISABLED;
    // Or a rule that several share, and what has to change for it to be asked again. It gets the
    // change, or null.
    void (*access)(CDbDatum& a_datum, const CDbDatum* a_changed) = nullptr;
    std::initializer_list<EDBID> triggers = {};

    // It takes the value `idle` as soon as one of these is set.
    std::initializer_list<DbWhen> yields = {};
    int idle = 0;
    bool isTwin = false;    // it takes what is set for the other image of its side
    bool isResting = false; // it doesn't react while a profile is applied

    int preview = 0; // is sent to the device instead during a preview
};

// ---- For rows and for classes of their own

// A capability of the machine, or of the camera of the one that asks.
inline DbSetting DbOther(const CDbDatum& a_asking, EDBID a_id)
{
    return DbAt(a_id, a_asking.GetBin(), a_asking.GetWindow());
}
// Whether a capability of the machine has one of these values.
bool DbIs(EDBID a_id, uint64_t a_values);

bool DbHasLimits(const char* a_name, EDBCONFIGTARGET a_target);
// Takes the model's limits of that name; false, and no capability, when it has none.
bool DbTakeLimits(CDbRange& a_range, const char* a_name, EDBCONFIGTARGET a_target,
                  bool a_isFromMin);

// ---- What rows do

bool DbHasKeys(CDbDatum& a_datum, const DbRules& a_rules);
bool DbTakeList(CDbEnum& a_enum, const DbRules& a_rules);
void DbFixAccess(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum* a_changed);
void DbReact(CDbDatum& a_datum, const DbRules& a_rules, const CDbDatum& a_changed);
std::vector<EDBID> DbTriggers(EDBID a_own, const DbRules& a_rules);

template <class Base>
class CDbRuled final : public Base {
public:
    explicit CDbRuled(const DbRules& a_rules) : m_rules(a_rules) {}

    void FixDefault() override
    {
        bool isSupported = DbHasKeys(*this, m_rules);
        if constexpr (std::is_base_of_v<CDbEnum, Base>) {
            isSupported = isSupported && DbTakeList(*this, m_rules);
        } else if constexpr (std::is_base_of_v<CDbRange, Base>) {
            isSupported = isSupported &&
                          (m_rules.limits == nullptr ||
                           DbTakeLimits(*this, m_rules.limits, m_rules.target, m_rules.isFromMin));
        }
        const bool hasRule = m_rules.needs.size() + m_rules.needsOne.size() != 0 ||
                             m_rules.list != DbList::ALL || m_rules.limits != nullptr ||
                             m_rules.access != nullptr;
        if (isSupported && (!hasRule || m_rules.isAlsoBase)) {
            Base::FixDefault();
        }
    }
    void FixAccess() override { DbFixAccess(*this, m_rules, nullptr); }
    std::vector<EDBID> Triggers() const override { return DbTriggers(this->GetId(), m_rules); }
    void React(const CDbDatum& a_changed) override { DbReact(*this, m_rules, a_changed); }

    using Base::MakeXml;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        Base::MakeXml(m_rules.preview != 0 && DbIsPreview() ? m_rules.preview : a_value, a_mask);
    }

private:
    const DbRules& m_rules;
};

// ---- How the registry gets them

// The catalogue says which base a capability has.
template <EDBID>
struct DbBase;
#define DB_CAPABILITY(a_scope, a_base, a_name)                                                     \
    template <>                                                                                    \
    struct DbBase<DB_ID_##a_name> {                                                                \
        using Type = a_base;                                                                       \
    };
#include "db_registry.inc"
#undef DB_CAPABILITY

template <class T>
inline constexpr bool DbHasTriggers =
    std::is_same_v<decltype(&T::React), void (CDbDatum::*)(const CDbDatum&)> ||
    !std::is_same_v<decltype(&T::Triggers), std::vector<EDBID> (CDbDatum::*)() const>;

#define DB_MAKE(a_class, a_name, ...)                                                              \
    OsPtr<CDbDatum> DbNew##a_name()                                                                \
    {                                                                                              \
        return OsNewNamedAt<a_class>("C" #a_name, OS_SOURCE, __LINE__ __VA_OPT__(, ) __VA_ARGS__); \
    }

// DB_RULES(TOGGLEPATCH, {...}): a row. DB_CLASS(PAPERSOURCE): the class CPAPERSOURCE, which derives
// from the same base. DB_PLAIN(UNITS): an empty row.
#define DB_RULES(a_name, ...)                                                                      \
    static constexpr DbRules s_rules##a_name = __VA_ARGS__;                                        \
    DB_MAKE(CDbRuled<DbBase<DB_ID_##a_name>::Type>, a_name, s_rules##a_name)
#define DB_CLASS(a_name)                                                                           \
    static_assert(std::is_base_of_v<DbBase<DB_ID_##a_name>::Type, C##a_name>);                     \
    static_assert(DbHasTriggers<C##a_name>, "a class that reacts says to what");                   \
    DB_MAKE(C##a_name, a_name)
#define DB_PLAIN(a_name) DB_RULES(a_name, {})
