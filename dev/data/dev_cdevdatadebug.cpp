// Reads and writes the debug switches in the INI files of the driver and related programs, and
// changes other keys in these files.

#include "dev/data/dev_cdevdatadebug.h"

#include <strings.h>
#include <utility>

#include "dev/data/dev_cdevdatadebugisis.h"
#include "dev/data/dev_cdevdataini.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

struct Program {
    DevDebugProgram bit;
    std::string_view name;
    bool isModelSpecific;
};

static constexpr std::string_view s_wia = "wia";
static constexpr std::string_view s_service = "vuscannerservice";
static constexpr Program s_programs[] = {
    {DEV_DEBUG_TWAIN, "twain", true},     {DEV_DEBUG_WIA, s_wia, true},
    {DEV_DEBUG_ISIS, "isis", true},       {DEV_DEBUG_DRIVER, "driver", true},
    {DEV_DEBUG_EVENTS, "lunefold", true}, {DEV_DEBUG_SERVICE, s_service, false},
};

// Pairs of programs whose logs should be switched on and off together. If only one log of a pair is
// on, DevReadDebugSettings reports both as off, and sets `hasDifferentSwitches`.
static constexpr unsigned s_linkedPrograms[] = {DEV_DEBUG_DRIVER | DEV_DEBUG_EVENTS,
                                                DEV_DEBUG_WIACONNECTION | DEV_DEBUG_SERVICE};

static constexpr const char* s_identity = "dsidentity";
static constexpr const char* s_images = "images";

// Returns the path of a program's INI file, or an empty string if the user doesn't exist. For WIA
// and the scanner service, all users share the same file.
static std::string GetIniPath(std::string_view a_program, bool a_isModelSpecific,
                              const std::string& a_userName)
{
    const bool isOfSystem = a_program == (a_isModelSpecific ? s_wia : s_service);
    std::string folder =
        COsCfg::GetText(a_isModelSpecific ? OS_CFGTAG_ROOT_MODEL_DIRECTORY : OS_CFGTAG_ROOT_PATH);
    if (!isOfSystem && !a_userName.empty()) {
        char home[g_osPathSize] = {};
        // The result is ignored: if the folder doesn't exist yet, GetUsersFolder returns false, but
        // `home` contains its path all the same.
        COsCfg::GetUsersFolder(a_userName.c_str(), home, sizeof home, a_isModelSpecific);
        folder = home;
    }
    if (folder.empty()) {
        return {};
    }
    folder.append("/").append(a_program);
    return a_isModelSpecific ? folder + "/const.ini"
                             : folder.append("/").append(a_program) + "/const.ini";
}

static DevDebugSwitches GetProgramSwitches(const DevDebugSettings& a_settings,
                                           DevDebugProgram a_program)
{
    return (a_settings.programs & a_program) != 0 ? a_settings.switches : DevDebugSwitches();
}

// ---- Writing

static EOSSTS Write(const std::string& a_iniPath, const Program& a_program,
                    const DevDebugSwitches& a_switches)
{
    DevIniFile ini(a_iniPath);
    const auto word = [](bool a_is) { return a_is ? "true" : "false"; };
    ini.Set(s_identity, "Debug", std::to_string(a_switches.level));
    if (a_program.bit == DEV_DEBUG_WIA) {
        ini.Set(s_identity, "DebugGlenvoe", std::to_string(a_switches.level));
    }
    ini.Set(s_identity, "DebugFilter", {});
    ini.Set(s_images, "devsave", word(a_switches.areScannedImagesSaved));
    ini.Set(s_images, "appsave", word(a_switches.areOutputImagesSaved));
    return ini.WriteChanges();
}

// Turns the log of the connection between WIA and the scanner on or off. The key DebugConnection is
// 1 if only this log is written, and 3 if the other messages of WIA are logged, too.
static EOSSTS WriteWiaConnectionLogSwitch(const DevDebugSettings& a_settings)
{
    DevIniFile ini(GetIniPath(s_wia, true, {}));
    if ((a_settings.programs & DEV_DEBUG_WIACONNECTION) == 0) {
        ini.Set(s_identity, "DebugConnection", {});
    } else if ((a_settings.programs & DEV_DEBUG_WIA) != 0) {
        ini.Set(s_identity, "DebugConnection", "3");
    } else {
        ini.Set(s_identity, "Debug", std::to_string(a_settings.switches.level));
        ini.Set(s_identity, "DebugGlenvoe", std::to_string(a_settings.switches.level));
        ini.Set(s_identity, "DebugConnection", "1");
    }
    return ini.WriteChanges();
}

