// Executes the commands that edit sorting rules.

#include "db/sorting/db_sortedit.h"

#include <algorithm>

DbSortEdit::DbSortEdit(const CDbSortChoices& a_supportedValues, const OsXmlDocument& a_document,
                       const OsXmlAtom& a_element, const DbSortRule& a_rules, bool a_isCancelled)
    : rules(a_rules), m_supportedValues(a_supportedValues), m_document(a_document),
      m_element(a_element), m_isCancelled(a_isCancelled)
{
    const OsXmlAtom* element = &a_element;
    for (const DbSortRuleKind* kind = a_rules.kind->childKind; kind != nullptr;
         kind = kind->childKind) {
        element = DbSortReader::FindChild(a_document, *element, kind->element);
        if (element == nullptr) {
            return;
        }
        m_ruleElements.push_back(element);
    }
}

// Returns the objects that can contain the rule that the user is adding or changing. For a rule in
// a group, these are all existing groups. For any other rule, this is only `rules`.
std::vector<DbSortRule*> DbSortEdit::FindCandidateParents()
{
    if (m_ruleElements.size() < 2) {
        return {&rules};
    }
    std::vector<DbSortRule*> groups;
    std::ranges::transform(rules.rules, std::back_inserter(groups),
                           [](DbSortRule& a_group) { return &a_group; });
    return groups;
}

// Returns the list with the rule to which the command refers, and the index of the rule in this
// list. Returns null if the rule doesn't exist.
DbSortRule* DbSortEdit::FindParentOfReferencedRule(size_t* a_ruleIndex)
{
    if (m_ruleElements.empty()) {
        return nullptr;
    }
    DbSortRule* const list = m_ruleElements.size() < 2
                                 ? &rules
                                 : DbSortReader::Select(m_document, *m_ruleElements.front(), rules);
    *a_ruleIndex =
        DbSortReader::ReadRuleIndex(m_document, *m_ruleElements.back()).value_or(SIZE_MAX);
    return list != nullptr && *a_ruleIndex < list->rules.size() ? list : nullptr;
}

bool DbSortEdit::Set()
{
    rules = DbSortRule(*rules.kind, m_supportedValues);
    // An empty element is an error, and must not delete the existing rules.
    return m_element.dataLength > 0 && Read(DbSortReadMode::REPLACE) == DbSortReadResult::APPLIED;
}

bool DbSortEdit::ChangeSetting()
{
    const DbSortReadResult taken = Read(DbSortReadMode::CHANGE);
    view = {.selectedLevels = 2, .isEditing = true};
    isBadValue = taken == DbSortReadResult::PARTLY_APPLIED;
    return taken != DbSortReadResult::FAILED;
}

// Reads the sorting rule that the user begins to add or change. The reply contains only this rule.
bool DbSortEdit::BeginEdit(DbSortReadMode a_mode)
{
    view = {.selectedLevels = static_cast<int>(m_ruleElements.size()),
            .hasFeatureSettings = false,
            .isEditing = true};
    return Read(a_mode) == DbSortReadResult::APPLIED;
}

bool DbSortEdit::AddBegin()
{
    for (DbSortRule* const list : FindCandidateParents()) {
        for (DbSortRule& rule : list->rules) {
            rule.isNew = false; // an earlier command to add a rule was never finished
        }
    }
    return BeginEdit(DbSortReadMode::ADD);
}

static void Remove(DbSortRule* a_list, size_t a_index)
{
    a_list->rules.erase(a_list->rules.begin() + a_index);
    a_list->selectedIndex = std::min(a_index, std::max<size_t>(a_list->rules.size(), 1) - 1);
}

bool DbSortEdit::AddEnd()
{
    for (DbSortRule* const list : FindCandidateParents()) {
        const auto added = std::ranges::find_if(list->rules, &DbSortRule::isNew);
        if (added == list->rules.end()) {
            continue;
        }
        added->isNew = false;
        if (m_isCancelled) {
            Remove(list, added - list->rules.begin());
        }
    }
    FinishEdit();
    return true;
}

static bool HasBackup(const DbSortRule& a_rule) { return a_rule.backup != nullptr; }

bool DbSortEdit::ChangeBegin()
{
    for (const DbSortRule* const list : FindCandidateParents()) {
        if (std::ranges::any_of(list->rules, HasBackup)) {
            OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                      "We already have a Backup %s defined. This should not happen...",
                      GetRuleName());
            return false;
        }
    }
    DbSortRule* rule = &rules;
    for (const OsXmlAtom* const element : m_ruleElements) {
        rule = DbSortReader::Select(m_document, *element, *rule);
        if (rule == nullptr) {
            return false;
        }
    }
    if (rule != &rules) {
        rule->backup = std::make_shared<DbSortRule>(*rule);
    }
    return BeginEdit(DbSortReadMode::CHANGE);
}

bool DbSortEdit::ChangeEnd()
{
    bool isFound = rules.kind->childKind == nullptr || !m_isCancelled;
    for (DbSortRule* const list : FindCandidateParents()) {
        const auto changed = std::ranges::find_if(list->rules, HasBackup);
        if (changed != list->rules.end()) {
            isFound = true;
            const std::shared_ptr<const DbSortRule> before = std::move(changed->backup);
            if (m_isCancelled) {
                *changed = *before;
            }
        }
    }
    if (!isFound) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "We don't have a Backup %s defined. This should not happen...", GetRuleName());
        return false;
    }
    FinishEdit();
    return true;
}

bool DbSortEdit::Delete()
{
    size_t index = 0;
    if (m_isCancelled) {
        return true;
    }
    DbSortRule* const list = FindParentOfReferencedRule(&index);
    if (list == nullptr) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "Couldn't find the Rule to Delete ('Sort by %s')...", rules.kind->name);
        return false;
    }
    Remove(list, index);
    LimitReplyToGroup();
    return true;
}

bool DbSortEdit::Move(bool a_isUp)
{
    size_t index = 0;
    if (m_isCancelled) {
        return true;
    }
    DbSortRule* const list = FindParentOfReferencedRule(&index);
    // For the first rule, index - 1 wraps around to a number that is larger than any index.
    const size_t other = a_isUp ? index - 1 : index + 1;
    if (list == nullptr || !list->kind->childKind->isMovable || other >= list->rules.size()) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "Move Rule not available for 'Sort by %s'...", rules.kind->name);
        return false;
    }
    std::swap(list->rules[index], list->rules[other]);
    list->selectedIndex = other;
    return true;
}

void DbSortEdit::FinishEdit()
{
    LimitReplyToGroup();
    if (rules.kind->afterChange != nullptr && !m_isCancelled) {
        rules.kind->afterChange(rules);
    }
}

// If the command refers to a rule in a group, the reply contains only this group.
void DbSortEdit::LimitReplyToGroup()
{
    if (m_ruleElements.size() > 1) {
        view = {.selectedLevels = 1, .hasFeatureSettings = false};
    }
}
