// Creates or updates the filter file of a model, for its installation and when the scanner service
// starts. The file contains all USB devices of the model, and the network scanners that users have
// chosen before.

#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/network/os_cosusbhttp.h"
#include "os/start/os_services.h"

static void ReplaceAll(std::string* a_text, std::string_view a_what, std::string_view a_with)
{
    for (size_t at = 0; (at = a_text->find(a_what, at)) != a_text->npos; at += a_with.size()) {
        a_text->replace(at, a_what.size(), a_with);
    }
}

// Replacements that clean up the white space in an XML list of scanners. Their order matters.
static constexpr struct {
    std::string_view what;
    std::string_view with;
    int times;
} s_whiteSpaceReplacements[] = {
    {"              ", "\t\t\t", 1},
    {"            ", "\t\t", 1},
    {"          ", "\t", 1},
    {"\t\r\n", "\r\n", 4},
    {"\t\n", "\n", 4},
    {"\r\n\r\n", "\r\n", 1},
    {"\n\n", "\n", 1},
};

static std::string CleanUpWhiteSpace(std::string a_text)
{
    for (const auto& row : s_whiteSpaceReplacements) {
        for (int i = 0; i < row.times; ++i) {
            ReplaceAll(&a_text, row.what, row.with);
        }
    }
    return a_text;
}

// Removes everything that doesn't matter for the comparison of two filters.
static std::string NormalizeFilter(const std::string& a_filter)
{
    std::string text = OsToLower(OsRemoveWhiteSpace(a_filter));
    for (const char* nothing :
         {"<![cdata[", "]]>", "<simdefault>true</simdefault>", "<simdefault>false</simdefault>"}) {
        ReplaceAll(&text, nothing, "");
    }
    return text;
}

static void AddDevices(std::string_view a_list, bool a_areOnUsb, std::string* a_filter)
{
    for (OsXmlElementIterator devices(a_list, "device"); devices.Next();) {
        if ((devices.Content().find("<usb>") != std::string_view::npos) == a_areOnUsb) {
            a_filter->append("\r\n\t<device>").append(devices.Content()).append("</device>");
        }
    }
}

static EOSSTS PrimeFilter(const std::string& a_file, const std::string& a_deviceConfig)
{
    const std::string devices = OsXmlReadElement(a_deviceConfig, "devicelist");
    if (devices.empty()) {
        OS_LOG_ERROR("DeviceConfig failed...");
        return OS_STS_FAILED;
    }
    std::string filter = "<devicelist>";
    AddDevices(devices, true, &filter);
    ReplaceAll(&filter, "<usenewpnplist>true</usenewpnplist>", "");

    std::string old;
    const EOSSTS status = OsReadTextFile(a_file, 5000, &old);
    if (status != OS_STS_SUCCESS && status != OS_STS_FILENOTFOUND) {
        // The old filter can't be read. It may contain network scanners, which would be lost if a
        // new filter were written.
        return status;
    }
    AddDevices(old, false, &filter);
    filter = CleanUpWhiteSpace(filter + "\r\n</devicelist>");
    if (NormalizeFilter(filter) == NormalizeFilter(old)) {
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("COsUsbHttp::PrimeFilterFile: updating <%s>", a_file.c_str());
    return OsReplaceTextFile(a_file, filter);
}

EOSSTS COsUsbHttp::PrimeFilterFile(bool a_startsServices, const char* a_file,
                                   const char* a_deviceConfig)
{
    if (a_startsServices) {
        OsServicesProcessInterfaceOpen("<task><interfaceopen><callername>setup</callername>"
                                       "</interfaceopen></task>",
                                       0);
        OsServicesStart(nullptr);
    }
    const auto prime = [&] {
        const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
        return PrimeFilter(
            *OsStrOrDefault(a_file) == '\0' ? OsScannerServiceFilePath("filters", model + ".filter")
                                            : a_file,
            *OsStrOrDefault(a_deviceConfig) == '\0' ? OsReadDeviceConfig() : a_deviceConfig);
    };
    const EOSSTS status = OsCatchExceptions(prime, OS_STS_FAILED);
    if (a_startsServices) {
        OsServicesStop();
    }
    return status;
}
