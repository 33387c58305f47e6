// The commands by which the user interface edits rules. Whoever adds or changes one begins, sends
// each setting, and ends, perhaps with a cancel. Meanwhile he may do the same to the rules of the
// group that he is at.

#include <algorithm>

#include "db/model/db_lock.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_sortreader.h"
#include "db/sorting/db_sortwriter.h"

namespace {

// A command, and a copy of the rules that it is about. Where a function gives false, they are half
// done.
class Edit {
public:
    Edit(const CDbSortOffer& a_offer, const OsXmlDocument& a_document, const OsXmlAtom& a_element,
         const DbSortRule& a_rules, bool a_isCancelled);

    bool Get() { return true; }
    bool Set();
    bool AddBegin();
    bool AddEnd();
    bool ChangeBegin();
    bool ChangeEnd();
    bool Delete();
    bool MoveUp() { return Move(true); }
    bool MoveDown() { return Move(false); }
    bool ChangeSetting();

    DbSortRule rules;
    DbSortView view;         // what the reply shows
    bool isBadValue = false; // one stayed as it was

private:
    DbSortTaken Read(DbSortText a_text)
    {
        return DbSortReader(m_offer, m_document, a_text).Read(m_element, rules);
    }
    bool ReadItem(DbSortText a_text);
    std::vector<DbSortRule*> Lists();
    const char* RuleName() const
    {
        return (m_path.size() < 2 ? rules.kind->rules : rules.kind->rules->rules)->name;
    }
    DbSortRule* FindNamed(size_t* a_index);
    bool Move(bool a_isUp);
    void Finish();
    void ShowGroup();

    const CDbSortOffer& m_offer;
    const OsXmlDocument& m_document;
    const OsXmlAtom& m_element;
    const bool m_isCancelled;
    std::vector<const OsXmlAtom*> m_path; // to the element of the rule: those of its group and it
};

Edit::Edit(const CDbSortOffer& a_offer, const OsXmlDocument& a_document, const OsXmlAtom& a_element,
           const DbSortRule& a_rules, bool a_isCancelled)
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

// The lists in which the command's rule may stand.
std::vector<DbSortRule*> Edit::Lists()
{
    if (m_path.size() < 2) {
        return {&rules};
    }
    std::vector<DbSortRule*> groups;
    std::ranges::transform(rules.rules, std::back_inserter(groups),
                           [](DbSortRule& a_group) { return &a_group; });
    return groups;
}

// The list of the rule that the command names, and its place there; or null.
DbSortRule* Edit::FindNamed(size_t* a_index)
{
    if (m_path.empty()) {
        return nullptr;
    }
    DbSortRule* const list =
        m_path.size() < 2 ? &rules : DbSortReader::Select(m_document, *m_path.front(), rules);
    *a_index = DbSortReader::IndexOf(m_document, *m_path.back()).value_or(SIZE_MAX);
    return list != nullptr && *a_index < list->rules.size() ? list : nullptr;
}

bool Edit::Set()
{
    rules = DbSortRule(*rules.kind, m_offer);
    return Read(DbSortText::WHOLE) == DbSortTaken::ALL;
}

bool Edit::ChangeSetting()
{
    const DbSortTaken taken = Read(DbSortText::EDITED);
    view = {.selectedLevels = 2, .isEditing = true};
    isBadValue = taken == DbSortTaken::PARTLY;
    return taken != DbSortTaken::NOT;
}

// The reply shows the rule that somebody begins to edit.
bool Edit::ReadItem(DbSortText a_text)
{
    view = {.selectedLevels = static_cast<int>(m_path.size()),
            .isWithSettings = false,
            .isEditing = true};
    return Read(a_text) == DbSortTaken::ALL;
}

bool Edit::AddBegin()
{
    for (DbSortRule* const list : Lists()) {
        for (DbSortRule& rule : list->rules) {
            rule.isNew = false; // whoever added it never came to an end
        }
    }
    return ReadItem(DbSortText::NEW);
}

static void Remove(DbSortRule* a_list, size_t a_index)
{
    a_list->rules.erase(a_list->rules.begin() + a_index);
    a_list->selected = std::min(a_index, std::max<size_t>(a_list->rules.size(), 1) - 1);
}

bool Edit::AddEnd()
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

bool Edit::ChangeBegin()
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

bool Edit::ChangeEnd()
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

bool Edit::Delete()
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

bool Edit::Move(bool a_isUp)
{
    size_t index = 0;
    if (m_isCancelled) {
        return true;
    }
    DbSortRule* const list = FindNamed(&index);
    const size_t other = a_isUp ? index - 1 : index + 1; // wraps around at the first one
    if (list == nullptr || !list->kind->rules->isMovable || other >= list->rules.size()) {
        OS_LOG_AT(rules.kind->source, __LINE__, OS_LOGFLAG_ERROR,
                  "Move Rule not available for 'Sort by %s'...", rules.kind->name);
        return false;
    }
    std::swap(list->rules[index], list->rules[other]);
    list->selected = other;
    return true;
}

void Edit::Finish()
{
    ShowGroup();
    if (rules.kind->finish != nullptr) {
        rules.kind->finish(rules);
    }
}

// Who edits a rule in a group sees no others.
void Edit::ShowGroup()
{
    if (m_path.size() > 1) {
        view = {.selectedLevels = 1, .isWithSettings = false};
    }
}

// How a reply is to be merged into what the user interface shows.
constexpr const char* s_list = "completelist";
constexpr const char* s_item = "completeitem";
constexpr const char* s_changes = "changes";
constexpr const char* s_nothing = "empty";

struct Command {
    std::string_view element;
    bool (Edit::*run)();
    const char* reply = s_list;
    bool isForMany = false; // ways to sort
    bool isCancellable = false;
};
// The first one that a text contains counts.
constexpr Command s_commands[] = {
    {.element = "sortmgrget", .run = &Edit::Get, .isForMany = true},
    {.element = "sortmgrset", .run = &Edit::Set, .isForMany = true},
    {.element = "sortmgraddbegin", .run = &Edit::AddBegin, .reply = s_item},
    {.element = "sortmgraddend", .run = &Edit::AddEnd, .isCancellable = true},
    {.element = "sortmgrchangebegin", .run = &Edit::ChangeBegin, .reply = s_item},
    {.element = "sortmgrchangeend", .run = &Edit::ChangeEnd, .isCancellable = true},
    {.element = "sortmgrdelete", .run = &Edit::Delete, .isCancellable = true},
    {.element = "sortmgrmoveup", .run = &Edit::MoveUp, .isCancellable = true},
    {.element = "sortmgrmovedown", .run = &Edit::MoveDown, .isCancellable = true},
    {.element = "sortmgrsettingchanged",
     .run = &Edit::ChangeSetting,
     .reply = s_changes,
     .isForMany = true},
};

// A command that reached the sorter.
struct Task {
    const CDbSortOffer& offer;
    const OsXmlDocument& document;
    const Command& command;
    bool isCancelled;
};

// Gives false when nothing more is to be done.
bool Do(const Task& a_task, const OsXmlAtom& a_element, DbSortFeature* a_feature,
        DbSorterReply* a_reply)
{
    Edit edit(a_task.offer, a_task.document, a_element, a_feature->rules, a_task.isCancelled);
    if (!(edit.*a_task.command.run)()) {
        // Of several ways to sort, those are set that can be.
        a_reply->isBadValue = a_task.command.run == &Edit::Set;
        return a_reply->isBadValue && !a_task.document.Data(a_element).empty();
    }
    DbSortSettle(edit.rules, a_task.offer);
    if (a_task.command.reply == s_changes) {
        edit.view.before = &a_feature->rules;
    }
    if (!edit.view.isWithSettings) {
        a_reply->kind = s_item;
    }
    if (a_task.isCancelled) {
        a_reply->kind = s_nothing;
    } else {
        a_reply->rules += DbSortWrite(edit.rules, a_task.offer, edit.view);
    }
    a_reply->isBadValue = a_reply->isBadValue || edit.isBadValue;
    DbSortForgetNamed(edit.rules);
    a_feature->rules = std::move(edit.rules);
    return true;
}

} // namespace

