// Reads the settings of a network scanner, and writes them to files for other programs.

#include <strings.h>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/network/os_cosusbhttpimpl.h"

// Sends a GET request, with up to three attempts. Attempts to which the scanner replies that it is
// busy don't count.
bool COsUsbHttpImpl::SendGetWithRetries(const char* a_urlPath, bool a_isUsb, std::string* a_reply)
{
    const std::string url = GetBaseUrl() + "/" + a_urlPath;
    for (int failures = 0; failures < 3;) {
        if (a_isUsb) {
            // Unregister this computer, so that the scanner sends no events before its reply to the
            // GET request.
            std::ignore = SendUnregistration(true);
        }
        const OsWebReply reply = SendRequest("GET", a_urlPath, "", 5000);
        if (reply.status == OS_STS_SUCCESS && !reply.text.empty() &&
            (reply.httpStatus == 200 || reply.httpStatus == 0)) {
            *a_reply = reply.text;
            return true;
        }
        // The web API isn't supported over USB: SendRequest only logs the request, and returns no
        // reply. So don't try again.
        if (a_isUsb && reply.status == OS_STS_SUCCESS) {
            OS_LOG(m_isUsbErrorLogged.exchange(true) ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR,
                   "event>>> WriteRead failed...GET %s - no reply through the cable", url.c_str());
            return false;
        }
        OS_LOG_ERROR("event>>> WriteRead failed...GET %s - %d %d <%s> %zu", url.c_str(),
                     reply.status, reply.httpStatus, OsHidePin(reply.text).c_str(),
                     reply.text.size());
        if (IsMonitorStopping()) {
            OS_LOG_DEBUG("event>>> exit requested...");
            return false;
        }
        OS_LOG_DEBUG("event>>> WriteRead failed...GET %s, retrying", url.c_str());
        if (reply.httpStatus == 429 || reply.httpStatus == 408) {
            COsTime::Sleep(100);
        } else {
            ++failures;
        }
    }
    return false;
}

// Copies the data about unused connections from an earlier reply, because a scanner only reports
// the connection that it currently uses.
static void KeepDataOfUnusedConnections(const WebApiData& a_before, WebApiData* a_now)
{
    const bool isSameScanner = a_before.vid == a_now->vid && a_before.pid == a_now->pid &&
                               (a_before.serialNumber.empty() || a_now->serialNumber.empty() ||
                                a_before.serialNumber == a_now->serialNumber);
    if (!isSameScanner) {
        return;
    }
    const auto keep = [&](auto... a_members) { ((a_now->*a_members = a_before.*a_members), ...); };
    if (a_now->eth0IpAddress.empty()) {
        keep(&WebApiData::eth0IpAddress, &WebApiData::eth0IpMode, &WebApiData::eth0MacAddress,
             &WebApiData::eth0Netmask);
    }
    if (a_now->wifiIpAddress.empty()) {
        keep(&WebApiData::wifiIpAddress, &WebApiData::wifiEssid, &WebApiData::wifiMacAddress,
             &WebApiData::wifiMode, &WebApiData::wifiNetmask, &WebApiData::wifiStaIpMode,
             &WebApiData::wifiSignalStrength);
    }
    if (a_now->hostName.empty()) {
        keep(&WebApiData::hostName);
    }
    if (a_now->enableSsl.empty()) {
        keep(&WebApiData::enableSsl);
    }
}

static bool HaveSameFilterData(const WebApiData& a_first, const WebApiData& a_second)
{
    const auto isSame = [&](auto... a_members) {
        return ((a_first.*a_members == a_second.*a_members) && ...);
    };
    return isSame(&WebApiData::vid, &WebApiData::pid, &WebApiData::eth0IpAddress,
                  &WebApiData::wifiIpAddress, &WebApiData::enableSsl, &WebApiData::hostName,
                  &WebApiData::serialNumber);
}

