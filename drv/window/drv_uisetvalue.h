// DrvUiValue: what the settings window wants a setting to be.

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
    // None for a text that can't be its value. In place of a number an empty one is 0.
    static std::optional<DrvUiValue> Read(const DbSetting& a_setting, const std::string& a_text);
    // With all that is selected from now on: <enum>, with a <value> for each.
    bool ReadSelection(const DbSetting& a_setting, const OsXmlNode& a_selection);

    int Number() const { return m_number; } // 0 of a text
    bool IsNew(const DbSetting& a_setting) const;
    // Also in all that shares it with the setting.
    bool Store(CDatabase& a_database, CDev& a_device, DbSetting a_setting) const;

private:
    EDBSTS Set(const DbSetting& a_setting) const;

    int m_number = 0;
    std::string m_text;
    std::vector<int> m_selection; // empty: as before
};

bool DrvUiIsOneOf(std::span<const EDBID> a_ids, const DbSetting& a_setting);