EOSSTS DevWriteDebugSettings(const DevDebugSettings& a_settings, const std::string& a_userName)
{
    for (const Program& program : s_programs) {
        const std::string file = GetIniPath(program.name, program.isModelSpecific, a_userName);
        const EOSSTS status =
            file.empty() ? OS_STS_FAILED
                         : Write(file, program, GetProgramSwitches(a_settings, program.bit));
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    const EOSSTS status = WriteWiaConnectionLogSwitch(a_settings);
    return status == OS_STS_SUCCESS
               ? DevWriteIsisSwitches(GetProgramSwitches(a_settings, DEV_DEBUG_ISIS))
               : status;
}

// ---- Reading

// Reads the debug switches of all programs for which debugging is on. If the switches differ, keeps
// those of the first program.
class DebugSettingsReader {
public:
    explicit DebugSettingsReader(DevDebugSettings& a_settings) : m_settings(a_settings) {}

    void Read(const std::string& a_iniPath, const Program& a_program)
    {
        const DevIniFile ini(a_iniPath);
        const auto isTrue = [&ini](const char* a_key) {
            return strcasecmp(ini.ReadText(s_images, a_key).c_str(), "true") == 0;
        };
        const bool isWia = a_program.bit == DEV_DEBUG_WIA;
        const int level = ini.ReadNumber(s_identity, "Debug");
        if ((isWia && ini.ReadNumber(s_identity, "DebugGlenvoe") != level) ||
            (level != 0 && !ini.ReadText(s_identity, "DebugFilter").empty())) {
            m_settings.hasDifferentSwitches = true;
        } else if (!isWia || ini.ReadNumber(s_identity, "DebugConnection") != 1) {
            Add(a_program.bit, {level, isTrue("devsave"), isTrue("appsave")});
        }
    }
    void ReadWiaConnectionLogSwitch()
    {
        const DevIniFile ini(GetIniPath(s_wia, true, {}));
        const int kind = ini.ReadNumber(s_identity, "DebugConnection");
        if (kind != 1 && kind != 3) {
            return;
        }
        // The log of the WIA connection has no switches for images, so only its level is compared.
        DevDebugSwitches switches = m_settings.switches;
        switches.level = ini.ReadNumber(s_identity, "Debug");
        m_settings.hasDifferentSwitches |= switches.level == 0;
        Add(DEV_DEBUG_WIACONNECTION, switches);
    }

private:
    void Add(DevDebugProgram a_program, const DevDebugSwitches& a_switches)
    {
        if (a_switches == DevDebugSwitches()) {
            return;
        }
        if (!std::exchange(m_isFound, true)) {
            m_settings.switches = a_switches;
        } else if (a_switches != m_settings.switches) {
            m_settings.hasDifferentSwitches = true;
            return;
        }
        m_settings.programs |= a_program;
    }

    DevDebugSettings& m_settings;
    bool m_isFound = false;
};

EOSSTS DevReadDebugSettings(const std::string& a_userName, DevDebugSettings* a_settings)
{
    *a_settings = {};
    DebugSettingsReader found(*a_settings);
    for (const Program& program : s_programs) {
        const std::string file = GetIniPath(program.name, program.isModelSpecific, a_userName);
        if (file.empty()) {
            return OS_STS_FAILED;
        }
        found.Read(file, program);
    }
    found.ReadWiaConnectionLogSwitch();
    for (const unsigned pair : s_linkedPrograms) {
        const unsigned programs = a_settings->programs & pair;
        if (programs != 0 && programs != pair) {
            a_settings->programs &= ~pair;
            a_settings->hasDifferentSwitches = true;
        }
    }
    bool isSame = true;
    const EOSSTS status =
        DevCompareWithIsisSettingsFiles(GetProgramSwitches(*a_settings, DEV_DEBUG_ISIS), &isSame);
    if (!isSame) {
        a_settings->programs &= ~DEV_DEBUG_ISIS;
        a_settings->hasDifferentSwitches = true;
    }
    return status;
}

// ---- Other keys

EOSSTS DevWriteIniKeyOfProgram(const DevIniKey& a_key, const std::string& a_userName)
{
    if (!OsIsSafeFileName(a_key.program)) {
        OS_LOG_ERROR("Bad program...<%s>", a_key.program.c_str());
        return OS_STS_BADARGUMENT;
    }
    const std::string file = GetIniPath(a_key.program, a_key.isModelSpecific, a_userName);
    if (file.empty()) {
        return OS_STS_FAILED;
    }
    DevIniFile ini(file);
    ini.Set(a_key.section.c_str(), a_key.key.c_str(), a_key.value);
    return ini.WriteChanges();
}
