// What the scanner offers for sorting rules, and what people call it.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_cdbconfig.h"
#include "db/values/db_cdbrange.h"
#include "os/base/os_object.h"

class CDatabase;
struct DbSortSetting;

class CDbSortOffer {
public:
    explicit CDbSortOffer(CDatabase& a_database) : m_database(a_database) {}
    // Once the model's configuration knows what the scanner has reported. Until then there is
    // nothing.
    EOSSTS Load();

    // What the scanner says of a way to sort, such as "sortpatch"; empty when it can't.
    std::string Inquiry(std::string_view a_feature) const;
    bool Has(const DbSortSetting& a_setting, std::string_view a_word) const;
    // In the order of the alphabet.
    std::vector<std::string> Words(const DbSortSetting& a_setting) const;
    DbLimits Limits(std::string_view a_key, int a_step = 1) const;
    // What the model says of its feeder, or of all.
    int ModelMax(std::string_view a_key, EDBCONFIGTARGET a_target) const;
    std::string Label(const DbSortSetting& a_setting, const std::string& a_word) const;

private:
    const CDbConfig* Store(const DbSortSetting& a_setting) const;

    CDatabase& m_database;
    OsPtr<CDbConfig> m_config;
};
