// COsCfgImpl, the implementation of COsCfg. It stores the configuration values and loads them.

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

// Converts a configuration value or an environment variable to a number. Accepts decimal, octal and
// hexadecimal numbers. Returns a_fallback if a_text is empty.
long OsParseCfgLong(const char* a_text, long a_fallback);

class COsCfgImpl {
public:
    static constexpr const char* ms_noImplMessage = "null impl...";

    COsCfgImpl(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_configKeysXml,
               const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application);
    ~COsCfgImpl();

    const char* Get(unsigned a_section, unsigned a_tag);
    const char* GetValueByName(const char* a_section, const char* a_key);
    EOSSTS Set(unsigned a_section, unsigned a_tag, const char* a_value);
    // Like Set, but stores a copy of a_value.
    void CopyAndSetValue(EOSCFGSECTION a_section, EOSCFGTAG a_tag, std::string a_value);
    void Load();
    void AddCustomKeysAndReadValues(const char* a_configKeysXml);

    const COsCfgInfo& GetMachineInfo() const { return m_machineInfo; }
    const char* GetVersion() { return m_versionText.c_str(); }
    void Dump(const char* a_name);

private:
    static constexpr unsigned ms_sectionCount = 6;
    static constexpr unsigned ms_tagCount = 406;
    // The sections and keys (tags) that a program has defined itself have numbers above
    // ms_customKeyBase.
    static constexpr unsigned ms_customKeyBase = 1000;

    // The sections and keys (tags) that the program has defined itself. The arrays `sections` and
    // `tags` end with an element without a name, which sectionCount and tagCount include. The array
    // `values` contains tagCount values for each section.
    struct CustomKeys {
        const OsCfgNamedId* sections = nullptr;
        const OsCfgNamedId* tags = nullptr;
        const char** values = nullptr;
        unsigned sectionCount = 0;
        unsigned tagCount = 0;
    };
    // An element of CustomKeys::values that LoadFile has overwritten, and its original value.
    struct ReplacedValue {
        const char** element;
        const char* value;
    };

    void ParseCustomKeys(const char* a_configKeysXml);
    void RestoreValuesReplacedByConstIni();
    const char** Find(unsigned a_section, unsigned a_tag);
    // Reads a configuration value atomically, because another thread may be loading the
    // configuration.
    static const char* Read(const char*& a_element)
    {
        return std::atomic_ref(a_element).load(std::memory_order_acquire);
    }
    // Writes a configuration value atomically, because other threads may be reading it.
    static void Write(const char*& a_element, const char* a_value)
    {
        std::atomic_ref(a_element).store(a_value, std::memory_order_release);
    }
    // Sets a value in the main section. Stores the pointer, not a copy.
    void SetMainSectionValue(EOSCFGTAG a_tag, const char* a_value)
    {
        Write(m_values[OS_CFGSECTION_DSIDENTITY][a_tag], a_value);
    }
    void Clear();
    // Stores a string until the configuration is deleted, and returns its address.
    const char* StoreString(std::string a_text);
    long GetLong(EOSCFGTAG a_tag)
    {
        return OsParseCfgLong(Get(OS_CFGSECTION_DSIDENTITY, a_tag), 0);
    }
    bool IsUtilityProgram() const
    {
        return m_entity == OS_CFGENTITY_UTILITY || m_entity == OS_CFGENTITY_APPUTILITY;
    }

    // ---- The functions that Load calls, in the order of the calls

    // Determines the program's folders and stores their paths.
    EOSSTS SetDirectories();
    // Sets the values in m_values to the built-in defaults.
    void SetDefaults();
    void SetProgramVersion();
    // Reads the INI file a_path, and sets the configuration values that the file contains.
    EOSSTS LoadFile(const char* a_path);
    using ValueCallback =
        std::function<void(const char* a_section, const char* a_tag, const char* a_value)>;
    // Calls a_callback for each value that is set. Only Dump uses this function.
    void ForEachValue(const ValueCallback& a_callback);
    // Stores a value that LoadFile has read.
    void SetValueFromFile(const std::string& a_section, const std::string& a_key,
                          const char* a_value);
    void RestoreFolderValues();
    void SetupLogFromConfig();
    void SetBrandValues();
    void SetLibraryVersion();
    void SetFilePathIfMissing(EOSCFGTAG a_tag, const char* a_fileName);
    void SetSystemValues();
    void SetHostProcessValues();

    // ---- The functions that SetDirectories calls

    EOSSTS FindProgramDataFolderName(std::string* a_folderName) const;
    // Sets the configuration values a_tags to the path of a folder.
    void SetFolder(std::initializer_list<EOSCFGTAG> a_tags, const std::string& a_path)
    {
        SetFolderWithoutCopyingPath(a_tags, StoreString(a_path));
    }
    // Like SetFolder, but stores the pointer a_path and not a copy of the string.
    void SetFolderWithoutCopyingPath(std::initializer_list<EOSCFGTAG> a_tags, const char* a_path);
    const char* GetFolder(EOSCFGTAG a_tag) const { return m_folders.at(a_tag); }
    void CreateMissingFolders();
    void SetDesktopFolder(const std::string& a_fallbackFolder, bool a_alwaysUsesFallback);
    // m_values can contain this text instead of the path of the desktop folder, because finding the
    // path takes long. Get then calls GetDesktopFolder and returns the path.
    static constexpr char ms_unknownDesktop[] = "(ask for it)";
    const char* GetDesktopFolder();

    std::string m_uniqueName;
    EOSCFGENTITY m_entity;
    OsCfgVersion m_version{};
    bool m_forceSetAccess;
    std::string m_application;
    COsCfgInfo m_machineInfo;
    CustomKeys m_customKeys;
    bool m_isLoaded = false;                     // if true, files only set values in m_customKeys
    std::vector<ReplacedValue> m_replacedValues; // original values in m_customKeys
    const char* m_values[ms_sectionCount][ms_tagCount] = {};
    std::map<EOSCFGTAG, const char*> m_folders;
    std::string m_versionText;
    std::forward_list<std::string> m_strings; // from StoreString; threads may use old values
    OsMutex m_desktopLock;
    // Points to the path of the desktop folder, which is stored in m_strings. The path is empty
    // until GetDesktopFolder has determined it.
    std::string* m_desktopFolder OS_GUARDED_BY(m_desktopLock) = nullptr;
};
