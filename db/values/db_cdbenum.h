// CDbEnum: a setting whose value is selected from a list.

#pragma once

#include <optional>
#include <vector>

#include "db/values/db_cdbdatum.h"

// A setting whose value is selected from a list. The default list contains the values that the
// model supports. The current list contains those that can be selected now.
//
// Some settings are selection lists (see SetSelectionList): users select several values, and the
// current list contains only the selected ones.
class CDbEnum : public CDbDatum {
public:
    CDbEnum() : CDbDatum(DB_CONTAINERTYPE_ENUM) {}
    void InitEnumLong(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value);

    void AddCurrentItem(int a_value);
    // Removes a value from the current list of values, but not from the default list. If it was the
    // current value, the first remaining value becomes the current one.
    void DeleteCurrentItem(int a_value);
    void DeleteAllCurrentItems();
    // Replaces the current list of values, but not the default list. If the new list doesn't
    // contain the current value, GetValueOrFallback selects another value.
    void SetCurrentList(const std::vector<int>& a_values);
    // Returns a_value if the current list of values contains it or is empty. Otherwise, returns the
    // default value, or the first value if the list doesn't contain the default value.
    int GetValueOrFallback(int a_value) const;
    int GetCurrentItemCount() const { return static_cast<int>(m_currentList.size()); }
    // Returns the value at a_index in the current list of values, or 3 if a_index is out of range.
    // 3 can also be a valid value, so compare a_index with GetCurrentItemCount() first.
    int GetCurrentItem(int a_index) const { return GetItemAt(m_currentList, a_index); }
    bool HasCurrentItem(int a_value) const { return Contains(m_currentList, a_value); }

    void AddDefaultItem(int a_value);
    // Removes a value from the default list of values. If it was the default value, the first
    // remaining value becomes the default.
    void DeleteDefaultItem(int a_value);
    void DeleteAllDefaultItems() { m_defaultList.clear(); }
    int GetDefaultItemCount() const { return static_cast<int>(m_defaultList.size()); }
    int GetDefaultItem(int a_index) const { return GetItemAt(m_defaultList, a_index); }
    bool HasDefaultItem(int a_value) const { return Contains(m_defaultList, a_value); }

    // Returns true if users can select several values of this setting.
    bool IsSelectionList() const { return m_isSelectionList; }
    // Sets whether users can select several values of this setting. If a_isOn is true, profiles
    // contain all selected values.
    void SetSelectionList(bool a_isOn);

    // Profiles contain either a single value of this setting or a list of values. Returns the list
    // in the current profile, or null if profiles contain a single value.
    std::vector<int>* GetProfileContainer() { return m_profileList ? &*m_profileList : nullptr; }
    // Makes profiles store a list of values for this setting instead of a single value. Returns
    // this setting's list in the current profile, which the caller can change.
    std::vector<int>& NewProfileContainer();
    // Records in CDbNotify whether the current list of values differs from the list in the profile.
    void UpdateProfileMark();
    const std::vector<int>& CurrentList() const { return m_currentList; }
    const std::vector<int>& DefaultList() const { return m_defaultList; }

    void Remember(DbSnapshotKind a_purpose) override;
    void Restore(DbSnapshotKind a_purpose) override;
    void FixDefault() override;
    void Reset() override;
    void FixDefaultReset() override;
    bool Compare(int a_value, int a_other) const override;
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override;

private:
    static bool Contains(const std::vector<int>& a_list, int a_value);
    static int GetItemAt(const std::vector<int>& a_list, int a_index);
    void ApplyListRule(const std::string& a_list);

    std::vector<int> m_currentList;
    std::vector<int> m_defaultList;
    DbSnapshots<std::vector<int>> m_listSnapshots;
    std::optional<std::vector<int>> m_profileList;
    bool m_isSelectionList = false;
};
