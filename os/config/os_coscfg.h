// COsCfg: every configuration value of the process by section and number, the environment,
// the folders, and the INI files.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "os/base/os_cfgvalue.h"
#include "os/base/os_export.h"
#include "os/base/os_global.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

// What kind of program started the services; the folders depend on it.
enum EOSCFGENTITY : int {
    OS_CFGENTITY_UNDEFINED = 0,
    OS_CFGENTITY_APPLICATION = 1,
    OS_CFGENTITY_DRIVER = 2,
    OS_CFGENTITY_UTILITY = 3,
    OS_CFGENTITY_APPUTILITY = 4,
    OS_CFGENTITY_DLL = 5,
};

// Facts about the machine. Numbers 4, 7 and 9 are known to other programs.
enum EOSCFGINFO : int {
    OS_CFGINFO_OS_NAME = 1,
    OS_CFGINFO_OS_KERNEL = 2, // text: release of the kernel
    OS_CFGINFO_OS_BUILD = 3,
    OS_CFGINFO_OS_KERNELNUMBER = 4, // 6.1.0 is 6010000
    OS_CFGINFO_OS_VERSION = 5,
    OS_CFGINFO_OS_PLATFORMNAME = 6,
    OS_CFGINFO_OS_PLATFORM = 7, // 3 is Linux
    OS_CFGINFO_OS_BITS = 8,
    OS_CFGINFO_OS_USERNAME = 9,
    OS_CFGINFO_OS_CALLERKIND = 10, // only Windows has kinds: 0
    OS_CFGINFO_NET_HOSTNAME = 11,
    OS_CFGINFO_CPU_TOTAL = 12,
    OS_CFGINFO_CPU_ARCHITECTURE = 13,
    OS_CFGINFO_CPU_MASK = 14,
    OS_CFGINFO_CPU_TYPE = 15,
    OS_CFGINFO_CPU_LEVEL = 16,
    OS_CFGINFO_CPU_REVISION = 17,
    OS_CFGINFO_CPU_SPEED = 18, // MHz
    OS_CFGINFO_PROCESS_BITS = 19,
    OS_CFGINFO_MEM_PHYSICALFREE = 20,
    OS_CFGINFO_MEM_PHYSICALTOTAL = 21,
    OS_CFGINFO_MEM_VIRTUALFREE = 22,
    OS_CFGINFO_MEM_VIRTUALTOTAL = 23,
    OS_CFGINFO_MEM_LOAD = 24, // percent
    OS_CFGINFO_LAST = 25,
};

// What OsCfgServicesArgumentsClear removes.
enum : int {
    OS_CFGCLEAR_TEXT = 1,
    OS_CFGCLEAR_VARIABLES = 2, // ours
    OS_CFGCLEAR_INHERITED = 4, // with them those that somebody above has set
    OS_CFGCLEAR_ALL = 8,       // every variable, whoever has set it
};

// The version of the program that starts the services, as text.
struct OsCfgVersion {
    char major[16];
    char minor[16];
    char patch[16];
    char build[16];
    char day[16];
    char month[16];
    char year[16];
};

// A row of a caller's own table of sections or tags: numbers from 1001 up, the last row is
// {nullptr, 1000}.
struct OsCfgName {
    const char* name;
    unsigned id;
};

struct OsCfgEnvRow {
    const char* name; // null ends the list
    const char* value;
};

class COsCfgImpl;

// The values are here, for everybody to read. How they and the folders are found is written in
// os/start, which nobody but a host's entry needs.
class OS_EXPORT COsCfg {
public:
    COsCfg(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_callerTable,
           const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application);
    ~COsCfg();

    // Values. Get gives an empty text for what is unset. Set keeps the pointer, not a copy.
    const char* Get(unsigned a_section, unsigned a_tag) const;
    const char* Get(const char* a_section, const char* a_tag) const;
    EOSSTS Set(unsigned a_section, unsigned a_tag, const char* a_value);
    void Load();
    void AddCallerTable(const char* a_callerTable); // for one that comes after the start
    void SetModelName(const char* a_name);

    // Readings that also work while there is no configuration: never null, and the fallback
    // for what is unset. Numbers may have a base prefix. A text holds until the services stop.
    static const char* GetText(unsigned a_section, unsigned a_tag);
    static long GetLong(unsigned a_section, unsigned a_tag, long a_fallback);
    static const char* GetText(EOSCFGTAG a_tag) { return GetText(OS_CFGSECTION_DSIDENTITY, a_tag); }
    static long GetLong(EOSCFGTAG a_tag, long a_fallback)
    {
        return GetLong(OS_CFGSECTION_DSIDENTITY, a_tag, a_fallback);
    }
    static char** GetThrowAwayPointer();

