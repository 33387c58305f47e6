// Executes the commands that edit sorting rules.

#include "db/sorting/db_sortedit.h"

#include <algorithm>

DbSortEdit::DbSortEdit(const CDbSortOffer& a_offer, const OsXmlDocument& a_document,
                       const OsXmlAtom& a_element, const DbSortRule& a_rules, bool a_isCancelled)
    : rules(a_rules), m_offer(a_offer), m_document(a_document), m_element(a_element),
      m_isCancelled(a_isCancelled)
{
    const OsXmlAtom* element = &a_element;
    for (const DbSortKind* kind = a_rules.kind->rules; kind != nullptr; kind = kind->rules) {
        element = DbSortReader::FindIn(a_document, *element, kind->element);
        if (element == nullptr) {
            return;
        }
        m_path.push_back(element);
    }
}

// Returns the lists that may contain the rule to which the command refers.
std::vector<DbSortRule*> DbSortEdit::Lists()
{
    if (m_path.size() < 2) {
        return {&rules};
    }
    std::vector<DbSortRule*> groups;
    std::ranges::transform(rules.rules, std::back_inserter(groups),
                           [](DbSortRule& a_group) { return &a_group; });
    return groups;
}

// Returns the list that contains the rule to which the command refers, and the rule's index in
// a_index. Returns null if the rule doesn't exist.
DbSortRule* DbSortEdit::FindNamed(size_t* a_index)
{
    if (m_path.empty()) {
        return nullptr;
    }
    DbSortRule* const list =
        m_path.size() < 2 ? &rules : DbSortReader::Select(m_document, *m_path.front(), rules);
    *a_index = DbSortReader::IndexOf(m_document, *m_path.back()).value_or(SIZE_MAX);
    return list != nullptr && *a_index < list->rules.size() ? list : nullptr;
}

bool DbSortEdit::Set()
{
    rules = DbSortRule(*rules.kind, m_offer);
    return Read(DbSortText::WHOLE) == DbSortTaken::ALL;
}

bool DbSortEdit::ChangeSetting()
{
    const DbSortTaken taken = Read(DbSortText::EDITED);
    view = {.selectedLevels = 2, .isEditing = true};
    isBadValue = taken == DbSortTaken::PARTLY;
    return taken != DbSortTaken::NOT;
}

// Applies the command's XML when the user begins to add or change a rule. The reply contains only
// this rule.
bool DbSortEdit::ReadItem(DbSortText a_text)
{
    view = {.selectedLevels = static_cast<int>(m_path.size()),
            .isWithSettings = false,
            .isEditing = true};
    return Read(a_text) == DbSortTaken::ALL;
}

bool DbSortEdit::AddBegin()
{
    for (DbSortRule* const list : Lists()) {
        for (DbSortRule& rule : list->rules) {
            rule.isNew = false; // an earlier command to add a rule was never finished
        }
    }
    return ReadItem(DbSortText::NEW);
}

static void Remove(DbSortRule* a_list, size_t a_index)
{
    a_list->rules.erase(a_list->rules.begin() + a_index);
    a_list->selected = std::min(a_index, std::max<size_t>(a_list->rules.size(), 1) - 1);
}

bool DbSortEdit::AddEnd()
{
    for (DbSortRule* const list : Lists()) {
        const auto added = std::ranges::find_if(list->rules, &DbSortRule::isNew);
        if (added == list->rules.end()) {
            continue;
        }
        added->isNew = false;
        if (m_isCancelled) {
            Remove(list, added - list->rules.begin());
        }
    }
    Finish();
    return true;
}

static bool IsChanging(const DbSortRule& a_rule) { return a_rule.before != nullptr; }

bool DbSortEdit::ChangeBegin()
{
    for (const DbSortRule* const list : Lists()) {
        if (std::ranges::any_of(list->rules, IsChanging)) {
            OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                      "We already have a Backup %s defined. This should not happen...", RuleName());
            return false;
        }
    }
    DbSortRule* rule = &rules;
    for (const OsXmlAtom* const element : m_path) {
        rule = DbSortReader::Select(m_document, *element, *rule);
        if (rule == nullptr) {
            return false;
        }
    }
    if (rule != &rules) {
        rule->before = std::make_shared<DbSortRule>(*rule);
    }
    return ReadItem(DbSortText::EDITED);
}

bool DbSortEdit::ChangeEnd()
{
    bool isFound = rules.kind->rules == nullptr || !m_isCancelled;
    for (DbSortRule* const list : Lists()) {
        const auto changed = std::ranges::find_if(list->rules, IsChanging);
        if (changed != list->rules.end()) {
            isFound = true;
            const std::shared_ptr<const DbSortRule> before = std::move(changed->before);
            if (m_isCancelled) {
                *changed = *before;
            }
        }
    }
    if (!isFound) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "We don't have a Backup %s defined. This should not happen...", RuleName());
        return false;
    }
    Finish();
    return true;
}

bool DbSortEdit::Delete()
{
    size_t index = 0;
    if (m_isCancelled) {
        return true;
    }
    DbSortRule* const list = FindNamed(&index);
    if (list == nullptr) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "Couldn't find the Rule to Delete ('Sort by %s')...", rules.kind->name);
        return false;
    }
    Remove(list, index);
    ShowGroup();
    return true;
}

bool DbSortEdit::Move(bool a_isUp)
{
    size_t index = 0;
    if (m_isCancelled) {
        return true;
    }
    DbSortRule* const list = FindNamed(&index);
    // For the first rule, index - 1 wraps around to a number that is larger than any index.
    const size_t other = a_isUp ? index - 1 : index + 1;
    if (list == nullptr || !list->kind->rules->isMovable || other >= list->rules.size()) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "Move Rule not available for 'Sort by %s'...", rules.kind->name);
        return false;
    }
    std::swap(list->rules[index], list->rules[other]);
    list->selected = other;
    return true;
}

void DbSortEdit::Finish()
{
    ShowGroup();
    if (rules.kind->finish != nullptr && !m_isCancelled) {
        rules.kind->finish(rules);
    }
}

// If the command refers to a rule in a group, the reply contains only this group.
void DbSortEdit::ShowGroup()
{
    if (m_path.size() > 1) {
        view = {.selectedLevels = 1, .isWithSettings = false};
    }
}
