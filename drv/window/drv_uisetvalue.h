// DrvUiValue: a new value for a setting, which the settings window has sent.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "db/values/db_setting.h"
#include "os/document/os_xmlnode.h"

class CDatabase;
class CDev;

class DrvUiValue {
public:
    // Converts a_text to a value of a_setting. If the setting is a number, an empty text stands for
    // 0. Returns an empty value if a_text isn't valid.
    static std::optional<DrvUiValue> Read(const DbSetting& a_setting, const std::string& a_text);
    // Reads an <enum> element, which lists the values that can be chosen from now on. Returns false
    // if the list isn't valid for this setting.
    bool ReadChoices(const DbSetting& a_setting, const OsXmlNode& a_enumElement);

    int GetNumber() const { return m_number; } // 0 for strings
    // Returns false if a_setting already has this value.
    bool WouldChangeSetting(const DbSetting& a_setting) const;
    // Stores the value in a_setting, and in all settings that must have the same value, such as the
    // same setting of the other side. Returns false if the value isn't accepted.
    bool StoreInSettingAndLinkedCameras(CDatabase& a_database, CDev& a_device,
                                        DbSetting a_setting) const;

private:
    EDBSTS Set(const DbSetting& a_setting) const;

    int m_number = 0;
    std::string m_text;
    std::vector<int> m_choices; // values that can be chosen; empty: no change
};

// Returns true if a_ids contains the ID of a_setting.
bool DrvUiContainsSetting(std::span<const EDBID> a_ids, const DbSetting& a_setting);