    // The machine.
    const char* InfoGetString(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    long InfoGetLong(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    long long InfoGetLongLong(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    bool InfoGetBool(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;

    // Brand and version.
    const char* GetVersion() const;
    static bool BrandGetCopyright(char* a_buffer, size_t a_size); // false: there is none
    static int TlsSecurityLevel();
    // The reply of a plug-in that offers functions; there is none, so it lists none.
    static const char* PramuxGetReportFunctions() { return "<task>\n</task>"; }
    void Dump(const char* a_name); // into the folder TAV_OSCFGDIR

    // The environment.
    static EOSSTS GetEnv(const char* a_name, const char* a_default, size_t a_bytes, char* a_value,
                         bool a_unicode = false);
    static long GetEnvLong(const char* a_name, long a_default);
    static bool GetEnvBool(const char* a_name, bool a_default);
    static int ExistEnv(const char* a_name); // 0: it is set
    static EOSSTS SetEnv(const char* a_name, const char* a_value);
    static EOSSTS SetEnvUtf8ToUnicode(const char* a_name, const char* a_value);
    static const OsCfgEnvRow* GetEnvList();

    // The arguments that a starting program publishes for what it starts.
    static void OsCfgServicesArgumentsSetAndLock(bool a_lock);
    static void OsCfgServicesArgumentsGet(char* a_buffer, size_t a_bytes, bool a_any);
    static void OsCfgServicesArgumentsClear(int a_flags);
    // The environment for a child process: ours, with those arguments and with a_extra
    // ("NAME=value") in it. Changes nothing in this process.
    static std::vector<std::string> ChildEnvironment(const std::vector<std::string>& a_extra = {});

    // Folders.
    static void GetCurrentBinaryPath(char* a_buffer, size_t a_size);
    // Not 0 when each user's data lies in his home. Raw: bit 0 wanted, bit 1 this is a service,
    // which has no user.
    static int UseUsersFolder(bool a_raw = false, int* a_useLocal = nullptr);
    // RootPath as that user's driver sees it, or with a_model RootModelDirectory; null means this
    // process. False when the folder doesn't exist.
    static bool GetUsersFolder(const char* a_user, char* a_buffer, size_t a_size, bool a_model);
    static EOSSTS SetAccess(const char* a_path, int a_access);
    static EOSSTS SetFolders(bool, bool);
    static bool GetTwainDsm(char* a_path, size_t a_bytes, bool a_reserved);

    // INI files, through a cache of eight.
    static EOSSTS ProfileGet(const char* a_file, const char* a_section, const char* a_key,
                             char* a_out, size_t a_size, bool a_lock = true);
    static EOSSTS ProfileSet(const char* a_file, const char* a_section, const char* a_key,
                             const char* a_value);
    static EOSSTS ProfileDelete(const char* a_file, const char* a_section, const char* a_key);
    static EOSSTS ProfileFlush(const char* a_file);
    EOSSTS ConstIniGet(const char* a_section, const char* a_key, char* a_out, size_t a_size);
    EOSSTS ConstIniSet(const char* a_section, const char* a_key, const char* a_value);
    EOSSTS ConstIniFlush();
    EOSSTS GetRegistry(int a_kind, const char* a_key, char* a_out, size_t a_size, int a_reserved);

    // The program and the library.
    static bool IsLibrary();
    static void* GetHmodule();
    static bool IsService(bool a_any);
    static int IsWia() { return 0; }
    static int IsWiaDisabled() { return 1; }
    static int IsVuscannerservice() { return 0; }
    static int IsDebugging() { return 0; }
    static int IsDebuggingLive() { return 0; }
    static int PcIsServerSystem() { return 0; }
    static int WriteRegistry(const char*, const char*) { return 0; }
    static void CreateSecurityAttributes(const char*) {}
    static void DestroySecurityAttributes() {}
    static void* GetSecurityAttributesFile() { return nullptr; }
    static void* GetSecurityAttributesEvent() { return nullptr; }
    static void* GetSecurityAttributesMutex() { return nullptr; }

private:
    OsPtr<COsCfgImpl> m_impl;
};

OS_GLOBAL(COsCfg, g_poscfg);

// The path of a file that the scanner service and its clients share, in one of the service's
// folders, "lists" or "filters"; makes the folder.
std::string OsServiceFile(const char* a_folder, const std::string& a_name);

// True in the maker's scanner service, or where a test says so.
bool OsIsScannerService();
