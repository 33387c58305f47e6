// CDbSortChoices: the values and limits that the scanner supports in sorting rules, and their
// labels.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_cdbconfig.h"
#include "db/values/db_cdbrange.h"
#include "os/base/os_object.h"

class CDatabase;
struct DbSortSetting;

class CDbSortChoices {
public:
    explicit CDbSortChoices(CDatabase& a_database) : m_database(a_database) {}
    // Loads the values and limits that the scanner supports in sorting rules. Call this function
    // after the scanner's inquiry was added to the model's configuration.
    EOSSTS Load();

    // Returns the part of the scanner's inquiry that describes a_feature, such as "sortpatch" for
    // sorting by patch sheets. Returns an empty string if the scanner doesn't support the feature.
    std::string GetInquiryXml(std::string_view a_feature) const;
    // Returns true if the scanner supports the keyword a_keyword as a value of a_setting.
    bool SupportsKeyword(const DbSortSetting& a_setting, std::string_view a_keyword) const;
    // Returns all keywords that the scanner supports as values of a_setting, in alphabetical order.
    std::vector<std::string> GetSupportedKeywords(const DbSortSetting& a_setting) const;
    // Returns the limits that the scanner reports under the name a_rangeName. a_step becomes the
    // step of these limits.
    DbLimits GetSupportedLimits(std::string_view a_rangeName, int a_step = 1) const;
    // Returns the upper limit of a range in the model's configuration, such as "sheetheight".
    int GetModelMax(std::string_view a_rangeName, EDBCONFIGTARGET a_device) const;
    // Returns the label of a_keyword, a value of a_setting, in the user's language.
    std::string GetLabel(const DbSortSetting& a_setting, const std::string& a_keyword) const;

private:
    // Returns the configuration that contains the supported values of a_setting, or null if this
    // configuration isn't loaded.
    const CDbConfig* FindConfig(const DbSortSetting& a_setting) const;

    CDatabase& m_database;
    OsPtr<CDbConfig> m_sorterConfig;
};
