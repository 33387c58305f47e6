// What most capabilities do, as rows that one class reads. README.md shows how one is added.

#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "db/core/db_cdbrange.h"
#include "db/core/db_cdbstring.h"
#include "db/core/db_cdbtable.h"

// Some values of a capability; or all but these.
constexpr uint64_t Is(auto... a_values) { return ((uint64_t{1} << a_values) | ...); }
constexpr uint64_t Not(auto... a_values) { return ~Is(a_values...); }

// A capability has one of these values.
struct DbWhen {
    EDBID id;
    uint64_t values;
    bool isUsable = false; // and can be set right now

    bool Holds(const CDbDatum* a_datum) const
    {
        return a_datum != nullptr && a_datum->GetId() == id && a_datum->IsSupported() &&
               (values >> a_datum->GetCurrentLongNoCallback() & 1) != 0 &&
               (!isUsable || a_datum->GetAccess() == DB_ACCESS_READWRITE);
    }
};

// Which of its values an enumeration offers.
enum class DbList {
    ALL,
    CUT,     // those that the model lists under the capability's own word
    ORDERED, // the same, in the order of their numbers
};

// A row. What it doesn't mention, the capability does as its base does.
struct DbRules {
    // The model has it with all of these keys, or with any of `needsOne`.
    std::initializer_list<const char*> needs = {};
    std::initializer_list<const char*> needsOne = {};
    // With fewer values than `least` an enumeration gets the access `tooFew`.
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

// A capability of the machine, or of the camera of the one that asks. Null when the model lacks it.
inline CDbDatum* DbOther(const CDbDatum& a_asking, EDBID a_id)
{
    CDbDatum* const machine = g_dbTable.Get(0, a_id, DB_BIN_MACHINE);
    CDbDatum* const other =
        machine != nullptr ? machine
                           : CDbDatum::DbDatumFind(a_asking.GetWindow(), a_id, a_asking.GetBin());
    return other != nullptr && other->IsSupported() ? other : nullptr;
}

// Whether a capability of the machine has one of these values.
inline bool DbIs(EDBID a_id, uint64_t a_values)
{
    return DbWhen{a_id, a_values}.Holds(g_dbTable.Get(0, a_id, DB_BIN_MACHINE));
}

inline bool DbIsPreview() { return DbIs(DB_ID_PREVIEWMODE, Is(DB_ID_PREVIEWMODE_ENUM_TRUE)); }

// A change concerns a camera when it is its own, or the machine's; the machine hears them all.
inline bool DbHears(const CDbDatum& a_datum, const CDbDatum& a_changed)
{
    return a_datum.GetBin() == a_changed.GetBin() || a_datum.GetBin() == DB_BIN_MACHINE ||
           a_changed.GetBin() == DB_BIN_MACHINE;
}

template <class Base>
class CDbRuled final : public Base {
public:
    explicit CDbRuled(const DbRules& a_rules) : m_rules(a_rules) {}

    void FixDefault() override
    {
        const DbRules& rules = m_rules;
        if (!HasKeys() || !TakeList() || !TakeLimits()) {
            return;
        }
        const bool hasOwn = rules.needs.size() + rules.needsOne.size() != 0 ||
                            rules.list != DbList::ALL || rules.limits != nullptr;
        if (!hasOwn || rules.isAlsoBase) {
            Base::FixDefault();
        }
    }

    void FixAccess() override { FixAccessFor(nullptr); }

    void React(const CDbDatum& a_changed) override
    {
        if (m_rules.isResting && this->TestDbState(DB_STATE_PROFILE)) {
            return;
        }
        if (a_changed.GetId() == this->GetId()) {
            if (m_rules.isTwin && a_changed.GetBin() == CDatabase::GetBinSameSide(this->GetBin())) {
                this->SetCurrentLong(a_changed.GetCurrentLongNoCallback());
            }
            return;
        }
        if (!DbHears(*this, a_changed)) {
            return;
        }
        if (std::ranges::any_of(m_rules.yields, Holding(&a_changed))) {
            this->SetCurrentLong(m_rules.idle);
        }
        if (IsAbout(a_changed.GetId())) {
            FixAccessFor(&a_changed);
        }
    }

