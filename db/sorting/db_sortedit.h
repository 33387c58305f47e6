// What the commands of the user interface do to rules. Whoever adds or changes one begins, sends
// each setting, and ends, perhaps with a cancel. Meanwhile he may do the same to the rules of the
// group that he is at.

#pragma once

#include "db/sorting/db_sortreader.h"
#include "db/sorting/db_sortwriter.h"

// A command, and a copy of the rules that it is about. Where a function gives false, they are half
// done.
class DbSortEdit {
public:
    DbSortEdit(const CDbSortOffer& a_offer, const OsXmlDocument& a_document,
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
