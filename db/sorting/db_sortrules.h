// The data structures for sorting rules. Tables describe the settings of each kind of rule. A rule
// itself is a plain value: to keep a backup, copy it.

#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/sorting/db_sortoffer.h"

// The type of a setting in a sorting rule.
enum class DbSortAs {
    WORD,   // a keyword that the scanner supports
    ANY,    // like WORD, but other strings are accepted, too
    NUMBER, // a number within limits
    DIGITS, // a string of digits
    TEXT,   // any string
};

// What happens if a command sets an invalid value.
enum class DbSortMisfit {
    FAILS,    // the command fails
    IS_TOLD,  // the setting keeps its old value, and the reply reports a bad value
    IS_MOVED, // a number is moved into its limits
};

// A setting of a sorting rule.
struct DbSortSetting {
    std::string_view element; // the name of the setting in XML
    DbSortAs as = DbSortAs::WORD;
    const char* initial = ""; // the default; if it isn't supported, the first supported keyword
    // All keywords, in the order in which the user interface shows them.
    std::span<const std::string_view> words = {};
    // The name under which the scanner reports the keywords or limits. If empty, the keywords have
    // the name in `element`, and the limits of a number are set by DbSortKind::settle.
    std::string_view key = {};
    DbSortMisfit misfit = DbSortMisfit::FAILS;
    int longest = 0;        // of strings, in characters; 0: no limit
    size_t depth = 0;       // the number of elements in g_dbSortAround that contain it
    bool isOfModel = false; // the values are those of the feeder and not of the sorter
    bool isOnce = false;    // each rule in a list has a different value
    bool isLeftOut = false; // not sent to the scanner while hidden
};
// The elements that contain some of the settings, from the outside to the inside.
inline constexpr std::string_view g_dbSortAround[] = {"barcode", "region"};

// The destinations of sheets.
inline constexpr std::string_view g_dbSortTrays[] = {"uppertray", "lowertray", "rearexit"};
// How many of the next sheets are sorted together with a sheet that matches a rule.
inline constexpr std::string_view g_dbSortFollowing[] = {"none", "some", "between", "all"};

// The value of a setting in a rule.
struct DbSortValue {
    std::string text; // unless the setting is a number
    int number = 0;
    DbLimits limits = {};
    EDBACCESS access = DB_ACCESS_ENABLED;
    bool isNamed = false; // set by the current command
    bool operator==(const DbSortValue&) const = default;
};

struct DbSortKind;

// A rule, a group of rules, or all rules of a feature. Parameters named a_setting are indexes in
// kind->settings.
struct DbSortRule {
    DbSortRule(const DbSortKind& a_kind, const CDbSortOffer& a_offer);

    const std::string& Text(int a_setting) const { return values[a_setting].text; }
    bool Is(int a_setting, std::string_view a_word) const { return Text(a_setting) == a_word; }
    int Number(int a_setting) const { return values[a_setting].number; }
    bool IsNamed(int a_setting) const { return values[a_setting].isNamed; }
    // Sets the access of several settings.
    void Allow(std::initializer_list<int> a_settings, EDBACCESS a_access);

    const DbSortKind* kind;
    std::vector<DbSortValue> values; // in the order of kind->settings
    std::vector<DbSortRule> rules;   // the rules in a group or of a feature
    // The index of the rule in the list that was edited last. Commands that don't contain an index
    // refer to this rule.
    size_t selected = 0;

    // While the rule is being edited:
    bool isNew = false;                       // being added
    std::shared_ptr<const DbSortRule> before; // the rule before the change, to restore it on cancel
};

// The context of a rule, on which its access and limits depend.
struct DbSortAround {
    const CDbSortOffer& offer;
    std::span<const DbSortRule> rules; // the list that contains the rule
    bool isOn;                         // the feature is turned on

    // Returns the first other rule in the list, or null.
    const DbSortRule* Other(const DbSortRule& a_rule) const;
    // Returns true if another rule in the list has a_word as the value of the setting.
    bool IsTaken(const DbSortRule& a_rule, size_t a_setting, std::string_view a_word) const;
};

// Describes a kind of rule, such as a group of barcode rules.
struct DbSortKind {
    std::string_view element;
    std::span<const DbSortSetting> settings;
    // Updates what depends on the values: the access of settings, and the limits of numbers whose
    // DbSortSetting::key is empty.
    void (*settle)(DbSortRule& a_rule, const DbSortAround& a_around);

    const DbSortKind* rules = nullptr; // the kind of the rules in its list; null: no list
    // The name under which the scanner reports how many rules of this kind a list may contain.
    std::string_view most = {};
    // True for groups of rules, and for the rules in groups. The user interface then shows
    // unavailable commands for moving a rule as disabled, instead of hiding them. An empty list of
    // such rules is enabled, too.
    bool isGrouped = false;
    bool isMovable = false;                        // the user can change the order of the rules
    void (*finish)(DbSortRule& a_rules) = nullptr; // called when a rule has been added or changed

    // For log messages: the source of the message, and the names of the rule.
    const char* source;
    const char* name;
    const char* plural = "";
};

// Updates the access and limits of all settings in a_rules after values have changed.
void DbSortSettle(DbSortRule& a_rules, const CDbSortOffer& a_offer);
// Like DbSortSettle above, but for a single rule and the rules in it.
void DbSortSettle(DbSortRule& a_rule, const DbSortAround& a_around);
// Moves all numbers of a rule into their limits.
void DbSortMoveIntoLimits(DbSortRule& a_rule);
// If another rule has the same value for a setting that must be different in each rule, sets the
// setting to the first unused value.
void DbSortMakeUnique(DbSortRule& a_rule, const DbSortAround& a_around);
// Hides the settings for the sheets that follow if they have no effect. a_mode, a_count and
// a_destination are the indexes of these settings in the rule.
void DbSortSettleFollowing(DbSortRule& a_rule, int a_mode, int a_count, int a_destination);

// Resets DbSortValue::isNamed in all values. Call this at the end of a command.
void DbSortForgetNamed(DbSortRule& a_rule);

// The kinds that contain all rules of a feature. Their first setting turns the feature on.
extern const DbSortKind g_dbSortBarcode;
extern const DbSortKind g_dbSortMultifeed;
extern const DbSortKind g_dbSortPatch;
extern const DbSortKind g_dbSortSize;
inline bool DbSortIsOn(const DbSortRule& a_rules) { return a_rules.Is(0, "true"); }

// A feature that the scanner supports.
struct DbSortFeature {
    DbSortRule rules;
    std::string saved = {}; // the rules in the profile, as XML; empty if it contains none
};
