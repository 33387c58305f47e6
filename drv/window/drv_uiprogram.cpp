/*
 * Resolves a program's path in two steps: an override from the environment or the configuration
 * replaces the caller's default, then the result is checked against the file system. An empty
 * result tells the caller to use no program, whether it was turned off or its file doesn't exist.
 */
#include "drv/window/drv_uiprogram.h"

#include <cstdlib>
#include <string_view>
#include <strings.h>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

// Returns a_defaultPath, unless an environment variable or the configuration specifies another
// path. If the program is turned off, the result is "" or "none".
static std::string ChooseProgram(const DrvUiProgram& a_program, const std::string& a_defaultPath)
{
    const std::string variable = std::string("TAV_FORCE") + a_program.name;
    const std::string key = std::string("DRV_CFGTAGLOCAL_FORCE_") + a_program.name;
    // The order is the priority: the variable for this program, TAV_FORCEGUI, then the two
    // configuration values. An empty value counts as not set.
    const struct {
        const char* name;
        const char* value;
    } sources[] = {
        {variable.c_str(), OsStrOrDefault(getenv(variable.c_str()))},
        {"TAV_FORCEGUI", OsStrOrDefault(getenv("TAV_FORCEGUI"))},
        {key.c_str(), COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, a_program.key)},
        {"OS_CFGTAG_FORCE_GUI", COsCfg::GetText(OS_CFGTAG_FORCE_GUI)},
    };
    for (const auto& [name, value] : sources) {
        if (*value != '\0') {
            OS_LOG_DEBUG("%s %s...<%s>", a_program.prefix, name, value);
            return value;
        }
    }
    // Checked after the overrides, so a forced path still applies under this application. Only the
    // default path is suppressed.
    const std::string_view application = COsCfg::GetText(OS_CFGTAG_APPLICATION);
    if (application.find("TwainDirect.OnTwain.exe") != application.npos) {
        OS_LOG_DEBUG("%s TwainDirect.OnTwain.exe detected, turning the %s off...", a_program.prefix,
                     a_program.title);
        return {};
    }
    return a_defaultPath;
}

std::string DrvFindUiProgramPath(const DrvUiProgram& a_program, const std::string& a_defaultPath)
{
    std::string path = ChooseProgram(a_program, a_defaultPath);
    if (path.empty() || strcasecmp(path.c_str(), "none") == 0) {
        OS_LOG_DEBUG("%s %s set to 'none'...", a_program.prefix, a_program.title);
        return {};
    }
    // A path with "*" doesn't name a file to start, so it must skip the existence check.
    if (!path.starts_with('*') && !OsPathExists(path)) {
        OS_LOG_ERROR("%s %s executable (%s) not found! %s will not be loaded", a_program.prefix,
                     a_program.title, path.c_str(), a_program.title);
        return {};
    }
    return path;
}
