// Executes the commands with which the settings window or a front end edits sorting rules, and
// creates the replies.

#include <algorithm>

#include "db/model/db_lock.h"
#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_sortedit.h"

namespace {

// These keywords say how much of the sorting rules a reply contains.
constexpr const char* s_list = "completelist";
constexpr const char* s_item = "completeitem";
constexpr const char* s_changes = "changes";
constexpr const char* s_nothing = "empty";

struct Command {
    std::string_view element;
    bool (DbSortEdit::*run)();
    const char* reply = s_list;
    bool acceptsSeveralFeatures = false; // the command may contain rules of several features
    bool isCancellable = false;
};
// The commands. If an XML text contains several of them, only the one that comes first in this
// table is executed.
constexpr Command s_commands[] = {
    {.element = "sortmgrget", .run = &DbSortEdit::Get, .acceptsSeveralFeatures = true},
    {.element = "sortmgrset", .run = &DbSortEdit::Set, .acceptsSeveralFeatures = true},
    {.element = "sortmgraddbegin", .run = &DbSortEdit::AddBegin, .reply = s_item},
    {.element = "sortmgraddend", .run = &DbSortEdit::AddEnd, .isCancellable = true},
    {.element = "sortmgrchangebegin", .run = &DbSortEdit::ChangeBegin, .reply = s_item},
    {.element = "sortmgrchangeend", .run = &DbSortEdit::ChangeEnd, .isCancellable = true},
    {.element = "sortmgrdelete", .run = &DbSortEdit::Delete, .isCancellable = true},
    {.element = "sortmgrmoveup", .run = &DbSortEdit::MoveUp, .isCancellable = true},
    {.element = "sortmgrmovedown", .run = &DbSortEdit::MoveDown, .isCancellable = true},
    {.element = "sortmgrsettingchanged",
     .run = &DbSortEdit::ChangeSetting,
     .reply = s_changes,
     .acceptsSeveralFeatures = true},
};

// A command that is being executed, and the XML document that contains it.
struct Task {
    const CDbSortChoices& supportedValues;
    const OsXmlDocument& document;
    const Command& command;
    bool isCancelled;
};

// Executes a command for the sorting rules of one feature, such as barcodes. Returns false if the
// rest of the command must be skipped.
bool ExecuteForFeature(const Task& a_task, const OsXmlAtom& a_element, DbSortFeature* a_feature,
                       DbSorterReply* a_reply)
{
    DbSortEdit edit(a_task.supportedValues, a_task.document, a_element, a_feature->rules,
                    a_task.isCancelled);
    const bool isSet = a_task.command.run == &DbSortEdit::Set;
    if (!(edit.*a_task.command.run)()) {
        // Despite the error, <sortmgrset> sets the rules for the other features.
        return isSet;
    }
    DbSortUpdateAccessAndLimits(edit.rules, a_task.supportedValues);
    if (a_task.command.reply == s_changes) {
        edit.view.comparedRules = &a_feature->rules;
    }
    if (!edit.view.hasFeatureSettings) {
        a_reply->kind = s_item;
    }
    if (a_task.isCancelled) {
        a_reply->kind = s_nothing;
    } else {
        a_reply->rules += DbSortCreateXmlForUser(edit.rules, a_task.supportedValues, edit.view);
    }
    a_reply->isBadValue = a_reply->isBadValue || edit.isBadValue;
    DbSortResetIsSetByCommand(edit.rules);
    a_feature->rules = std::move(edit.rules);
    return true;
}

void EndEditsInList(DbSortRule& a_list)
{
    for (DbSortRule& rule : a_list.rules) {
        rule.isNew = false;
        rule.backup.reset();
        EndEditsInList(rule);
    }
}

} // namespace

void CDbSorter::EndEdits()
{
    const OsGuard guard(g_dbLock);
    for (const auto& feature : m_features) {
        if (feature != nullptr) {
            EndEditsInList(feature->rules);
        }
    }
}

DbSorterReply CDbSorter::ProcessSortmgrSend(std::string_view a_xml)
{
    const OsGuard guard(g_dbLock);
    DbSorterReply reply;
    OsXmlDocument document;
    // If the XML is invalid, the search for a command below fails.
    std::ignore = document.Load(a_xml.data(), a_xml.size());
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
    const Task task = {*m_supportedValues, document, *command,
                       command->isCancellable && cancel != nullptr &&
                           document.Data(*cancel) == "true"};

    std::vector<std::pair<EDB_SORTER_FEATURE, const OsXmlAtom*>> named;
    for (const EDB_SORTER_FEATURE feature : g_dbSorterFeatures) {
        if (const OsXmlAtom* const rules =
                DbSortReader::Find(document, GetRuleKind(feature).element)) {
            named.emplace_back(feature, rules);
        }
    }
    const bool isGet = command->run == &DbSortEdit::Get;
    const bool isSet = command->run == &DbSortEdit::Set;
    if (command->acceptsSeveralFeatures ? element->dataLength == 0 && !isGet : named.size() != 1) {
        OS_LOG_SEVERE("Illegal XML encountered for <%s>. Only 1 feature allowed...",
                      command->element.data());
        return reply;
    }
    for (const auto& [feature, rules] : named) {
        DbSortFeature* const kept = Find(feature);
        if (kept == nullptr) {
            OS_LOG_DEBUG("No Sorter %s data is defined...", GetRuleKind(feature).name);
            if (isGet || isSet) {
                continue;
            }
            return reply;
        }
        if (!ExecuteForFeature(task, *rules, kept, &reply)) {
            return reply;
        }
    }
    reply.isSuccessful = true;
    // <sortmgrset> skips a feature, such as barcodes, if the rules for it are invalid. This is only
    // an error if all features were skipped.
    reply.isBadValue = reply.isBadValue || (isSet && reply.rules.empty());
    return reply;
}
