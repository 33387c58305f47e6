// CDbChangingList: a list whose values can change while a session is open.

#pragma once

#include <string>
#include <vector>

#include "db/capability/db_rules.h"

// A setting whose list can change while a session is open, for example because the user adds a
// stamp graphic. The values then get new numbers. So Restore selects the remembered value by its
// name.
class CDbChangingList : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;

    void Remember(DbSnapshotKind a_purpose) override
    {
        CDbRuleBased::Remember(a_purpose);
        m_selectedNames[a_purpose] = GetSelectedName();
        m_defaultLists[a_purpose] = DefaultList();
    }
    void Restore(DbSnapshotKind a_purpose) override
    {
        CDbRuleBased::Restore(a_purpose);
        if (m_defaultLists[a_purpose] != DefaultList()) {
            SetCurrentList(DefaultList());
        }
        SelectByName(m_selectedNames[a_purpose]);
    }

    virtual std::string GetSelectedName() const = 0;
    // Selects the value a_name. If it no longer exists, selects another value.
    virtual void SelectByName(const std::string& a_name) = 0;

private:
    DbSnapshots<std::string> m_selectedNames;
    DbSnapshots<std::vector<int>> m_defaultLists;
};
