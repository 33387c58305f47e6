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
enum class DbSortValueType {
    WORD,   // a keyword that the scanner supports
    ANY,    // like WORD, but other strings are accepted, too
    NUMBER, // a number within limits
    DIGITS, // a string of digits
    TEXT,   // any string
};

// What happens if a command sets an invalid value.
enum class DbSortInvalidValue {
    FAILS,       // the command fails
    IS_REPORTED, // the setting keeps its old value, and the reply reports a bad value
    IS_CLAMPED,  // a number outside its limits is set to the nearest limit
};

// A setting of a sorting rule.
struct DbSortSetting {
    std::string_view element; // the name of the setting in XML
    DbSortValueType valueType = DbSortValueType::WORD;
    const char* initial = ""; // the default; if it isn't supported, the first supported keyword
    // All keywords, in the order in which the user interface shows them.
    std::span<const std::string_view> keywords = {};
    // The name under which the scanner reports the supported keywords or the limits of this
    // setting. If a setting with keywords has no key, the name in `element` is used. If a number
    // has no key, DbSortRuleKind::update sets its limits.
    std::string_view key = {};
    DbSortInvalidValue invalidValue = DbSortInvalidValue::FAILS;
    int maxCharacters = 0;   // of strings, in characters; 0: no limit
    size_t depth = 0;        // the number of elements in g_dbSortParentElements that contain it
    bool isOfFeeder = false; // the values are those of the feeder and not of the sorter
    bool isUnique = false;   // each rule in a list should have a different value
    bool isOmittedIfHidden = false; // not sent to the scanner while hidden
};
// In XML, some settings of a sorting rule are inside the element <barcode>. Others are inside
// <region>, which is inside <barcode>.
inline constexpr std::string_view g_dbSortParentElements[] = {"barcode", "region"};

// The destinations of sheets.
inline constexpr std::string_view g_dbSortTrays[] = {"uppertray", "lowertray", "rearexit"};
// Which of the sheets that follow a matching sheet are also sorted by the same sorting rule: none,
// a certain number, all until the next matching sheet, or all.
inline constexpr std::string_view g_dbSortFollowingModes[] = {"none", "some", "between", "all"};

// The value of a setting in a rule.
struct DbSortValue {
    std::string text; // unless the setting is a number
    int number = 0;
    DbLimits limits = {};
    EDBACCESS access = DB_ACCESS_ENABLED;
    bool isSetByCommand = false; // set by the current command
    bool operator==(const DbSortValue&) const = default;
};

struct DbSortRuleKind;

// A sorting rule, a group of rules, or all rules for a feature of the sheets, such as barcodes.
// Parameters named a_settingIndex are indexes in kind->settings.
struct DbSortRule {
    DbSortRule(const DbSortRuleKind& a_kind, const CDbSortChoices& a_supportedValues);

    const std::string& GetText(int a_settingIndex) const { return values[a_settingIndex].text; }
    bool IsTextEqual(int a_settingIndex, std::string_view a_text) const
    {
        return GetText(a_settingIndex) == a_text;
    }
    int GetNumber(int a_settingIndex) const { return values[a_settingIndex].number; }
    bool IsSetByCommand(int a_settingIndex) const { return values[a_settingIndex].isSetByCommand; }
    // Sets the access of several settings.
    void SetAccess(std::initializer_list<int> a_settingIndexes, EDBACCESS a_access);

    const DbSortRuleKind* kind;
    std::vector<DbSortValue> values; // in the order of kind->settings
    std::vector<DbSortRule> rules;   // the rules in a group or of a feature
    // The index in `rules` of the selected rule. Commands that change settings of a rule apply to
    // the selected rule if they contain no index.
    size_t selectedIndex = 0;

    // True while the user is adding this rule. If the user cancels, the rule is removed.
    bool isNew = false;
    // While the user is changing this rule: a copy from before the change, which is restored on
    // cancel.
    std::shared_ptr<const DbSortRule> backup;
};

