// Reads the texts of the brand, such as the company name, and determines the version of the
// library.

#include "os/start/os_coscfgbrand.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfgimpl.h"
#include "os/document/os_xmlelement.h"
#include "os/file/ini/os_initext.h"
#include "os/file/resource/os_cosresource.h"
#include "os/start/os_coscfgroots.h"

static std::string ReadBrandResource()
{
    const OsMemoryShortageDetector shortage;
    COsResource resource;
    const bool isThere = resource.Open(g_osResourceLocal, "BRAND") == OS_STS_SUCCESS;
    std::string brand(isThere ? resource.GetText() : "");
    shortage.ThrowIfOccurred(); // the brand is read only once, so it must be complete
    return brand;
}

std::string OsGetBrandText(const char* a_element)
{
    static const std::string s_brand = ReadBrandResource();
    return OsXmlReadElement(s_brand.c_str(), a_element);
}

std::string OsGetBrandShortName()
{
    const char* name = getenv("TAV_COMPANYNAMESHORT");
    return name != nullptr && *name != '\0' ? name : OsGetBrandText("companynameshort");
}

std::string OsGetBrandFolderName()
{
    const std::string name = OsToLower(OsGetBrandShortName());
    return name.empty() ? "morva" : name;
}

std::string OsGetBrandConfigValue(const char* a_key)
{
    const std::string path = OsGetInstallationFolder() + "/common/const.ini";
    const std::string text = OsToLower(OsReadIniFile(path, OsIniText::ms_maxFileSize).value_or(""));
    // Skip the first line, which contains no key.
    const size_t second = std::min(text.find('\n'), text.size());
    std::optional<std::string> setting;
    OsIniText(std::string_view(text).substr(second))
        .ForEachKey([&](const std::string&, const std::string& a_name, std::string_view a_value) {
            if (!setting && a_name == a_key) {
                setting = a_value;
            }
        });
    return setting.value_or("");
}

int COsCfg::TlsSecurityLevel()
try {
    static const int s_level = [] {
        const OsMemoryShortageDetector shortage;
        const std::string level = OsGetBrandConfigValue("tlssecuritylevel");
        shortage.ThrowIfOccurred(); // the level is read only once, so it must be right
        return level == "0" || level == "2" ? std::atoi(level.c_str()) : 1;
    }();
    return s_level;
}
OS_CATCH(2) // the level is unknown, so don't allow connections without TLS

bool COsCfg::BrandGetCopyright(char* a_buffer, size_t a_size)
try {
    const std::string copyright = OsGetBrandText("copyright");
    return !copyright.empty() && OsStrCopyToBuffer(a_buffer, a_size, copyright) == OS_STS_SUCCESS;
}
OS_CATCH(false)

const char* COsCfg::GetVersion() const { return OsCallImpl(m_impl, &COsCfgImpl::GetVersion); }

// Sets the version that COsCfg::GetVersion returns. Usually, this is the version of this library,
// but const.ini can specify another version.
void COsCfgImpl::SetLibraryVersion()
{
    char text[32] = {};
    // If the version is missing, log an error: the labels, settings and models are in the same
    // resources, so they are missing, too.
    if (COsResource::GetVersion(g_osResourceLocal, text, sizeof text, "VERSION", true) !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("the library has lost its resources...<%s>", OsGetOwnLibraryPath().c_str());
    }
    const long major = GetLong(OS_CFGTAG_VERSION_MAJOR_NUM);
    const long minor = GetLong(OS_CFGTAG_VERSION_MINOR_NUM);
    if (major != OsParseCfgLong(m_version.major, 0) ||
        minor != OsParseCfgLong(m_version.minor, 0)) {
        COsString::StrConvertVersionFromFields(
            text, sizeof text, true, static_cast<int>(major), static_cast<int>(minor),
            static_cast<int>(GetLong(OS_CFGTAG_VERSION_PATCH_NUM)),
            static_cast<int>(GetLong(OS_CFGTAG_VERSION_BUILD_NUM)));
    }
    m_versionText = text;
}
