// Functions for all kinds of sorting rules.

#include "db/sorting/db_sortrules.h"

#include <algorithm>
#include <charconv>

// Creates rules from their tables and keeps their values consistent. The constructor fills in the
// defaults but no limits, so DbSortUpdateAccessAndLimits has to run before DbSortClampNumbers,
// which relies on the limits. Functions that compare a rule with its neighbours get the list in a
// DbSortContext. Updating and resetting also cover nested rules, while clamping and making values
// unique only handle the rule itself.
DbSortRule::DbSortRule(const DbSortRuleKind& a_kind, const CDbSortChoices& a_supportedValues)
    : kind(&a_kind), values(a_kind.settings.size())
{
    for (size_t i = 0; i < values.size(); ++i) {
        const DbSortSetting& setting = a_kind.settings[i];
        const std::string_view initial = setting.initial;
        if (setting.valueType == DbSortValueType::NUMBER) {
            std::from_chars(initial.data(), initial.data() + initial.size(), values[i].number);
            continue;
        }
        values[i].text = initial;
        if (setting.valueType == DbSortValueType::WORD &&
            !a_supportedValues.SupportsKeyword(setting, initial)) {
            const auto word = std::ranges::find_if(setting.keywords, [&](std::string_view a_word) {
                return a_supportedValues.SupportsKeyword(setting, a_word);
            });
            // If the scanner supports none of the keywords, the default stays although it's
            // unsupported.
            values[i].text = word == setting.keywords.end() ? initial : *word;
        }
    }
}

void DbSortRule::SetAccess(std::initializer_list<int> a_settingIndexes, EDBACCESS a_access)
{
    for (const int setting : a_settingIndexes) {
        values[setting].access = a_access;
    }
}

const DbSortRule* DbSortContext::FindFirstOtherRule(const DbSortRule& a_rule) const
{
    // Compares addresses, so a_rule must be an element of the list itself. A copy would find its
    // own original.
    const auto other =
        std::ranges::find_if(rules, [&](const DbSortRule& a_each) { return &a_each != &a_rule; });
    return other == rules.end() ? nullptr : &*other;
}

bool DbSortContext::IsValueUsedByOtherRule(const DbSortRule& a_rule, size_t a_settingIndex,
                                           std::string_view a_value) const
{
    return std::ranges::any_of(rules, [&](const DbSortRule& a_each) {
        // The text of a number stays empty, so this comparison only suits settings with text.
        return &a_each != &a_rule && a_each.values[a_settingIndex].text == a_value;
    });
}

void DbSortUpdateAccessAndLimits(DbSortRule& a_rule, const DbSortContext& a_context)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        const DbSortSetting& setting = a_rule.kind->settings[i];
        // Reset first, because the update functions only restrict access. Otherwise, a setting
        // would stay hidden after the reason is gone.
        a_rule.values[i].access = DB_ACCESS_ENABLED;
        if (setting.valueType == DbSortValueType::NUMBER && !setting.key.empty()) {
            a_rule.values[i].limits = a_context.supportedValues.GetSupportedLimits(setting.key);
        }
    }
    // Runs after the loop so that it can override the access and fill in the limits of numbers
    // without a key.
    a_rule.kind->update(a_rule, a_context);
    for (DbSortRule& rule : a_rule.rules) {
        DbSortUpdateAccessAndLimits(
            rule, {a_context.supportedValues, a_rule.rules, a_context.isFeatureOn});
    }
}

void DbSortUpdateAccessAndLimits(DbSortRule& a_rules, const CDbSortChoices& a_supportedValues)
{
    // The outermost object isn't in a list, so its context has no other rules.
    DbSortUpdateAccessAndLimits(a_rules, {a_supportedValues, {}, DbSortIsFeatureOn(a_rules)});
}

void DbSortClampNumbers(DbSortRule& a_rule)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        if (a_rule.kind->settings[i].valueType == DbSortValueType::NUMBER) {
            DbSortValue& value = a_rule.values[i];
            // If min is greater than max, the result is min; std::clamp would be undefined then.
            value.number = std::max(value.limits.min, std::min(value.number, value.limits.max));
        }
    }
}

void DbSortMakeValuesUnique(DbSortRule& a_rule, const DbSortContext& a_context)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        const DbSortSetting& setting = a_rule.kind->settings[i];
        if (!setting.isUnique ||
            !a_context.IsValueUsedByOtherRule(a_rule, i, a_rule.values[i].text)) {
            continue;
        }
        // If every supported keyword is in use, the loop ends without a change and the duplicate
        // stays.
        for (const std::string& word : a_context.supportedValues.GetSupportedKeywords(setting)) {
            if (!a_context.IsValueUsedByOtherRule(a_rule, i, word)) {
                a_rule.values[i].text = word;
                break;
            }
        }
    }
}

void DbSortHideUnusedFollowingSheetSettings(DbSortRule& a_rule, int a_modeIndex, int a_countIndex,
                                            int a_destinationIndex)
{
    // This includes "none", so that mode hides both settings.
    if (!a_rule.IsTextEqual(a_modeIndex, "some")) {
        a_rule.SetAccess({a_countIndex}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.IsTextEqual(a_modeIndex, "none")) {
        a_rule.SetAccess({a_destinationIndex}, DB_ACCESS_HIDDEN);
    }
}

void DbSortResetIsSetByCommand(DbSortRule& a_rule)
{
    for (DbSortValue& value : a_rule.values) {
        value.isSetByCommand = false;
    }
    std::ranges::for_each(a_rule.rules, DbSortResetIsSetByCommand);
}
