// What stands behind COsCfg: the store of values and the steps that fill it.

#pragma once

#include <forward_list>
#include <string>

#include "os/config/os_coscfg.h"

// The number that a value or an environment variable holds, in any base; the fallback for an
// empty text.
long OsCfgToLong(const char* a_text, long a_fallback);

class COsCfgImpl {
public:
    static constexpr const char* ms_missing = "null impl...";

    COsCfgImpl(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_callerTable,
               const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application);

    const char* Get(unsigned a_section, unsigned a_tag);
    const char* GetByName(const char* a_section, const char* a_tag);
    EOSSTS Set(unsigned a_section, unsigned a_tag, const char* a_value);
    void Load();

private:
    static constexpr unsigned ms_sections = 6;
    static constexpr unsigned ms_tags = 406;
    static constexpr unsigned ms_callerBase = 1000;

    // A caller's own keys. Its values lie in one array, a row of tags for each section; the
    // rows that end the two lists count.
    struct CallerTable {
        const OsCfgName* sections = nullptr;
        const OsCfgName* tags = nullptr;
        const char** values = nullptr;
        unsigned sectionCount = 0;
        unsigned tagCount = 0;
    };

    void ReadCallerTable(const char* a_arguments);
    const char** Find(unsigned a_section, unsigned a_tag);
    void SetDefaults();
    // Sets a key to a text that the configuration keeps as long as it lives.
    void SetOwn(unsigned a_section, unsigned a_tag, std::string a_value);

    std::string m_uniqueName;
    EOSCFGENTITY m_entity;
    OsCfgVersion m_version{};
    bool m_forceSetAccess;
    std::string m_application;
    CallerTable m_caller;
    const char* m_values[ms_sections][ms_tags] = {};
    std::forward_list<std::string> m_texts; // what SetOwn keeps: readers may hold old values
};
