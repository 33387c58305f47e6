// What stands behind COsCfg: the store of values and the steps that fill it.

#pragma once

#include <atomic>
#include <forward_list>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfginfo.h"

// The number that a value or an environment variable holds, in any base; the fallback for an
// empty text.
long OsCfgToLong(const char* a_text, long a_fallback);

class COsCfgImpl {
public:
    static constexpr const char* ms_missing = "null impl...";

    COsCfgImpl(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_callerTable,
               const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application);
    ~COsCfgImpl();

    const char* Get(unsigned a_section, unsigned a_tag);
    const char* GetByName(const char* a_section, const char* a_tag);
    EOSSTS Set(unsigned a_section, unsigned a_tag, const char* a_value);
    // The same for keys of ours, and a text that the configuration keeps as long as it lives.
    void SetOwn(EOSCFGSECTION a_section, EOSCFGTAG a_tag, std::string a_value);
    void Load();
    void AddCallerTable(const char* a_arguments);

    const COsCfgInfo& GetInfo() const { return m_info; }
    const char* GetVersion() { return m_versionText.c_str(); }
    void Dump(const char* a_name);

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
    struct CallerValue {
        const char** place;
        const char* value;
    };

    void ReadCallerTable(const char* a_arguments);
    void RestoreCallerValues();
    const char** Find(unsigned a_section, unsigned a_tag);
    // Threads of the host may read a value while a start sets it.
    static const char* Read(const char*& a_place)
    {
        return std::atomic_ref(a_place).load(std::memory_order_acquire);
    }
    static void Write(const char*& a_place, const char* a_value)
    {
        std::atomic_ref(a_place).store(a_value, std::memory_order_release);
    }
    void Put(EOSCFGTAG a_tag, const char* a_value)
    {
        Write(m_values[OS_CFGSECTION_DSIDENTITY][a_tag], a_value);
    }
    void Clear();
    const char* Keep(std::string a_text);
    long GetLong(EOSCFGTAG a_tag) { return OsCfgToLong(Get(OS_CFGSECTION_DSIDENTITY, a_tag), 0); }
    bool IsUtility() const
    {
        return m_entity == OS_CFGENTITY_UTILITY || m_entity == OS_CFGENTITY_APPUTILITY;
    }

    // The steps of the load, in their order.
    EOSSTS SetDirectories();
    void SetDefaults();
    void SetStartValues();
    EOSSTS LoadFile(const char* a_path);
    using Visit =
        std::function<void(const char* a_section, const char* a_tag, const char* a_value)>;
    void ForEachValue(const Visit& a_visit);
    void LoadKey(const std::string& a_section, const std::string& a_key, const char* a_value);
    void SetFolders();
    void SetupLog();
    void SetBrand();
    void SetVersion();
    void SetFile(EOSCFGTAG a_tag, const char* a_name);
    void SetSystem();
    void SetApplication();

    // The steps of the folders.
    EOSSTS FindModel(std::string* a_model) const;
    void SetFolder(std::initializer_list<EOSCFGTAG> a_tags, const std::string& a_path)
    {
        PutFolder(a_tags, Keep(a_path));
    }
    void PutFolder(std::initializer_list<EOSCFGTAG> a_tags, const char* a_path);
    const char* GetFolder(EOSCFGTAG a_tag) const { return m_folders.at(a_tag); }
    void CreateFolders();
    void SetDesktop(const std::string& a_otherwise, bool a_isMoved);
    // A program of the system knows the user's desktop. To start it takes as long as all other
    // steps together, and hardly anybody asks: until somebody does, this is the value.
    static constexpr char ms_desktop[] = "(ask for it)";
    const char* AskDesktop();

    std::string m_uniqueName;
    EOSCFGENTITY m_entity;
    OsCfgVersion m_version{};
    bool m_forceSetAccess;
    std::string m_application;
    COsCfgInfo m_info;
    CallerTable m_caller;
    bool m_isLoaded = false;             // from here on files only fill a caller's table
    std::vector<CallerValue> m_replaced; // what a caller's keys held before a file set them
    const char* m_values[ms_sections][ms_tags] = {};
    std::map<EOSCFGTAG, const char*> m_folders;
    std::string m_versionText;
    std::forward_list<std::string> m_texts; // all that Keep was given: readers may hold old values
    OsMutex m_desktopLock;
    std::string* m_desktop OS_GUARDED_BY(m_desktopLock) = nullptr; // one of them, empty at first
};
