// Functions for all kinds of sorting rules.

#include "db/sorting/db_sortrules.h"

#include <algorithm>
#include <charconv>

DbSortRule::DbSortRule(const DbSortKind& a_kind, const CDbSortOffer& a_offer)
    : kind(&a_kind), values(a_kind.settings.size())
{
    for (size_t i = 0; i < values.size(); ++i) {
        const DbSortSetting& setting = a_kind.settings[i];
        const std::string_view initial = setting.initial;
        if (setting.as == DbSortAs::NUMBER) {
            std::from_chars(initial.data(), initial.data() + initial.size(), values[i].number);
            continue;
        }
        values[i].text = initial;
        if (setting.as == DbSortAs::WORD && !a_offer.Has(setting, initial)) {
            const auto word = std::ranges::find_if(setting.words, [&](std::string_view a_word) {
                return a_offer.Has(setting, a_word);
            });
            values[i].text = word == setting.words.end() ? initial : *word;
        }
    }
}

void DbSortRule::Allow(std::initializer_list<int> a_settings, EDBACCESS a_access)
{
    for (const int setting : a_settings) {
        values[setting].access = a_access;
    }
}

const DbSortRule* DbSortAround::Other(const DbSortRule& a_rule) const
{
    const auto other =
        std::ranges::find_if(rules, [&](const DbSortRule& a_each) { return &a_each != &a_rule; });
    return other == rules.end() ? nullptr : &*other;
}

bool DbSortAround::IsTaken(const DbSortRule& a_rule, size_t a_setting,
                           std::string_view a_word) const
{
    return std::ranges::any_of(rules, [&](const DbSortRule& a_each) {
        return &a_each != &a_rule && a_each.values[a_setting].text == a_word;
    });
}

void DbSortSettle(DbSortRule& a_rule, const DbSortAround& a_around)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        const DbSortSetting& setting = a_rule.kind->settings[i];
        a_rule.values[i].access = DB_ACCESS_ENABLED;
        if (setting.as == DbSortAs::NUMBER && !setting.key.empty()) {
            a_rule.values[i].limits = a_around.offer.Limits(setting.key);
        }
    }
    a_rule.kind->settle(a_rule, a_around);
    for (DbSortRule& rule : a_rule.rules) {
        DbSortSettle(rule, {a_around.offer, a_rule.rules, a_around.isOn});
    }
}

void DbSortSettle(DbSortRule& a_rules, const CDbSortOffer& a_offer)
{
    DbSortSettle(a_rules, {a_offer, {}, DbSortIsOn(a_rules)});
}

void DbSortMoveIntoLimits(DbSortRule& a_rule)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        if (a_rule.kind->settings[i].as == DbSortAs::NUMBER) {
            DbSortValue& value = a_rule.values[i];
            value.number = std::max(value.limits.min, std::min(value.number, value.limits.max));
        }
    }
}

void DbSortMakeUnique(DbSortRule& a_rule, const DbSortAround& a_around)
{
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        const DbSortSetting& setting = a_rule.kind->settings[i];
        if (!setting.isOnce || !a_around.IsTaken(a_rule, i, a_rule.values[i].text)) {
            continue;
        }
        for (const std::string& word : a_around.offer.Words(setting)) {
            if (!a_around.IsTaken(a_rule, i, word)) {
                a_rule.values[i].text = word;
                break;
            }
        }
    }
}

void DbSortSettleFollowing(DbSortRule& a_rule, int a_mode, int a_count, int a_destination)
{
    if (!a_rule.Is(a_mode, "some")) {
        a_rule.Allow({a_count}, DB_ACCESS_HIDDEN);
    }
    if (a_rule.Is(a_mode, "none")) {
        a_rule.Allow({a_destination}, DB_ACCESS_HIDDEN);
    }
}

void DbSortForgetNamed(DbSortRule& a_rule)
{
    for (DbSortValue& value : a_rule.values) {
        value.isNamed = false;
    }
    std::ranges::for_each(a_rule.rules, DbSortForgetNamed);
}
