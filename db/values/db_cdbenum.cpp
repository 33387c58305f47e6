// CDbEnum: lists of values, and the selection of a value from them.

#include "db/values/db_cdbenum.h"

#include <algorithm>

#include "db/model/db_cdbconfig.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

void CDbEnum::InitEnumLong(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value)
{
    Init(a_access, a_devices, a_value);
    m_currentList.clear();
    m_defaultList.clear();
    m_profileList.reset();
    m_isSelectionList = false;
}

bool CDbEnum::Contains(const std::vector<int>& a_list, int a_value)
{
    return std::ranges::find(a_list, a_value) != a_list.end();
}

// Returns 3 if a_index is out of range. 3 can also be a valid value, so callers must check the
// index first.
int CDbEnum::GetItemAt(const std::vector<int>& a_list, int a_index)
{
    return static_cast<size_t>(a_index) < a_list.size() ? a_list[a_index] : 3;
}

void CDbEnum::AddCurrentItem(int a_value)
{
    if (!HasCurrentItem(a_value)) {
        m_currentList.push_back(a_value);
        SetChangeMarks(DB_NOTIFY_CONSTRAINT);
    }
}

void CDbEnum::DeleteCurrentItem(int a_value)
{
    if (std::erase(m_currentList, a_value) == 0) {
        return;
    }
    if (GetCurrentLong() == a_value) {
        StoreValue(m_currentList.empty() ? 0 : m_currentList[0]);
    }
    SetChangeMarks(DB_NOTIFY_CONSTRAINT);
}

void CDbEnum::DeleteAllCurrentItems()
{
    m_currentList.clear();
    SetChangeMarks(DB_NOTIFY_CONSTRAINT);
}

int CDbEnum::GetValueOrFallback(int a_value) const
{
    return m_currentList.empty() || HasCurrentItem(a_value) ? a_value
           : HasCurrentItem(GetDefaultLong())               ? GetDefaultLong()
                                                            : m_currentList[0];
}

void CDbEnum::SetCurrentList(const std::vector<int>& a_values)
{
    if (m_currentList != a_values) {
        m_currentList = a_values;
        SetChangeMarks(DB_NOTIFY_CONSTRAINT);
    }
    if (const int value = GetValueOrFallback(GetCurrentLongNoCallback());
        value != GetCurrentLongNoCallback()) {
        StoreValue(value);
    }
}

void CDbEnum::AddDefaultItem(int a_value)
{
    if (!HasDefaultItem(a_value)) {
        m_defaultList.push_back(a_value);
    }
}

void CDbEnum::DeleteDefaultItem(int a_value)
{
    if (std::erase(m_defaultList, a_value) != 0 && GetDefaultLong() == a_value) {
        SetDefaultLong(m_defaultList.empty() ? 0 : m_defaultList[0]);
    }
}

void CDbEnum::SetSelectionList(bool a_isOn)
{
    m_isSelectionList = a_isOn;
    if (a_isOn) {
        NewProfileContainer(); // profiles contain the selected values
    }
}

std::vector<int>& CDbEnum::NewProfileContainer()
{
    return m_profileList ? *m_profileList : m_profileList.emplace();
}

void CDbEnum::UpdateProfileMark()
{
    if (m_profileList && GetLookupRecord() != nullptr &&
        GetLookupRecord()->IsInAnyGroup(g_dbProfileGroups)) {
        SetChangeMarks(DB_NOTIFY_PROFILES, *m_profileList != m_currentList);
    }
}

void CDbEnum::Remember(DbSnapshotKind a_purpose)
{
    CDbDatum::Remember(a_purpose);
    m_listSnapshots[a_purpose] = m_currentList;
}

void CDbEnum::Restore(DbSnapshotKind a_purpose)
{
    if (m_currentList != m_listSnapshots[a_purpose]) {
        m_currentList = m_listSnapshots[a_purpose];
        SetChangeMarks(DB_NOTIFY_CONSTRAINT);
    }
    CDbDatum::Restore(a_purpose);
    UpdateProfileMark(); // CDbDatum::Restore doesn't compare the list with the profile
}

bool CDbEnum::Compare(int a_value, int a_other) const
{
    return a_value != a_other && HasCurrentItem(a_other);
}

EDBSTS CDbEnum::Validate(EDBID_WINDOW, int a_value)
{
    return !IsModifiable()           ? DB_STS_NOTMODIFIABLE
           : HasCurrentItem(a_value) ? DB_STS_SUCCESS
                                     : DB_STS_BADVALUE;
}

void CDbEnum::Reset()
{
    StoreValue(GetDefaultLong());
    m_currentList = m_defaultList;
    SetChangeMarks(DB_NOTIFY_CONSTRAINT);
}

void CDbEnum::FixDefaultReset()
{
    FixDefaultResetLong(GetDefaultLong());
    m_currentList = m_defaultList;
    if (m_profileList) {
        m_profileList = m_defaultList;
    }
}

// Removes values from the default list. a_list is the name of a list in the configuration. The
// entry a_list + "_action" says what to do with the values in this list:
// - "remove": remove these values
// - "constrain": remove all other values
void CDbEnum::ApplyListRule(const std::string& a_list)
{
    const std::string action = a_list + "_action";
    if (g_dbSettingTable.config->EnumGetFirst(action) == nullptr) {
        return;
    }
    const bool isConstrained = g_dbSettingTable.config->EnumExists(action, "constrain");
    if (!isConstrained && !g_dbSettingTable.config->EnumExists(action, "remove")) {
        return;
    }
    const std::vector<int> all = isConstrained ? m_currentList : m_defaultList;
    const int value = GetDefaultLong();
    if (isConstrained) {
        DeleteAllDefaultItems();
    }
    for (const char* word = g_dbSettingTable.config->EnumGetFirst(a_list); word != nullptr;
         word = g_dbSettingTable.config->EnumGetNext(a_list, word)) {
        const DbValueNames* const item = CDbLookup::FindLexiconEnum(GetLookupRecord(), word);
        if (item == nullptr) {
            continue;
        }
        if (!isConstrained) {
            DeleteDefaultItem(item->value);
        } else if (HasCurrentItem(item->value)) {
            AddDefaultItem(item->value);
        }
    }
    if (m_defaultList.empty()) { // the rule is ignored if no value would remain
        m_defaultList = all;
        SetDefaultLong(value);
    }
    if (!HasDefaultItem(GetDefaultLong())) {
        SetDefaultLong(GetDefaultItem(0));
    }
    FixDefaultReset();
}

// Removes the values that the model or the front end excludes. ApplyListRule ignores a rule if no
// value would remain. The model's rule is applied first, so that it is never ignored because of the
// front end's rule.
void CDbEnum::FixDefault()
{
    const char* const word = GetLookupRecord() == nullptr ? "" : GetLookupRecord()->driverLexicon;
    if (*word != '\0' && g_dbSettingTable.config->MightExcludeValuesOf(word)) {
        const std::string ofModel = std::string("app_") + word;
        ApplyListRule(ofModel);
        ApplyListRule(ofModel + "_caller");
    }
    SetUnsupportedIfCameraIsMissing();
}

void CDbEnum::MakeXml(int a_value, EDBDEVICEDATA a_devices)
{
    if (GetLookupRecord() == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL...");
        return;
    }
    const DbValueNames* const value = CDbLookup::FindDbEnum(GetLookupRecord(), a_value);
    if (value == nullptr) {
        OS_LOG_ERROR("Can't find %d in %s", a_value, GetLookupRecord()->lexicon);
    } else {
        AddElementToSetupTask(value->lexicon, a_devices);
    }
}