    std::vector<EDBID> Triggers() const override
    {
        std::vector<EDBID> ids = m_rules.triggers;
        for (const auto& list : {m_rules.open, m_rules.shut, m_rules.yields}) {
            for (const DbWhen& when : list) {
                ids.push_back(when.id);
            }
        }
        if (m_rules.isTwin) {
            ids.push_back(this->GetId());
        }
        return ids;
    }

    using Base::MakeXml;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        Base::MakeXml(m_rules.preview != 0 && DbIsPreview() ? m_rules.preview : a_value, a_mask);
    }

private:
    static bool IsIn(std::initializer_list<DbWhen> a_list, EDBID a_id)
    {
        return std::ranges::find(a_list, a_id, &DbWhen::id) != a_list.end();
    }
    // Whether its access depends on that one.
    bool IsAbout(EDBID a_id) const
    {
        return IsIn(m_rules.open, a_id) || IsIn(m_rules.shut, a_id) ||
               std::ranges::find(m_rules.triggers, a_id) != m_rules.triggers.end();
    }

    static auto Holding(const CDbDatum* a_datum)
    {
        return [=](const DbWhen& a_when) { return a_when.Holds(a_datum); };
    }

    bool HasKeys()
    {
        const auto exists = [this](const char* a_key) {
            return Db().ConfigExists(a_key, m_rules.target);
        };
        const bool hasAll =
            std::ranges::all_of(m_rules.needs, exists) &&
            (m_rules.needsOne.size() == 0 || std::ranges::any_of(m_rules.needsOne, exists));
        if (!hasAll) {
            this->SetAccess(DB_ACCESS_UNDEFINED);
        }
        return hasAll;
    }

    bool TakeList()
    {
        if constexpr (std::is_base_of_v<CDbEnum, Base>) {
            if (m_rules.list == DbList::CUT) {
                Db().FixDefaultEnumFromDbConfig(this, m_rules.target);
            } else if (m_rules.list == DbList::ORDERED) {
                constexpr int most = 63;
                std::ignore = Db().BuildOrderedListFromDbConfig(
                    this, 1, most, this->GetLookup()->lexicon, m_rules.target);
            } else {
                return true;
            }
            if (this->GetDefaultItemCount() < m_rules.least) {
                this->SetAccess(m_rules.tooFew);
            }
        }
        return this->IsSupported();
    }

    bool TakeLimits()
    {
        if constexpr (std::is_base_of_v<CDbRange, Base>) {
            if (m_rules.limits == nullptr) {
                return true;
            }
            const std::string key = std::string(m_rules.limits) + "_rangemax";
            if (!Db().ConfigExists(key.c_str(), m_rules.target)) {
                this->SetAccess(DB_ACCESS_UNDEFINED);
                return false;
            }
            const int min =
                static_cast<int>(Db().ConfigRangeGetMin(m_rules.limits, m_rules.target));
            const int max =
                static_cast<int>(Db().ConfigRangeGetMax(m_rules.limits, m_rules.target));
            const int value =
                m_rules.isFromMin ? min : std::min(std::max(this->GetDefaultLong(), min), max);
            // The range says what is wrong with a model's limits, and keeps its own.
            std::ignore = this->SetDefault(value, min, max, this->GetDefaultStep());
            this->FixDefaultReset();
        }
        return true;
    }

    void FixAccessFor(const CDbDatum* a_changed)
    {
        if (m_rules.access != nullptr) {
            m_rules.access(*this, a_changed);
            return;
        }
        const auto holds = [this](const DbWhen& a_when) {
            return a_when.Holds(DbOther(*this, a_when.id));
        };
        if (std::ranges::any_of(m_rules.shut, holds)) {
            if (m_rules.idle != 0) {
                this->SetCurrentLong(m_rules.idle);
            }
            this->SetAccess(m_rules.closed);
        } else if (m_rules.open.size() + m_rules.shut.size() != 0) {
            const bool isOpen = std::ranges::all_of(m_rules.open, holds);
            this->SetAccess(isOpen ? DB_ACCESS_READWRITE : m_rules.closed);
        }
    }

    const DbRules& m_rules;
};

// ---- How the registry gets them. The catalogue says which base a capability has.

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
