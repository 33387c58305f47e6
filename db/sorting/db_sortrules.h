// What the sorter's rules consist of. Each element is one row of a table, and each rule is a plain
// value: its copy is its backup.

#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/sorting/db_sortoffer.h"

enum class DbSortAs {
    WORD,   // one of those that the scanner offers
    ANY,    // people choose such a word, but whatever comes is kept
    NUMBER, // within limits
    DIGITS,
    TEXT,
};

// What becomes of a value that doesn't fit.
enum class DbSortMisfit {
    FAILS,
    IS_TOLD,  // the old one stays, and whoever edits the rule is told so
    IS_MOVED, // into its limits
};

struct DbSortSetting {
    std::string_view element;
    DbSortAs as = DbSortAs::WORD;
    const char* initial = "";                     // or else what is nearest to it
    std::span<const std::string_view> words = {}; // in the order of the screen
    std::string_view key = {};                    // of what the scanner offers: or else the element
    DbSortMisfit misfit = DbSortMisfit::FAILS;
    int longest = 0;        // of texts, in characters
    size_t depth = 0;       // how many of g_dbSortAround stand around it
    bool isOfModel = false; // what there is depends on the feeder, whatever it sorts
    bool isOnce = false;    // no two rules have the same
    bool isLeftOut = false; // for the scanner, while people don't see it
};
inline constexpr std::string_view g_dbSortAround[] = {"barcode", "region"};

// Where papers can go.
inline constexpr std::string_view g_dbSortTrays[] = {"uppertray", "lowertray", "rearexit"};
// Which of the following papers go with one that meets a rule.
inline constexpr std::string_view g_dbSortFollowing[] = {"none", "some", "between", "all"};

struct DbSortValue {
    std::string text;
    int number = 0;
    DbLimits limits = {};
    EDBACCESS access = DB_ACCESS_ENABLED;
    bool isNamed = false; // by the command that is being done
    bool operator==(const DbSortValue&) const = default;
};

struct DbSortKind;

// A rule, a group of rules, or all the rules of a way to sort.
struct DbSortRule {
    DbSortRule(const DbSortKind& a_kind, const CDbSortOffer& a_offer);

    const std::string& Text(int a_setting) const { return values[a_setting].text; }
    bool Is(int a_setting, std::string_view a_word) const { return Text(a_setting) == a_word; }
    int Number(int a_setting) const { return values[a_setting].number; }
    bool IsNamed(int a_setting) const { return values[a_setting].isNamed; }
    void Allow(std::initializer_list<int> a_settings, EDBACCESS a_access);

    const DbSortKind* kind;
    std::vector<DbSortValue> values; // in the order of the kind's settings
    std::vector<DbSortRule> rules;
    size_t selected = 0; // the rule that was last handled: who names none means this one

    // While somebody edits it:
    bool isNew = false;
    std::shared_ptr<const DbSortRule> before; // what it was
};

// What a rule has to go by.
struct DbSortAround {
    const CDbSortOffer& offer;
    std::span<const DbSortRule> rules; // that it stands among
    bool isOn;                         // somebody sorts by them

    const DbSortRule* Other(const DbSortRule& a_rule) const; // the first one, or null
    bool IsTaken(const DbSortRule& a_rule, size_t a_setting, std::string_view a_word) const;
};

struct DbSortKind {
    std::string_view element;
    std::span<const DbSortSetting> settings;
    // What follows from the values: which can be set, and the limits of numbers without a key.
    void (*settle)(DbSortRule& a_rule, const DbSortAround& a_around);

    const DbSortKind* rules = nullptr; // what it has a list of
    std::string_view most = {};        // the key that says how many of it a list takes
    bool isGrouped = false; // then people see what can't be done with it; else that is hidden
    bool isMovable = false;
    void (*finish)(DbSortRule& a_rules) = nullptr; // once a rule has been added or changed

    // In the log: the source of its lines, and its names there.
    const char* source;
    const char* name;
    const char* plural = "";
};

// Everything in them follows from their values again.
void DbSortSettle(DbSortRule& a_rules, const CDbSortOffer& a_offer);
void DbSortSettle(DbSortRule& a_rule, const DbSortAround& a_around);
void DbSortMoveIntoLimits(DbSortRule& a_rule);
// Gives it the first free word where it has that of another rule.
void DbSortMakeUnique(DbSortRule& a_rule, const DbSortAround& a_around);
// What the papers that follow can be told, for those who have such settings.
void DbSortSettleFollowing(DbSortRule& a_rule, int a_mode, int a_count, int a_destination);

// A command has been done.
void DbSortForgetNamed(DbSortRule& a_rule);

// The ways to sort. Their first setting switches them on.
extern const DbSortKind g_dbSortBarcode;
extern const DbSortKind g_dbSortMultifeed;
extern const DbSortKind g_dbSortPatch;
extern const DbSortKind g_dbSortSize;
inline bool DbSortIsOn(const DbSortRule& a_rules) { return a_rules.Is(0, "true"); }

// A way to sort that the scanner knows.
struct DbSortFeature {
    DbSortRule rules;
    std::string saved = {}; // as the profile has them; empty where it says nothing
};
