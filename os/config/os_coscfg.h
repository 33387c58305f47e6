// COsCfg, the configuration of the process: configuration values, environment variables, folders,
// INI files, and data about the computer.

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

// The type of the program that has started the OS services. The folders for the program's data and
// logs depend on this type.
enum EOSCFGENTITY : int {
    OS_CFGENTITY_UNDEFINED = 0,
    OS_CFGENTITY_APPLICATION = 1,
    OS_CFGENTITY_DRIVER = 2,
    OS_CFGENTITY_UTILITY = 3, // uses the folders of its parent process
    OS_CFGENTITY_APPUTILITY = 4,
    OS_CFGENTITY_DLL = 5,
};

// Data about the computer, its operating system and this process (see COsCfg::InfoGetString). Other
// programs use the numbers 4, 7 and 9, so don't change them.
enum EOSCFGINFO : int {
    OS_CFGINFO_OS_NAME = 1,
    OS_CFGINFO_OS_KERNEL = 2, // release of the kernel, as text
    OS_CFGINFO_OS_BUILD = 3,
    OS_CFGINFO_OS_KERNELNUMBER = 4, // release of the kernel; 6.1.0 is 6010000
    OS_CFGINFO_OS_VERSION = 5,
    OS_CFGINFO_OS_PLATFORMNAME = 6,
    OS_CFGINFO_OS_PLATFORM = 7, // 3: Linux
    OS_CFGINFO_OS_BITS = 8,
    OS_CFGINFO_OS_USERNAME = 9,
    OS_CFGINFO_OS_CALLERKIND = 10, // used only on Windows; here 0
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
    OS_CFGINFO_MEM_LOAD = 24, // used memory in percent
    OS_CFGINFO_LAST = 25,
};

// The values of a_flags for COsCfg::OsCfgServicesArgumentsClear: what the function deletes.
enum : int {
    OS_CFGCLEAR_TEXT = 1,      // the <arguments> text in the memory of this process
    OS_CFGCLEAR_VARIABLES = 2, // environment variables that this library has set
    OS_CFGCLEAR_INHERITED = 4, // with OS_CFGCLEAR_VARIABLES: also those of a parent process
    OS_CFGCLEAR_ALL = 8,       // all environment variables TAV_OSSERVICESARGUMENTS...
};

// The version and date of the program that starts the OS services, as text.
struct OsCfgVersion {
    char major[16];
    char minor[16];
    char patch[16];
    char build[16];
    char day[16];
    char month[16];
    char year[16];
};

// The name and number of a section or of a key (tag) in INI files. A program can define its own
// sections in one array of these rows, and its own keys in another (see OsServicesStart). In each
// array, the numbers are 1001, 1002 and so on, and the last row is {nullptr, 1000}.
struct OsCfgNamedId {
    const char* name;
    unsigned id;
};

// An environment variable in the list that GetEnvList returns.
struct OsCfgEnvRow {
    const char* name; // null in the last row
    const char* value;
};

class COsCfgImpl;

// The configuration of the process. OsServicesStart creates the only object, g_poscfg. The code
// that loads the configuration values is in os/start.
class OS_EXPORT COsCfg {
public:
    // Makes the new object the global object g_poscfg and loads the configuration.
    // - a_uniqueName: the name of the program's folder and log file
    // - a_configKeysXml: the program's own keys, in the format that OsServicesStart describes
    // - a_forceSetAccess: if true, all users get access to the data folder (OS_CFGTAG_ROOT_PATH)
    // - a_application: the path of the program; if it is empty, the path of this process is used
    COsCfg(const char* a_uniqueName, EOSCFGENTITY a_entity, const char* a_configKeysXml,
           const OsCfgVersion* a_version, bool a_forceSetAccess, const char* a_application);
    ~COsCfg();

    // Returns the value of a key (tag) in a section, or an empty string if the value isn't set.
    const char* Get(unsigned a_section, unsigned a_tag) const;
    const char* Get(const char* a_section, const char* a_tag) const;
    // Sets the value of a key (tag) in a section. Stores the pointer a_value, so the string must
    // remain valid.
    EOSSTS Set(unsigned a_section, unsigned a_tag, const char* a_value);
    // Loads the configuration again: determines the program's folders, and reads all configuration
    // values.
    void Load();
    // Adds the program's own sections and keys to the configuration, and reads their values from
    // const.ini. Replaces those that were added before. a_configKeysXml has the format that
    // OsServicesStart describes.
    void AddCallerTable(const char* a_configKeysXml);
    // Sets the name of the model's data folder (OS_CFGTAG_MODEL_DIRECTORY).
    void SetModelName(const char* a_name);

