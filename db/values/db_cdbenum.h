// CDbEnum: a capability whose value is one of a list.

#pragma once

#include <optional>
#include <vector>

#include "db/values/db_cdbdatum.h"

// The default list is what the model supports, the current list what can be chosen now. Of a
// selection list, the current list is what the user has selected.
class CDbEnum : public CDbDatum {
public:
    CDbEnum() : CDbDatum(DB_CONTAINERTYPE_ENUM) {}
    void InitEnumLong(EDBACCESS a_access, EDBDEVICEDATA a_deviceData, int a_value);

    void AddCurrentItem(int a_value);
    void DeleteCurrentItem(int a_value);
    void DeleteAllCurrentItems();
    // A value that goes makes room for one that stays.
    void SetCurrentList(const std::vector<int>& a_values);
    int GetOffered(int a_value) const; // that value, or else the default, or else the first
    int GetCurrentItemCount() const { return static_cast<int>(m_currentList.size()); }
    int GetCurrentItem(int a_index) const { return Item(m_currentList, a_index); }
    bool HasCurrentItem(int a_value) const { return Has(m_currentList, a_value); }

    void AddDefaultItem(int a_value);
    // A default value that goes with it is replaced by the first that stays.
    void DeleteDefaultItem(int a_value);
    void DeleteAllDefaultItems() { m_defaultList.clear(); }
    int GetDefaultItemCount() const { return static_cast<int>(m_defaultList.size()); }
    int GetDefaultItem(int a_index) const { return Item(m_defaultList, a_index); }
    bool HasDefaultItem(int a_value) const { return Has(m_defaultList, a_value); }

    bool IsSelectionList() const { return m_isSelectionList; }
    void SetSelectionList(bool a_isOn);

    // The list as the profile has it; null when this capability's list isn't saved.
    std::vector<int>* GetProfileContainer() { return m_profileList ? &*m_profileList : nullptr; }
    std::vector<int>& NewProfileContainer();
    void CompareWithProfile(); // marks it as changed when the list isn't the profile's
    const std::vector<int>& CurrentList() const { return m_currentList; }
    const std::vector<int>& DefaultList() const { return m_defaultList; }

    void Remember(DbMemory a_for) override;
    void Restore(DbMemory a_for) override;
    void FixDefault() override;
    void Reset() override;
    void FixDefaultReset() override;
    bool Compare(int a_value, int a_other) const override;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override;

private:
    static bool Has(const std::vector<int>& a_list, int a_value);
    static int Item(const std::vector<int>& a_list, int a_index);
    void ApplyRules(const std::string& a_list);

    std::vector<int> m_currentList;
    std::vector<int> m_defaultList;
    DbRemembered<std::vector<int>> m_restoreList;
    std::optional<std::vector<int>> m_savedList;
    std::optional<std::vector<int>> m_profileList;
    bool m_isSelectionList = false;
};