// Data that helps to determine the access and the limits of the settings in a sorting rule.
struct DbSortContext {
    const CDbSortChoices& supportedValues;
    std::span<const DbSortRule> rules; // the list that contains the rule
    bool isFeatureOn;                  // the feature is turned on

    // Returns the first rule in `rules` that isn't a_rule, or null if there is none.
    const DbSortRule* FindFirstOtherRule(const DbSortRule& a_rule) const;
    // Returns true if a rule in `rules` other than a_rule has the value a_value for the setting
    // with the index a_settingIndex.
    bool IsValueUsedByOtherRule(const DbSortRule& a_rule, size_t a_settingIndex,
                                std::string_view a_value) const;
};

// Describes the DbSortRule objects of one kind. For example, single barcode rules are one kind, and
// groups of barcode rules are another.
struct DbSortRuleKind {
    std::string_view element;
    std::span<const DbSortSetting> settings;
    // Updates the access of the settings in a_rule, and the limits of those numeric settings whose
    // DbSortSetting::key is empty.
    void (*update)(DbSortRule& a_rule, const DbSortContext& a_context);

    const DbSortRuleKind* childKind = nullptr; // the kind of the rules in its list; null: no list
    // The name under which the scanner reports how many rules of this kind DbSortRule::rules may
    // contain.
    std::string_view maxCountKey = {};
    // True: the user interface disables the commands "move up" and "move down" while they can't be
    // used. False: the user interface hides these commands.
    bool showsDisabled = false;
    bool isMovable = false; // the user can change the order of the rules
    // Called after the user has added or changed a rule. a_rules contains all rules for the same
    // feature, such as patch sheets.
    void (*afterChange)(DbSortRule& a_rules) = nullptr;

    // The next three members are for log messages: the source file that the log names, and the
    // words for one rule and for several rules of this kind.
    const char* source;
    const char* name;
    const char* plural = "";
};

// Updates the access and limits of all settings in a_rules after values have changed.
void DbSortUpdateAccessAndLimits(DbSortRule& a_rules, const CDbSortChoices& a_supportedValues);
// Like DbSortUpdateAccessAndLimits above, but for a single rule and the rules in it.
void DbSortUpdateAccessAndLimits(DbSortRule& a_rule, const DbSortContext& a_context);
// Sets each number of a rule that is outside its limits to the nearest limit.
void DbSortClampNumbers(DbSortRule& a_rule);
// Some settings should have a different value in each rule (DbSortSetting::isUnique). If another
// rule already has the value in a_rule, a_rule gets the first unused value, if there is one.
void DbSortMakeValuesUnique(DbSortRule& a_rule, const DbSortContext& a_context);
// Hides settings that have no effect in the selected mode (g_dbSortFollowingModes): the number of
// following sheets unless the mode is "some", and their destination if the mode is "none". Pass the
// indexes of the mode, the number and the destination in a_rule.values.
void DbSortHideUnusedFollowingSheetSettings(DbSortRule& a_rule, int a_modeIndex, int a_countIndex,
                                            int a_destinationIndex);

// Resets DbSortValue::isSetByCommand in all values. Call this at the end of a command.
void DbSortResetIsSetByCommand(DbSortRule& a_rule);

// The kinds of the outermost DbSortRule objects. Each of these objects contains all sorting rules
// for one feature, such as barcodes, and its first setting turns the feature on.
extern const DbSortRuleKind g_dbSortBarcode;
extern const DbSortRuleKind g_dbSortMultifeed;
extern const DbSortRuleKind g_dbSortPatch;
extern const DbSortRuleKind g_dbSortSize;
inline bool DbSortIsFeatureOn(const DbSortRule& a_rules) { return a_rules.IsTextEqual(0, "true"); }

// The sorting rules for one of the features by which the scanner can sort sheets, such as barcodes.
struct DbSortFeature {
    DbSortRule rules;
    std::string profileRules = {}; // the rules in the profile, as XML; empty if it contains none
};