    // Returns a value of g_poscfg, or an empty string if the value isn't set. The string is valid
    // until the OS services stop.
    static const char* GetText(unsigned a_section, unsigned a_tag);
    // Returns a value of g_poscfg as a number, or a_fallback if the value isn't set. The value can
    // be a decimal, octal or hexadecimal number.
    static long GetLong(unsigned a_section, unsigned a_tag, long a_fallback);
    // Returns the value of a key in the main section, or an empty string if the value isn't set.
    static const char* GetText(EOSCFGTAG a_tag) { return GetText(OS_CFGSECTION_DSIDENTITY, a_tag); }
    // Returns the value of a key in the main section as a number, or a_fallback if the value isn't
    // set.
    static long GetLong(EOSCFGTAG a_tag, long a_fallback)
    {
        return GetLong(OS_CFGSECTION_DSIDENTITY, a_tag, a_fallback);
    }
    // Returns a pointer that callers can pass to strtol if they don't need the end of the number.
    static char** GetThrowAwayPointer();

    // Returns data about the computer as text, or "(nodata)" if the data is unknown. a_index is the
    // number of the processor for data about a single processor, and otherwise 0.
    const char* InfoGetString(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    // Like InfoGetString, but returns the data as a number, or 0 if the data is unknown.
    long InfoGetLong(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    // Like InfoGetLong, but for numbers that may need 64 bits, such as the size of the memory.
    long long InfoGetLongLong(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;
    // Returns true if InfoGetLongLong returns a number other than 0.
    bool InfoGetBool(EOSCFGINFO a_item, int a_index = 0, bool a_reserved = false) const;

    // Returns the version of scancore.so. If const.ini contains another major or minor version,
    // returns the version in const.ini instead.
    const char* GetVersion() const;
    // Copies the copyright text of the scanner's brand. Returns false if there is none or it
    // doesn't fit.
    static bool BrandGetCopyright(char* a_buffer, size_t a_size);
    // Returns whether connections to network scanners are encrypted with TLS. 0: never. 1:
    // depending on the scanner. 2: always.
    static int TlsSecurityLevel();
    // Returns the list of functions that a plug-in provides, such as a function that decompresses
    // images. There is no plug-in, so the list is always empty.
    static const char* PramuxGetReportFunctions() { return "<task>\n</task>"; }
    // Writes the configuration values to the text file tavoscfg_NAME.txt, where NAME is a_name. The
    // environment variable TAV_OSCFGDIR specifies the folder. If this variable isn't set, does
    // nothing.
    void Dump(const char* a_name);

    // Copies the value of an environment variable to a_value, or a_default if the variable is empty
    // or not set. Returns OS_STS_NOROOM if the text doesn't fit. a_unicode has no effect.
    static EOSSTS GetEnv(const char* a_name, const char* a_default, size_t a_bytes, char* a_value,
                         bool a_unicode = false);
    // Returns the value of an environment variable as a number, or a_default if the variable is
    // empty or not set.
    static long GetEnvLong(const char* a_name, long a_default);
    // Returns true if the environment variable is "true" or "1", and false if it is "false" or "0".
    // Otherwise returns a_default.
    static bool GetEnvBool(const char* a_name, bool a_default);
    static int ExistEnv(const char* a_name); // 0 if the variable is set, otherwise 1
    // Sets an environment variable, or deletes the variable if a_value is null.
    static EOSSTS SetEnv(const char* a_name, const char* a_value);
    // Does the same as SetEnv.
    static EOSSTS SetEnvUtf8ToUnicode(const char* a_name, const char* a_value);
    // Returns all environment variables. The list is valid until the same thread calls the function
    // again.
    static const OsCfgEnvRow* GetEnvList();

    // ---- The <arguments> text for programs that this process starts and libraries that it loads

    // Writes the <arguments> text (see OsServicesSetArguments) to environment variables, so that a
    // library can read it. Call this function with a_lock = true before you load the library, and
    // with a_lock = false after that. In the meantime, other threads wait in this function.
    static void OsCfgServicesArgumentsSetAndLock(bool a_lock);
    // Reads the <arguments> text that another process or library has passed in environment
    // variables (see OsServicesSetArguments).
    //
    // a_buffer receives the text. If a_buffer is null, this process stores the text instead, and
    // passes it on to the programs that it starts and the libraries that it loads.
    //
    // Pass false for a_any. With true, the function deletes the text instead of reading it.
    static void OsCfgServicesArgumentsGet(char* a_buffer, size_t a_bytes, bool a_any);
    // Deletes the <arguments> text (see OsServicesSetArguments) from the memory of this process,
    // from environment variables, or from both. a_flags is a combination of OS_CFGCLEAR_... values.
    static void OsCfgServicesArgumentsClear(int a_flags);
    // Returns the environment for a child process, as strings "NAME=value". It contains the
    // variables of this process, the variables in a_extra, and the variables that pass the
    // <arguments> text to the child (see OsServicesSetArguments).
    static std::vector<std::string> ChildEnvironment(const std::vector<std::string>& a_extra = {});

    // Copies the path of this library, or of the program if this code is linked into a program. If
    // the path doesn't fit, empties the buffer.
    static void GetCurrentBinaryPath(char* a_buffer, size_t a_size);
    // Returns 1 if the driver is configured to store the data of each user in the user's home
    // folder, otherwise 0. Always returns 0 in a service, because a service has no user.
    //
    // With a_raw = true, the result in a service is 3 if home folders are configured, otherwise 2.
    //
    // *a_useLocal receives the configuration value UseLocal, which the library itself doesn't use.
    static int UseUsersFolder(bool a_raw = false, int* a_useLocal = nullptr);
    // Copies the path of the folder in which the driver stores the data of a_user, or, with a_model
    // = true, the path of the model's subfolder. If a_user is null, uses the user of this process.
    //
    // Returns false if the folder doesn't exist. The buffer still receives its path, unless the
    // user doesn't exist.
    static bool GetUsersFolder(const char* a_user, char* a_buffer, size_t a_size, bool a_model);
    // Changes the permissions of a file or folder. a_access is an EOSFILEACCESS.
    static EOSSTS SetAccess(const char* a_path, int a_access);
    // Not supported: always fails.
    static EOSSTS SetFolders(bool, bool);
    // Copies the path of the TWAIN data source manager. Returns false if the file doesn't exist.
    static bool GetTwainDsm(char* a_path, size_t a_bytes, bool a_reserved);

    // Copies the value of a key in an INI file to a_out. a_lock has no effect.
    static EOSSTS ProfileGet(const char* a_file, const char* a_section, const char* a_key,
                             char* a_out, size_t a_size, bool a_lock = true);
    // Changes a value of an INI file in memory. Call ProfileFlush to write the change to the file.
    static EOSSTS ProfileSet(const char* a_file, const char* a_section, const char* a_key,
                             const char* a_value);
    // Deletes a key of an INI file in memory. Call ProfileFlush to write the change to the file.
    static EOSSTS ProfileDelete(const char* a_file, const char* a_section, const char* a_key);
    // Writes the changes that ProfileSet and ProfileDelete have made in memory to the INI file.
    static EOSSTS ProfileFlush(const char* a_file);
    // Like ProfileGet, but for this program's const.ini (OS_CFGTAG_CONST_INI). If that file doesn't
    // exist, reads the file OS_CFGTAG_CONST_INI_SHARED.
    EOSSTS ConstIniGet(const char* a_section, const char* a_key, char* a_out, size_t a_size);
    // Like ProfileSet, but for this program's const.ini (OS_CFGTAG_CONST_INI). If that file doesn't
    // exist, first creates it as a copy of the file OS_CFGTAG_CONST_INI_SHARED.
    EOSSTS ConstIniSet(const char* a_section, const char* a_key, const char* a_value);
    // Writes the changes that ConstIniSet has made in memory to const.ini.
    EOSSTS ConstIniFlush();
    // Reads a value from the registry.ini of the model. a_kind selects the section: 1 for
    // [machine], 2 for [user].
    EOSSTS GetRegistry(int a_kind, const char* a_key, char* a_out, size_t a_size, int a_reserved);

    // ---- Properties of the process and of this library
    //
    // Functions that always return the same value are needed on other platforms only.

    static bool IsLibrary();           // false if this code is part of a program
    static void* GetHmodule();         // handle of the library for dlsym, or null
    static bool IsService(bool a_any); // the process has no terminal; a_any has no effect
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

// Returns the path of a file that the scanner service shares with its clients. a_folder is a folder
// of the service, such as "lists" or "filters". Creates the folder if it doesn't exist.
std::string OsScannerServiceFilePath(const char* a_folder, const std::string& a_fileName);

// Returns true in the scanner service. May also return true in a program that the scanner service
// has started.
bool OsIsRunningInScannerService();
