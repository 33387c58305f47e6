#include "os/device/os_deviceconfig.h"

#include <cstdlib>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"

static bool ContainsText(const std::string& a_text, const char* a_what)
{
    return a_text.find(a_what) != a_text.npos;
}

std::string OsReadDeviceConfig(const char* a_libraryPath)
{
    const char* const library =
        *OsStrOrDefault(a_libraryPath) == '\0' ? g_osResourceLocal : a_libraryPath;
    COsResource resource;
    if (resource.Open(library, "DEVICECONFIG") != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("Open failed...<%s>", library);
        return {};
    }
    return std::string(resource.GetText());
}

std::string OsDeviceLibraryPath(const std::string& a_modelFolder)
{
    return a_modelFolder + "/lib/device.so";
}

bool COsDeviceList::IsVuScannerServiceSupported(const char* a_library, std::string* a_text,
                                                bool* a_isNetworkCapable, bool* a_isNotExcluded)
try {
    const std::string text = OsXmlReadElement(OsReadDeviceConfig(a_library), "devdevicelist");
    const bool isSupported = ContainsText(text, "<vuscannerservice>true</vuscannerservice>");
    const bool isNetworkCapable =
        isSupported && (ContainsText(text, "<ether>") || ContainsText(text, "<wifi>") ||
                        ContainsText(text, "<staticip>"));
    const char* const library = OsStrOrDefault(a_library);
    if (isSupported) {
        OS_LOG_DEBUG("usbpnp>>> Device DLL is network capable...<%s> <%s>",
                     isNetworkCapable ? "true" : "false", library);
    }
    OS_LOG_DEBUG("usbpnp>>> Device DLL %s vuscannerservice...<%s>",
                 isSupported ? "uses" : "doesn't use", library);
    if (a_text != nullptr) {
        *a_text = text;
    }
    if (a_isNetworkCapable != nullptr) {
        *a_isNetworkCapable = isNetworkCapable;
    }
    if (a_isNotExcluded != nullptr) {
        *a_isNotExcluded = isSupported && !ContainsText(library, "tav_ostrel");
    }
    return isSupported;
}
OS_CATCH(false)

int GetForceProbe(const char* a_folder)
{
    if (const char* const value = getenv("TAV_FORCEPROBE"); value != nullptr && *value != '\0') {
        OS_LOG_DEBUG("usbpnp>>> force probe from TAV_FORCEPROBE...<%s>", value);
        return std::atoi(value);
    }
    const std::string folder = OsStrOrDefault(a_folder);
    const bool isFile = folder.size() > 4 && COsString::StrEndsWith(folder.c_str(), ".ini", true);
    const std::string file = isFile ? folder
                                    : std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH)) + "/" +
                                          folder + "/device/const.ini";
    char value[16] = "";
    std::ignore = COsCfg::ProfileGet(file.c_str(), "dsidentity", "ForceProbe", value, sizeof value);
    if (*value != '\0') {
        OS_LOG_DEBUG("usbpnp>>> force probe from const.ini...<%s> <%s>", value, file.c_str());
        return std::atoi(value);
    }
    constexpr int asInstalled = 3;
    OS_LOG_DEBUG("usbpnp>>> force probe default...<%d>", asInstalled);
    return asInstalled;
}

bool UseNewPnpList(const char* a_deviceConfig)
{
    return a_deviceConfig == nullptr ||
           (GetForceProbe(OsXmlReadElement(a_deviceConfig, "folder").c_str()) != 0 &&
            ContainsText(a_deviceConfig, "<usenewpnplist>true</usenewpnplist>"));
}

bool IsRavTstAsVuScannerService()
{
    static const bool isTool = COsCfg::GetEnvLong("TAV_RAVTSTASVUSCANNERSERVICE", 0) != 0;
    return isTool;
}
