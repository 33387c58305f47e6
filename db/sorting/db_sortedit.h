// The commands by which the user interface, which is the settings window or a window of the front
// end, edits sorting rules.
//
// To add or change a rule, the user interface sends a begin command, a command for each changed
// setting, and an end command, which can cancel the changes. While it edits a group of rules, it
// can edit the rules in the group in the same way.

#pragma once

#include "db/sorting/db_sortreader.h"
#include "db/sorting/db_sortwriter.h"

// Executes a command that edits the sorting rules for a feature of the sheets, such as barcodes.
// The constructor copies the current rules to `rules`. Then call the function for the command, such
// as Delete, which changes `rules`. If the function returns false, don't use `rules`.
class DbSortEdit {
public:
    DbSortEdit(const CDbSortChoices& a_supportedValues, const OsXmlDocument& a_document,
               const OsXmlAtom& a_element, const DbSortRule& a_rules, bool a_isCancelled);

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
    DbSortView view;         // the parts of the rules that the reply contains
    bool isBadValue = false; // a value was invalid, and the setting keeps its old value

private:
    DbSortReadResult Read(DbSortReadMode a_mode)
    {
        return DbSortReader(m_supportedValues, m_document, a_mode).Read(m_element, rules);
    }
    bool BeginEdit(DbSortReadMode a_mode);
    std::vector<DbSortRule*> FindCandidateParents();
    const char* GetRuleName() const
    {
        return (m_ruleElements.size() < 2 ? rules.kind->childKind
                                          : rules.kind->childKind->childKind)
            ->name;
    }
    DbSortRule* FindParentOfReferencedRule(size_t* a_ruleIndex);
    bool Move(bool a_isUp);
    void FinishEdit();
    void LimitReplyToGroup();

    const CDbSortChoices& m_supportedValues;
    const OsXmlDocument& m_document;
    const OsXmlAtom& m_element;
    const bool m_isCancelled;
    // The elements in the command that select the edited rule. A rule in a group has two: the
    // element of the group, then the element of the rule.
    std::vector<const OsXmlAtom*> m_ruleElements;
};
