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
    bool isOfModel;
};

static constexpr std::string_view s_wia = "wia";
static constexpr std::string_view s_service = "vuscannerservice";
static constexpr Program s_programs[] = {
    {DEV_DEBUG_TWAIN, "twain", true},     {DEV_DEBUG_WIA, s_wia, true},
    {DEV_DEBUG_ISIS, "isis", true},       {DEV_DEBUG_DRIVER, "driver", true},
    {DEV_DEBUG_EVENTS, "lunefold", true}, {DEV_DEBUG_SERVICE, s_service, false},
};

// Pairs of programs whose logs are always switched on together. If only one log of a pair is on,
// DevGetDebug reports a mismatch.
static constexpr unsigned s_pairs[] = {DEV_DEBUG_DRIVER | DEV_DEBUG_EVENTS,
                                       DEV_DEBUG_WIACONNECTION | DEV_DEBUG_SERVICE};

static constexpr const char* s_identity = "dsidentity";
static constexpr const char* s_images = "images";

// Returns the path of a program's INI file, or an empty string if the user doesn't exist. For WIA
// and the scanner service, all users share the same file.
static std::string FileOf(std::string_view a_program, bool a_isOfModel, const std::string& a_user)
{
    const bool isOfSystem = a_program == (a_isOfModel ? s_wia : s_service);
    std::string folder =
        COsCfg::GetText(a_isOfModel ? OS_CFGTAG_ROOT_MODEL_DIRECTORY : OS_CFGTAG_ROOT_PATH);
    if (!isOfSystem && !a_user.empty()) {
        char home[g_osPathSize] = {};
        // The result is ignored, because `home` also receives the path of a folder that doesn't
        // exist yet.
        COsCfg::GetUsersFolder(a_user.c_str(), home, sizeof home, a_isOfModel);
        folder = home;
    }
    if (folder.empty()) {
        return {};
    }
    folder.append("/").append(a_program);
    return a_isOfModel ? folder + "/const.ini"
                       : folder.append("/").append(a_program) + "/const.ini";
}

static DevDebugSwitches SwitchesOf(const DevDebug& a_debug, DevDebugProgram a_program)
{
    return (a_debug.programs & a_program) != 0 ? a_debug.switches : DevDebugSwitches();
}

// ---- Writing

static EOSSTS Write(const std::string& a_file, const Program& a_program,
                    const DevDebugSwitches& a_switches)
{
    DevIni ini(a_file);
    const auto word = [](bool a_is) { return a_is ? "true" : "false"; };
    ini.Set(s_identity, "Debug", std::to_string(a_switches.level));
    if (a_program.bit == DEV_DEBUG_WIA) {
        ini.Set(s_identity, "DebugGlenvoe", std::to_string(a_switches.level));
    }
    ini.Set(s_identity, "DebugFilter", {});
    ini.Set(s_images, "devsave", word(a_switches.isKeepingScanned));
    ini.Set(s_images, "appsave", word(a_switches.isKeepingGiven));
    return ini.Store();
}

// Turns the log of the connection between WIA and the scanner on or off. This log is written either
// together with the other messages of WIA, or alone.
static EOSSTS WriteWiaConnection(const DevDebug& a_debug)
{
    DevIni ini(FileOf(s_wia, true, {}));
    if ((a_debug.programs & DEV_DEBUG_WIACONNECTION) == 0) {
        ini.Set(s_identity, "DebugConnection", {});
    } else if ((a_debug.programs & DEV_DEBUG_WIA) != 0) {
        ini.Set(s_identity, "DebugConnection", "3");
    } else {
        ini.Set(s_identity, "Debug", std::to_string(a_debug.switches.level));
        ini.Set(s_identity, "DebugGlenvoe", std::to_string(a_debug.switches.level));
        ini.Set(s_identity, "DebugConnection", "1");
    }
    return ini.Store();
}