DbSorterReply CDbSorter::ProcessSortmgrSend(std::string_view a_xml)
{
    const OsGuard guard(g_dbLock);
    DbSorterReply reply;
    OsXmlDocument document;
    std::ignore = document.Load(a_xml.data(), a_xml.size()); // what can't be read holds no command
    const OsXmlAtom* element = nullptr;
    const auto command = std::ranges::find_if(s_commands, [&](const Command& a_command) {
        element = DbSortReader::Find(document, a_command.element);
        return element != nullptr;
    });
    if (element == nullptr) {
        OS_LOG_SEVERE("Command not recognized...<%s>", std::string(a_xml).c_str());
        return reply;
    }
    reply.kind = command->reply;
    const OsXmlAtom* const cancel = DbSortReader::Find(document, "cancel");
    const Task task = {*m_offer, document, *command,
                       command->isCancellable && cancel != nullptr &&
                           document.Data(*cancel) == "true"};

    std::vector<std::pair<EDB_SORTER_FEATURE, const OsXmlAtom*>> named;
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        if (const OsXmlAtom* const rules = DbSortReader::Find(document, KindOf(feature).element)) {
            named.emplace_back(feature, rules);
        }
    }
    const bool isGet = command->run == &Edit::Get;
    if (command->isForMany ? element->dataLength == 0 && !isGet : named.size() != 1) {
        OS_LOG_SEVERE("Illegal XML encountered for <%s>. Only 1 feature allowed...",
                      command->element.data());
        return reply;
    }
    for (const auto& [feature, rules] : named) {
        DbSortFeature* const kept = Find(feature);
        if (kept == nullptr) {
            OS_LOG_DEBUG("No Sorter %s data is defined...", KindOf(feature).name);
            if (isGet || command->run == &Edit::Set) {
                continue;
            }
            return reply;
        }
        if (!Do(task, *rules, kept, &reply)) {
            return reply;
        }
    }
    reply.isDone = true;
    return reply;
}
