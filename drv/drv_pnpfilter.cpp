// DrvPnpFilter: decides which devices of a list the front end gets.

#include "drv/drv_pnpfilter.h"

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_xmlelement.h"

std::string DrvPnpFilter::RemoveFlatbedOfOpenScanner(const std::string& a_deviceListXml)
{
    std::string shown;
    OS_LOG_DEBUG("before...<%s>", a_deviceListXml.c_str());
    for (OsXmlElementIterator devices(a_deviceListXml, "device"); devices.Next();) {
        const std::string device(devices.Content());
        if (IsReportedToFrontEnd(device)) {
            shown += "<device>" + device + "</device>";
        }
    }
    OS_LOG_DEBUG("after...<%s>", shown.c_str());
    return shown.empty() ? shown : "<pnpchange>" + shown + "</pnpchange>";
}

// Returns false if the device is hidden from the front end, such as the open scanner's flatbed.
bool DrvPnpFilter::IsReportedToFrontEnd(const std::string& a_deviceXml)
{
    static constexpr const char* s_fileKey = "devicefilenameflatbed";
    static constexpr std::string_view s_integrated = "flatbedintegrated";
    const auto configured = [this](const char* a_key,
                                   EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) {
        return std::string(OsStrOrDefault(m_database.Config().GetString(a_key, a_target)));
    };
    const std::string kind = configured("devicetypeflatbed");
    if (kind.empty()) {
        return true;
    }
    if (kind != s_integrated && kind != "flatbedaccessory") {
        OS_LOG_SEVERE("pnp: unrecognized devicetype...<%s>", kind.c_str());
        return false;
    }
    const bool isIntegrated = OsXmlReadElement(a_deviceXml, "devicetype") == s_integrated;
    if (isIntegrated && kind != s_integrated) {
        OS_LOG_DEBUG(
            "pnp: flatbed accessory, discard integrated flatbed (we have an accessory)...");
        return false;
    }

    const std::string change = OsXmlReadElement(a_deviceXml, "pnp");
    const std::string file = OsXmlReadElement(a_deviceXml, "devicefilename");
    const std::string current = configured(s_fileKey);
    if (change == "removed") {
        if (current == file && !current.empty()) {
            m_database.Config().SetString(s_fileKey, "");
            m_isFlatbedReleased = true;
            return true;
        }
        if (current.empty()) {
            return true;
        }
    } else if (change == "added") {
        const bool isOurs =
            OsXmlReadElement(a_deviceXml, "model") == configured("model", DB_CONFIGTARGET_FLATBED);
        if (isOurs && current == file && !current.empty()) {
            OS_LOG_DEBUG("pnp: %s, discard adding flatbed...", kind.c_str());
            return false;
        }
        if (current.empty() || m_isFlatbedReleased) {
            if (isOurs) {
                m_database.Config().SetString(s_fileKey, file);
                m_isFlatbedReleased = false;
            }
            return true;
        }
    }
    const bool isOther = kind == s_integrated && !isIntegrated;
    if (!isOther) {
        OS_LOG_DEBUG("pnp: %s, unrecognized device...", kind.c_str());
    }
    return isOther;
}