EOSSTS DevSetDebug(const DevDebug& a_debug, const std::string& a_user)
{
    for (const Program& program : s_programs) {
        const std::string file = FileOf(program.name, program.isOfModel, a_user);
        const EOSSTS status =
            file.empty() ? OS_STS_FAILED : Write(file, program, SwitchesOf(a_debug, program.bit));
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    const EOSSTS status = WriteWiaConnection(a_debug);
    return status == OS_STS_SUCCESS ? DevSetIsisDebug(SwitchesOf(a_debug, DEV_DEBUG_ISIS)) : status;
}

// ---- Reading

// Combines the debug switches of all programs into one DevDebug. Programs whose switches are all
// off are ignored. The first other program determines the switches in the result. If a later
// program has different switches, `isMismatched` is set.
class FoundDebug {
public:
    explicit FoundDebug(DevDebug& a_debug) : m_debug(a_debug) {}

    void Read(const std::string& a_file, const Program& a_program)
    {
        const DevIni ini(a_file);
        const auto isTrue = [&ini](const char* a_key) {
            return strcasecmp(ini.Text(s_images, a_key).c_str(), "true") == 0;
        };
        const bool isWia = a_program.bit == DEV_DEBUG_WIA;
        const int level = ini.Number(s_identity, "Debug");
        if ((isWia && ini.Number(s_identity, "DebugGlenvoe") != level) ||
            (level != 0 && !ini.Text(s_identity, "DebugFilter").empty())) {
            m_debug.isMismatched = true;
        } else if (!isWia || ini.Number(s_identity, "DebugConnection") != 1) {
            Add(a_program.bit, {level, isTrue("devsave"), isTrue("appsave")});
        }
    }
    void ReadWiaConnection()
    {
        const DevIni ini(FileOf(s_wia, true, {}));
        const int kind = ini.Number(s_identity, "DebugConnection");
        if (kind != 1 && kind != 3) {
            return;
        }
        // The connection log has no separate switches for images, so those of the other programs
        // are used.
        DevDebugSwitches switches = m_debug.switches;
        switches.level = ini.Number(s_identity, "Debug");
        m_debug.isMismatched |= switches.level == 0;
        Add(DEV_DEBUG_WIACONNECTION, switches);
    }

private:
    void Add(DevDebugProgram a_program, const DevDebugSwitches& a_switches)
    {
        if (a_switches == DevDebugSwitches()) {
            return;
        }
        if (!std::exchange(m_isFound, true)) {
            m_debug.switches = a_switches;
        } else if (a_switches != m_debug.switches) {
            m_debug.isMismatched = true;
            return;
        }
        m_debug.programs |= a_program;
    }

    DevDebug& m_debug;
    bool m_isFound = false;
};

EOSSTS DevGetDebug(const std::string& a_user, DevDebug* a_debug)
{
    *a_debug = {};
    FoundDebug found(*a_debug);
    for (const Program& program : s_programs) {
        const std::string file = FileOf(program.name, program.isOfModel, a_user);
        if (file.empty()) {
            return OS_STS_FAILED;
        }
        found.Read(file, program);
    }
    found.ReadWiaConnection();
    for (const unsigned pair : s_pairs) {
        const unsigned programs = a_debug->programs & pair;
        if (programs != 0 && programs != pair) {
            a_debug->programs &= ~pair;
            a_debug->isMismatched = true;
        }
    }
    bool isSame = true;
    const EOSSTS status = DevCompareIsisDebug(SwitchesOf(*a_debug, DEV_DEBUG_ISIS), &isSame);
    if (!isSame) {
        a_debug->programs &= ~DEV_DEBUG_ISIS;
        a_debug->isMismatched = true;
    }
    return status;
}

// ---- Other keys

EOSSTS DevForceKey(const DevForcedKey& a_key, const std::string& a_user)
{
    if (!OsIsPlainName(a_key.program)) {
        OS_LOG_ERROR("Bad program...<%s>", a_key.program.c_str());
        return OS_STS_BADARGUMENT;
    }
    const std::string file = FileOf(a_key.program, a_key.isOfModel, a_user);
    if (file.empty()) {
        return OS_STS_FAILED;
    }
    DevIni ini(file);
    ini.Set(a_key.section.c_str(), a_key.key.c_str(), a_key.value);
    return ini.Store();
}
