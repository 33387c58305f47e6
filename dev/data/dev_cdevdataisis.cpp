// Finds the files of ISIS, an older scanner interface that is installed separately.

#include "dev/data/dev_cdevdataisis.h"

#include <array>
#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"

// Derives the paths of ISIS files from environment variables and from the driver name in the
// DBCONFIG resource. The functions report failure as an empty string, and they build on each
// other: the settings folder needs the driver name, and the log lookup needs the path of the
// toolkit's INI file.
std::string DevGetIsisDriverName()
{
    constexpr std::string_view key = "<id>isisdrivername</id>";
    COsResource models;
    if (models.Open(g_osResourceLocal, "DBCONFIG") == OS_STS_SUCCESS) {
        const std::string_view text = models.GetText();
        if (const size_t at = text.find(key); at != text.npos) {
            // Takes the first value element after the id, so a value in front of its id would be
            // missed.
            const std::string name = OsXmlReadElement(text.substr(at), "value");
            // Cuts at the first dot: "abc.ds" becomes "abc". Without a dot, find returns npos and
            // the whole name is kept.
            return name.substr(0, name.find('.'));
        }
    }
    OS_LOG_DEBUG("isisdrivername not found in dbconfig.edres");
    return {};
}

std::string DevFindIsisSettingsFolder(const std::string& a_subfolder)
{
    const std::string root = OsStrOrDefault(std::getenv("PROGRAMDATA"));
    const std::string name = DevGetIsisDriverName();
    // No slash is added after a_subfolder, so it must end with one unless it is empty.
    const std::string folder = root + "/ISIS Drivers/" + a_subfolder + name;
    // Without a name, the path would be that of the parent folder, which may well exist.
    return root.starts_with('/') && !name.empty() && OsPathExists(folder) ? folder : "";
}

std::string DevIsisToolkitIniPath()
{
    const std::string root = OsStrOrDefault(std::getenv("APPDATA"));
    const std::string folder = root + "/ISIS Drivers";
    // Checks only the folder, so setscan.ini itself may be missing.
    return root.starts_with('/') && OsPathExists(folder) ? folder + "/setscan.ini" : "";
}

std::string DevIsisLogPathOutsideModelFolder()
{
    const std::string settings = DevIsisToolkitIniPath();
    const auto read = [&settings](const char* a_key) {
        std::array<char, g_osPathSize> value = {};
        std::ignore = // the key may be missing
            COsCfg::ProfileGet(settings.c_str(), "Scanner", a_key, value.data(), value.size());
        return std::string(value.data());
    };
    if (settings.empty() || read("SDKDebug") != "-1") {
        return {};
    }
    const std::string log = read("SDKDebugFile");
    const bool isOurs = log.find(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) != log.npos;
    return isOurs ? "" : log;
}