// Writes the scanner's new data to the filter. Returns OS_STS_UPDATE if the filter was changed.
static EOSSTS UpdateFilter(const std::string& a_file, const WebApiData& a_before,
                           const WebApiData& a_now)
{
    const char* const file = a_file.c_str();
    std::string filter;
    if (OsReadTextFile(a_file, 5000, &filter) != OS_STS_SUCCESS || filter.empty()) {
        OS_LOG_DEBUG("event>>> Filter file not found, or empty...<%s> <%s>", file, filter.c_str());
    }
    const std::string serialNumber = OsXmlReadElement(filter, "serialnumber");
    if (HaveSameFilterData(a_before, a_now) &&
        strcasecmp(serialNumber.c_str(), a_now.serialNumber.c_str()) == 0) {
        return OS_STS_SUCCESS;
    }
    if (serialNumber.empty()) {
        OS_LOG_DEBUG("event>>> Missing filter file's serial number (okay for USB)...<%s> <%s>",
                     file, filter.c_str());
    }
    if (a_now.serialNumber.empty()) {
        OS_LOG_ERROR("event>>> Missing inquiry's serial number...<%s>", file);
    }
    const std::string config = OsXmlReadElement(OsReadDeviceConfig(), "devdevicelist");
    if (config.empty()) {
        OS_LOG_ERROR("event>>> OsUsbDeviceConfig failed...<%s> <%s>", file, filter.c_str());
        return OS_STS_SUCCESS;
    }
    COsDeviceList known;
    if (known.Load(true, config.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> Load failed...<%s> <%s>", file, config.c_str());
        return OS_STS_SUCCESS;
    }
    const std::string devices =
        COsWebApi::CreateDeviceList(a_now, COsWebApi::BuildOsUsbFindArray(a_now, known, ""), known);
    if (devices == filter) {
        OS_LOG_DEBUG("event>>> No change to the filter data (CRC matches)...");
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: <%s> <%s>", file, devices.c_str());
    if (const EOSSTS status = COsFile::ReplaceFile(file, devices.data(), devices.size());
        status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: OsFileWriteFile failed...<%s> %d", file,
                     status);
        return OS_STS_SUCCESS;
    }
    return OS_STS_UPDATE;
}

EOSSTS COsUsbHttpImpl::GetSettings(bool a_isUsb)
{
    const OsGuard guard(m_registrationLock);
    OS_LOG_DEBUG("event>>> GetApiConfigSettings enter...");
    const std::string file = GetModelFilePath("filters", ".inquiry");
    WebApiData before;
    std::string text;
    if (OsReadTextFile(file, 2000, &text) == OS_STS_SUCCESS &&
        !COsWebApi::GetWebApiData(text, &before, true)) {
        OS_LOG_ERROR("event>>> Load failed...<%s>", file.c_str());
    }
    WebApiData now;
    if (!SendGetWithRetries("api/config/settings", a_isUsb, &text) ||
        !COsWebApi::GetWebApiData(text, &now, true)) {
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("event>>> inquiry=<%s>", OsHidePin(text).c_str());
    if (SendGetWithRetries("api/scanner/status", a_isUsb, &text)) {
        COsWebApi::GetWebApiData(text, &now, false);
    }
    KeepDataOfUnusedConnections(before, &now);
    const std::string inquiry = COsWebApi::CreateInquiryJson(now);
    if (COsFile::ReplaceFile(file.c_str(), inquiry.data(), inquiry.size()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> OsFileWriteFile failed...<%s>", file.c_str());
    }
    {
        const OsGuard shared(m_lock);
        m_userMode = now.userMode;
    }
    EOSSTS status = OS_STS_SUCCESS;
    if (OsIsInstallerRunning(1, nullptr)) {
        OS_LOG_DEBUG("event>>> installer detected, we wrote .inquiry, we're done...");
    } else if (COsCfg::GetLong(OS_CFGTAG_FORCE_USB_UPDATES_FILTER_FILE, 1) == 0) {
        OS_LOG_DEBUG("event>>> skip updating the filter file (const.ini)...");
    } else {
        status = UpdateFilter(GetModelFileInFilterFolder(".filter"), before, now);
    }
    OS_LOG_DEBUG("event>>> GetApiConfigSettings exit...%s",
                 status == OS_STS_UPDATE ? "OS_STS_UPDATE" : "OS_STS_SUCCESS");
    return status;
}
